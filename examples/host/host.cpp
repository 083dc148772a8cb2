// A program in C++ that makes an object of a script class, calls it and reads its fields:
//   kx compile -o order.kxl order.kxs
//   c++ -std=c++17 host.cpp $(pkg-config --cflags --libs kx) -lkxextension && ./a.out
#include <kx/extension.h>

#include <iostream>
#include <memory>

namespace {

// Ends the session, and with it all its objects.
struct Release {
  void operator()(IKX_Session* s) const { s->Release(); }
};
using Session = std::unique_ptr<IKX_Session, Release>;

// What is made within a frame is freed with it.
class Frame {
 public:
  explicit Frame(IKX_Session& s) : session_(s) { session_.PushLocalFrame(); }
  ~Frame() { session_.PopLocalFrame(); }

 private:
  IKX_Session& session_;
};

// Texts are UTF-16. This is enough for a terminal and plain letters.
std::string plain(const char16_t* text) { return {text, text + std::char_traits<char16_t>::length(text)}; }

// Calls the script `add` of an order. Returns how many pieces that now has, or 0 if the script has thrown something.
int32_t add(IKX_Session& s, KXObject* order, const char16_t* article, int32_t pieces, double price) {
  const Frame frame(s);
  KXClass* const type = s.GetClass(order);
  const KXId method = s.GetMethodID(type, u"add", false, u"", true);
  KXCallInfo call;
  if (method == KX_NO_ID || s.InitCallInfo(type, method, &call) != KXR_OK) return 0;
  call.args->GetAt(0)->SetStringText(article);
  call.args->GetAt(1)->SetLong(pieces);
  call.args->GetAt(2)->SetDouble(price);
  s.InvokeObjectFunction(order, method, &call);
  int32_t ordered = 0;
  if (s.HasExceptionThrown()) {
    KXObject* const thrown = s.GetException();
    const KXId text = s.GetFieldID(s.GetClass(thrown), u"text");
    std::cerr << plain(s.GetString(s.GetStringField(thrown, text))) << "\n";
    s.ClearException();
  } else {
    ordered = call.result->GetLong();
  }
  s.FreeCallInfo(&call);
  return ordered;
}

}  // namespace

int main() {
  const char16_t* const libraries[] = {u"order.kxl"};
  IKX_VM* machine = nullptr;
  IKX_Session* made = nullptr;
  if (KX_GetVM(&machine) != KXR_OK || machine->CreateSession(u"order", libraries, 1, &made) != KXR_OK) {
    std::cerr << "order.kxl can't be run. Has it been compiled?\n";
    return 1;
  }
  const Session session(made);
  const Frame frame(*session);
  KXClass* const type = session->FindClass(session->FindGroup(u"n_order", KXG_USER_OBJECT), u"n_order");
  KXObject* const order = session->NewObject(type);
  add(*session, order, u"bolts", 20, 0.25);
  add(*session, order, u"nuts", 0, 0.10);
  const int32_t pieces = add(*session, order, u"hammer", 1, 12.5);
  const KXId total = session->GetFieldID(type, u"total");
  const std::string price = plain(session->GetDecimalString(session->GetDecimalField(order, total)));
  std::cout << pieces << " pieces for " << price << "\n";
  return 0;
}
