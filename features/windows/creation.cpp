// Makes controls from script objects, by the descriptions of their classes, and ends them.
// Events only run while a record is `live`: from when the control and its siblings have been made until it ends.
#include <map>
#include <mutex>

#include "features/windows/dragging.h"
#include "features/windows/window.h"
#include "platform/memory/meanwhile.h"
#include "runtime/classes/info.h"
#include "runtime/events/desktop_services.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

// The rows of classes.def declare the descriptions here, and fill the table `classes` below.
#define CONTROL(name, description) extern const ControlClass description;
#define FOREIGN(name, library, description)
#include "features/windows/classes.def"
#undef CONTROL
#undef FOREIGN

namespace {

struct ClassRow {
  uint16_t system_class;
  const ControlClass* description;  // null: `library` has it, and exports it as `name`
  const char16_t* library = nullptr;
  const char* name = nullptr;
};

// clang-format off
constexpr ClassRow classes[] = {
#define CONTROL(name, description) {ids::type::name, &description},
#define FOREIGN(name, library, description) {ids::type::name, nullptr, u"lib" #library ".so", #description},
#include "features/windows/classes.def"
#undef CONTROL
#undef FOREIGN
};
// clang-format on

const ControlClass* description_of(ObThis* s, uint16_t system_class) {
  const ClassRow* const row = std::ranges::find(classes, system_class, &ClassRow::system_class);
  if (row == std::end(classes)) return nullptr;
  if (row->description) return row->description;
  return static_cast<const ControlClass*>(feature_symbol(s, row->library, row->name));
}

ControlClass completed(ControlClass type) {
  for (const ControlClass* base = type.base; base; base = base->base) {
    if (!type.make) type.make = base->make;
    if (type.unfiltered.empty()) type.unfiltered = base->unfiltered;
    if (type.family == MessageFamily::none) type.family = base->family;
    if (!type.focus.gained) type.focus = base->focus;
    if (!type.drag.drop) type.drag = base->drag;
    if (type.mnemonic == Mnemonic::none) type.mnemonic = base->mnemonic;
    if (!type.position) type.position = base->position;
    if (!type.controls) type.controls = base->controls;
    type.drawn |= base->drawn;
  }
  return type;
}

template <class Visit>
void each_row(const ControlClass& type, const Visit& visit) {
  if (type.base) each_row(*type.base, visit);
  for (const Field& row : type.fields) visit(row);
}

// Scripts and the window itself tell controls apart by these numbers in WM_COMMAND.
uint16_t next_id(const CtlData& container, uint16_t system_class) {
  constexpr uint16_t first = 1000;
  constexpr uint16_t mdi_client = 2000;  // the room for the sheets of a frame
  if (system_class == ids::type::mdiclient) return mdi_client;
  // Shapes have no number.
  for (auto sibling = container.children.rbegin(); sibling != container.children.rend(); ++sibling) {
    const uint16_t id = (*sibling)->widget->id;
    const bool counts = id >= first && id != mdi_client;
    if (counts) return id + 1 == mdi_client ? id + 2 : id + 1;
  }
  return first;
}

}  // namespace

// Each description is completed once, for all sessions. Records point to the completed description, so it is never
// destroyed.
static const ControlClass* with_its_bases(const ControlClass* description) {
  static std::mutex guard;
  static auto& known = *new std::map<const ControlClass*, ControlClass>;
  if (!description) return nullptr;
  const std::lock_guard lock(guard);
  auto place = known.find(description);
  if (place == known.end()) place = known.emplace(description, completed(*description)).first;
  return &place->second;
}

const ControlClass* control_class(ObThis* s, uint16_t system_class) {
  return with_its_bases(description_of(s, system_class));
}

// A user object with a native object behind it belongs to an extension, and the extensions' library has its
// description.
static const ControlClass* class_for(ObThis* s, const OB_OBJECT_BASE* object, uint16_t system_class) {
  if (system_class != ids::type::userobject || !object->underlying) return control_class(s, system_class);
  const void* const description = feature_symbol(s, u"libkxextension_visual.so", "kx_extension_control");
  return with_its_bases(static_cast<const ControlClass*>(description));
}

Ref<CtlData> new_record(ObThis* s, OB_OBJECT_BASE* object) {
  const uint16_t system_class = ob_get_obinst_system_class(s, object);
  const ControlClass* const type = class_for(s, object, system_class);
  if (!type) return nullptr;
  const Ref<CtlData> record = type->make();
  record->type = type;
  record->classId = system_class;
  record->runtime = s;
  return record;
}

