// Working a window by keys: the tab order, mnemonics, and the buttons that Enter and Escape press.
#include "features/windows/keyboard.h"

#include "features/windows/containers/containers.h"
#include "features/windows/dragging.h"
#include "platform/text/letters.h"
#include "platform/toolkit/desktop.h"
#include "runtime/events/dispatch.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

bool can_be_worked(const CtlData& c) { return c.widget->visible() && c.widget->enabled() && !c.widget->ended(); }

}  // namespace

// ---- The tab order

// The numbers in `taborder` count within each container, whose stops come where its own number stands.
void FN_TabStopsWithin(CtlData& container, std::vector<Ref<CtlData>>& stops) {
  std::vector<CtlData*> own;
  for (const Ref<CtlData>& child : container.children)
    if (child->tabOrder && can_be_worked(*child)) own.push_back(child.get());
  // Applications depend on the order in which exactly this sort leaves equal numbers.
  for (size_t i = 0; i < own.size(); ++i)
    for (size_t j = i + 1; j < own.size(); ++j)
      if (own[j]->tabOrder < own[i]->tabOrder) std::swap(own[i], own[j]);
  for (CtlData* child : own) child->add_tab_stops(stops);
}

std::vector<Ref<CtlData>> FN_BuildTabOrder(WindowRecord& window) {
  std::vector<Ref<CtlData>> stops;
  FN_TabStopsWithin(window, stops);
  return stops;
}

bool has_focus_within(const CtlData& c) {
  const Ref<ui::Widget> focus = ui::desktop().focus();
  return focus && c.widget->contains(*focus);
}

void focus_first_tab_stop(WindowRecord& window) {
  const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(window);
  const Ref<ui::Widget> first = stops.empty() ? window.widget : stops[0]->widget;
  first->focus();
}

// From a control that is no stop, the way leads to the first one.
void FN_TabFrom(CtlData& c, bool backward) {
  const Ref<WindowRecord> window = c.window();
  if (!window) return;
  const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(*window);
  if (stops.empty()) return;
  const size_t count = stops.size();
  const size_t own = size_t(std::ranges::find(stops, c.self()) - stops.begin());
  size_t next = 0;
  const size_t step = backward ? count - 1 : 1;
  if (own < count) next = (own + step) % count;
  CtlData& target = *stops[next];
  if (&target != &c) target.entered_by_tab();
  target.widget->focus();
}

namespace {

bool cycle_first_tab_control(CtlData& container, bool backward) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {
    if (!child->widget->visible()) continue;
    if (child->cycle_pages(backward) || cycle_first_tab_control(*child, backward)) return true;
  }
  return false;
}

// Turns to the next page of the tab control around the control, else of the first one in its window.
bool FN_TabCycle(CtlData& from, bool backward) {
  for (Ref<CtlData> c = from.self(); c; c = c->container()) {
    if (c->classId == ids::type::window) return cycle_first_tab_control(*c, backward);
    if (c->cycle_pages(backward)) return true;
  }
  return false;
}

}  // namespace

// Tab leads to the next control, with Control to the next page or sheet. Any other key is offered to those around the
// control, and at last to the window, whose buttons may take it.
static bool leads_on(CtlData& c, const Message& m) {
  if (m.wparam == ui::key_tab) {
    const ui::Modifiers with = ui::desktop().modifiers();
    if (!with.control) {
      FN_TabFrom(c, with.shift);
      return true;
    }
    if (FN_TabCycle(c, with.shift)) return true;
    if (const Ref<WindowRecord> w = c.window(); w && w->kind == WindowKind::sheet) {
      w->widget->post(WM_SYSCOMMAND, with.shift ? ui::SC_PREVWINDOW : ui::SC_NEXTWINDOW);
      return true;
    }
  }
  return c.classId != ids::type::window && send_to_parent(c, m) != 0;
}

// What has pressed a button or moved the focus types nothing, whatever becomes of the button.
bool FN_ControlKeyNavigate(CtlData& c, const Message& m) {
  const bool used = leads_on(c, m);
  if (used) ui::desktop().use_up_key(*c.widget);
  return used;
}

// ---- Mnemonics

// The letter behind "&". Two of these signs stand for the sign itself.
char16_t mnemonic_of(std::u16string_view text) {
  size_t sign = text.find(u'&');
  while (sign != text.npos && sign + 1 < text.size()) {
    const char16_t marked = text[sign + 1];
    if (marked != u'&') return letter_of(marked);
    sign = text.find(u'&', sign + 2);
  }
  return 0;
}

namespace {

bool take_by_accelerator(CtlData& c, char16_t letter) {
  if (!c.accelerator || letter_of(c.accelerator) != letter) return c.take_mnemonic(letter);
  c.widget->focus();
  return true;
}

bool take_by_text(CtlData& c, char16_t letter) {
  if (c.type->mnemonic == Mnemonic::none || mnemonic_of(c.widget->text()) != letter) return false;
  const MessageBoxWatch message_box;
  c.widget->focus();
  c.reached_by_key();
  if (c.type->mnemonic != Mnemonic::clicks) return true;
  if (message_box.has_come()) return true;  // from the control that has lost the focus
  // The space bar presses any button.
  for (const uint32_t message : {WM_KEYDOWN, WM_KEYUP})
    FN_QueuePostMessage(c.runtime, {.window = c.widget->handle(), .message = message, .wparam = ui::key_space});
  return true;
}

bool take_by_tab(CtlData& c, char16_t letter) {
  auto* const tab = dynamic_cast<TabRecord*>(&c);
  return tab && tab->select_by_letter(letter);
}

// Offers the letter to all controls within the container, until one takes it.
bool offer(CtlData& container, char16_t letter, bool (*take)(CtlData&, char16_t)) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {
    if (!can_be_worked(*child)) continue;
    if (take(*child, letter) || offer(*child, letter, take)) return true;
  }
  return false;
}

}  // namespace

