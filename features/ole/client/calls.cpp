// Functions and properties of a component, called by name. If the component has raised an exception, the oleobject's
// event `externalexception` runs first. If the failure isn't settled then, its event `error` runs, and after that the
// failure becomes an oleruntimeerror.
#include "features/ole/client/dispatcher.h"
#include "platform/text/errors.h"
#include "platform/text/messages.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace ole {
namespace {

using Access = Dispatcher::Access;
// What a script wants after a failure: the enumeration exceptionaction. `substitute`: the script gives a result of its
// own.
enum Action : uint16_t { fail, ignore, retry, substitute };
// The failures have the same order as their messages.
enum Outcome { done = -1, unknown_name, wrong_type, wrong_count, failed };

Outcome outcome_of(HRESULT result) {
  if (result == DISP_E_TYPEMISMATCH || result == DISP_E_BADVARTYPE || result == DISP_E_OVERFLOW) return wrong_type;
  if (result == DISP_E_BADPARAMCOUNT || result == DISP_E_PARAMNOTOPTIONAL) return wrong_count;
  return failed;
}

// Whether the component was a script class whose script has run and failed. Applications may throw errors with any
// number, so the source of the error counts, too.
bool is_script_error(HRESULT result) {
  // The texts can only be read by taking them away, so they are put back.
  const std::optional<com::ErrorTexts> error = com::take_error_texts();
  if (error) com::set_error_texts(*error);
  constexpr int32_t last_error = 109;  // the last error number that the runtime gives to scripts
  const bool has_number = result > KX_E_SCRIPT_ERROR && result <= KX_E_SCRIPT_ERROR + last_error;
  const bool has_source = error && error->source == message_text(says_own_automation);
  return has_number || has_source;
}

// One server raises an exception when a function without a result is asked for its result.
bool refuses_to_give_result(const EXCEPINFO& raised) {
  constexpr uint16_t no_result = 5007;
  return raised.wCode == no_result && same_name(com::text_of(raised.bstrSource), message_text(says_word_processor));
}

// The arguments of one call. This object has the values to which arguments by reference point.
class Parameters {
 public:
  explicit Parameters(size_t count) : values_(count), passed_(count), variables_(count) {}

  // The component's description of a parameter decides how it is passed; without one, the script's argument does.
  // Answers false when the value can't be given to components.
  bool set(ObThis* s, size_t i, const OBDATA& argument, const ELEMDESC* described) {
    std::optional<Variant> value = KXOLE_ObDataToVariant(s, argument);
    if (!value) return false;
    values_[i] = std::move(*value);
    Variant& home = values_[i];  // a parameter by reference points to this value
    RefPackage* const variable = argument.is_reference() ? argument.ref : nullptr;
    variables_[i] = variable;
    bool by_reference = variable != nullptr;
    bool may_change_type = false;
    if (variable) may_change_type = variable->type == type_any && !(variable->flags & flag_array);
    if (described) {
      const TYPEDESC& type = described->tdesc;
      const VARTYPE wanted = type.vt == VT_PTR ? type.inner : type.vt & ~VT_BYREF;
      const bool is_character = type.vt == VT_UI1 || type.vt == VT_I1;
      if (is_character && home.vt == VT_BSTR) {
        const char16_t first = SysStringLen(home.bstrVal) ? home.bstrVal[0] : u'\0';
        home = Variant::of_type(wanted, first);
      }
      // If this fails, or no value can have the wanted type, the component decides what to do with the value.
      const bool is_type_of_values = com::size_of(wanted) != 0;
      if (is_type_of_values) VariantChangeType(&home, &home, wanted);
      by_reference = type.vt == VT_PTR || type.vt & VT_BYREF || described->wParamFlags & PARAMFLAG_FOUT;
      may_change_type = wanted == VT_VARIANT;
      if (!by_reference) variables_[i] = nullptr;  // the component can't change the variable
    }

    VARIANT& passed = passed_[passed_.size() - 1 - i];  // the last argument comes first
    if (!by_reference) {
      passed = home;
    } else if (may_change_type) {
      passed.vt = VT_BYREF | VT_VARIANT;
      passed.pvarVal = &home;
    } else {
      passed = com::reference_to(home);
    }
    return true;
  }

  // The arguments as COM wants them. With `put`, the last one is the new value of a property, and the only one that is
  // passed by name.
  DISPPARAMS list(bool put) {
    return {.rgvarg = passed_.data(),
            .rgdispidNamedArgs = put ? &put_ : nullptr,
            .cArgs = uint32_t(passed_.size()),
            .cNamedArgs = put};
  }
  bool ends_with_object() const { return !values_.empty() && values_.back().vt == VT_DISPATCH; }

