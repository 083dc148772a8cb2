// The shortest host in C++ that makes an object and calls it:
//   c++ -std=c++17 short.cpp $(pkg-config --cflags --libs kx) -lkxextension && ./a.out
#include <kx/extension.h>

#include <iostream>

int main() {
  IKX_VM* vm;
  IKX_Session* s;
  const char16_t* libraries[] = {u"shop.kxl"};
  KX_GetVM(&vm);
  if (vm->CreateSession(nullptr, libraries, 1, &s) != KXR_OK) return 1;  // or RunApplication, which runs `open`

  s->PushLocalFrame();
  KXClass* type = s->FindClass(s->FindGroup(u"n_order", KXG_USER_OBJECT), u"n_order");
  KXId add = s->GetMethodID(type, u"add", false, u"", true);
  KXCallInfo call;
  s->InitCallInfo(type, add, &call);
  call.args->GetAt(0)->SetLong(2);
  call.args->GetAt(1)->SetLong(12);
  s->InvokeObjectFunction(s->NewObject(type), add, &call);
  if (s->HasExceptionThrown()) s->ClearException();
  else std::cout << call.result->GetLong() << "\n";
  s->FreeCallInfo(&call);
  s->PopLocalFrame();

  while (s->ProcessMessage()) {}  // posted calls, timers, windows
  s->Release();                   // ends the session; the event `close` is the host's to trigger
}
