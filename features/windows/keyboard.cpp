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
  (stops.empty() ? window.widget : stops[0]->widget)->focus();
}

// From a control that is no stop, the way leads to the first one.
void FN_TabFrom(CtlData& c, bool backward) {
  const Ref<WindowRecord> window = c.window();
  const std::vector<Ref<CtlData>> stops = window ? FN_BuildTabOrder(*window) : std::vector<Ref<CtlData>>();
  if (stops.empty()) return;
  const size_t at = size_t(std::ranges::find(stops, c.self()) - stops.begin());
  const size_t count = stops.size();
  const size_t step = backward ? count - 1 : 1;
  CtlData& target = *stops[at == count ? 0 : (at + step) % count];
  if (&target != &c) target.entered_by_tab();
  target.widget->focus();
}

namespace {

bool cycle_first_tab_control(CtlData& container, bool backward) {
  return std::ranges::any_of(std::vector(container.children), [&](const Ref<CtlData>& child) {
    return child->widget->visible() && (child->cycle_pages(backward) || cycle_first_tab_control(*child, backward));
  });
}

// The tab control around the control, else the first one of its window.
bool FN_TabCycle(CtlData& from, bool backward) {
  for (Ref<CtlData> c = from.self(); c; c = c->container()) {
    if (c->classId == ids::type::window) return cycle_first_tab_control(*c, backward);
    if (c->cycle_pages(backward)) return true;
  }
  return false;
}

}  // namespace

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

// "&&" stands for the sign itself.
char16_t mnemonic_of(std::u16string_view text) {
  for (size_t at = text.find(u'&'); at != text.npos && at + 1 < text.size(); at = text.find(u'&', at + 2))
    if (text[at + 1] != u'&') return letter_of(text[at + 1]);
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
  c.widget->focus();
  c.reached_by_key();
  if (c.type->mnemonic == Mnemonic::clicks)
    for (const uint32_t message : {WM_KEYDOWN, WM_KEYUP})
      FN_QueuePostMessage(c.runtime, {.window = c.widget->handle(), .message = message, .wparam = ui::key_space});
  return true;
}

bool take_by_tab(CtlData& c, char16_t letter) {
  auto* const tab = dynamic_cast<TabRecord*>(&c);
  return tab && tab->select_by_letter(letter);
}

bool offer(CtlData& container, char16_t letter, bool (*take)(CtlData&, char16_t)) {
  return std::ranges::any_of(std::vector(container.children), [&](const Ref<CtlData>& child) {
    return can_be_worked(*child) && (take(*child, letter) || offer(*child, letter, take));
  });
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

Ref<CtlData> pressable(const std::weak_ptr<CtlData>& button) {
  Ref<CtlData> c = button.lock();
  if (!c || c->widget->ended()) return nullptr;
  return c->widget->showing() && c->widget->usable() ? c : nullptr;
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
    if (!c.assigned) {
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
  if (window && !window->default_button.record.expired() && c.show_default(true)) move_default_look(*window, c.self());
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
  if ((key != ui::key_enter && key != ui::key_escape) || ui::desktop().modifiers().control) return false;
  const Ref<CtlData> button = pressable(key == ui::key_enter ? window.default_look : window.cancel_button.record);
  if (!button) return false;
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
    case WM_CHAR:
      return FN_MnemonicKey(c, char16_t(m.wparam)) || FN_MnemonicKey(c, ui::desktop().latin_letter(char16_t(m.wparam)));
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
