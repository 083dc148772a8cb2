// Calls over the bus that take their time. Another thread stands in for the other process.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "platform/com/com.h"
#include "platform/file/program.h"

using namespace kx::com;

namespace {

using Body = std::function<HRESULT(std::span<VARIANT>)>;

struct Function final : Members {
  explicit Function(Body body) : body(std::move(body)) {}
  std::span<const OLECHAR* const> names() const override {
    static constexpr const OLECHAR* all[] = {u"f"};
    return all;
  }
  HRESULT call(DISPID, Call& c) override { return body(c.arguments); }
  const Body body;
};

HRESULT call(IDispatch* object, std::span<Variant> arguments = {}) {
  Variant unused;
  DISPPARAMS given{arguments.data(), nullptr, uint32_t(arguments.size()), 0};
  return object->Invoke(0, &IID_NULL, 0, DISPATCH_METHOD, &given, &unused, nullptr, nullptr);
}

class WaitingForOthers : public testing::Test {
 protected:
  void SetUp() override {
    const CLSID id = new_id();
    std::promise<HRESULT> offered;
    std::future<HRESULT> result = offered.get_future();
    server = std::jthread([this, id, offered = std::move(offered)](std::stop_token stop) mutable {
      const Ref object(new Function([this](std::span<VARIANT> arguments) { return body(arguments); }));
      uint32_t cookie;
      offered.set_value(RegisterActiveObject(&id, static_cast<IDispatch*>(object.get()), CLSCTX_SERVER, &cookie));
      while (CoServeCalls(10) || !stop.stop_requested()) {}
      RevokeActiveObject(cookie);
    });
    if (result.get() != S_OK) GTEST_SKIP() << "no session bus";
    Ref<IUnknown> found;
    ASSERT_EQ(GetActiveObject(&id, found.out()), S_OK);
    far = query<IDispatch>(found.get());
  }
  void TearDown() override {
    CoSetCallTimeout(0);
    CoRegisterMessageFilter(nullptr, nullptr);
  }

  Body body;
  std::atomic<int> count = 0;
  std::jthread server;
  Ref<IDispatch> far;
};

TEST_F(WaitingForOthers, ARejectedCallComesAgainWithItsObjectsUntilTheTimeOut) {
  body = [this](std::span<VARIANT> a) { return a.empty() || ++count < 3 ? RPC_E_CALL_REJECTED : call(a[0].pdispVal); };
  Variant back(Ref<IDispatch>(new Function([](std::span<VARIANT>) { return S_FALSE; })));
  EXPECT_EQ(call(far.get(), {&back, 1}), S_FALSE);
  EXPECT_EQ(count, 3);
  CoSetCallTimeout(400);
  EXPECT_EQ(call(far.get()), RPC_E_CALL_CANCELED);
}

TEST_F(WaitingForOthers, AFilterDecidesInPlaceOfTheTimeOutAndMayThrow) {
  struct Filter final : Object<IMessageFilter> {
    uint32_t MessagePending(uint32_t, uint32_t) override { return ++asked < 3 ? throw 1 : PENDINGMSG_CANCELCALL; }
    int asked = 0;
  };
  const Ref filter(new Filter);
  body = [this](std::span<VARIANT>) {
    count.wait(0);
    return S_OK;
  };
  CoSetCallTimeout(1);
  CoRegisterMessageFilter(filter.get(), nullptr);
  EXPECT_EQ(call(far.get()), RPC_E_CALL_CANCELED);
  EXPECT_EQ(filter->asked, 3);
  count = 1;
  count.notify_all();
}

TEST_F(WaitingForOthers, ANestedCallHasNoTimeOut) {
  body = [](std::span<VARIANT> a) {
    return a.empty() ? (std::this_thread::sleep_for(std::chrono::milliseconds(150)), S_FALSE) : call(a[0].pdispVal);
  };
  Variant back(Ref<IDispatch>(new Function([this](std::span<VARIANT>) {
    CoSetCallTimeout(1);
    const HRESULT result = call(far.get());
    CoSetCallTimeout(0);
    return result;
  })));
  EXPECT_EQ(call(far.get(), {&back, 1}), S_FALSE);
}

// In place of a crash, as within the process.
TEST_F(WaitingForOthers, NullsAreRefused) {
  const OLECHAR* const name = u"f";
  const OLECHAR* const none = nullptr;
  DISPID id;
  DISPPARAMS lacking{nullptr, nullptr, 1, 0};
  const HRESULT results[] = {far->GetIDsOfNames(&IID_NULL, nullptr, 1, 0, &id),
                             far->GetIDsOfNames(&IID_NULL, &none, 1, 0, &id),
                             far->GetIDsOfNames(&IID_NULL, &name, 1, 0, nullptr),
                             far->Invoke(0, &IID_NULL, 0, DISPATCH_METHOD, &lacking, nullptr, nullptr, nullptr),
                             far->GetTypeInfoCount(nullptr),
                             far->GetTypeInfo(0, 0, nullptr)};
  for (const HRESULT result : results) EXPECT_TRUE(result == E_INVALIDARG || result == E_POINTER);
}

constexpr CLSID ending = {0x2C1B7F60, 0x51D3, 0x4E0B, {0x9A, 0x1F, 0x63, 0x0D, 0x58, 0x77, 0x21, 0xE4}};

// The process that the next test starts: it ends as soon as it has answered.
TEST(EndingServer, AnswersOnce) {
  if (testing::GTEST_FLAG(filter) != "EndingServer.*") GTEST_SKIP() << "not started by that test";
  bool ended = false;
  const Ref object(new Function([&](std::span<VARIANT>) {
    ended = true;
    return S_FALSE;
  }));
  uint32_t cookie;
  if (RegisterActiveObject(&ending, static_cast<IDispatch*>(object.get()), CLSCTX_SERVER, &cookie) != S_OK) return;
  while (!ended) CoServeCalls(1000);
}

TEST_F(WaitingForOthers, TheLastAnswerOfAProcessArrives) {
  for (int round = 0; round < 15; ++round) {
    std::jthread server([] {
      const std::string command = "'" + kx::program_path() + "' --gtest_filter='EndingServer.*' >/dev/null";
      (void)!std::system(command.c_str());
    });
    Ref<IUnknown> found;
    while (GetActiveObject(&ending, found.out()) != S_OK) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ASSERT_EQ(call(query<IDispatch>(found.get()).get()), S_FALSE) << round;
  }
}

}  // namespace