  // What the component has changed goes into the script's variables. Answers false when a variable can't take its new
  // value.
  bool write_back(ObThis* s) {
    bool all = true;
    for (size_t i = 0; i < values_.size(); ++i) {
      if (!variables_[i]) continue;
      const bool stored = store(s, *variables_[i], values_[i]);
      all = all && stored;
    }
    return all;
  }

 private:
  static bool store(ObThis* s, RefPackage& variable, const VARIANT& v) {
    const OBDATA* const place = referred_place(s, variable);
    if (!place) return false;
    // An oleobject stays the same object, with its class and events.
    if (place->is_object() && v.vt == VT_DISPATCH) {
      const auto dispatcher = dispatcher_of(s, place->object);
      const bool is_other = dispatcher && dispatcher->object().get() != v.pdispVal;
      if (is_other) dispatcher->Attach(v.pdispVal);
      if (dispatcher) return true;
    }
    if (v.vt == VT_NULL && place->is_object()) return true;  // an object that components can't see goes out as null
    const bool is_array = place->is_array() && !(place->flags & flag_any);  // declared as an array, not as `any`
    const DeclaredType declared(variable.type, variable.group, is_array);
    std::span<const ArrayBound> bounds;
    if (is_array && place->array) bounds = place->array->bounds();
    const auto value = value_for_place(s, v, declared, bounds);
    return value && ot_assign_ref_any(s, &variable, *value);
  }

  std::vector<Variant> values_;  // the arguments in the script's order
  std::vector<VARIANT> passed_;  // the arguments in reverse order, as the component gets them; they refer to `values_`
  std::vector<RefPackage*> variables_;  // the script's variables, for arguments by reference; else null
  DISPID put_ = DISPID_PROPERTYPUT;     // the number that marks an argument as the new value of a property
};

// One use of a member by a script, up to its result or its error.
class Call {
 public:
  Call(ObThis* s, Access access, std::u16string_view name)
      : s_(s), access_(access), name_(name), self_(s, ot_get_curr_obinst_expr(s)), result_(s, node_empty(type_any)) {}

  // An argument of the enumeration olefunctioncalltype isn't for the component: with such an argument, the script says
  // that it wants no result.
  void add(const OBDATA& argument) {
    if (argument.is_enumerated() && argument.type == ids::type::olefunctioncalltype) asks_result_ = false;
    else arguments_.push_back(argument);
  }

  int32_t run() {
    for (;;) {
      const Outcome outcome = attempt();
      if (interrupted()) return leave_without_result();
      if (outcome == done) break;

      // There are four error numbers for functions and four for properties, both in the order of Outcome. When a
      // property is read, a wrong type is reported as `failed`.
      const uint32_t first = access_ == Access::method ? err_ole_function_name : err_ole_property_name;
      Outcome told = outcome;
      if (access_ == Access::get && outcome == wrong_type) told = failed;
      const ErrorStruct error = _rt_build_error_struct(s_, first + uint32_t(told), name_);
      const Action action = fire_error(error);
      if (interrupted()) return leave_without_result();
      if (action == retry) continue;
      const bool has_result = action == substitute && access_ != Access::put;
      if (action == ignore || has_result) break;
      ot_no_return_val(s_);
      return rt_error_using_struct(s_, error, u"OLERuntimeError");
    }
    return answer();
  }

 private:
  bool interrupted() const { return s_->engine.pending_exception || s_->engine.halt_flag(); }
  // The answer is that of the native: 1 with a pending exception, and 0 when the application halts.
  int32_t leave_without_result() {
    ot_no_return_val(s_);
    return s_->engine.pending_exception != nullptr;
  }
  void set_result(const OBDATA& value) { ot_assign_lvalue_any(s_, result_.value, value); }

  // In `a.b.c`, the object that `a.b` has given isn't needed any more after `c` was called. So the object is destroyed
  // here, and its component needn't wait for the garbage collector. One use on the stack is that of this call itself,
  // and doesn't count.
  void DestroyIfUnreferenced() {
    OB_OBJECT_BASE* const self = self_.value.object;
    if (!self || self->holder_count) return;
    int uses = 0;
    visit_stack(s_, [&](OBDATA& slot) {
      if (slot.is_object() && slot.object == self) ++uses;
    });
    if (uses <= 1) self->destroy();
  }

