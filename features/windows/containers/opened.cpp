// Controls that scripts put into an open window, and take away again.
#include "features/windows/containers/containers.h"
#include "features/windows/keyboard.h"
#include "features/windows/method.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

// ---- The arguments of a native that opens a control

OpenControlRequest::OpenControlRequest(ObThis* s, uint32_t count, bool with_parameter)
    : s_(s), arguments_(s, count), variable_(arguments_.variable()) {
  if (with_parameter) {
    const bool null_before = arguments_.null;
    parameter_ = arguments_.any();
    arguments_.null = null_before;  // a null as the parameter doesn't keep the control from opening
  }
  // A text in this place is the name of a class; anything else is already the native's next argument.
  if (arguments_.more()) next_ = arguments_.any();
  if (next_ && next_->type == type_string) {
    class_name_ = text_of(*next_);
    next_.reset();
  }
}

int16_t OpenControlRequest::number() {
  if (next_) {
    const int16_t value = ot_get_int_value(*next_);
    next_.reset();
    return value;
  }
  if (!arguments_.more()) return 0;
  return arguments_.integer();
}

OB_OBJECT_BASE* OpenControlRequest::object(CtlData& container, bool always_new) {
  if (!variable_ || arguments_.null) return nullptr;
  const OBDATA* const place = referred_place(s_, *variable_);
  if (!place) return nullptr;
  OB_OBJECT_BASE* object = always_new ? nullptr : place->object;
  if (FN_GetObjectWindowRecord(object)) return nullptr;  // it is shown already
  if (!object && class_name_) object = ot_create_obinst_with_name(s_, variable_, *class_name_);
  else if (!object) object = ot_create_obinst_at_lval(s_, variable_);
  // The new object's constructor may have failed, or destroyed the container.
  if (!object || s_->engine.pending_exception) return nullptr;
  if (!container.obj()) return nullptr;
  // All controls that scripts may open descend from dragobject; windows and drawn lines don't.
  if (!object_is_a(s_, object, class_handle(s_->typedef_group_id, ids::type::dragobject))) return nullptr;
  set_parent_object(object, container.obj());
  return object;
}

void OpenControlRequest::store_parameter() {
  if (parameter_) set_message_parameter(s_, *parameter_);
  else FN_ResetMessageParms(s_);
}

int32_t OpenControlRequest::answer(bool opened) {
  // A null parameter has let the control open, but like any null argument it makes the answer null.
  arguments_.null |= parameter_ && parameter_->is_null();
  return arguments_.answer(node_integer(opened ? 1 : -1));
}

// ---- Opening and closing

void FN_RebuildControlArray(CtlData& container) {
  if (!container.obj()) return;
  const ScriptArray* const old = ob_get_array_field(container.obj(), container.type->controls);
  if (!old) return;
  ObThis* const s = container.runtime;
  const auto item_class = class_handle(old->empty.group, old->empty.type);  // `empty` is what a new item begins as
  ScriptArray* const list = ot_array_create_unbounded(s, item_class, old->empty.flags);
  for (const Ref<CtlData>& child : container.children) {
    if (!child->obj()) continue;
    OBDATA* const place = ot_array_index(s, *list, list->count);  // after the last item: the list grows
    if (place) ot_assign_lvalue_obinst(s, *place, child->obj());
  }
  ob_set_array_field(container.obj(), container.type->controls, list);
}

Ref<CtlData> FN_AttachOpenedControl(OB_OBJECT_BASE* object, CtlData& container) {
  const Ref<CtlData> control = FN_CtlCreate(object, container);
  if (!control) return nullptr;
  control->openedAtRunTime = true;
  // Its id is the first free one from 2000 on. The window's own controls count from 1000. The room for the sheets of a
  // frame is among the widgets, but has a record only if the frame lists it as a control.
  uint16_t id = 2000;
  const std::vector<Ref<ui::Widget>> widgets = container.widget->children();
  const auto has_this_id = [&](const Ref<ui::Widget>& other) { return other != control->widget && other->id == id; };
  while (std::ranges::any_of(widgets, has_this_id)) ++id;
  control->widget->id = id;
  FN_RebuildControlArray(container);
  return control;
}

namespace {

struct Closing : FeatureState {
  std::vector<std::weak_ptr<CtlData>> controls;
};

// False when the control is being closed already: its destructor may ask for that once more.
bool begin_to_close(CtlData& control) {
  auto& controls = state_of<Closing>(control.runtime).controls;
  std::erase_if(controls, [](const auto& other) { return other.expired() || other.lock()->widget->ended(); });
  for (const std::weak_ptr<CtlData>& other : controls)
    if (other.lock().get() == &control) return false;
  controls.push_back(control.self());
  return true;
}

}  // namespace

bool FN_CloseOpenedControl(CtlData& control) {
  const Ref<CtlData> container = control.made_in.lock();
  // Neither a window nor the room for a frame's sheets was opened as a control.
  if (!container || control.classId == ids::type::mdiclient) return false;
  if (!control.live || !begin_to_close(control)) return false;
  control.trigger_on_controls(kxm_destructor);
  control.drop_items();
  if (control.widget->ended()) return true;  // a destructor has closed the window

  // Where the focus and the selected page go is asked before the control has left its place.
  const Ref<WindowRecord> window = has_focus_within(control) ? control.window() : nullptr;
  const auto tab = std::dynamic_pointer_cast<TabRecord>(container);
  const int32_t index = tab ? tab->index_of(&control) : -1;
  silence(control);
  // The object of a control that was opened at run time is destroyed with the control. Here that is wanted for the
  // window's own controls, too.
  control.openedAtRunTime = true;
  control.widget->end();
  FN_RebuildControlArray(*container);
  if (tab) tab->select_near(index);
  if (window && window->live) {
    if (tab) tab->focus_page();
    else focus_first_tab_stop(*window);
  }
  container->widget->update();
  return true;
}

// ---- Functions

namespace {

// (variable [, parameter] [, class name] [, x, y])
int32_t open_user_object(ObThis* s, uint32_t count, bool with_parameter) {
  namespace f = ids::dragobject;  // the fields
  OB_OBJECT_BASE* const called = ot_get_curr_obinst_expr(s);
  const Ref<CtlData> container = FN_GetObjectWindowRecord(called);
  OpenControlRequest request(s, count, with_parameter);
  const int16_t x = request.number();
  const int16_t y = request.number();
  if (!container || !container->live) return request.answer(false);
  OB_OBJECT_BASE* const object = request.object(*container, /*always_new=*/false);
  if (!object) return request.answer(false);
  ob_set_int_field(object, f::x, x);
  ob_set_int_field(object, f::y, y);
  const Ref<CtlData> control = FN_AttachOpenedControl(object, *container);
  if (!control) return request.answer(false);
  control->tabOrder = 1;  // the Tab key reaches it
  // Its place was rounded to whole pixels; the script reads what it has given.
  control->store_number(f::x, x);
  control->store_number(f::y, y);
  request.store_parameter();
  control->trigger_on_controls(kxm_constructor);
  control->widget->update();
  return request.answer(true);
}

}  // namespace

int32_t fnOpenUserObject(ObThis* s, uint32_t count) { return open_user_object(s, count, /*with_parameter=*/false); }
int32_t fnOpenUserObjectWithParm(ObThis* s, uint32_t count) {
  return open_user_object(s, count, /*with_parameter=*/true);
}

int32_t fnCloseUserObject(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](CtlData&, Ref<CtlData> control) {
    if (!control) return -1;
    return FN_CloseOpenedControl(*control) ? 1 : -1;
  });
}

}  // namespace kx
