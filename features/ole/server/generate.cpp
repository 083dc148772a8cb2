// The two files that make a script class known: the lines for the registry, and its type library.
#include <deque>

#include "features/ole/server/server.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/text/messages.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx::ole {
namespace {

using Text = std::u16string;

// What GenerateRegFile and GenerateTypeLib answer when they can't write their file.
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

// A key with its unnamed value.
Text key(const Text& path, std::u16string_view value) {
  return Text(message_text(says_key_begin)) + path + u"]\r\n@=" + in_quotes(value);
}
Text heading(int message) { return u"\r\n" + Text(message_text(message)) + u"\r\n"; }
// The file is in UTF-16.
std::string stored(const Text& text) { return {reinterpret_cast<const char*>(text.data()), text.size() * 2}; }

// The functions of a script class, described as a type library has them. The descriptions point into the lists here.
class Interface {
 public:
  Interface(ObThis* s, std::vector<Symbol> symbols) : s_(s), symbols_(std::move(symbols)) {
    for (Symbol& symbol : symbols_) {
      const DISPID id = DISPID(&symbol - symbols_.data());  // the place in the list, by which clients call
      if (symbol.kind == Symbol::function) add_function(symbol, id);
      if (symbol.kind == Symbol::get && symbol.field.readable) add_property(symbol, id);
      if (symbol.kind == Symbol::put && symbol.field.writable) add_property(symbol, id);
    }
  }
  std::vector<FUNCDESC> functions;

 private:
  // The type of a value outside. For an array it is that of the items, except for blobs, which are arrays themselves.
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
      if (symbol.field.bounds->unbounded) bounds = {{.cElements = 0, .lLbound = 1}};
      type = {.vt = VT_CARRAY, .inner = type.vt, .cDims = uint32_t(bounds.size()), .rgbounds = bounds.data()};
    }
    FUNCDESC function{.name = symbol.name.c_str(), .memid = id};
    if (symbol.kind == Symbol::get) {
      function.invkind = INVOKE_PROPERTYGET;
      function.result = {.name = u"", .tdesc = type};
    } else {
      function.invkind = INVOKE_PROPERTYPUT;
      function.cParams = 1;
      function.rgParams = parameters_.emplace_back(1, ELEMDESC{u"", type, PARAMFLAG_FIN}).data();
      function.result = {.name = u"", .tdesc = {.vt = VT_VOID}};
    }
    functions.push_back(function);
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
    // A library has each name once, so further functions of one name get their number after it.
    const auto has_name = [&](const FUNCDESC& other) { return same_name(other.name, symbol.name); };
    if (std::ranges::any_of(functions, has_name)) symbol.name += u"@" + longlong_text(id);
    const OBDATA returned = make_node(/*word=*/0, /*flags=*/0, routine.return_type, routine.group_id);
    functions.push_back({.name = symbol.name.c_str(),
                         .memid = id,
                         .invkind = INVOKE_FUNC,
                         .cParams = uint32_t(parameters.size()),
                         .rgParams = parameters.data(),
                         .result = {u"", {variant_type(returned)}, PARAMFLAG_FRETVAL}});
  }

  ObThis* const s_;
  std::vector<Symbol> symbols_;
  // In deques, since these don't move what is in them when they grow.
  std::deque<std::vector<ELEMDESC>> parameters_;
  std::deque<std::vector<SAFEARRAYBOUND>> bounds_;
};

// The bytes of a type library, which is given without its types. There are three: an interface with the functions,
// which nobody sees; the interface for scripts, which is based on it; and the class. What a type is based on is known
// by a number of the system's, or by its own place among the three.
auto type_library(TLIBATTR library, const GUID& class_guid, const std::vector<FUNCDESC>& functions) {
  constexpr uint16_t hidden_place = 0;
  constexpr uint16_t shown_place = 1;
  const Text hidden = Text(u"I") + library.name;
  const Text shown = Text(u"D") + library.name;
  const IMPLDESC of_hidden[] = {{.hreftype = HREF_IUNKNOWN}};
  const IMPLDESC of_shown[] = {{.hreftype = HREF_IDISPATCH}, {.hreftype = hidden_place}};
  const IMPLDESC of_class[] = {{.hreftype = shown_place, .flags = IMPLTYPEFLAG_FDEFAULT}, {.hreftype = hidden_place}};
  const TYPEATTR types[] = {{.name = hidden.c_str(),
                             .documentation = u"",
                             .guid = com::new_id(),
                             .typekind = TKIND_INTERFACE,
                             .wTypeFlags = TYPEFLAG_FHIDDEN,
                             .cFuncs = uint32_t(functions.size()),
                             .rgFuncs = functions.data(),
                             .cImplTypes = std::size(of_hidden),
                             .rgImplTypes = of_hidden},
                            {.name = shown.c_str(),
                             .documentation = library.documentation,
                             .guid = com::new_id(),
                             .typekind = TKIND_DISPATCH,
                             .cImplTypes = std::size(of_shown),
                             .rgImplTypes = of_shown},
                            {.name = library.name,
                             .documentation = library.documentation,
                             .guid = class_guid,
                             .typekind = TKIND_COCLASS,
                             .cImplTypes = std::size(of_class),
                             .rgImplTypes = of_class}};
  library.cTypes = std::size(types);
  library.rgTypes = types;
  return com::type_library_bytes(library);
}

