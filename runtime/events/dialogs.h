// Message boxes and the choice of a colour. A program can set a responder, which answers in place of a person. If there
// is neither a responder nor a display, a message box is printed on standard output, as "[title] text" or just the text
// when the title is empty, and its default button is the answer.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/h/session.h"

namespace kx {

// The style of a box is a sum: a set of buttons, an icon, which button is the default, and the rest. `box_buttons`,
// `box_icons` and `box_defaults` are the bits that each of the first three takes.
// clang-format off
enum MessageBoxStyle : uint32_t {
  box_ok = 0, box_ok_cancel = 1, box_abort_retry_ignore = 2, box_yes_no_cancel = 3, box_yes_no = 4, box_retry_cancel = 5,
  box_buttons = 0xF,
  box_stop = 0x10, box_question = 0x20, box_exclamation = 0x30, box_information = 0x40, box_icons = 0xF0,
  box_second_default = 0x100, box_third_default = 0x200, box_defaults = 0xF00,
  box_system_modal = 0x1000, box_task_modal = 0x2000, box_right_to_left = 0x180000
};
// clang-format on
enum MessageBoxButton : int32_t {
  ask_person = -1,     // the answer of a responder that leaves this box to the person
  default_button = 0,  // the answer of a responder that takes the box's default
  id_ok = 1,
  id_cancel,
  id_abort,
  id_retry,
  id_ignore,
  id_yes,
  id_no
};

std::span<const MessageBoxButton> buttons_of_box(uint32_t style);
MessageBoxButton default_of_box(uint32_t style);

MessageBoxButton open_message_box(ObThis*, std::u16string_view title, std::u16string_view text, uint32_t style);
// An error that ends the application. The message goes to standard error, with a display also into a box.
void open_error_box(ObThis*, std::u16string_view title, std::u16string_view message);

// Answers the boxes in place of a person, for tests and programs that drive others. An empty function removes the
// responder.
using DialogResponder =
    std::function<MessageBoxButton(ObThis*, std::u16string_view title, std::u16string_view text, uint32_t style)>;
void set_dialog_responder(DialogResponder);

struct ColorChoice {
  int32_t color = 0;
  std::array<int32_t, 16> custom{};  // colours that the person has mixed
};
// False when the person cancels, or when nobody is there to choose.
bool ask_for_color(ObThis*, ColorChoice&);
using ColorResponder = std::function<bool(ObThis*, ColorChoice&)>;
void set_color_responder(ColorResponder);

}  // namespace kx
