// The steps that carry the fields which many classes have to their widgets, and the classes that others are based on.
#include "features/windows/dragging.h"
#include "features/windows/keyboard.h"
#include "features/windows/resources.h"
#include "platform/text/errors.h"
#include "platform/toolkit/desktop.h"
#include "runtime/classes/declare.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::dragobject;

// A control that can't be worked any more hands the focus to the first one that can.
template <class Change>
void keeping_focus(CtlData& c, bool gives_up, const Change& change) {
  const bool has_to_leave = gives_up && has_focus_within(c);
  const Ref<WindowRecord> window = has_to_leave ? c.window() : nullptr;
  change();
  if (window && window.get() != &c && window->live) focus_first_tab_stop(*window);
}

// The names that screen readers know, by the values of the enumeration accessiblerole. Empty: what the widget says of
// itself.
// clang-format off
constexpr std::string_view roles[] = {
    "", "title bar", "menu bar", "scroll bar", "filler", "audio", "image", "image", "alert", "window",
    "panel", "popup menu", "menu item", "tool tip", "application", "document frame", "panel", "chart", "dialog",
    "filler", "grouping", "separator", "tool bar", "statusbar", "table", "column header", "row header",
    "section", "table row", "table cell", "link", "tool tip", "animation", "list", "list item", "tree",
    "tree item", "page tab", "panel", "level bar", "image", "label", "text", "push button",
    "check box", "radio button", "combo box", "combo box", "progress bar", "dial", "entry", "slider",
    "spin button", "chart", "animation", "math", "push button", "push button", "push button",
    "filler", "page tab list", "timer"};
// clang-format on

// A control without a place in the tab order gives up the focus.
void set_tab_order(CtlData& c, const Field&) {
  c.tabOrder = int16_t(c.number(f::taborder));
  keeping_focus(c, c.assigned && !c.tabOrder, [] {});
}

}  // namespace

// What is shown again comes in front of the other controls. Lines and shapes stay behind them.
bool CtlData::set_visible(bool on) {
  store_number(f::visible, on);
  keeping_focus(*this, !on, [&] {
    if (on && !type->drawn) widget->place_on_top();
    widget->set_visible(on);
  });
  return true;
}

// The fields are left with what whole pixels make of them.
void FN_FieldSetPosition(CtlData& c, const Field&) {
  const uint16_t x = c.type->position;
  c.set_bounds(
      {pixels_x(c.number(x)), pixels_y(c.number(x + 1)), pixels_x(c.number(x + 2)), pixels_y(c.number(x + 3))});
  c.store_position();
  c.store_size();
}

void FN_FieldSetVisible(CtlData& c, const Field& row) {
  if (c.assigned) c.set_visible(c.flag(row.ids[0]));
  else c.widget->set_visible(c.flag(row.ids[0]));
}

void FN_FieldSetEnabled(CtlData& c, const Field& row) {
  const bool on = c.flag(row.ids[0]);
  keeping_focus(c, c.assigned && !on, [&] { c.widget->set_enabled(on); });
}

// At creation the field only brings a control to the front. Later it can also put the control behind the others.
void FN_FieldSetBringToTop(CtlData& c, const Field& row) {
  if (c.flag(row.ids[0])) c.widget->place_on_top();
  else if (c.assigned) c.widget->place_at_bottom();
}

void FN_FieldSetAccessible(CtlData& c, const Field& row) {
  const size_t role = size_t(c.number(row.ids[2]));
  c.widget->set_accessible(c.text(row.ids[0]), c.text(row.ids[1]), role < std::size(roles) ? roles[role] : "");
}

void FN_FieldSetFont(CtlData& c, const Field& row) { c.widget->set_font(c.font(row.ids[0])); }

void FN_FieldSetPointer(CtlData& c, const Field& row) {
  const std::u16string name = c.text(row.ids[0]);
  if (!name.empty()) c.widget->set_cursor(FN_ResCacheCursor(c.runtime, name));
  else if (c.assigned) c.widget->set_cursor(ui::Cursor());
}

