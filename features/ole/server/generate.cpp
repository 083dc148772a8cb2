// The two files that make a script class known: the lines for the registry, and its type library.
#include <deque>

#include "features/ole/server/server.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx::ole {
namespace {

using Text = std::u16string;

// What both functions answer when they can't write their file.
enum Failure {
  no_file_name = -2,
  not_written = -3,
  wrong_text = -4,
  wrong_library_id = -6,
  not_saved = -13,
  no_instance = -14,
  wrong_class_id = -18,
  no_registry_file = -36
};

Text text_in(const Variant& argument) { return Text(com::text_of(argument.bstrVal)); }

// In a registration file, a text with a control character would end its line, and what follows would be a key of its
// own.
bool breaks_line(std::u16string_view text) {
  return std::ranges::any_of(text, [](char16_t c) { return c < u' '; });
}

Text in_quotes(std::u16string_view text) {
  Text result = u"\"";
  for (const char16_t c : text) {
    if (c == u'"' || c == u'\\') result += u'\\';
    result += c;
  }
  return result + u"\"\r\n";
}

// A key with its unnamed value. The message is the beginning of such a line, up to the path.
Text key(const Text& path, std::u16string_view value) {
  return Text(message_text(8050)) + path + u"]\r\n@=" + in_quotes(value);
}
Text heading(int message) { return u"\r\n" + Text(message_text(message)) + u"\r\n"; }
// The file is in UTF-16.
std::string stored(const Text& text) { return {reinterpret_cast<const char*>(text.data()), text.size() * 2}; }

// The functions of a class's interface. The tables point into the lists here.
class Interface {
 public:
  Interface(ObThis* s, std::vector<Symbol> symbols) : s_(s), symbols_(std::move(symbols)) {
    for (Symbol& symbol : symbols_) {
      const DISPID id = DISPID(&symbol - symbols_.data());
      if (symbol.kind == Symbol::function) add_function(symbol, id);
      if (symbol.kind == Symbol::get && symbol.field.readable) add_property(symbol, id);
      if (symbol.kind == Symbol::put && symbol.field.writable) add_property(symbol, id);
    }
  }
  std::vector<FUNCDESC> functions;

 private:
  VARTYPE variant_type(const OBDATA& declared) const {
    if (declared.type == type_void) return VT_VOID;
    if (declared.type == type_blob) return declared.is_array() ? VT_VARIANT : VT_ARRAY | VT_UI1;
    if (!declared.is_class()) return KXOLE_TypeToVarType(declared.type);
    const bool enumerated = ot_type_node_flags(s_, class_handle(declared.group, declared.type)) & flag_enumerated;
    return enumerated ? VT_I2 : VT_DISPATCH;
  }

  // A property that can be read and written is two functions in a type library.
  void add_property(const Symbol& symbol, DISPID id) {
    TYPEDESC type{variant_type(symbol.field.value)};
    if (symbol.field.bounds) {
      std::vector<SAFEARRAYBOUND>& bounds = bounds_.emplace_back();
      for (const ArrayBound& bound : symbol.field.bounds->bounds)
        bounds.push_back({uint32_t(bound.extent()), bound.lower});
      if (symbol.field.bounds->unbounded) bounds = {{0, 1}};
      type = {VT_CARRAY, type.vt, 0, uint32_t(bounds.size()), bounds.data()};
    }
    if (symbol.kind == Symbol::get)
      return functions.push_back({symbol.name.c_str(), id, INVOKE_PROPERTYGET, 0, nullptr, {u"", type}});
    const ELEMDESC* const value = parameters_.emplace_back(1, ELEMDESC{u"", type, PARAMFLAG_FIN}).data();
    functions.push_back({symbol.name.c_str(), id, INVOKE_PROPERTYPUT, 1, value, {u"", {VT_VOID}}});
  }

  // A `ref` parameter is a pointer, through which the client gets the value back.
  void add_function(Symbol& symbol, DISPID id) {
    const RT_ROUTINE_INFO& routine = symbol.routine;
    std::vector<ELEMDESC>& parameters = parameters_.emplace_back();
    for (const OBDATA& declared : routine.arguments) {
      VARTYPE type = variant_type(declared);
      if (declared.is_array()) type |= VT_ARRAY;
      const OLECHAR* const name = routine.argument_names[parameters.size()].c_str();
      if (declared.is_reference()) parameters.push_back({name, {VT_PTR, type}, PARAMFLAG_FIN | PARAMFLAG_FOUT});
      else parameters.push_back({name, {type}, PARAMFLAG_FIN});
    }
    // A library has each name once, so further functions of one name get their number behind it.
    const auto has_name = [&](const FUNCDESC& other) { return same_name(other.name, symbol.name); };
    if (std::ranges::any_of(functions, has_name)) symbol.name += u"@" + longlong_text(id);
    const TYPEDESC result{variant_type(make_node(0, 0, routine.return_type, routine.group_id))};
    functions.push_back({symbol.name.c_str(),
                         id,
                         INVOKE_FUNC,
                         uint32_t(parameters.size()),
                         parameters.data(),
                         {u"", result, PARAMFLAG_FRETVAL}});
  }

  ObThis* const s_;
  std::vector<Symbol> symbols_;
  // In deques, which don't move what is in them.
  std::deque<std::vector<ELEMDESC>> parameters_;
  std::deque<std::vector<SAFEARRAYBOUND>> bounds_;
};

}  // namespace