  int32_t answer() {
    DestroyIfUnreferenced();
    if (access_ == Access::put) {
      ot_no_return_val(s_);
      return 1;
    }
    OBDATA value = result_.value;
    value.flags &= ~flag_any;               // only our own variable was declared `any`
    if (value.is_object()) result_.take();  // the expression gets the object, so `result_` lets go of it
    ot_set_return_val(s_, node_borrowed(value));
    return 1;
  }

  // Runs an event of the object, or of the control to which it belongs. The event's last two arguments are variables:
  // the script sets `action` to say what it wants. With `substitute`, the value that it leaves in `returnvalue` is the
  // result.
  Action fire(std::u16string_view event, CallArguments arguments) {
    const OBDATA first = node_enumerated(fail, ids::type::exceptionaction, s_->typedef_group_id);
    const NativeVariable& action = arguments.add_variable(first);
    set_result(node_null(type_any));
    arguments.add(result_.reference());
    const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s_, self_.value.object);
    OB_OBJECT_BASE* const control = dispatcher ? dispatcher->control() : nullptr;
    OB_OBJECT_BASE* const listener = control ? control : self_.value.object;
    if (listener) call_by_name(s_, listener, /*event=*/true, event, arguments);
    if (uint16_t(action.value.u) != substitute) set_result(node_null(type_any));
    return Action(action.value.u);
  }

  Action fire_error(const ErrorStruct& error) {
    return fire(u"error",
                {s_,
                 {node_uint(uint16_t(error.number)), node_string(s_, error.text), node_string(s_, error.group_name),
                  node_string(s_, error.class_name), node_string(s_, error.routine_name), node_uint(error.line)}});
  }

  // The two messages seem to be exchanged, but scripts may rely on them as they are.
  Action fire_exception(const EXCEPINFO& raised) {
    constexpr int no_message = 0;  // an empty text
    const auto text = [this](BSTR given, int message_instead) {
      if (!given) return node_string(s_, message_text(message_instead));
      return node_string(s_, given);
    };
    return fire(u"externalexception",
                {s_,
                 {node_ulong(uint16_t(raised.scode)), node_ulong(raised.wCode),
                  text(raised.bstrSource, says_no_error_information), text(raised.bstrDescription, says_component_died),
                  text(raised.bstrHelpFile, no_message), node_ulong(raised.dwHelpContext)}});
  }

  // Scripts don't say whether a name is that of a function or of a property, so several ways of calling are tried one
  // after the other: `o.f(x)` as a function, as a property that is read, and as one that is set to `x`.
  std::vector<uint16_t> ways(const Parameters& parameters) const {
    constexpr uint16_t either = DISPATCH_METHOD | DISPATCH_PROPERTYGET;
    if (access_ == Access::get) return {either};
    std::vector<uint16_t> all;
    if (access_ == Access::method) all = {DISPATCH_METHOD};
    if (access_ == Access::method && asks_result_) all.push_back(either);
    if (access_ == Access::put && parameters.ends_with_object()) all = {DISPATCH_PROPERTYPUTREF};
    if (!arguments_.empty()) all.push_back(DISPATCH_PROPERTYPUT);
    return all;
  }

  // Tries all ways until one succeeds, or until the function has run and failed. If the component refuses all ways, the
  // answer is its last reason other than "there is no such member".
  HRESULT invoke(IDispatch* object, DISPID id, LCID locale, Parameters& parameters, Variant& value, EXCEPINFO& raised) {
    HRESULT told = DISP_E_MEMBERNOTFOUND;
    VARIANT* result = nullptr;
    if (asks_result_ && access_ != Access::put) result = &value;
    for (const uint16_t way : ways(parameters)) {
      const bool sets_property = way == DISPATCH_PROPERTYPUT || way == DISPATCH_PROPERTYPUTREF;
      DISPPARAMS list = parameters.list(sets_property);
      HRESULT answer;
      uint32_t wrong_argument = 0;  // the component sets this, but it isn't used
      SetErrorInfo(nullptr);        // so that error texts found afterwards belong to this call
      const bool returned = guarded(
          s_, [&] { answer = object->Invoke(id, &IID_NULL, locale, way, &list, result, &raised, &wrong_argument); });
      if (!returned) {
        // The component has faulted. `raised` and `value` may be half written, so their contents are forgotten and not
        // freed.
        raised = {.wCode = 0xFFFF, .scode = E_UNEXPECTED};
        value.take();
        return DISP_E_EXCEPTION;
      }
      // The function mustn't run twice, so only a refusal leads to the next way.
      if (SUCCEEDED(answer) || answer == DISP_E_EXCEPTION) return answer;
      if (answer == RPC_E_CALL_CANCELED || answer == RPC_E_DISCONNECTED) return answer;
      if (is_script_error(answer)) return answer;
      if (answer != DISP_E_MEMBERNOTFOUND) told = answer;
    }
    return told;
  }