void FN_FieldSetTextColor(CtlData& c, const Field& row) {
  constexpr int32_t window_text = 0x2000000;  // nobody wants a text that can't be seen
  const ui::Color color = c.color(row.ids[0]);
  c.widget->set_text_color(color.alpha ? color : FN_ResolveColor(window_text));
}

void FN_FieldSetBackColor(CtlData& c, const Field& row) { c.widget->set_back_color(c.color(row.ids[0])); }

void FN_FieldSetText(CtlData& c, const Field& row) { c.widget->set_text(c.text(row.ids[0])); }

// A row with one field has only the style. Of several, the first says whether there is a border at all.
void FN_FieldSetBorder(CtlData& c, const Field& row) {
  using enum ui::Border;
  const bool has_switch = row.ids[1] != 0;
  const uint16_t style_field = has_switch ? row.ids[1] : row.ids[0];
  const auto style = ui::Border(c.number(style_field));
  const bool can_resize = row.ids[2] && c.flag(row.ids[2]);
  if (can_resize) c.widget->set_border(resizable);
  else if (has_switch && !c.flag(row.ids[0])) c.widget->set_border(none);
  else if (style == shadow || style == lowered || style == raised) c.widget->set_border(style);
  else c.widget->set_border(box);
}

void FN_FieldSetAccelerator(CtlData& c, const Field& row) { c.accelerator = char16_t(c.number(row.ids[0])); }

// The error names the field as "class.field".
void FN_FieldNotSupported(ObThis* s, OB_OBJECT_BASE* object, uint16_t field) {
  constexpr size_t longest = 255;
  std::u16string name(object->getClassName());
  const ClassPlace type = ob_find_class(s, object->getClassInfo()->handle());
  for (const FieldInfo& info : ob_get_type_field_info(s, type, true)) {
    const bool is_plain = !info.indirect() && !info.constant();
    if (info.slot == field && is_plain) name += u"." + std::u16string(info.name);
  }
  rt_error(s, err_field_not_supported, name.substr(0, longest));
}

EventArguments dragged(CtlData& c, const ui::Notice&) {
  const Ref<CtlData> source = Windows::of(c.runtime).dragSource.lock();
  if (source) return {source->value()};
  return {node_object(nullptr, ids::type::dragobject, c.runtime->typedef_group_id)};
}

ui::Point pointer_in(const ui::Widget& widget) { return widget.from_screen(ui::desktop().pointer()); }

// ---- Bases

namespace {

constexpr Field drag_object_fields[] = {
    {FN_FieldSetPosition, {f::x, f::y, f::width, f::height}},
    {FN_FieldSetAccessible, {f::accessiblename, f::accessibledescription, f::accessiblerole}},
    {set_tab_order, {f::taborder}},
    {FN_FieldSetDragIcon, {f::dragicon}, Field::when_assigned},
    {FN_FieldSetBringToTop, {f::bringtotop}},
    {FN_FieldSetVisible, {f::visible}},
};

constexpr Notification button_notifications[] = {
    {button_code::clicked, kxm_bnclicked},
    {1, kxm_bnpaint},
    {2, kxm_bnhilite},
    {3, kxm_bnunhilite},
    {4, kxm_bndisable},
    {button_code::double_clicked, kxm_bndoubleclicked},
    {button_code::got_focus, kxm_bnsetfocus},
    {button_code::lost_focus, kxm_bnkillfocus},
    {button_code::drop, kxm_bndragdrop},
    {button_code::enter, kxm_bndragenter},
    {button_code::leave, kxm_bndragleave},
    {button_code::within, kxm_bndragwithin},
};

}  // namespace

extern const ControlClass drag_object{.fields = drag_object_fields, .position = f::x};

extern const ControlClass button_like{
    .base = &drag_object,
    .notifications = button_notifications,
    .family = MessageFamily::button,
    .focus = {button_code::got_focus, button_code::lost_focus},
    .drag = {button_code::drop, button_code::enter, button_code::leave, button_code::within}};

}  // namespace kx
