// Built-in functions that talk to the person at the screen.
#include "runtime/sysfuncs/format.h"
#include "runtime/values/values.h"
#include "runtime/windows/dialogs.h"

namespace kx {
namespace {

constexpr uint32_t icons[] = {box_information, box_stop, box_exclamation, box_question, 0};
constexpr uint32_t buttons[] = {box_ok,       box_ok_cancel, box_retry_cancel, box_abort_retry_ignore,
                                box_yes_no,   box_yes_no_cancel};

// The place of the chosen button in the box.
int16_t place_of(MessageBoxButton button, uint32_t box) {
  switch (button) {
    case id_retry: return box == box_abort_retry_ignore ? 2 : 1;
    case id_cancel: return box == box_ok_cancel || box == box_retry_cancel ? 2 : 3;
    case id_ignore: return 3;
    case id_no: return 2;
    default: return 1;
  }
}

// A thread shows one box at a time.
thread_local bool box_open = false;
struct BoxGuard {
  BoxGuard() { box_open = true; }
  ~BoxGuard() { box_open = false; }
};

}  // namespace

// (title, text [, icon] [, buttons] [, default button])
int32_t fnMessageBox(ObThis* s, uint32_t count) {
  bool null = false;
  const std::u16string title(ot_get_stringarg(s, null));
  const OBDATA text = *ot_get_next_evaled_arg(s);
  uint16_t choices[] = {0, 0, 1};                        // icon, buttons, default button
  null |= text.is_null();
  for (uint32_t i = 2; i < count && i < 5; ++i) {
    const OBDATA choice = *ot_get_next_evaled_arg(s);
    null |= choice.is_null();
    choices[i - 2] = uint16_t(choice.u);
  }
  if (null) {
    ot_set_null_return_val(s, type_integer);
    return 1;
  }
  if (box_open) {
    ot_set_return_val(s, node_integer(-1));
    return 1;
  }
  const uint32_t box = choices[1] < std::size(buttons) ? buttons[choices[1]] : uint32_t(box_ok);
  uint32_t style = box_task_modal | box | (choices[0] < std::size(icons) ? icons[choices[0]] : uint32_t(box_information));
  if (choices[2] == 2) style |= box_second_default;
  if (choices[2] == 3) style |= box_third_default;
  const BoxGuard guard;
  const MessageBoxButton button = FN_MessageBox(s, title, FN_FormatData(text).value_or(u""), style);
  ot_set_return_val(s, node_integer(place_of(button, box)));
  return 1;
}

}  // namespace kx
