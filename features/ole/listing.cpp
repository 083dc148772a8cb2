// The members of a class as its type library tells them, in the words of scripts.
#include "features/ole/ole.h"
#include "platform/com/embedding/embedding.h"
#include "platform/text/messages.h"
#include "runtime/build/compile.h"

namespace kx::ole {
namespace {

using Each = std::function<void(const std::u16string&)>;  // gets one line after the other

// Looks behind aliases, and puts what they stand for into `type`. If that is a type of the library, the answer is its
// description; for a simple type it is null. An alias stands only for a type before it in the library, so the loop
// ends.
const TYPEATTR* named_type(const TLIBATTR& library, TYPEDESC& type) {
  while (type.vt == VT_USERDEFINED && type.hreftype < library.cTypes) {
    const TYPEATTR& named = library.rgTypes[type.hreftype];
    if (named.typekind != TKIND_ALIAS) return &named;
    type = named.tdescAlias;
  }
  return nullptr;
}

// The message that names a VT_ code; `named` is the library's type that is meant, if it isn't a simple one. The lists
// call VT_INT "int", as they call VT_I2. Only script_type() tells that a script needs a long for a VT_INT.
int text_of_type(int type, const TYPEATTR* named) {
  switch (type) {
    case VT_NULL:
    case VT_VARIANT: return says_any;
    case VT_I2: return says_int;
    case VT_UI2: return says_uint;
    case VT_ERROR: return says_long;
    case VT_DISPATCH: return says_oleobject_type;
    case VT_USERDEFINED: return named && named->typekind == TKIND_ENUM ? says_int : says_oleobject_type;
    default: return type <= VT_LPWSTR ? says_empty_type + type : says_unknown_type;  // in the order of the codes
  }
}

// "REF LONG" or "STRING[]", in the words of the messages; empty for no type at all.
std::u16string KXOLE_TypeDescAsString(const TLIBATTR& library, TYPEDESC type) {
  const TYPEATTR* named = named_type(library, type);
  const bool is_pointer = type.vt == VT_PTR;
  const bool is_reference = is_pointer || type.vt & VT_BYREF;
  const bool is_array = type.vt == VT_SAFEARRAY || type.vt == VT_CARRAY;
  if (is_pointer) {
    const bool is_text = type.inner == VT_UI1 || type.inner == VT_I1;  // a pointer to characters
    if (is_text) return std::u16string(message_text(says_string));
    if (type.inner == VT_VOID) return std::u16string(message_text(says_long));
  }
  if (is_pointer || is_array) {  // `inner` is the type to which it points, or that of its items
    type.vt = type.inner;
    named = named_type(library, type);
  }
  const int base = type.vt & VT_TYPEMASK;
  if (base == VT_VOID) return {};
  const std::u16string_view name = message_text(text_of_type(base, named));
  const bool has_items = is_array || type.vt & VT_ARRAY;
  std::u16string text;
  if (is_reference) text += u"REF ";
  text += name;
  if (has_items) text += u"[]";
  return text;
}

// "RESULT NAME(TYPE PARAMETER, ...)"; a property has no list of parameters.
std::u16string function_line(const TLIBATTR& library, const FUNCDESC& function, bool with_list) {
  std::u16string line = KXOLE_TypeDescAsString(library, function.result.tdesc);
  if (line.starts_with(u"REF ")) line = message_text(says_long);  // a pointer that is returned is listed as a number
  if (!line.empty()) line += u' ';
  line += function.name;
  if (with_list) line += u'(';
  for (uint32_t i = 0; i < function.cParams; ++i) {
    const ELEMDESC& parameter = function.rgParams[i];
    if (i > 0) line += u", ";
    line += KXOLE_TypeDescAsString(library, parameter.tdesc);
    if (*parameter.name) line.append(u" ").append(parameter.name);
  }
  if (with_list) line += u')';
  return line;
}

// ---- Events as a script would declare them

// A name that an olecustomcontrol has for a member of its own, or that is a word of the language, gets a prefix.
std::u16string KXROI_ConvertIfKeyWord(const std::u16string& name) {
  static constexpr std::u16string_view taken[] = {u"taborder",
                                                  u"dragicon",
                                                  u"dragauto",
                                                  u"bringtotop",
                                                  u"hscrollbar",
                                                  u"vscrollbar",
                                                  u"border",
                                                  u"objecttype",
                                                  u"control",
                                                  u"pointer",
                                                  u"classname",
                                                  u"libraryname",
                                                  u"style",
                                                  u"unitsperline",
                                                  u"linesperpage",
                                                  u"unitspercolumn",
                                                  u"columnsperpage",
                                                  u"borderstyle",
                                                  u"x",
                                                  u"y",
                                                  u"width",
                                                  u"height",
                                                  u"enabled",
                                                  u"visible",
                                                  u"clicked",
                                                  u"error",
                                                  u"externalexception",
                                                  u"propertychanged",
                                                  u"propertyrequestedit",
                                                  u"datachange"};
  const CompilerEntries* const compiler = load_compiler();
  const bool clashes = std::ranges::any_of(taken, [&](std::u16string_view word) { return same_name(word, name); });
  const bool is_reserved = compiler && compiler->is_word_reserved(name);
  if (!clashes && !is_reserved) return name;
  return std::u16string(message_text(says_member_prefix)) + name;
}

std::u16string_view script_type(VARTYPE type) {
  switch (type) {
    case VT_I2: return u"int";
    case VT_I4:
    case VT_INT:
    case VT_ERROR: return u"long";
    case VT_R4: return u"real";
    case VT_R8:
    case VT_CY: return u"double";
    case VT_DATE: return u"datetime";
    case VT_BSTR: return u"string";
    case VT_BOOL: return u"boolean";
    case VT_UI1: return u"char";
    case VT_UI2: return u"uint";
    case VT_UI4:
    case VT_UINT: return u"ulong";
    case VT_I8: return u"longlong";
    case VT_DISPATCH:
    case VT_UNKNOWN: return u"oleobject";
    default: return u"any";
  }
}

// "event NAME(ref long ROWS, string a2)". Parameters without a name are numbered.
std::u16string KXOLE_DeclareTypeInfoEvent(const TLIBATTR& library, const FUNCDESC& event) {
  std::u16string line = u"event " + KXROI_ConvertIfKeyWord(event.name) + u"(";
  for (uint32_t i = 0; i < event.cParams; ++i) {
    const ELEMDESC& parameter = event.rgParams[i];
    const ParameterType type = parameter_type(library, parameter.tdesc);
    if (i > 0) line += u", ";
    if (type.is_reference) line += u"ref ";
    line.append(script_type(type.type)).append(u" ");
    if (*parameter.name) line += KXROI_ConvertIfKeyWord(parameter.name);
    else line += format_text(u"a%i", i + 1);
  }
  return line + u")";
}

// Properties with subscripts are listed among the functions, for scripts call them in the same way.
bool is_listed(const FUNCDESC& member, int32_t kind) {
  if (member.wFuncFlags & FUNCFLAG_FHIDDEN) return false;
  const bool gets = member.invkind == INVOKE_PROPERTYGET;
  const uint32_t without_subscripts = gets ? 0 : 1;  // the function that sets a property also takes the new value
  const bool has_subscripts = member.cParams > without_subscripts;
  if (kind == KXOLE_PROPERTIES) return gets && !has_subscripts;
  if (member.invkind == INVOKE_FUNC) return true;
  return kind == KXOLE_FUNCTIONS && has_subscripts;
}

// Hidden events are declared, too. Below a property whose type is an enumeration, there is a line for each of its
// values.
void KXOLE_EnumTypeInfoText(const TLIBATTR& library, const TYPEATTR& type, int32_t kind, const Each& each) {
  for (const FUNCDESC& member : std::span(type.rgFuncs, type.cFuncs)) {
    if (kind == KXOLE_EVENT_DECLARATIONS) each(KXOLE_DeclareTypeInfoEvent(library, member));
    else if (is_listed(member, kind)) each(function_line(library, member, kind != KXOLE_PROPERTIES));
  }
  if (kind != KXOLE_PROPERTIES) return;
  for (VARDESC variable : std::span(type.rgVars, type.cVars)) {
    if (variable.wVarFlags & VARFLAG_FHIDDEN || *variable.name == u'_') continue;
    each(KXOLE_TypeDescAsString(library, variable.tdesc) + u" " + variable.name);
    const TYPEATTR* const values = named_type(library, variable.tdesc);
    if (!values || values->typekind != TKIND_ENUM) continue;
    for (uint32_t i = 0; i < values->cVars; ++i) each(format_text(u"enum %i -- %s", i, values->rgVars[i].name));
  }
}

// Controls seldom have a registered type library, so this makes a control of the class, and asks it.
bool ask_for_description(const CLSID& id, Ref<ITypeLib>& library, Ref<ITypeInfo>& type) {
  com::run_component([&] {
    Ref<IProvideClassInfo> control;
    const HRESULT made = CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IProvideClassInfo::iid, control.out_any());
    if (FAILED(made) || !control) return;
    if (FAILED(control->GetClassInfo(type.out())) || !type) return;
    type->GetContainingTypeLib(library.out());
  });
  return library && library->GetLibAttr();
}

}  // namespace

