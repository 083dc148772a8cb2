// Keys become key messages for the widget with the focus, and then characters.
#include "platform/text/text.h"
#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

// Bits of lparam
constexpr uint32_t once = 1, with_alt = 1 << 29, was_down = 1 << 30, going_up = 1u << 31;

std::u16string typed_by(uint8_t code, const std::string& text, Modifiers with) {
  const bool letter = code >= 'A' && code <= 'Z', digit = code >= '0' && code <= '9';
  if (with.control && with.alt) return {};
  if (with.control && letter) return std::u16string(1, code - 'A' + 1);
  if (with.control) return code == key_enter ? u"\n" : u"";
  if (!text.empty()) return to_utf16(text);
  if (with.alt) return letter || digit ? std::u16string(1, to_lower(code)) : u"";
  const bool types = code == key_back || code == key_tab || code == key_enter || code == key_escape;
  return types ? std::u16string(1, code) : u"";
}

}  // namespace

Modifiers Desktop::modifiers() const {
  const MessageQueue& queue = *state_->queue;
  return {queue.key_down(key_shift), queue.key_down(key_control), queue.key_down(key_alt)};
}

char16_t Desktop::latin_letter(char16_t typed) const {
  constexpr char16_t first_greek = 0x370;
  const auto [letter, code] = state_->last_letter;
  const bool has_one = typed == letter && typed >= first_greek && code >= 'A' && code <= 'Z';
  return has_one ? to_lower(code) : u'\0';
}

Ref<Widget> Desktop::State::key_target() const {
  Ref<Widget> target = key_grab.lock();
  if (!target) target = focus.lock();
  if (!target) target = active.lock();
  return target && target->usable() ? target : nullptr;
}

// A key that is held too long and works a button must not also answer the box which that has opened.
bool Desktop::State::began_elsewhere(const display::Event& event, Widget& target) {
  const uint32_t window = target.top_level()->handle();
  if (event.kind == display::Event::key_down && !event.repeated) pressed_in = window;
  const bool works_buttons = event.code == key_enter || event.code == key_space || event.code == key_escape;
  return event.repeated && works_buttons && pressed_in != window;
}

std::optional<Message> Desktop::State::key_message(const display::Event& event) {
  const auto code = uint8_t(event.code);
  const bool down = event.kind == display::Event::key_down, repeated = queue->key_down(code);
  const Modifiers before = desktop.modifiers();
  queue->set_key(code, down);
  const Modifiers with = desktop.modifiers();
  if (down) alt_alone = code == key_alt && !with.shift && !with.control && (alt_alone || !before.alt);
  if (tracker) {
    if (!down || code != key_escape) return {};
    return call_message([this] { end_tracking(Mouse::cancel); });
  }
  const Ref<Widget> typed_in = Widget::find(event.window);
  if (const Ref<Widget> window = typed_in ? usable_window(typed_in) : nullptr;
      window && down && !active.lock() && !never_active(*window) && dialogs.empty())
    return call_message([this, window, event] {  // the desktop hasn't told us of the focus
      change_active(window.get());
      queue->set_key(uint8_t(event.code), false);
      if (const std::optional<Message> again = active.lock() ? translate(event) : std::nullopt)
        characters.push_back(*again);
    });
  const Ref<Widget> target = key_target();
  if (!target || began_elsewhere(event, *target)) return {};
  const bool system = ((with.alt || code == key_alt) && !with.control) || code == key_f10;
  const auto input = std::make_shared<Input>();
  if (down) input->typed = typed_by(code, event.text, with);
  if (!input->typed.empty()) last_letter = {input->typed[0], code};
  uint32_t flags = once;
  if (with.alt) flags |= with_alt;
  if (!down || repeated) flags |= was_down;
  if (!down) flags |= going_up;
  uint32_t number = down ? WM_KEYDOWN : WM_KEYUP;
  if (system) number = down ? WM_SYSKEYDOWN : WM_SYSKEYUP;
  if (down) type_what_waits(*target);
  const Message message{target->handle(), number, code, int32_t(flags), event.time, true, input};
  if (!key_grab.lock()) return message;
  return call_message([message] { dispatch_message(message); });  // past the shortcuts
}

// A script that yields lets the next key come before it has answered for its own. Letters stay in order then.
void Desktop::State::type_what_waits(Widget& next) {
  if (key_at_work && key_at_work->target.top_level() == next.top_level())
    type(key_at_work->target, std::exchange(key_at_work->typed, {}), key_at_work->system, key_at_work->time);
}

void Desktop::use_up_key(const Widget& by) {
  if (KeyAtWork* const key = state_->key_at_work; key && by.contains(key->target)) key->typed.clear();
}

void Desktop::State::type(Widget& target, std::u16string_view text, bool system, uint32_t time) {
  if (target.ended()) return;
  for (const char16_t c : text) {
    const Message message{
        target.handle(), system ? WM_SYSCHAR : WM_CHAR, c, int32_t(once | (system ? with_alt : 0)), time, true};
    characters.push_back(key_grab.lock() ? call_message([message] { dispatch_message(message); }) : message);
  }
}

int32_t Desktop::State::deliver_key(Widget& target, const Message& m, const Input& input) {
  if (watched(target, m)) return 0;
  const bool down = m.message == WM_KEYDOWN || m.message == WM_SYSKEYDOWN, grabbed = !key_grab.expired();
  const Modifiers with = desktop.modifiers();
  KeyAtWork key(key_at_work, target, m, input);
  const int32_t result = m.wparam ? Inside::receive(target, m) : 0;
  type(target, key.typed, key.system, key.time);
  if (!down || grabbed) return result;
  if (m.wparam == key_f1 && with == Modifiers())
    target.send(WM_HELP, target.handle(), pack_words(pointer.x, pointer.y));
  if (m.wparam == key_context_menu || (m.wparam == key_f10 && with.shift))
    target.send(WM_CONTEXTMENU, target.handle(), -1);
  return result;
}

}  // namespace kx::ui
