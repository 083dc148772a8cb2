// How a person uses a window by keys: the tab order, mnemonics, and the buttons that Enter and Escape press.
#include "features/windows/keyboard.h"

#include "features/windows/containers/containers.h"
#include "features/windows/dragging.h"
#include "platform/text/characters.h"
#include "platform/text/letters.h"
#include "platform/toolkit/desktop.h"
#include "runtime/events/dispatch.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

bool can_be_worked(const CtlData& control) {
  return control.widget->visible() && control.widget->enabled() && !control.widget->ended();
}

}  // namespace

// ---- The tab order

// The field `taborder` has the control's number within its container; 0: it is no tab stop. The tab stops in an inner
// container come at the place of that container's own number.
void add_tab_stops_within(CtlData& container, std::vector<Ref<CtlData>>& stops) {
  std::vector<CtlData*> in_order;
  for (const Ref<CtlData>& child : container.children)
    if (child->tabOrder && can_be_worked(*child)) in_order.push_back(child.get());
  // This sort must not be replaced: applications depend on the order in which it leaves controls with equal numbers.
  for (size_t i = 0; i < in_order.size(); ++i)
    for (size_t j = i + 1; j < in_order.size(); ++j)
      if (in_order[j]->tabOrder < in_order[i]->tabOrder) std::swap(in_order[i], in_order[j]);
  for (CtlData* child : in_order) child->add_tab_stops(stops);
}

std::vector<Ref<CtlData>> FN_BuildTabOrder(WindowRecord& window) {
  std::vector<Ref<CtlData>> stops;
  add_tab_stops_within(window, stops);
  return stops;
}

bool has_focus_within(const CtlData& control) {
  const Ref<ui::Widget> focus = ui::desktop().focus();
  return focus && control.widget->contains(*focus);
}

void focus_first_tab_stop(WindowRecord& window) {
  const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(window);
  const Ref<ui::Widget> first = stops.empty() ? window.widget : stops[0]->widget;
  first->focus();
}

// From a control that is no tab stop, the focus goes to the first one.
void tab_from(CtlData& control, bool backward) {
  const Ref<WindowRecord> window = control.window();
  if (!window) return;
  const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(*window);
  if (stops.empty()) return;
  const size_t count = stops.size();
  const size_t from = size_t(std::ranges::find(stops, control.self()) - stops.begin());  // `count` if it is no stop
  const size_t step = backward ? count - 1 : 1;  // in a ring, `count - 1` steps forward are one step backward
  size_t next = 0;
  if (from < count) next = (from + step) % count;
  CtlData& target = *stops[next];
  if (&target != &control) target.entered_by_tab();
  target.widget->focus();
}

namespace {

bool cycle_first_tab_control(CtlData& container, bool backward) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {  // a copy: events may end controls
    if (!child->widget->visible()) continue;
    if (child->cycle_pages(backward) || cycle_first_tab_control(*child, backward)) return true;
  }
  return false;
}

// Turns to the next page of the tab control in which `from` lies, else of the first one in its window.
bool turn_page(CtlData& from, bool backward) {
  for (Ref<CtlData> control = from.self(); control; control = control->container()) {
    if (control->classId == ids::type::window) return cycle_first_tab_control(*control, backward);
    if (control->cycle_pages(backward)) return true;
  }
  return false;
}

}  // namespace

// Tab leads to the next control; Ctrl+Tab to the next page of a tab control, or else to the frame's next sheet; with
// Shift both go backward. Any other key is offered to the containers around the control, and at last to the window,
// which may have a button for it. True: the key has done something.
static bool take_navigation_key(CtlData& control, const Message& m) {
  if (m.wparam == ui::key_tab) {
    const ui::Modifiers held = ui::desktop().modifiers();
    if (!held.control) {
      tab_from(control, held.shift);
      return true;
    }
    if (turn_page(control, held.shift)) return true;
    const Ref<WindowRecord> window = control.window();
    if (window && window->kind == WindowKind::sheet) {
      window->widget->post(WM_SYSCOMMAND, held.shift ? ui::SC_PREVWINDOW : ui::SC_NEXTWINDOW);
      return true;
    }
  }
  return control.classId != ids::type::window && send_to_parent(control, m) != 0;
}

