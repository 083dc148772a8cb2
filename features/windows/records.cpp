// A record's object: finding one from the other, its fields, its events.
#include "features/windows/resources.h"
#include "features/windows/window.h"
#include "runtime/events/dispatch.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/graphicobject.h"

namespace kx {

// ---- Finding

Ref<CtlData> FN_GetWindowRecord(const ui::Widget* widget) {
  return widget ? std::dynamic_pointer_cast<CtlData>(widget->filter()) : nullptr;
}

Ref<CtlData> FN_GetWindowRecord(uint32_t handle) { return FN_GetWindowRecord(ui::Widget::find(handle).get()); }

// An object that is shown has its widget's handle in the field `__hwnd`.
Ref<CtlData> FN_GetObjectWindowRecord(OB_OBJECT_BASE* object) {
  if (!object || object->isNonLocal()) return nullptr;
  Ref<CtlData> record = FN_GetWindowRecord(ob_get_ulong_field(object, ids::graphicobject::__hwnd));
  // In an object of another class the field of that number is something else, so the record must know the object, too.
  if (!record || record->obj() != object) return nullptr;
  return record;
}

Ref<WindowRecord> window_of_object(OB_OBJECT_BASE* object) {
  return std::dynamic_pointer_cast<WindowRecord>(FN_GetObjectWindowRecord(object));
}

Ref<CtlData> FN_FindRecordOfWindowOrParent(const ui::Widget* widget) {
  for (; widget; widget = widget->parent().get())
    if (Ref<CtlData> record = FN_GetWindowRecord(widget)) return record;
  return nullptr;
}

Ref<CtlData> CtlData::container() const { return FN_FindRecordOfWindowOrParent(widget->parent().get()); }

Ref<WindowRecord> CtlData::window() const {
  for (const ui::Widget* around = widget.get(); around; around = around->parent().get())
    if (auto record = std::dynamic_pointer_cast<WindowRecord>(around->filter())) return record;
  return nullptr;
}

// ---- The object

CtlData::~CtlData() = default;

void CtlData::bind(OB_OBJECT_BASE* object) {
  if (obj()) {
    store_number(ids::graphicobject::__hwnd, 0);
    ob_clear_instance_ref(runtime, &object_);
  }
  if (!object) return;
  refer_from_outside(runtime, &object_, object);
  store_number(ids::graphicobject::__hwnd, int32_t(widget->handle()));
}

OBDATA node_reference_to(ObThis* s, OB_OBJECT_BASE* object, uint16_t system_class) {
  OBDATA value = node_object(object, system_class, s->typedef_group_id);
  value.flags &= uint16_t(~flag_null);  // a reference to no object isn't a null value
  return value;
}

OBDATA CtlData::value() const { return node_object(obj(), classId, runtime->typedef_group_id); }

// ---- Fields

namespace {

// Numbers, booleans and enumerated values, of which the last two take 16 bits.
int32_t number_of(const OBDATA& value) {
  if (value.is_null()) return 0;
  if (value.is_enumerated() || value.type == type_boolean) return int16_t(value.u);
  return ot_get_long_value(value);
}

template <class Read>
auto items_of(OB_OBJECT_BASE* object, uint16_t field, Read read) {
  std::vector<decltype(read(OBDATA()))> items;
  const ScriptArray* array = object ? ob_get_array_field(object, field) : nullptr;
  if (!array) return items;
  for (uint32_t i = 0; i < array->count; ++i) items.push_back(read(*array->at(i)));
  return items;
}

}  // namespace

int32_t CtlData::number(uint16_t field) const { return obj() ? number_of(ob_get_field(obj(), field)) : 0; }

double CtlData::real(uint16_t field) const { return obj() ? ot_get_double_value(ob_get_field(obj(), field)) : 0; }

std::u16string CtlData::text(uint16_t field) const {
  if (!obj()) return {};
  return std::u16string(string_field(obj(), field));
}

std::vector<std::u16string> CtlData::texts(uint16_t field) const {
  return items_of(obj(), field, [](const OBDATA& item) { return std::u16string(text_of(item)); });
}

std::vector<int32_t> CtlData::numbers(uint16_t field) const { return items_of(obj(), field, number_of); }

std::vector<OB_OBJECT_BASE*> CtlData::objects(uint16_t field) const {
  return items_of(obj(), field, [](const OBDATA& item) { return item.object; });
}

ui::Color CtlData::color(uint16_t field) const {
  asked_for_color_ = true;  // so the field is brought to the widget again when the desktop has other colours
  return FN_ResolveColor(number(field));
}

// A negative size is in points, of which 72 are 96 pixels. A positive one is the height of a line in pixels, of which
// the letters have 5/6. Half the divisor is added to round the result.
float font_height(int32_t textsize) {
  const int32_t size = std::clamp(textsize, -1000, 1000);
  return float(size < 0 ? (-size * 96 + 36) / 72 : (size * 5 + 3) / 6);
}

bool is_fixed_pitch(int32_t fontpitch, int32_t fontfamily) {
  return fontpitch == ids::fontpitch::fixed || fontfamily == ids::fontfamily::modern;
}

// The eight fields of a font follow each other in every class, in this order.
ui::Font CtlData::font(uint16_t first) const {
  enum { textsize, weight, charset, pitch, family, facename, italic, underline };
  const auto at = [&](int field) { return number(uint16_t(first + field)); };
  ui::Font font;
  font.face = text(uint16_t(first + facename));
  font.height = font_height(at(textsize));
  if (at(weight) > 0) font.weight = int16_t(std::min(at(weight), 1000));
  font.fixed_pitch = is_fixed_pitch(at(pitch), at(family));
  font.italic = at(italic);
  font.underline = at(underline);
  return font;
}

int32_t CtlData::choice(uint16_t field, int32_t last) {
  const int32_t value = number(field);
  if (value >= 0 && value <= last) return value;
  store_number(field, 0);
  return 0;
}

// The value is handed over, so it is freed if there is no object to take it.
void CtlData::store(uint16_t field, OBDATA value) {
  if (obj()) ob_set_field(obj(), field, value);
  else ot_free_out_node(runtime, value);
}

void CtlData::store_number(uint16_t field, int32_t number) {
  OBDATA* const place = obj() ? obj()->getFieldRef(field) : nullptr;
  if (!place || ot_type_loc(*place)) return;  // no object, or a field whose value is an address: no number
  if (place->type == type_double) place->d = number;
  else if (place->type == type_boolean) place->u = number != 0;
  else if (place->type == type_long || place->type == type_ulong) place->u = uint32_t(number);
  else place->u = uint16_t(number);
  place->flags &= uint16_t(~flag_null);
}

void CtlData::store_text(uint16_t field, std::u16string_view text) {
  if (obj()) set_string_field(obj(), field, text);
}

// The fields for x, y, width and height follow each other, and are in units.
void CtlData::store_position() {
  if (!type->position) return;
  const ui::Rect r = bounds();
  store_number(type->position, units_x(r.x));
  store_number(type->position + 1, units_y(r.y));
}

void CtlData::store_size() {
  if (!type->position) return;
  const ui::Rect r = bounds();
  store_number(type->position + 2, units_x(r.width));
  store_number(type->position + 3, units_y(r.height));
}

// ---- Events. `keep` holds the record, since a script may close the window.

bool CtlData::has_script(SystemEvent event) const { return event_slot(obj(), event) != no_entry; }

std::optional<int32_t> CtlData::trigger(SystemEvent event, EventArguments arguments, uint32_t wparam, int32_t lparam) {
  const Ref<CtlData> keep = self();
  return FN_TriggerTokenEvent(runtime, live ? obj() : nullptr, event, std::move(arguments), wparam, lparam);
}

std::optional<int32_t> CtlData::trigger(SystemEvent event, const Message& m) {
  const Ref<CtlData> keep = self();
  return FN_TriggerTokenEvent(runtime, live ? obj() : nullptr, event, m);
}

std::optional<int32_t> CtlData::run_message_event(const Message& m) {
  if (!live || type->drawn) return {};  // lines and shapes have no such events
  return FN_RunMessageEvent(runtime, obj(), m, FN_SysEvtFromMsg(m.message, type->family));
}

}  // namespace kx
