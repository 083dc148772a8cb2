// Failures of connections: each has a code, and the number and text of the error that a script sees for it.
//
// Functions answer a failure as their result. So two threads that use one connection never see each other's failures.
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "platform/text/text.h"

namespace kx {

// clang-format off
enum SmiCode : uint32_t {
  smi_done = 0,
  smi_ignored = 0x42134,            // the script's error event has ignored a failure, so there is no result
  smi_wait_aborted = 0x80042136,  // the link went down while a thread waited for a reply
  smi_failed = 0x80004005,
  smi_internal = 0x80042001, smi_cut_short = 0x80042002, smi_no_memory = 0x80042003, smi_busy = 0x80042004,
  smi_not_found = 0x80042005, smi_shutting_down = 0x80042006, smi_not_connected = 0x80042007, smi_aborted = 0x80042008,
  smi_bad_header = 0x80042009, smi_already_connected = 0x8004200A, smi_already_listening = 0x8004200B,
  smi_communication = 0x8004200D, smi_bad_format = 0x8004200F, smi_bad_version = 0x80042010,
  smi_administrators_only = 0x80042011, smi_local_driver = 0x80042012, smi_refused = 0x80042013,
  smi_no_such_connection = 0x80042014, smi_session_failed = 0x80042016, smi_no_property = 0x80042017,
  smi_no_class = 0x80042064, smi_no_enumeration = 0x80042065, smi_field_count = 0x80042066, smi_no_object = 0x80042067,
  smi_bad_field = 0x80042068, smi_no_session = 0x80042069, smi_second_session = 0x8004206A,
  smi_no_instance = 0x8004206B, smi_forced_off = 0x8004206C, smi_timed_out = 0x8004206D, smi_lost = 0x8004206E,
  smi_too_long = 0x8004206F, smi_outdated = 0x80042070, smi_no_driver = 0x80042131, smi_no_listener = 0x80042132,
  // What can be wrong in a message that is read. Scripts see such a code as the reason within the text of
  // smi_bad_format.
  smi_header_length = 0x8004212D, smi_header_name = 0x8004212E, smi_no_header = 0x8004212F,
  smi_end_of_data = 0x80042801, smi_bad_value = 0x80042802
};
// clang-format on

// What scripts see for a failure without a number of its own: that of "Distributed Service Error".
constexpr uint16_t smi_general_number = 50;

// The codes of failures have the highest bit.
constexpr bool is_smi_failure(uint32_t code) { return int32_t(code) < 0; }

// How an operation has ended. Without a code it has succeeded.
struct [[nodiscard]] SmiError {
  uint32_t code = smi_done;
  uint16_t number = 0;  // the error's number for scripts
  std::u16string text = {};
  // If a script of the other side has failed: the place where it failed.
  uint16_t line = 0;
  std::u16string group = {};
  std::u16string object = {};
  std::u16string routine = {};

  bool failed() const { return is_smi_failure(code); }
};

// A failure's code, and the line of our source that has noticed it: the compiler fills in the line of the caller. Most
// texts of failures end with the line's number.
struct SmiPlace {
  SmiPlace(uint32_t code, uint32_t line = __builtin_LINE()) : code(code), line(line) {}
  uint32_t code;
  uint32_t line;
};

// The failure with this code. `values` are put into its text: the name of a server, a class or a user, a reason.
SmiError connection_error_with(uint32_t code, std::span<const FormatValue> values);
template <class... Values>
SmiError connection_error(SmiPlace place, const Values&... values) {
  const FormatValue list[] = {FormatValue(values)..., FormatValue(place.line)};
  return connection_error_with(place.code, list);
}
// The failure of a message that can't be read: smi_cut_short if it ends too early, else smi_bad_format with the reason.
SmiError reading_error(SmiPlace reason);

}  // namespace kx
