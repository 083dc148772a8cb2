// Exceptions on their way to a caller, and what becomes of them there.
#include <algorithm>
#include <iterator>

#include "features/components/marshal/items.h"
#include "platform/text/errors.h"
#include "platform/text/messages.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/typedef/ids/runtimeerror.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

namespace types = ids::type;  // the numbers of built-in classes

namespace {

// A runtime error travels as an exception with this name, which clients know.
constexpr char runtime_error_id[] = "IDL:NYX/KXUserException:1.0";

// A failure of the call itself: the ORB's status, CORBA's name, and the built-in class that scripts catch.
struct SystemException {
  orb::Status status;
  std::u16string_view name;
  std::u16string_view class_name;
};
constexpr SystemException system_exceptions[] = {
    {orb::bad_context, u"BAD_CONTEXT", u"corbabadcontext"},
    {orb::bad_inv_order, u"BAD_INV_ORDER", u"corbabadinvorder"},
    {orb::bad_param, u"BAD_PARAM", u"corbabadparam"},
    {orb::bad_operation, u"BAD_OPERATION", u"corbabadoperation"},
    {orb::bad_typecode, u"BAD_TYPECODE", u"corbabadtypecode"},
    {orb::comm_failure, u"COMM_FAILURE", u"corbacommfailure"},
    {orb::data_conversion, u"DATA_CONVERSION", u"corbadataconversion"},
    {orb::free_mem, u"FREE_MEM", u"corbafreemem"},
    {orb::imp_limit, u"IMP_LIMIT", u"corbaimplimit"},
    {orb::internal, u"INTERNAL", u"corbainternal"},
    {orb::intf_repos, u"INTF_REPOS", u"corbaintfrepos"},
    {orb::inv_flag, u"INV_FLAG", u"corbainvflag"},
    {orb::inv_ident, u"INV_IDENT", u"corbainvident"},
    {orb::inv_objref, u"INV_OBJREF", u"corbainvobjref"},
    {orb::invalid_transaction, u"INVALID_TRANSACTION", u"corbainvalidtransaction"},
    {orb::initialize, u"INITIALIZE", u"corbainitialize"},
    {orb::marshal, u"MARSHAL", u"corbamarshal"},
    {orb::no_implement, u"NO_IMPLEMENT", u"corbanoimplement"},
    {orb::no_memory, u"NO_MEMORY", u"corbanomemory"},
    {orb::no_resources, u"NO_RESOURCES", u"corbanoresources"},
    {orb::no_response, u"NO_RESPONSE", u"corbanoresponse"},
    {orb::no_permission, u"NO_PERMISSION", u"corbanopermission"},
    {orb::obj_adapter, u"OBJ_ADAPTER", u"corbaobjadapter"},
    {orb::object_not_exist, u"OBJECT_NOT_EXIST", u"corbaobjectnotexist"},
    {orb::persist_store, u"PERSIST_STORE", u"corbapersiststore"},
    {orb::transaction_required, u"TRANSACTION_REQUIRED", u"corbatransactionrequired"},
    {orb::transaction_rolledback, u"TRANSACTION_ROLLEDBACK", u"corbatransactionrolledback"},
    {orb::transient, u"TRANSIENT", u"corbatransient"},
    {orb::unknown, u"UNKNOWN", u"corbaunknown"},  // stands for all other failures, too
};

// The row of the table whose `field`, a status or a class name, is the wanted one; the last row if there is none.
template <class Wanted, class Field>
const SystemException& find_system_exception(const Wanted& wanted, Field SystemException::*field) {
  for (const SystemException& one : system_exceptions)
    if (one.*field == wanted) return one;
  return *std::prev(std::end(system_exceptions));
}

bool descends(ObThis* s, OB_OBJECT_BASE& object, uint16_t built_in) {
  return object_is_a(s, &object, class_handle(s->typedef_group_id, built_in));
}

// ---- A runtime error travels as one text: "TEXT;NUMBER;LINE;GROUP;CLASS;ROUTINE;"

// Only TEXT may hold a ";" itself. So the fields are taken from the end, and what is left is TEXT.
ErrorStruct split_error(ObThis* s, std::u16string_view message) {
  if (message.ends_with(u';')) message.remove_suffix(1);
  const auto take_last_field = [&] {
    const size_t at = message.rfind(u';');
    if (at == message.npos) return std::u16string_view();
    const std::u16string_view field = message.substr(at + 1);
    message = message.substr(0, at);
    return field;
  };
  const auto number = [](std::u16string_view text) { return std::atoi(to_utf8(text).c_str()); };
  ErrorStruct e;
  e.session = s;
  e.routine_name = take_last_field();
  e.class_name = take_last_field();
  e.group_name = take_last_field();
  e.line = uint16_t(number(take_last_field()));
  e.number = int16_t(number(take_last_field()));
  e.text = message;
  return e;
}

// ---- Exceptions of the application or of a foreign interface

// "Bank/Overdrawn" in "IDL:Bank/Overdrawn:1.0".
std::u16string path_in(std::u16string_view id) {
  const size_t begin = id.find(u':');
  const size_t end = id.rfind(u':');
  if (begin == id.npos || end <= begin) return std::u16string(id);
  return std::u16string(id.substr(begin + 1, end - begin - 1));
}

// The application's class of that name, if it can be thrown: the other side has chosen the name.
ClassPlace exception_class(ObThis* s, std::u16string_view name) {
  const ClassPlace type = class_place(s, ob_get_class_from_name(s, name));
  const ClassPlace throwable = class_place(s, class_handle(s->typedef_group_id, types::throwable));
  if (!type.is_object() || !ob_is_an_ancestor(s, type, throwable)) return ClassPlace();
  return type;
}

// The number of the field to which the first member of an arriving exception belongs. In scripts, the first field of
// every exception is its text, which only components in scripts send.
uint32_t first_member(ObThis* s, const ClassPlace& type, std::u16string_view path,
                      const std::function<bool()>& is_script_component) {
  constexpr uint32_t with_text = ids::throwable::text;
  constexpr uint32_t without_text = with_text + 1;
  // An application's class can settle it by declaring a field of one of these names.
  const auto has = [&](std::u16string_view field) { return bool(ob_type_field_search(s, type, field)); };
  if (has(u"has_text_field")) return with_text;
  if (has(u"has_no_text_field")) return without_text;
  const ClassPlace foreign = class_place(s, class_handle(s->typedef_group_id, types::corbauserexception));
  if (!ob_is_an_ancestor(s, type, foreign)) return with_text;
  // Components in scripts have a package and a name, and no packages within packages.
  const bool is_nested = std::ranges::count(path, u'/') > 1;
  if (is_nested || !is_script_component()) return without_text;
  return with_text;
}

}  // namespace

