// Calls over the bus that take their time. Another thread stands in for the other process.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "platform/com/com.h"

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

}  // namespace