// A key that has pressed a button or moved the focus must not type its character as well.
bool FN_ControlKeyNavigate(CtlData& control, const Message& m) {
  const bool used = take_navigation_key(control, m);
  if (used) ui::desktop().use_up_key(*control.widget);
  return used;
}

// The key types nothing, whatever the event does to the window's default button. It may also show a message box, or
// close the window.
bool finish_entry(CtlData& control) {
  ui::desktop().use_up_key(*control.widget);
  const MessageBoxWatch message_box;
  control.end_entry();
  return control.live && !message_box.has_come();
}

// ---- Mnemonics

namespace {

// A letter can belong to a control in three ways: by the field `accelerator` or a mnemonic that the control knows
// itself, by the "&" in the control's text, or by the "&" in the text of one of its tabs. The next three functions
// answer whether the control has taken the letter.

bool take_by_accelerator(CtlData& control, char16_t letter) {
  if (!control.accelerator || letter_of(control.accelerator) != letter) return control.take_mnemonic(letter);
  control.entered_by_tab();
  control.widget->focus();
  return true;
}

bool take_by_text(CtlData& control, char16_t letter) {
  if (control.type->mnemonic == Mnemonic::none || mnemonic_of(control.widget->text()) != letter) return false;
  const MessageBoxWatch message_box;
  control.widget->focus();
  control.reached_by_key();
  if (control.type->mnemonic != Mnemonic::clicks) return true;
  if (message_box.has_come() || !can_be_worked(control)) return true;  // by the script of the field that was left
  // The space bar presses any button.
  for (const uint32_t message : {WM_KEYDOWN, WM_KEYUP})
    FN_QueuePostMessage(control.runtime,
                        {.window = control.widget->handle(), .message = message, .wparam = ui::key_space});
  return true;
}

bool take_by_tab(CtlData& control, char16_t letter) {
  auto* const tab = dynamic_cast<TabRecord*>(&control);
  return tab && tab->select_by_letter(letter);
}

bool offer(CtlData& container, char16_t letter, bool (*take)(CtlData&, char16_t)) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {
    if (!can_be_worked(*child)) continue;
    if (take(*child, letter) || offer(*child, letter, take)) return true;
  }
  return false;
}

}  // namespace

// All controls of the window are tried with the first way, then all with the second way, then all with the third.
bool FN_MnemonicKey(CtlData& from, char16_t character) {
  const Ref<WindowRecord> window = from.window();
  if (!window || character <= u' ') return false;  // the space and control characters are no letters
  const char16_t letter = letter_of(character);
  for (const auto take : {take_by_accelerator, take_by_text, take_by_tab})
    if (offer(*window, letter, take)) return true;
  return false;
}

// ---- The default and the cancel button

namespace {

Ref<CtlData> pressable(const std::weak_ptr<CtlData>& button) {
  Ref<CtlData> control = button.lock();
  if (!control || control->widget->ended()) return nullptr;
  if (!control->widget->showing() || !control->widget->usable()) return nullptr;
  return control;
}

void move_default_look(WindowRecord& window, const Ref<CtlData>& to) {
  const Ref<CtlData> from = window.default_look.lock();
  if (from && from != to) from->show_default(false);
  window.default_look = to;
  if (to) to->show_default(true);
}

// `role` is the window's default or cancel button, and `field` tells whether the control wants this role. Of the
// controls that are created with the window, the first one that wants the role keeps it. Later, a control whose field
// is set gets the role. Answers true when the role was given or taken away.
bool claim(WindowRecord::Button& role, CtlData& control, uint16_t field) {
  Ref<CtlData> holder = role.record.lock();
  if (holder && holder->widget->ended()) holder = nullptr;
  if (!control.flag(field)) {
    if (holder.get() != &control) return false;
    role = {};
    return true;
  }
  if (holder && holder.get() != &control) {
    if (control.at_creation()) {
      control.store_number(field, false);
      return false;
    }
    holder->store_number(role.field, false);
  }
  role = {control.self(), field};
  return true;
}

}  // namespace

// The classes of buttons name these two functions in their tables of fields. `row.ids[0]` is the number of the field
// that was set: `cancel` or `default`.
void FN_FieldSetCancel(CtlData& control, const Field& row) {
  if (const Ref<WindowRecord> window = control.window()) claim(window->cancel_button, control, row.ids[0]);
}

void FN_FieldSetDefault(CtlData& control, const Field& row) {
  const Ref<WindowRecord> window = control.window();
  if (window && claim(window->default_button, control, row.ids[0]))
    move_default_look(*window, window->default_button.record.lock());
}