bool FN_MnemonicKey(CtlData& from, char16_t character) {
  const Ref<WindowRecord> window = from.window();
  if (!window || character <= u' ') return false;
  const char16_t letter = letter_of(character);
  for (const auto take : {take_by_accelerator, take_by_text, take_by_tab})
    if (offer(*window, letter, take)) return true;
  return false;
}

// ---- The default and the cancel button

namespace {

// The button, unless it can't be pressed now.
Ref<CtlData> pressable(const std::weak_ptr<CtlData>& button) {
  Ref<CtlData> c = button.lock();
  if (!c || c->widget->ended()) return nullptr;
  if (!c->widget->showing() || !c->widget->usable()) return nullptr;
  return c;
}

void move_default_look(WindowRecord& window, const Ref<CtlData>& to) {
  const Ref<CtlData> from = window.default_look.lock();
  if (from && from != to) from->show_default(false);
  window.default_look = to;
  if (to) to->show_default(true);
}

// A window has one such button: at creation the first that asks, later the last. True when that has changed.
bool claim(WindowRecord::Button& role, CtlData& c, uint16_t field) {
  Ref<CtlData> holder = role.record.lock();
  if (holder && holder->widget->ended()) holder = nullptr;
  if (!c.flag(field)) {
    if (holder.get() != &c) return false;
    role = {};
    return true;
  }
  if (holder && holder.get() != &c) {
    if (!c.assigned) {  // at creation
      c.store_number(field, false);
      return false;
    }
    holder->store_number(role.field, false);
  }
  role = {c.self(), field};
  return true;
}

}  // namespace

void FN_FieldSetCancel(CtlData& c, const Field& row) {
  if (const Ref<WindowRecord> window = c.window()) claim(window->cancel_button, c, row.ids[0]);
}

void FN_FieldSetDefault(CtlData& c, const Field& row) {
  const Ref<WindowRecord> window = c.window();
  if (window && claim(window->default_button, c, row.ids[0]))
    move_default_look(*window, window->default_button.record.lock());
}

void FN_ButtonFocusGained(CtlData& c) {
  const Ref<WindowRecord> window = c.window();
  if (!window || window->default_button.record.expired()) return;
  const bool is_button = c.show_default(true);
  if (is_button) move_default_look(*window, c.self());
}

void FN_ButtonFocusLost(CtlData& c) {
  const Ref<WindowRecord> window = c.window();
  if (window && window->default_look.lock().get() == &c)
    move_default_look(*window, window->default_button.record.lock());
}

bool FN_HasDefaultButton(const CtlData& c) {
  const Ref<WindowRecord> window = c.window();
  return window && pressable(window->default_look);
}

bool FN_WindowDefaultKey(WindowRecord& window, uint32_t key) {
  if (key != ui::key_enter && key != ui::key_escape) return false;
  if (ui::desktop().modifiers().control) return false;
  const Ref<CtlData> button = pressable(key == ui::key_enter ? window.default_look : window.cancel_button.record);
  if (!button) return false;
  // The space bar presses any button. The rest of that key comes later, so that the button is seen to go down.
  button->widget->send(WM_KEYDOWN, ui::key_space);
  button->widget->post(WM_CHAR, u' ');
  button->widget->post(WM_KEYUP, ui::key_space);
  return true;
}

// ---- What every control's messages pass first

bool FN_ControlPreProcessMessage(CtlData& c, const Message& m) {
  if (FN_DragInput(c, m)) return true;
  switch (m.message) {
    case WM_KEYDOWN: return FN_ControlKeyNavigate(c, m);
    case WM_CHAR: {
      const auto typed = char16_t(m.wparam);
      if (FN_MnemonicKey(c, typed)) return true;
      return FN_MnemonicKey(c, ui::desktop().latin_letter(typed));  // the keyboard may be set to another script
    }
    case WM_SYSCHAR: return FN_MnemonicKey(c, char16_t(m.wparam));  // with Alt, menus come before the Latin letter
    case WM_SYSKEYDOWN:  // keys with Alt are the window's; the control hears of those that its script has stopped
      if (send_to_parent(c, m)) c.run_message_event(m);
      return true;
    case WM_SYSCOLORCHANGE:
      for (const Ref<CtlData>& child : std::vector(c.children)) child->widget->send(m.message, m.wparam, m.lparam);
      return false;
    case WM_LBUTTONDOWN:
    case WM_NCLBUTTONDOWN:
      if (c.type->controls) c.close_drop_downs();
      return false;
    default: return false;
  }
}

OBDATA node_key_flags() { return node_ulong(key_flags()); }

EventArguments key_arguments(CtlData& c, const ui::Notice& notice) {
  const uint16_t key = uint16_t(std::max(notice.item, 0));
  return {node_enumerated(key, ids::type::keycode, c.runtime->typedef_group_id), node_key_flags()};
}

}  // namespace kx