// The arguments have the order that session.cpp declares under `reg_file`.
int32_t Session::GenerateRegFile(std::span<const Variant> given) const {
  const Text id = text_in(given[0]);
  const Text class_name = text_in(given[1]);
  const Text name = text_in(given[2]);
  const Text description = text_in(given[5]);
  GUID class_guid;
  const Text file = text_in(given[6]);
  const Text versioned = name + u"." + longlong_text(given[3].iVal);
  const Text own = u"CLSID\\" + id;
  if (file.empty()) return no_file_name;
  if (breaks_line(id + class_name + name + description + libraries_)) return wrong_text;
  if (FAILED(CLSIDFromString(id.c_str(), &class_guid))) return wrong_class_id;
  Text text = u"\uFEFF";
  text.append(message_text(8045)).append(name).append(message_text(8046)).append(id).append(message_text(8047));
  text += key(name, description) + key(name + u"\\CLSID", id) + key(name + u"\\CurVer", versioned);
  text += key(name + u"\\NotInsertable", u"");
  text += heading(8048) + key(u"AppID\\" + id, description) + key(versioned, description);
  text += key(versioned + u"\\CLSID", id) + key(versioned + u"\\NotInsertable", u"");
  text += heading(8049) + key(own, description) + u"\"AppID\"=" + in_quotes(id);
  text += key(own + u"\\ProgID", versioned) + key(own + u"\\VersionIndependentProgID", name);
  text += key(own + u"\\InProcServer32", u"kxvm100.dll") + u"\"ThreadingModel\"=" + in_quotes(u"Apartment");
  text += key(own + u"\\NotInsertable", u"") + key(own + u"\\Programmable", u"");
  text += key(own + u"\\Quarvelstone\\ClassName", class_name) + key(own + u"\\Quarvelstone\\LibraryList", libraries_);
  text += key(own + u"\\Quarvelstone\\BinaryType", machine_code_ ? u"MCODE" : u"PCODE");
  if (!replace_file(native_path(file), stored(text))) return not_written;
  return 0;
}

// The arguments have the order that session.cpp declares under `type_lib`. The registration file exists already, and
// gets the lines for the library.
int32_t Session::GenerateTypeLib(std::span<const Variant> given) {
  const Text id = text_in(given[0]);
  const Text name = text_in(given[1]);
  const uint32_t locale = given[3].ulVal;
  const uint16_t major_version = given[4].uiVal;
  const Text description = text_in(given[6]);
  const uint32_t help_context = given[7].ulVal;
  const Text help = text_in(given[8]);
  const Text library_id = text_in(given[9]);
  const Text file = text_in(given[10]);
  const std::string registry_file = native_path(text_in(given[11]));
  GUID class_guid;
  GUID library_guid;
  if (file.empty()) return no_file_name;
  if (breaks_line(description + file)) return wrong_text;
  if (FAILED(CLSIDFromString(library_id.c_str(), &library_guid))) return wrong_library_id;
  if (FAILED(CLSIDFromString(id.c_str(), &class_guid))) return wrong_class_id;

  // Only an object tells its functions, so one is made for a moment.
  std::optional<Interface> interface;
  if (StartRuntime()) {
    run([&]() -> HRESULT {
      const KeptValue sample(runtime_, create(name));
      if (!sample.value.object) return S_OK;
      interface.emplace(runtime_, BuildSymbolTable(runtime_, sample.value.object));
      if (!sample.value.object) return S_OK;
      return sample.value.object->destroy(true);
    });
  }
  if (!interface) return no_instance;

  // Three types: the functions as an interface that nobody sees, the one for scripts that is based on it, and the
  // class.
  const Text hidden = u"I" + name;
  const Text shown = u"D" + name;
  const IMPLDESC of_hidden[] = {{HREF_IUNKNOWN, 0}};
  const IMPLDESC of_shown[] = {{HREF_IDISPATCH, 0}, {0, 0}};
  const IMPLDESC of_class[] = {{1, IMPLTYPEFLAG_FDEFAULT}, {0, 0}};
  const TYPEATTR types[] = {
      {hidden.c_str(), u"", com::new_id(), TKIND_INTERFACE, TYPEFLAG_FHIDDEN, uint32_t(interface->functions.size()),
       interface->functions.data(), 0, nullptr, 1, of_hidden},
      {shown.c_str(), description.c_str(), com::new_id(), TKIND_DISPATCH, 0, 0, nullptr, 0, nullptr, 2, of_shown},
      {name.c_str(), description.c_str(), class_guid, TKIND_COCLASS, 0, 0, nullptr, 0, nullptr, 2, of_class}};
  const TLIBATTR library{name.c_str(), description.c_str(), library_guid, major_version, 0, locale, 3,
                         types,        help.c_str(),        help_context};
  if (!replace_file(native_path(file), com::type_library_bytes(library))) return not_saved;

  const Text version = longlong_text(given[4].iVal) + u".0";
  const Text own = u"TypeLib\\" + library_id + u"\\" + version;
  Text text = heading(8065) + key(u"CLSID\\" + id + u"\\TypeLib", library_id);
  if (major_version != 1) text += key(u"CLSID\\" + id + u"\\Version", version);  // without it, clients look for 1.0
  text += key(own, Text(message_text(8067)) + description);
  text += key(own + format_text(u"\\%X", locale) + Text(message_text(8068)), file);
  const std::optional<std::string> before = read_whole_file(registry_file);
  if (!before || !replace_file(registry_file, *before + stored(text))) return no_registry_file;
  return 0;
}

}  // namespace kx::ole