void FN_ButtonFocusGained(CtlData& control) {
  const Ref<WindowRecord> window = control.window();
  if (!window || window->default_button.record.expired()) return;
  const bool can_be_default = control.show_default(true);
  if (can_be_default) move_default_look(*window, control.self());
}

void FN_ButtonFocusLost(CtlData& control) {
  const Ref<WindowRecord> window = control.window();
  if (window && window->default_look.lock().get() == &control)
    move_default_look(*window, window->default_button.record.lock());
}

bool FN_HasDefaultButton(const CtlData& control) {
  const Ref<WindowRecord> window = control.window();
  return window && pressable(window->default_look);
}

bool FN_WindowDefaultKey(WindowRecord& window, uint32_t key) {
  if (key != ui::key_enter && key != ui::key_escape) return false;
  if (ui::desktop().modifiers().control) return false;  // with Ctrl these keys press no button
  const Ref<CtlData> button = pressable(key == ui::key_enter ? window.default_look : window.cancel_button.record);
  if (!button) return false;
  // The key is released by a posted message, so that a person sees the button go down.
  button->widget->send(WM_KEYDOWN, ui::key_space);
  button->widget->post(WM_CHAR, u' ');
  button->widget->post(WM_KEYUP, ui::key_space);
  return true;
}

// ---- What happens to messages before a control gets them

namespace {

// Whether letters mean something in the control itself, as in a field or a list.
bool uses_letters(const CtlData& control) {
  return control.widget->takes_focus && !dynamic_cast<const ui::Button*>(control.widget.get());
}

// Whether people see a place where they may want to type, now or once it is enabled. What Tab never reaches only shows
// something, such as the sum of a till.
bool has_field(const ui::Widget& around) {
  return std::ranges::any_of(around.children(), [](const Ref<ui::Widget>& child) {
    if (!child->visible()) return false;
    const Ref<CtlData> control = FN_GetWindowRecord(child.get());
    return (control && control->tabOrder && uses_letters(*control)) || has_field(*child);
  });
}

// Letters need Alt, or a name that is typed while a button has the focus could press "&Delete". But a response window
// that has only buttons asks something, and takes them alone, as a message box does. So does a till its digits.
bool take_letter(CtlData& control, char16_t typed) {
  const Ref<WindowRecord> window = control.window();
  const bool asks = window && window->kind == WindowKind::response;
  if (!asks && !is_digit(typed)) return false;
  if (uses_letters(control) || has_field(*control.widget->top_level())) return false;
  if (FN_MnemonicKey(control, typed)) return true;
  // The keyboard may write Greek letters, for example. Then the Latin letter on the same key counts, too.
  return FN_MnemonicKey(control, ui::desktop().latin_letter(typed));
}

}  // namespace

bool FN_ControlPreProcessMessage(CtlData& control, const Message& m) {
  if (take_drag_input(control, m)) return true;
  switch (m.message) {
    case WM_KEYDOWN: return FN_ControlKeyNavigate(control, m);
    case WM_CHAR: return take_letter(control, char16_t(m.wparam));
    // For a letter with Alt, the widget asks the menu bar if no control has taken the letter. If no menu has it either,
    // the widget sends the letter that the key has in another layout.
    case WM_SYSCHAR: return FN_MnemonicKey(control, char16_t(m.wparam));
    case WM_SYSKEYDOWN:  // the window gets keys with Alt; if its script has used the key, the control's event runs, too
      if (send_to_parent(control, m)) control.run_message_event(m);
      return true;
    case WM_SYSCOLORCHANGE:
      for (const Ref<CtlData>& child : std::vector(control.children))
        child->widget->send(m.message, m.wparam, m.lparam);
      return false;
    case WM_LBUTTONDOWN:
    case WM_NCLBUTTONDOWN:
      // The background of a container was pressed.
      if (control.type->is_container()) control.close_drop_downs();
      return false;
    default: return false;
  }
}

OBDATA node_key_flags() { return node_ulong(key_flags()); }

EventArguments key_arguments(CtlData& control, const ui::Notice& notice) {
  const uint16_t key = uint16_t(std::max(notice.item, 0));
  return {node_enumerated(key, ids::type::keycode, control.runtime->typedef_group_id), node_key_flags()};
}

}  // namespace kx
