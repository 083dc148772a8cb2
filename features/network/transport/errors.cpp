// The error that a script sees for each code of a failure.
#include "features/network/transport/errors.h"

#include <algorithm>

#include "platform/text/errors.h"
#include "platform/text/messages.h"

namespace kx {
namespace {

// Ties one failure code to the text that scripts see. A row with a `detail` is built in two steps:
// the caller's values fill the detail text, and the result fills `message`.
struct Row {
  uint32_t code;
  int message;  // the number of the text
  int detail;   // the number of the text, one of E01 to E24, that goes into `message`; 0: none
};
// The search takes the first row with the code, so a second row for the same code would have no
// effect. Codes may share a text, as smi_no_driver and smi_no_listener do.
constexpr Row rows[] = {
    {smi_internal, err_distributed, 26001},
    {smi_no_memory, err_distributed, 26002},
    {smi_bad_header, err_distributed, 26008},
    {smi_already_connected, err_distributed, 26003},
    {smi_already_listening, err_distributed, 26004},
    {smi_bad_format, err_distributed, 26007},
    {smi_bad_version, err_distributed, 26009},
    {smi_no_class, err_distributed, 26010},
    {smi_no_enumeration, err_distributed, 26011},
    {smi_field_count, err_distributed, 26012},
    {smi_no_object, err_distributed, 26013},
    {smi_bad_field, err_distributed, 26014},
    {smi_no_session, err_distributed, 26015},
    {smi_second_session, err_distributed, 26016},
    {smi_administrators_only, err_distributed, 26017},
    {smi_local_driver, err_distributed, 26018},
    {smi_no_driver, err_distributed, 26019},
    {smi_no_listener, err_distributed, 26019},
    {smi_refused, err_distributed, 26020},
    {smi_no_such_connection, err_distributed, 26021},
    {smi_session_failed, err_distributed, 26023},
    {smi_outdated, err_distributed, 26025},
    {smi_too_long, err_message_too_long, 0},
    {smi_no_property, err_missing_property, 0},
    {smi_communication, err_communication, 0},
    {smi_not_found, err_server_not_found, 0},
    {smi_shutting_down, err_server_shutting_down, 0},
    {smi_aborted, err_request_aborted, 0},
    {smi_cut_short, err_message_cut_short, 0},
    {smi_not_connected, err_not_connected, 0},
    {smi_no_instance, err_no_instance, 0},
    {smi_busy, err_server_busy, 0},
    {smi_forced_off, err_forced_off, 0},
    {smi_timed_out, err_timed_out, 0},
    {smi_lost, err_connection_lost, 0},
};

}  // namespace

// A code without the highest bit, such as smi_ignored (0x42134), comes back with number 0 and no
// text, and `values` are ignored.
SmiError connection_error_with(uint32_t code, std::span<const FormatValue> values) {
  SmiError error{.code = code};
  if (!error.failed()) return error;

  // A code without a row is shown as a number.
  const Row* row = std::ranges::find(rows, code, &Row::code);
  // Without a match `row` points past the table, so it may be read only when `known` is true.
  const bool known = row != std::end(rows);
  const int message = known ? row->message : int(err_distributed);
  error.number = uint16_t(rt_normalize_error_id(uint32_t(message)));  // scripts count errors from 1
  // For an unlisted code such as smi_failed, the code itself fills the general text and `values`
  // go unused.
  if (!known) error.text = format_message(message, format_message(says_general_error, code));
  else if (row->detail) error.text = format_message(message, format_values(message_text(row->detail), values));
  else error.text = format_values(message_text(message), values);
  return error;
}

SmiError reading_error(SmiPlace reason) {
  if (reason.code == smi_end_of_data) return connection_error(smi_cut_short);
  const FormatValue values[] = {reason.code, reason.line};
  return connection_error_with(smi_bad_format, values);
}

}  // namespace kx