  // The event `externalexception` may do anything, so each round of the loop looks up the object again.
  Outcome attempt() {
    for (;;) {
      const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s_, self_.value.object);
      const Ref<IDispatch> object = dispatcher ? dispatcher->object() : nullptr;
      std::optional<Dispatcher::Member> member;
      const size_t with_one_subscript = access_ == Access::put ? 2 : 1;  // the new value is an argument, too
      const bool has_subscripts = access_ != Access::method && arguments_.size() > with_one_subscript;
      const auto look_up = [&] {
        if (has_subscripts) member = dispatcher->LookUpItems(access_, name_);
        else member = dispatcher->LookUpMember(access_, name_);
      };
      if (!object || !guarded(s_, look_up)) return failed;
      if (!member) return unknown_name;

      Parameters parameters(arguments_.size());
      const FUNCDESC* const function = member->function;
      const bool described = function && function->cParams == arguments_.size();
      for (size_t i = 0; i < arguments_.size(); ++i)
        if (!parameters.set(s_, i, arguments_[i], described ? &function->rgParams[i] : nullptr)) return failed;
      Variant value;
      com::Exception exception;
      const HRESULT answer = invoke(object.get(), member->id, dispatcher->locale, parameters, value, exception);
      if (interrupted()) return failed;
      if (SUCCEEDED(answer)) {
        if (!parameters.write_back(s_)) return wrong_type;
        return take(value, dispatcher->control());
      }
      if (answer != DISP_E_EXCEPTION) return outcome_of(answer);

      if (access_ == Access::method && asks_result_ && refuses_to_give_result(exception)) {
        asks_result_ = false;
        continue;
      }
      const Action action = fire_exception(exception);
      if (action == ignore) return done;
      if (action == substitute && access_ == Access::method) return done;
      if (interrupted()) return failed;
      // For a property, `substitute` repeats the call as `retry` does.
      if (action != retry && action != substitute) return failed;
    }
  }

  // An object that a control's component has given belongs to the control, too.
  Outcome take(const VARIANT& given, OB_OBJECT_BASE* control) {
    std::optional<OBDATA> value = node_null(type_integer);
    if (asks_result_) value = KXOLE_VariantToObData(s_, given, BytesAs::blob);
    if (value) set_result(*value);
    const OBDATA& result = result_.value;
    if (control && result.is_object()) {
      const auto made = dispatcher_of(s_, result.object);
      if (made) made->belong_to(control);
    }
    return value ? done : failed;
  }

  ObThis* const s_;
  const Access access_;
  const std::u16string name_;
  const KeptValue self_;  // the oleobject
  NativeVariable result_;
  std::vector<OBDATA> arguments_;  // the arguments of the script's call
  bool asks_result_ = true;
};

// Compiled scripts call the natives below with (name [, count, list] [, new value]).
int32_t access_member(ObThis* s, Access access, bool with_list) {
  Arguments arguments(s);
  Call call(s, access, arguments.text());
  if (with_list) {
    const auto count = uint16_t(arguments.integer());
    const OBDATA list = arguments.any();
    const uint32_t in_list = list.is_array() && list.array ? list.array->count : 0;
    const uint32_t used = std::min<uint32_t>(count, in_list);
    for (uint32_t i = 0; i < used; ++i) call.add(*list.array->at(i));
  }
  if (access == Access::put) {
    const OBDATA* const value = ot_get_next_evaled_arg_no_convert(s);
    if (value) call.add(*value);
  }
  return call.run();
}

}  // namespace
}  // namespace ole

int32_t KXROI_Invoke_Method(ObThis* s, uint32_t) {
  return ole::access_member(s, ole::Access::method, /*with_list=*/true);
}
int32_t KXROI_Get_Property(ObThis* s, uint32_t) { return ole::access_member(s, ole::Access::get, /*with_list=*/false); }
int32_t KXROI_Get_Property_Item(ObThis* s, uint32_t) {
  return ole::access_member(s, ole::Access::get, /*with_list=*/true);
}
int32_t KXROI_Set_Property(ObThis* s, uint32_t) { return ole::access_member(s, ole::Access::put, /*with_list=*/false); }
int32_t KXROI_Set_Property_Item(ObThis* s, uint32_t) {
  return ole::access_member(s, ole::Access::put, /*with_list=*/true);
}

}  // namespace kx