ParameterType parameter_type(const TLIBATTR& library, TYPEDESC given) {
  const TYPEATTR* named = named_type(library, given);
  const bool is_pointer = given.vt == VT_PTR;
  const bool is_reference = is_pointer || given.vt & VT_BYREF;
  if (is_pointer) {
    given.vt = given.inner;
    named = named_type(library, given);
  }
  auto type = VARTYPE(given.vt & ~VT_BYREF);
  if (type == VT_USERDEFINED) type = named && named->typekind == TKIND_ENUM ? VT_I4 : VT_DISPATCH;
  return {type, is_reference};
}

}  // namespace kx::ole

int32_t KXOLE_EnumTypeInfoOfCLSID(const CLSID* id, int32_t kind, void (*each)(const OLECHAR*, void*), void* context) {
  using namespace kx;
  constexpr int32_t none_registered = -4150;
  constexpr int32_t not_loaded = -4151;
  constexpr int32_t class_not_described = -4152;
  com::Ref<ITypeLib> library;
  com::Ref<ITypeInfo> type;
  if (!id || !each || kind < KXOLE_FUNCTIONS || kind > KXOLE_EVENT_DECLARATIONS) return -1;
  if (!com::class_value(com::class_key(*id) + u"\\TypeLib")) {
    if (!ole::ask_for_description(*id, library, type)) return none_registered;
  } else {
    if (FAILED(com::load_type_library_of(*id, library.out()))) return not_loaded;
    if (FAILED(library->GetTypeInfoOfGuid(id, type.out()))) return class_not_described;
  }
  // A class offers some of its interfaces to callers: their members are its functions and properties. The class itself
  // calls the other interfaces: their members are its events.
  const TLIBATTR& library_types = *library->GetLibAttr();
  const TYPEATTR& described_class = *type->GetTypeAttr();
  // The events are taken from the default one of the interfaces that the class itself calls.
  constexpr uint16_t event_flags = IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE;
  const bool wants_events = kind == KXOLE_EVENTS || kind == KXOLE_EVENT_DECLARATIONS;
  const auto tell = [&](const std::u16string& line) { each(line.c_str(), context); };
  for (const IMPLDESC& listed : std::span(described_class.rgImplTypes, described_class.cImplTypes)) {
    const bool has_events = (listed.flags & event_flags) == event_flags;
    if (has_events != wants_events || listed.hreftype >= library_types.cTypes) continue;
    ole::KXOLE_EnumTypeInfoText(library_types, library_types.rgTypes[listed.hreftype], kind, tell);
  }
  return 0;
}
