// Exceptions on their way to a caller, and what becomes of them there.
#include <algorithm>
#include <iterator>

#include "features/components/marshal/items.h"
#include "platform/text/errors.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/typedef/ids/runtimeerror.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

namespace types = ids::type;

namespace {

constexpr char runtime_error_id[] = "IDL:NYX/KXUserException:1.0";

struct SystemException {
  std::u16string_view name, class_name;
};
// By status, from 2 on.
constexpr SystemException system_exceptions[] = {{u"BAD_CONTEXT", u"corbabadcontext"},
                                                 {u"BAD_INV_ORDER", u"corbabadinvorder"},
                                                 {u"BAD_PARAM", u"corbabadparam"},
                                                 {u"BAD_OPERATION", u"corbabadoperation"},
                                                 {u"BAD_TYPECODE", u"corbabadtypecode"},
                                                 {u"COMM_FAILURE", u"corbacommfailure"},
                                                 {u"DATA_CONVERSION", u"corbadataconversion"},
                                                 {u"FREE_MEM", u"corbafreemem"},
                                                 {u"IMP_LIMIT", u"corbaimplimit"},
                                                 {u"INTERNAL", u"corbainternal"},
                                                 {u"INTF_REPOS", u"corbaintfrepos"},
                                                 {u"INV_FLAG", u"corbainvflag"},
                                                 {u"INV_IDENT", u"corbainvident"},
                                                 {u"INV_OBJREF", u"corbainvobjref"},
                                                 {u"INVALID_TRANSACTION", u"corbainvalidtransaction"},
                                                 {u"INITIALIZE", u"corbainitialize"},
                                                 {u"MARSHAL", u"corbamarshal"},
                                                 {u"NO_IMPLEMENT", u"corbanoimplement"},
                                                 {u"NO_MEMORY", u"corbanomemory"},
                                                 {u"NO_RESOURCES", u"corbanoresources"},
                                                 {u"NO_RESPONSE", u"corbanoresponse"},
                                                 {u"NO_PERMISSION", u"corbanopermission"},
                                                 {u"OBJ_ADAPTER", u"corbaobjadapter"},
                                                 {u"OBJECT_NOT_EXIST", u"corbaobjectnotexist"},
                                                 {u"PERSIST_STORE", u"corbapersiststore"},
                                                 {u"TRANSACTION_REQUIRED", u"corbatransactionrequired"},
                                                 {u"TRANSACTION_ROLLEDBACK", u"corbatransactionrolledback"},
                                                 {u"TRANSIENT", u"corbatransient"},
                                                 {u"UNKNOWN", u"corbaunknown"}};
static_assert(std::size(system_exceptions) == orb::unknown - 1);

orb::Status status_of_class(std::u16string_view class_name) {
  for (uint32_t i = 0; i < std::size(system_exceptions); ++i)
    if (same_name(class_name, system_exceptions[i].class_name)) return orb::Status(i + 2);
  return orb::unknown;
}

bool descends(ObThis* s, OB_OBJECT_BASE& object, uint16_t built_in) {
  return object_is_a(s, &object, class_handle(s->typedef_group_id, built_in));
}

// ---- A runtime error is one text: its own, which may hold any character, and five fields that can't hold a ";"

ErrorStruct split_error(ObThis* s, std::u16string_view message) {
  std::u16string_view fields[6];
  if (message.ends_with(u';')) message.remove_suffix(1);
  for (size_t i = 6; --i;) {
    const size_t at = message.rfind(u';');
    if (at == message.npos) break;
    fields[i] = message.substr(at + 1);
    message = message.substr(0, at);
  }
  const auto number = [](std::u16string_view text) { return std::atoi(to_utf8(text).c_str()); };
  ErrorStruct e;
  e.session = s;
  e.text = message;
  e.number = int16_t(number(fields[1]));
  e.line = uint16_t(number(fields[2]));
  e.group_name = fields[3];
  e.class_name = fields[4];
  e.routine_name = fields[5];
  return e;
}

// ---- Exceptions of the application or of a foreign interface

// Of "IDL:Bank/Overdrawn:1.0": "Bank/Overdrawn".
std::u16string path_in(std::u16string_view id) {
  const size_t begin = id.find(u':'), end = id.rfind(u':');
  return std::u16string(begin == id.npos || end <= begin ? id : id.substr(begin + 1, end - begin - 1));
}

// Only what can be thrown: the other side has chosen the name.
ClassPlace exception_class(ObThis* s, std::u16string_view name) {
  const ClassPlace type = ob_find_class(s, ob_get_class_from_name(s, name));
  const ClassPlace throwable = ob_find_class(s, class_handle(s->typedef_group_id, types::throwable));
  return type.is_object() && ob_is_an_ancestor(s, type, throwable) ? type : ClassPlace();
}

// The field with which the members begin: foreign exceptions have none for the text that all exceptions have here.
uint32_t first_member(ObThis* s, const ClassPlace& type, std::u16string_view path,
                      const std::function<bool()>& is_script) {
  constexpr uint32_t with_text = ids::throwable::text, without_text = with_text + 1;
  const auto has = [&](std::u16string_view field) { return bool(ob_type_field_search(s, type, field)); };
  if (has(u"has_text_field")) return with_text;
  if (has(u"has_no_text_field")) return without_text;
  const ClassPlace foreign = ob_find_class(s, class_handle(s->typedef_group_id, types::corbauserexception));
  if (!ob_is_an_ancestor(s, type, foreign)) return with_text;
  if (std::ranges::count(path, u'/') > 1) return without_text;
  return is_script() ? with_text : without_text;
}

}  // namespace