void write_runtime_error(orb::Stream& to, const ErrorStruct& e) {
  // Clients expect a space for an empty field.
  const auto field = [](std::u16string_view text) { return (text.empty() ? u" " : std::u16string(text)) + u";"; };
  const std::u16string numbers = to_utf16(std::to_string(e.number) + ";" + std::to_string(e.line) + ";");
  const std::u16string names = field(e.group_name) + field(e.class_name) + field(e.routine_name);
  to.begin_user_exception(runtime_error_id);
  to.put(to_utf8(e.text + u";" + numbers + names));
}

// System exceptions travel as such, runtime errors as a text, all others with their fields.
void write_exception(ObThis* s, orb::Stream& to, OB_OBJECT_BASE& exception, std::u16string_view package) {
  namespace field = ids::runtimeerror;
  if (descends(s, exception, types::corbasystemexception)) {
    const std::u16string class_name = to_lower(exception.getClassName());
    return to.fail(find_system_exception(class_name, &SystemException::class_name).status);
  }
  if (descends(s, exception, types::runtimeerror)) {
    ErrorStruct e;
    e.text = string_field(&exception, field::text);
    e.number = int16_t(ob_get_long_field(&exception, field::number));
    e.line = uint16_t(ob_get_long_field(&exception, field::line));
    e.group_name = string_field(&exception, field::objectname);
    e.class_name = string_field(&exception, field::class_);
    e.routine_name = string_field(&exception, field::routinename);
    return write_runtime_error(to, e);
  }
  to.begin_user_exception("IDL:" + to_utf8(package) + "/" + to_utf8(exception.getClassName()) + ":1.0");
  if (ComponentValueWriter(s, to).write_fields(exception, /*first=*/field::text)) return;
  to.fail(orb::marshal);  // a member that can't travel
}

ReceivedException read_exception(ObThis* s, orb::Stream& from, Arrivals& arrivals,
                                 const std::shared_ptr<ComponentLink>& link,
                                 const std::function<bool()>& is_script_component) {
  // Nobody should try that again, so it is no system exception for scripts.
  if (from.status == orb::too_long)
    return {
        rt_fill_error_struct(s, err_message_too_long, format_message(says_answer_too_long, orb::longest_message()))};
  if (from.status != orb::user_exception) {
    const SystemException& known = find_system_exception(orb::Status(from.status), &SystemException::status);
    const std::u16string name = u"CORBA_" + std::u16string(known.name);
    return {_rt_build_error_struct(s, err_system_exception, name), std::u16string(known.class_name)};
  }
  const std::u16string id = to_utf16(from.exception_id);
  const bool is_runtime_error = to_lower(id).find(u"kxuserexception") != id.npos;  // in any module, of any version
  if (is_runtime_error) return {split_error(s, to_utf16(from.get<std::string>()))};

  // An exception of the application: its class is named "Bank_Overdrawn", or else "Overdrawn".
  ReceivedException received{_rt_build_error_struct(s, err_user_exception, id)};
  const std::u16string path = path_in(id);
  std::u16string joined = path;
  std::ranges::replace(joined, u'/', u'_');
  ClassPlace type = exception_class(s, joined);
  if (!type) type = exception_class(s, path.substr(path.rfind(u'/') + 1));
  if (!type) return received;
  OB_OBJECT_BASE* const object = arrivals.keep(ob_create_object(s, type.handle()));
  if (!object) return received;
  ComponentValueReader reader(s, from, arrivals, link);
  if (reader.read_fields(*object, first_member(s, type, path, is_script_component))) received.object = object;
  return received;
}

void ReceivedException::raise(ObThis* s) const {
  if (!object) {
    rt_error_using_struct(s, error, class_name);
    return;
  }
  object->stacked = true;  // a temporary slot may hold it next, so the runtime looks there before it ends the object
  s->engine.pending_exception = object;
}

}  // namespace kx