bool fill_record(CtlData& control, OB_OBJECT_BASE* object) {
  if (control.widget->ended()) return false;
  control.widget->set_filter(control.self());
  control.bind(object);
  if (!control.begin()) return false;  // what the control's class does before the fields
  each_row(*control.type, [&](const Field& row) {
    if (!row.apply || row.when == Field::when_assigned) return;
    // If the row's function reads a colour, it runs again when the desktop has new colours.
    control.asked_for_color_ = false;
    row.apply(control, row);
    if (control.asked_for_color_) control.note_color_source({.row = &row});
  });
  return control.create_children() && !control.widget->ended();
}

Ref<CtlData> FN_CtlCreate(OB_OBJECT_BASE* object, CtlData& container) {
  if (container.widget->ended() || container.widget->ending()) return nullptr;
  if (FN_GetObjectWindowRecord(object)) return nullptr;  // the object is shown already
  const Ref<CtlData> control = new_record(container.runtime, object);
  if (!control || control->classId == ids::type::window)
    return nullptr;  // a window can't be made as a control in a container
  if (!control->type->drawn) control->widget->id = next_id(container, control->classId);
  control->widget->backdrop |= control->type->drawn;
  control->widget->begin(container.widget.get());
  container.children.push_back(control);
  control->made_in = container.self();
  if (!fill_record(*control, object)) {
    control->widget->end();
    return nullptr;
  }
  if (container.live) bring_to_life(*control);
  return control;
}

bool FN_CtlCreateAll(CtlData& container) {
  // No control runs events before all are made, also if the container is live already.
  const bool was_live = std::exchange(container.live, false);
  bool made = true;
  // Making a control may change the field control[], so the array is looked up each time.
  for (uint32_t i = 0; made && container.obj(); ++i) {
    const ScriptArray* const list = ob_get_array_field(container.obj(), container.type->controls);
    if (!list || i >= list->count) break;
    OB_OBJECT_BASE* const object = list->at(i)->object;
    if (object && !FN_GetObjectWindowRecord(object)) made = FN_CtlCreate(object, container) != nullptr;
  }
  container.live = was_live && !container.widget->ended();
  if (container.live)
    for (const Ref<CtlData>& child : std::vector(container.children)) bring_to_life(*child);
  return made;
}

void bring_to_life(CtlData& control) {
  if (control.live || control.widget->ended()) return;
  for (const Ref<CtlData>& child : std::vector(control.children)) bring_to_life(*child);
  control.created();
  control.live = !control.widget->ended();
}

void silence(CtlData& control) {
  control.live = false;
  for (const Ref<CtlData>& child : control.children) silence(*child);
}

bool CtlData::create_children() { return !type->is_container() || FN_CtlCreateAll(*this); }

void CtlData::trigger_on_controls(SystemEvent event) {
  const Ref<CtlData> keep = self();  // the event may close the window
  trigger(event);
  for (const Ref<CtlData>& child : std::vector(children)) child->trigger_on_controls(event);
}

void CtlData::drop_items() {
  for (const Ref<CtlData>& child : std::vector(children)) child->drop_items();
}

void CtlData::note_color_source(Colored latest) {
  std::erase_if(colored_, [&](const Colored& older) {
    if (older.row != latest.row || older.message_row != latest.message_row) return false;
    return older.message.wparam == latest.message.wparam;  // wparam may say which colour the message sets
  });
  colored_.push_back(std::move(latest));
}

void CtlData::palette_changed() {
  for (const Colored& source : std::vector(colored_)) {
    if (!obj()) return;
    if (source.row) source.row->apply(*this, *source.row);
    else source.message_row->run(*this, source.message);
  }
}

void CtlData::field_assigned(uint16_t field) {
  const Ref<CtlData> keep = self();  // an event may close the window
  bool applied = false;
  each_row(*type, [&](const Field& row) {
    if (!field) return;  // in the rows, 0 stands for no field
    if (row.when == Field::at_creation) return;
    if (std::ranges::find(row.ids, field) == row.ids.end()) return;
    if (!obj()) return;  // an event of an earlier row may have closed the window
    if (row.when == Field::fixed) return FN_FieldNotSupported(runtime, obj(), field);
    const Meanwhile assigning(assigned, field);  // an assignment that is being handled may have led to this one
    row.apply(*this, row);
    const bool sets_color = std::ranges::find(colored_, &row, &Colored::row) != colored_.end();
    if (sets_color) note_color_source({.row = &row});  // again, since it is the latest now
    applied = true;
  });
  if (applied) widget->update();
}

// The record may outlive its widget, but has no object, children and events any more.
void CtlData::ended() {
  forget_in_drag(*this);
  const Ref<CtlData> keep = self();  // the container gives up its reference below
  live = false;
  children.clear();
  if (const Ref<CtlData> around = made_in.lock()) std::erase(around->children, keep);
  Windows::of(runtime).forget_parts(*this);
  const bool has_own_object = openedAtRunTime && obj();
  if (has_own_object && !runtime->engine.halt_flag()) obj()->destroy();
  bind(nullptr);
}

}  // namespace kx
