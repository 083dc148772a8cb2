// The steps, which bring a field to its widget, for fields that many classes have; and the classes on which others are
// based.
#include "features/windows/dragging.h"
#include "features/windows/keyboard.h"
#include "features/windows/resources.h"
#include "features/windows/window.h"
#include "platform/text/errors.h"
#include "platform/toolkit/desktop.h"
#include "runtime/classes/declare.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::dragobject;  // the fields of the class on which most controls are based

// A control that is hidden hands the focus to its window, and that to the control it remembers. So that this is the
// right one at once, the window remembers the first tab stop outside the control.
void remember_other_stop(WindowRecord& window, const CtlData& control) {
  window.remembered_focus.reset();
  for (const Ref<CtlData>& stop : FN_BuildTabOrder(window)) {
    if (control.widget->contains(*stop->widget)) continue;
    window.remembered_focus = stop->widget;
    return;
  }
}

// Makes a change to the control. If that takes it out of use while it has the focus, the first control in the tab order
// gets the focus.
template <class Change>
void keeping_focus(CtlData& control, bool goes_out_of_use, const Change& change) {
  const bool gives_up_focus = goes_out_of_use && has_focus_within(control);
  const Ref<WindowRecord> window = gives_up_focus ? control.window() : nullptr;
  if (window && window.get() != &control) remember_other_stop(*window, control);
  change();
  if (window && window.get() != &control && window->live) focus_first_tab_stop(*window);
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
void set_tab_order(CtlData& control, const Field&) {
  control.tabOrder = int16_t(control.number(f::taborder));
  keeping_focus(control, control.assigned && !control.tabOrder, [] {});
}

}  // namespace

bool CtlData::set_visible(bool on) {
  store_number(f::visible, on);
  keeping_focus(*this, !on, [&] {
    if (on && !type->drawn) widget->place_on_top();
    widget->set_visible(on);
  });
  return true;
}

// Afterwards the fields say where the widget really is: it lies on whole pixels, so its units may differ a little.
void FN_FieldSetPosition(CtlData& control, const Field&) {
  const uint16_t x = control.type->position;  // the number of this field; those of y, width and height follow
  control.set_bounds({pixels_x(control.number(x)), pixels_y(control.number(x + 1)), pixels_x(control.number(x + 2)),
                      pixels_y(control.number(x + 3))});
  control.store_position();
  control.store_size();
}

void FN_FieldSetVisible(CtlData& control, const Field& row) {
  if (control.assigned) control.set_visible(control.flag(row.ids[0]));
  else control.widget->set_visible(control.flag(row.ids[0]));
}

void FN_FieldSetEnabled(CtlData& control, const Field& row) {
  const bool on = control.flag(row.ids[0]);
  keeping_focus(control, control.assigned && !on, [&] { control.widget->set_enabled(on); });
}

void FN_FieldSetBringToTop(CtlData& control, const Field& row) {
  if (control.flag(row.ids[0])) control.widget->place_on_top();
  else if (control.assigned) control.widget->place_at_bottom();
}

void set_accessible_fields(CtlData& control, const Field& row) {
  const size_t role = size_t(control.number(row.ids[2]));
  control.widget->set_accessible(control.text(row.ids[0]), control.text(row.ids[1]),
                                 role < std::size(roles) ? roles[role] : "");
}

void FN_FieldSetFont(CtlData& control, const Field& row) { control.widget->set_font(control.font(row.ids[0])); }

void FN_FieldSetPointer(CtlData& control, const Field& row) {
  const std::u16string name = control.text(row.ids[0]);
  if (!name.empty()) control.widget->set_cursor(FN_ResCacheCursor(control.runtime, name));
  else if (control.assigned) control.widget->set_cursor(ui::Cursor());
}

void FN_FieldSetTextColor(CtlData& control, const Field& row) {
  constexpr int32_t window_text = 0x2000000;  // the desktop's colour for texts, in place of a transparent one
  const ui::Color color = control.color(row.ids[0]);
  control.widget->set_text_color(color.alpha ? color : FN_ResolveColor(window_text));
}

void FN_FieldSetBackColor(CtlData& control, const Field& row) {
  control.widget->set_back_color(control.color(row.ids[0]));
}

void FN_FieldSetText(CtlData& control, const Field& row) { control.widget->set_text(control.text(row.ids[0])); }

void FN_FieldSetBorder(CtlData& control, const Field& row) {
  using enum ui::Border;
  const bool has_switch = row.ids[1] != 0;
  const uint16_t style_field = has_switch ? row.ids[1] : row.ids[0];
  const auto style = ui::Border(control.number(style_field));
  const bool can_resize = row.ids[2] && control.flag(row.ids[2]);
  if (can_resize) control.widget->set_border(resizable);
  else if (has_switch && !control.flag(row.ids[0])) control.widget->set_border(none);
  else if (style == shadow || style == lowered || style == raised) control.widget->set_border(style);
  else control.widget->set_border(box);
}

void set_accelerator(CtlData& control, const Field& row) { control.accelerator = char16_t(control.number(row.ids[0])); }

void FN_FieldNotSupported(ObThis* s, OB_OBJECT_BASE* object, uint16_t field) {
  constexpr size_t longest = 255;
  std::u16string name(object->getClassName());
  const ClassPlace type = class_place(s, object->getClassInfo()->handle());
  for (const FieldInfo& info : fields_with_slots(s, type)) {
    if (info.slot == field) name += u"." + std::u16string(info.name);
  }
  rt_error(s, err_field_not_supported, name.substr(0, longest));
}

EventArguments dragged(CtlData& control, const ui::Notice&) {
  const Ref<CtlData> source = dragged_control(control.runtime);
  if (source) return {source->value()};
  return {node_object(nullptr, ids::type::dragobject, control.runtime->typedef_group_id)};
}

ui::Point pointer_in(const ui::Widget& widget) { return widget.from_screen(ui::desktop().pointer()); }

// ---- Bases

namespace {

constexpr Field drag_object_fields[] = {
    {FN_FieldSetPosition, {f::x, f::y, f::width, f::height}},
    {set_accessible_fields, {f::accessiblename, f::accessibledescription, f::accessiblerole}},
    {set_tab_order, {f::taborder}},
    {FN_FieldSetDragIcon, {f::dragicon}, Field::when_assigned},
    {FN_FieldSetBringToTop, {f::bringtotop}},
    {FN_FieldSetVisible, {f::visible}},
};

constexpr NoticeRow button_notices[] = {
    {button_code::clicked, kxm_bnclicked},
    {1, kxm_bnpaint},  // no button tells the codes 1 to 4, but a script can send them in WM_COMMAND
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
    .notices = button_notices,
    .family = MessageFamily::button,
    .focus = {button_code::got_focus, button_code::lost_focus},
    .drag = {button_code::drop, button_code::enter, button_code::leave, button_code::within}};

}  // namespace kx
