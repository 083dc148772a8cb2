// Message boxes on a desktop.
#include "features/windows/message_box.h"

#include <thread>

#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"

namespace kx {
namespace {

std::u16string text_on(MessageBoxButton button) {
  // In the order of MessageBoxButton, from id_ok on.
  constexpr const char16_t* texts[] = {u"OK", u"Cancel", u"&Abort", u"&Retry", u"&Ignore", u"&Yes", u"&No"};
  return texts[button - id_ok];
}

}  // namespace

std::optional<MessageBoxButton> show_message_box(std::u16string_view title, std::u16string_view text, uint32_t style) {
  if (!ui::desktop().has_user()) return {};
  const auto box = std::make_shared<ui::Dialog>(title);
  using enum draw::Sign;
  // The last but one hexadecimal digit of the style is the icon: 0 for none, 1 for the first of these.
  constexpr draw::Sign signs[] = {error, question, warning, information};
  const uint32_t icon = (style & box_icons) >> 4;
  if (icon >= 1 && icon <= std::size(signs)) box->set_sign(signs[icon - 1]);
  box->set_right_to_left(style & box_right_to_left);
  box->set_topmost(style & box_system_modal);
  box->add_text(text);

  const std::span<const MessageBoxButton> buttons = buttons_of_box(style);
  std::vector<std::u16string> texts;
  for (const MessageBoxButton button : buttons) texts.push_back(text_on(button));
  // Escape presses "Cancel" or the only button. A question that has neither must be answered.
  const bool can_cancel = buttons.size() == 1 || buttons.back() == id_cancel;
  const auto preferred = std::ranges::find(buttons, default_of_box(style)) - buttons.begin();
  const int32_t place = box->run(texts, int32_t(preferred), can_cancel ? ui::Dialog::last : ui::Dialog::none);
  if (place < 0) return buttons.back();  // the application halts, and nobody has pressed a button
  return buttons[size_t(place)];
}

// The box runs on a thread of its own, with a desktop of its own: the application has failed, and none of its timers
// and posted events may run any more. This thread only waits.
void show_error_box(std::u16string_view title, std::u16string_view text, bool in_session) {
  ui::Desktop& waiting = ui::desktop();
  std::thread([&, deed = Work::now().deed] {
    const Work work(deed);
    if (in_session) ui::desktop().join_session(&waiting);  // the box answers in this thread's place when users log out
    show_message_box(title, text, box_ok | box_stop | box_system_modal);
  }).join();
  // From now on this thread is asked again when users log out, since a debugger may let the application go on.
  if (in_session) waiting.join_session();
}

}  // namespace kx
