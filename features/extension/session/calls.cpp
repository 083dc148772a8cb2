// Extensions and hosts call scripts: they make a list of arguments, fill it in, and call with it.
#include "features/extension/session/operations.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/queue.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx::extension {
namespace {

// Lives as long as one call into scripts. At the end of an outermost call, Context::settle() collects garbage. But if
// the call leaves an exception, the host gets to see the exception first. If the host hasn't cleared it by the next
// call, nobody handles it: then settle() runs the event systemerror, or ends the application.
class Level {
 public:
  explicit Level(Context& context) : context_(context), binding_(context.s) {
    if (context.s->engine.pending_exception) context.settle();
    ++context.s->engine.call_level;
  }
  ~Level() {
    --context_.s->engine.call_level;
    if (!context_.s->engine.pending_exception) context_.settle();
  }

 private:
  Context& context_;
  const ThreadBinding binding_;  // the thread works for this session until the call ends
};

// How many parameters have a declared type: all except an open list (`...`) at the end, which takes any further
// arguments.
size_t fixed_parameters(const PrototypePlace& method) {
  const int count = method.prototype->parameter_count();
  if (count == 0) return 0;
  const Parameter last = get_parameter(*method.owner.group, *method.prototype, count - 1);
  return last.mode() == Parameter::open_list ? count - 1 : count;
}

// Gives an argument the type of its parameter, and the value with which such a variable begins.
void declare_argument(ObThis* s, Value& value, const OB_GROUP_DATA& group, const Parameter& parameter) {
  value.by_reference = parameter.mode() == Parameter::by_reference;
  value.own = empty_value(s, group, parameter.type);
  if (!parameter.is_array()) return ot_init_var_node(s, value.own);
  const ArrayBounds bounds = get_array_bounds(group.types.names, parameter.bounds).value_or(ArrayBounds());
  value.own = ob_init_array(s, bounds, class_handle(value.own.group, parameter.type));
}

// Checks the number of arguments, and whether each `ref` parameter gets a variable. The types are checked when the call
// is prepared.
int32_t check_arguments(const PrototypePlace& method, std::span<Value* const> values) {
  const size_t fixed = fixed_parameters(method);
  const bool takes_more = fixed < size_t(method.prototype->parameter_count());
  if (values.size() < fixed) return KXR_WRONG_ARG_COUNT;
  if (values.size() > fixed && !takes_more) return KXR_WRONG_ARG_COUNT;
  for (size_t i = 0; i < fixed; ++i) {
    const Parameter parameter = get_parameter(*method.owner.group, *method.prototype, int(i));
    if (parameter.mode() == Parameter::by_reference && !values[i]->by_reference) return KXR_BAD_REF_ARGUMENT;
  }
  return KXR_OK;
}

// The arguments for the machine. The first `fixed` arguments have a declared parameter. They are passed as variables,
// and the machine copies those whose parameter isn't `ref`.
CallArguments arguments_of(ObThis* s, std::span<Value* const> values, size_t fixed) {
  CallArguments arguments(s);
  for (size_t i = 0; i < values.size(); ++i) {
    OBDATA* const variable = values[i]->place().node;
    if (!variable) arguments.add(node_null(type_any));  // what the Value stood for is gone
    else if (i < fixed) arguments.add_reference(*variable);
    else arguments.add(own_value(s, node_borrowed(*variable)));
  }
  return arguments;
}

// How a call of the machine has ended, in the numbers that extensions know.
int32_t result_code(int32_t status) {
  switch (status) {
    case call_wrong_count: return KXR_WRONG_ARG_COUNT;
    case call_not_accessible: return KXR_NOT_ACCESSIBLE;
    case call_bad_reference: return KXR_BAD_REF_ARGUMENT;
    case call_ambiguous: return KXR_AMBIGUOUS;
    default: return status < 0 ? KXR_INVOKE_FAILED : KXR_OK;
  }
}

// Puts the result of a call into the list that had its arguments. Extensions may also call with the list that they got
// for a call of their own method ("incoming"): its result keeps the type that the method declares.
void keep_result(Context& context, ValueList& list, OBDATA result) {
  const bool untyped = result.is_null() && result.type == type_any;
  if (list.use == ValueList::none) drop(context, result);      // the list was freed while the script ran
  else if (untyped) store_null(context, list.result.place());  // null of the type that the result has already
  else if (list.use == ValueList::incoming) store(context, list.result.place(), result);
  else list.result.take(result);
}

}  // namespace

