// Type libraries: what is read can be searched, and is written as it was.
#include "platform/com/com.h"

using namespace kx::com;

// The input is laid over a small library, which then gets a fitting checksum: else nothing would come past that.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static constexpr SAFEARRAYBOUND bound{10, 1};
  static constexpr ELEMDESC parameters[] = {{u"a", {VT_CARRAY, VT_USERDEFINED, 0, 1, &bound}}};
  static constexpr FUNCDESC function{u"f", 1, INVOKE_FUNC, 1, parameters};
  static constexpr VARDESC variable{u"v", 2, {VT_I4}};
  static constexpr IMPLDESC bases[] = {{HREF_IDISPATCH, 0}, {0, 0}};
  static constexpr TYPEATTR types[] = {{u"I", u"", {}, TKIND_INTERFACE, 0, 1, &function, 1, &variable},
                                       {u"D", u"", {}, TKIND_DISPATCH, 0, 0, nullptr, 0, nullptr, 2, bases}};
  std::string bytes = type_library_bytes({u"L", u"", {}, 1, 0, 0, 2, types});
  bytes.resize(bytes.size() - 4);
  for (size_t i = 0; i + 3 <= size; i += 3) bytes[(data[i] | data[i + 1] << 8) % bytes.size()] = char(data[i + 2]);
  if (size % 3) bytes.resize(bytes.size() + data[size - 1] - 128);
  uint32_t sum = 2166136261;
  for (const char byte : bytes) sum = (sum ^ uint8_t(byte)) * 16777619;
  bytes.append(reinterpret_cast<char*>(&sum), 4);

  const Ref<ITypeLib> library = read_type_library(bytes);
  if (!library) return 0;
  if (type_library_bytes(*library->GetLibAttr()) != bytes) __builtin_trap();
  Ref<ITypeInfo> type;
  for (uint32_t i = 0; SUCCEEDED(library->GetTypeInfo(i, type.out())); ++i) {
    const OLECHAR* const names[] = {u"f", u"a"};
    DISPID ids[2];
    type->GetIDsOfNames(names, 2, ids);
    type->GetFuncDesc(7, INVOKE_FUNC);
  }
  return 0;
}