void write_runtime_error(orb::Stream& to, const ErrorStruct& e) {
  const auto field = [](std::u16string_view text) { return (text.empty() ? u" " : std::u16string(text)) + u";"; };
  to.begin_user_exception(runtime_error_id);
  to.put(to_utf8(e.text + u";" + to_utf16(std::to_string(e.number) + ";" + std::to_string(e.line) + ";") +
                 field(e.group_name) + field(e.class_name) + field(e.routine_name)));
}

void write_exception(ObThis* s, orb::Stream& to, OB_OBJECT_BASE& exception, std::u16string_view package) {
  namespace field = ids::runtimeerror;
  if (descends(s, exception, types::corbasystemexception)) return to.fail(status_of_class(exception.getClassName()));
  if (descends(s, exception, types::runtimeerror)) {
    ErrorStruct e;
    e.text = ob_get_string_field(&exception, field::text);
    e.number = int16_t(ob_get_long_field(&exception, field::number));
    e.line = uint16_t(ob_get_long_field(&exception, field::line));
    e.group_name = ob_get_string_field(&exception, field::objectname);
    e.class_name = ob_get_string_field(&exception, field::class_);
    e.routine_name = ob_get_string_field(&exception, field::routinename);
    return write_runtime_error(to, e);
  }
  to.begin_user_exception("IDL:" + to_utf8(package) + "/" + to_utf8(exception.getClassName()) + ":1.0");
  if (ComponentValueWriter(s, to).write_fields(exception, field::text)) return;
  to.fail(orb::marshal);  // a member that can't travel
}

ReceivedException read_exception(ObThis* s, orb::Stream& from, Arrivals& arrivals,
                                 const std::shared_ptr<ComponentLink>& link, const std::function<bool()>& is_script) {
  if (from.status != orb::user_exception) {
    const uint32_t status = std::clamp<uint32_t>(from.status, 2, orb::unknown);
    const SystemException& known = system_exceptions[status - 2];
    const std::u16string name = u"CORBA_" + std::u16string(known.name);
    return {_rt_build_error_struct(s, err_system_exception, name), std::u16string(known.class_name)};
  }
  const std::u16string id = to_utf16(from.exception_id);
  if (to_lower(id).find(u"kxuserexception") != id.npos) return {split_error(s, to_utf16(from.get<std::string>()))};
  ReceivedException received{_rt_build_error_struct(s, err_user_exception, id)};
  const std::u16string path = path_in(id);
  std::u16string joined = path;
  std::ranges::replace(joined, u'/', u'_');
  ClassPlace type = exception_class(s, joined);
  if (!type) type = exception_class(s, path.substr(path.rfind(u'/') + 1));
  if (!type) return received;
  OB_OBJECT_BASE* const object = arrivals.keep(ob_create_object(s, type.handle()));
  if (object &&
      ComponentValueReader(s, from, arrivals, link).read_fields(*object, first_member(s, type, path, is_script)))
    received.object = object;
  return received;
}

void ReceivedException::raise(ObThis* s) const {
  if (!object) return void(rt_error_using_struct(s, error, class_name));
  object->stacked = true;
  s->engine.pending_exception = object;
}

}  // namespace kx
