// The same by names and reference-counted objects:
//   c++ -std=c++17 model.cpp $(pkg-config --cflags --libs kx) -lkxmodel && ./a.out
#include <kx/object_model.h>

#include <iostream>

int main() {
  KXIString *libraries = nullptr, *class_name = nullptr, *method = nullptr, *text = nullptr;
  KXISession* session = nullptr;
  KXIInstance* instance = nullptr;
  KXIValue *value = nullptr, *result = nullptr;
  KXIArgument* argument = nullptr;
  CreateKXIString(u"shop.kxl", &libraries);
  CreateKXIString(u"n_order", &class_name);
  CreateKXIString(u"add", &method);

  CreateKXISession(nullptr, libraries, true, nullptr, &session);  // a KXIString: "shop.kxl;more.kxl"
  session->CreateInstanceByName(class_name, &instance);
  CreateKXIValue(KXI_LONG, session, &value);
  value->SetLong(2);
  CreateKXIArgument(value, KXI_BY_VALUE, &argument);
  KXIArgument* const arguments[] = {argument, argument};
  KXIException* exception = nullptr;  // each call needs an empty one
  if (instance->InvokeByName(method, arguments, 2, &result, &exception, nullptr) < 0 && !exception)
    KXUtil_GetErrorInfo(&text, nullptr);  // the script has failed

  int32_t total = 0;
  if (result) result->GetLong(&total);
  std::cout << total << "\n";
  KXIUnknown* const all[] = {text, exception, result, argument, value, instance, method, class_name, libraries};
  for (KXIUnknown* one : all) {
    if (one) one->Release();
  }
  session->Release();
}