// The lines of a registration file by which clients find the library of a class.
Text type_library_keys(const TLIBATTR& library, const Text& library_id, const Text& class_id, const Text& file) {
  const Text version = longlong_text(library.wMajorVerNum) + u".0";
  const Text path = u"TypeLib\\" + library_id + u"\\" + version;
  Text text = heading(says_library_heading) + key(u"CLSID\\" + class_id + u"\\TypeLib", library_id);
  // Without a version, clients look for 1.0.
  if (library.wMajorVerNum != 1) text += key(u"CLSID\\" + class_id + u"\\Version", version);
  text += key(path, Text(message_text(says_library_for)) + library.documentation);
  return text + key(path + format_text(u"\\%X", library.lcid) + Text(message_text(says_platform_key)), file);
}

}  // namespace

// The arguments: clsid, classname, progid, major, minor, description, file (`reg_file` in session.cpp).
int32_t Session::GenerateRegFile(std::span<const Variant> given) const {
  const Text id = text_in(given[0]);
  const Text class_name = text_in(given[1]);
  const Text prog_id = text_in(given[2]);
  const Text description = text_in(given[5]);
  GUID class_guid;
  const Text file = text_in(given[6]);
  const Text versioned = prog_id + u"." + longlong_text(given[3].iVal);
  const Text class_path = u"CLSID\\" + id;
  if (file.empty()) return no_file_name;
  if (breaks_line(id + class_name + prog_id + description + libraries_)) return wrong_text;
  if (FAILED(CLSIDFromString(id.c_str(), &class_guid))) return wrong_class_id;
  Text text = u"\uFEFF";  // says that the file is in UTF-16
  text.append(message_text(says_registry_file_begin)).append(prog_id);
  text.append(message_text(says_before_id)).append(id).append(message_text(says_behind_id));
  text += key(prog_id, description) + key(prog_id + u"\\CLSID", id) + key(prog_id + u"\\CurVer", versioned);
  text += key(prog_id + u"\\NotInsertable", u"");
  text += heading(says_version_heading) + key(u"AppID\\" + id, description) + key(versioned, description);
  text += key(versioned + u"\\CLSID", id) + key(versioned + u"\\NotInsertable", u"");
  text += heading(says_class_heading) + key(class_path, description) + u"\"AppID\"=" + in_quotes(id);
  text += key(class_path + u"\\ProgID", versioned) + key(class_path + u"\\VersionIndependentProgID", prog_id);
  text += key(class_path + u"\\InProcServer32", u"kxvm100.dll") + u"\"ThreadingModel\"=" + in_quotes(u"Apartment");
  text += key(class_path + u"\\NotInsertable", u"") + key(class_path + u"\\Programmable", u"");
  text += key(class_path + u"\\Quarvelstone\\ClassName", class_name) +
          key(class_path + u"\\Quarvelstone\\LibraryList", libraries_);
  text += key(class_path + u"\\Quarvelstone\\BinaryType", machine_code_ ? u"MCODE" : u"PCODE");
  if (!replace_file(native_path(file), stored(text))) return not_written;
  return 0;
}

// The arguments (`type_lib` in session.cpp): clsid, classname, progid, locale, major, minor, description, helpcontext,
// helpfile, libid, file, regfile. The last one is the registration file, which exists already and gets the lines for
// the library.
int32_t Session::GenerateTypeLib(std::span<const Variant> given) {
  const Text id = text_in(given[0]);
  const Text name = text_in(given[1]);
  const Text description = text_in(given[6]);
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
      if (!sample.value.object) return S_OK;  // a script has destroyed it
      return sample.value.object->destroy();
    });
  }
  if (!interface) return no_instance;

  const TLIBATTR library{.name = name.c_str(),
                         .documentation = description.c_str(),
                         .guid = library_guid,
                         .wMajorVerNum = given[4].uiVal,
                         .wMinorVerNum = 0,
                         .lcid = given[3].ulVal,
                         .helpfile = help.c_str(),
                         .helpcontext = given[7].ulVal};
  if (!replace_file(native_path(file), type_library(library, class_guid, interface->functions))) return not_saved;
  const std::optional<std::string> before = read_whole_file(registry_file);
  const std::string keys = stored(type_library_keys(library, library_id, id, file));
  if (!before || !replace_file(registry_file, *before + keys)) return no_registry_file;
  return 0;
}

}  // namespace kx::ole