int32_t init_call(Context& context, KXClass* handle, KXId id, KXCallInfo* info) {
  const ClassPlace type = context.type(handle);
  if (!type || !info) return KXR_INVALID_ARGUMENT;
  if (id == KX_NO_ID) return KXR_INVALID_METHOD_ID;
  const PrototypePlace method = ob_type_vtable_module_srch(context.s, type, id);
  if (!method) return KXR_INVALID_ARGUMENT;
  *info = {};
  OB_GROUP_DATA& group = *method.owner.group;
  const uint16_t result_type = method.prototype->return_type;
  ValueList& list = context.new_list(ValueList::outgoing);
  list.result.own = empty_value(context.s, group, result_type);
  const size_t count = fixed_parameters(method);
  for (size_t i = 0; i < count; ++i)
    declare_argument(context.s, list.add(), group, get_parameter(group, *method.prototype, int(i)));

  KXClass* result_class = nullptr;
  if (result_type >= first_class_type) result_class = Context::handle(class_place(context.s, &group, result_type));
  *info = {.args = &list, .result = &list.result, .resultClass = result_class};
  return KXR_OK;
}

void free_call(Context& context, KXCallInfo* info) {
  ValueList* const list = context.list(info);
  if (!list) return;
  if (list->use != ValueList::outgoing) return context.refuse(u"it has freed the arguments of its own call");
  *info = {};
  context.end_list(*list);
}

// With `null`, the argument is null, but has the type of the value.
int32_t add_argument(Context& context, KXCallInfo* info, std::optional<OBDATA> value, bool null) {
  ValueList* const list = context.list(info);
  if (!value) return KXR_INVALID_ARGUMENT;
  if (!list || list->values().size() == INT16_MAX) {
    drop(context, *value);
    return KXR_NO_MEMORY;
  }
  Value& added = list->add();
  added.own = node_null(type_any);  // takes a value of any type
  const int32_t status = store(context, added.place(), value);
  added.own.flags &= uint16_t(~flag_any);  // and from now on keeps that type
  if (null) return store_null(context, added.place());
  return status;
}

// The result lies in the list, with the changed arguments.
int32_t invoke(Context& context, const ClassPlace& type, OB_OBJECT_BASE* object, KXId id, ValueList* list) {
  if (!type || !list) return KXR_INVALID_ARGUMENT;
  if (id == KX_NO_ID) return KXR_INVALID_METHOD_ID;
  ObThis* const s = context.s;
  const KeptValue receiver(s, object);
  const Level level(context);  // may run scripts, which may destroy the object: then `receiver` has lost it
  const PrototypePlace method = ob_type_vtable_module_srch(s, type, id);
  if (!method || receiver.value.object != object) return KXR_INVALID_ARGUMENT;
  if (const int32_t wrong = check_arguments(method, list->values())) return wrong;
  // An exception of an outer call is still pending, since that call may handle it.
  if (s->engine.pending_exception) return KXR_INVOKE_FAILED;

  CallArguments arguments = arguments_of(s, list->values(), fixed_parameters(method));
  auto matched = ob_prepare_class_call(s, *method.owner.group, *method.prototype, arguments);
  if (!matched) return KXR_INVOKE_FAILED;
  OBDATA result;
  int32_t status;
  if (object && object->isNonLocal()) {  // a proxy, which passes the call on
    status = object->invokeStatic(/*type=*/nullptr, id, uint32_t(matched->size()), matched->begin(), result);
  } else {
    OB_RUNTIME_CLASS* const local = ob_get_runtime_class(s, type.group, type.id());
    status = local->invokeStatic(s, object, id, *matched, result);
  }
  keep_result(context, *list, result.type == type_void ? node_null(type_any) : result);
  return result_code(status);
}

// The object lives at least until the extension's innermost frame ends: extensions open frames for what they use.
KXObject* new_object(Context& context, KXClass* handle) {
  const Level level(context);
  const ClassPlace type = context.type(handle);
  if (!type) return nullptr;
  return context.give_to_frame(ob_create_object(context.s, type.handle()));
}

// The exception that was pending until now stays until the frame ends: the extension may still be looking at it.
void set_exception(Context& context, OB_OBJECT_BASE* exception) {
  context.give_to_frame(context.s->engine.pending_exception);
  context.s->engine.pending_exception = exception;
}

// If a host calls this while no extension is being called, this also serves the session's windows, since no other loop
// does.
bool process_message(Context& context) {
  ObThis* const s = context.s;
  const bool pump = context.of_host && !context.call();
  if (!pump && !s->request_queue->hasRequests(ObRequestQueue::everything)) return false;
  const ThreadBinding binding(s);
  if (s->engine.pending_exception) context.settle();
  const ReentryMark mark(s);  // what the request throws doesn't reach the script that has called the extension
  FN_DispatchHandler for_windows;
  ObDispatchHandler* handler = s->dispatch_handler;
  if (pump) handler = &for_windows;
  ObDispatchHandler* const outer = ob_set_windows_dispatch_handler(s, handler);
  bool more = false;  // isn't needed: the caller asks again
  const int32_t status = ob_execute_single_message(s, /*allow_pump=*/pump, more);
  ob_set_windows_dispatch_handler(s, outer);
  return status != queue_idle && status != queue_failed;
}

}  // namespace kx::extension
