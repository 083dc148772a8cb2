// The way of a message through a control's record, and of a control's notice to its event: control.h has the order.
#include <sstream>

#include "features/windows/keyboard.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "runtime/events/app_info.h"
#include "runtime/typedef/ids/graphicobject.h"
#include "runtime/typedef/ids/message.h"

namespace kx {
namespace {

constexpr uint32_t files_dropped_message = 0x233;  // runs the event `dropfiles`

// The first row of a class's table with this value in the member `key`.
template <class Row, class Key, class Value>
const Row* find_row(const ControlClass* type, std::span<const Row> ControlClass::*rows, Key Row::*key, Value value) {
  for (; type; type = type->base)
    for (const Row& row : type->*rows)
      if (row.*key == value) return &row;
  return nullptr;
}

// Whether a control within the container has sent this message to its parent. Only the script window makes events of
// such notices, however deep the control lies.
bool is_notice_of_control(const CtlData& container, const Message& m) {
  switch (m.message) {
    case WM_COMMAND:
    case WM_NOTIFY:
    case WM_HSCROLL:
    case WM_VSCROLL: break;
    default: return false;
  }
  if (!m.lparam) return false;  // not from a control
  const Ref<CtlData> sender = FN_GetWindowRecord(uint32_t(m.lparam));
  return sender && sender.get() != &container;
}

void tell_of_focus(CtlData& control, const Message& m) {
  const bool gained = m.message == WM_SETFOCUS;
  if (gained) FN_ButtonFocusGained(control);
  else FN_ButtonFocusLost(control);
  const int32_t code = gained ? control.type->focus.gained : control.type->focus.lost;
  if (code) control.widget->command(code);
}

}  // namespace

int32_t CtlData::procedure(const Message& m) {
  switch (m.message) {
    case WM_MOVE: store_position(); break;
    case WM_SIZE: store_size(); break;
    case WM_SHOWWINDOW: store_number(ids::graphicobject::visible, m.wparam != 0); break;
    case WM_SETFOCUS:
    case WM_KILLFOCUS: tell_of_focus(*this, m); break;
    default:
      if (type->is_container() && (m.message == WM_SYSKEYDOWN || is_notice_of_control(*this, m)))
        return send_to_parent(*this, m);
      if (std::ranges::find(type->unfiltered, m.message) != type->unfiltered.end()) break;
      // Tab, marked letters and drags use some messages up before any event. A key may have been handed to this
      // container by a control within, which learns by 1 that the key was used.
      if (FN_ControlPreProcessMessage(*this, m)) return type->is_container() && m.message == WM_KEYDOWN;
  }
  return dispatch(m);
}

int32_t CtlData::dispatch(const Message& m) {
  if (const std::optional<int32_t> answer = run_message_event(m)) return *answer;
  if (const MessageRow* row = find_row(type, &ControlClass::messages, &MessageRow::message, m.message)) {
    if (row->colors) note_color_source({.message_row = row, .message = m});
    return row->run(*this, m);
  }
  return widget->behave(m);
}

int32_t send_to_parent(const CtlData& control, const Message& m) {
  const Ref<ui::Widget> parent = control.widget->parent();
  if (!parent) return 0;
  return parent->send(m.message, m.wparam, m.lparam, m.attachment);
}

// ---- Notices

// With WM_NOTIFY the notice is attached to the message; otherwise it is made here of the message's numbers.
int32_t FN_ControlCommand(const Message& m) {
  const Ref<CtlData> control = FN_GetWindowRecord(uint32_t(m.lparam));
  if (!control || !control->live || !control->obj()) return 0;
  if (m.message == WM_NOTIFY) {
    const auto* notice = m.attached<ui::Notice>();
    if (!notice) return 0;
    return control->notified(*notice, m);
  }
  ui::Notice notice;
  if (m.message == WM_COMMAND) {
    notice.code = high_half(m.wparam);
  } else {
    const auto* exact = m.attached<ui::ScrollNotice>();  // wparam has only 16 bits for the position
    notice.code = low_half(m.wparam);
    notice.item = exact ? exact->request.position : high_half(m.wparam);
  }
  return control->notified(notice, m);
}

int32_t CtlData::notified(const ui::Notice& notice, const Message& m) {
  const NoticeRow* const row = find_row(type, &ControlClass::notices, &NoticeRow::code, notice.code);
  if (!row) return 0;
  if (row->before) row->before(*this, notice);
  int32_t result = 0;
  if (has_script(row->event)) {
    // Whatever an earlier event has left in the object `message` isn't an answer to this one.
    if (OB_OBJECT_BASE* message = runtime->app_info->messageObject.object) {
      ob_set_field(message, ids::message::processed, node_boolean(false));
      ob_set_long_field(message, ids::message::returnvalue, 0);
    }
    std::optional<int32_t> answer;
    if (row->arguments) answer = trigger(row->event, row->arguments(*this, notice), m.wparam, m.lparam);
    else answer = trigger(row->event, m);
    result = answer.value_or(0);
  }
  if (!row->after || !live) return result;
  return row->after(*this, notice, result);
}

const NoticeRow* notice_row_of(const CtlData& control, SystemEvent event) {
  return find_row(control.type, &ControlClass::notices, &NoticeRow::event, event);
}

// ---- Files from another program

constexpr const char* files_type = "text/uri-list";

bool CtlData::wants(const ui::Cargo& cargo) const {
  const bool is_from_this_program = cargo.source != nullptr;
  if (!live || is_from_this_program) return false;
  return cargo.has(files_type) && has_script(kxm_dropfiles);
}

// The files stay where they are: nobody who drops one into a document wants to lose it.
ui::Drop CtlData::dragged_over(const ui::Cargo&, ui::Drop by_keys, bool /*first*/) {
  return by_keys == ui::Drop::link ? ui::Drop::link : ui::Drop::copy;
}

// The event `dropfiles` gets the paths as one text, a line for each file.
void CtlData::dropped(const ui::Cargo& cargo, ui::Drop by_keys, const std::function<void(ui::Drop)>& taken) {
  const std::optional<std::string> uris = cargo.read(files_type);
  if (!uris) return;
  taken(dragged_over(cargo, by_keys, /*first=*/false));
  std::u16string paths;
  std::istringstream lines(*uris);
  for (std::string line; std::getline(lines, line);) {
    const auto path = path_of_uri(line.substr(0, line.find('\r')));  // lines end in "\r\n"
    if (path) paths += to_utf16(*path) + u"\r\n";
  }
  const MessageText text(paths);  // while it lives, scripts can read the text by its handle
  widget->send(files_dropped_message, text.handle);
}

// ---- What windows ask of containers

bool CtlData::may_close() {
  for (const Ref<CtlData>& child : std::vector(children))
    if (!child->may_close()) return false;
  return true;
}

void CtlData::close_drop_downs() {
  for (const Ref<CtlData>& child : std::vector(children)) child->close_drop_downs();
}

}  // namespace kx
