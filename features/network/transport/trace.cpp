#include "features/network/transport/trace.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "features/network/transport/properties.h"

namespace kx {
namespace {

// What the options All and Level turn on. `All` doesn't have the flags that tell where the lines go.
constexpr uint32_t all_lines = SMI_TRACE::any & ~(SMI_TRACE::console | SMI_TRACE::log | SMI_TRACE::activity_log);
constexpr uint32_t usual_lines =
    SMI_TRACE::memory | SMI_TRACE::connection | SMI_TRACE::object_life | SMI_TRACE::object_calls | SMI_TRACE::console;

// clang-format off
constexpr struct {
  std::u16string_view name;
  uint32_t flags;
} flag_names[] = {
    {u"All", all_lines}, {u"Connection", SMI_TRACE::connection}, {u"ObjectLife", SMI_TRACE::object_life},
    {u"ObjectCalls", SMI_TRACE::object_calls}, {u"RefCount", SMI_TRACE::ref_count}, {u"DumpArgs", SMI_TRACE::dump_args},
    {u"WebKx", SMI_TRACE::web_kx}, {u"Memory", SMI_TRACE::memory}, {u"SmiCalls", SMI_TRACE::smi_calls},
    {u"SmiProperties", SMI_TRACE::smi_properties}, {u"DriverErrors", SMI_TRACE::driver_errors},
    {u"ExtendedErrors", SMI_TRACE::extended_errors}, {u"SendCount", SMI_TRACE::send_count},
    {u"RecvCount", SMI_TRACE::recv_count}, {u"SendData", SMI_TRACE::send_data}, {u"RecvData", SMI_TRACE::recv_data},
    {u"Log", SMI_TRACE::log}, {u"ActivityLog", SMI_TRACE::activity_log}, {u"Console", SMI_TRACE::console},
    {u"Level", usual_lines}};
// clang-format on

FileDescriptor new_file(std::u16string_view path) {
  return FileDescriptor(::open(to_utf8(path).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600));
}

void write_whole(int fd, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(fd, bytes.data(), bytes.size());
    if (written <= 0) return;  // a full disk must not stop the calls
    bytes.remove_prefix(size_t(written));
  }
}

}  // namespace

// The values of the options Log and ActivityLog are names of files. The values of all other options are numbers.
// ActivityLog makes its file, but nothing is ever written into it.
std::u16string SMI_TRACE::setOptions(std::u16string_view text) {
  uint32_t flags = 0;
  std::u16string file;
  std::u16string activity_file;
  const bool good = parse_settings(text, [&](std::u16string_view name, const TextToken& value) {
    for (const auto& known : flag_names) {
      if (!same_name(known.name, name)) continue;
      if (known.flags == log) file = value.text;
      else if (known.flags == activity_log) activity_file = value.text;
      else if (parse_longlong(value.text)) flags |= known.flags;  // "NAME=1" turns the option on, "NAME=0" doesn't
    }
  });
  const std::lock_guard lock(mutex_);
  options_ = text;
  log_ = FileDescriptor();
  if (!file.empty()) log_ = new_file(file);
  const bool has_activity_file = activity_file.empty() || new_file(activity_file);
  flags_ = flags;
  if (!good) return std::u16string(text);  // the whole text, since parse_settings() doesn't tell which part is wrong
  if (!file.empty() && !log_) return file + u" can't be written";
  if (!has_activity_file) return activity_file + u" can't be written";
  return {};
}

std::u16string SMI_TRACE::getOptions() const {
  const std::lock_guard lock(mutex_);
  return options_;
}

// Writes a text, with two blanks in front for each step that is under way. The text has its own line end. The file is
// UTF-16 with the low byte first.
void SMI_TRACE::write(std::u16string_view text) {
  const auto blanks = size_t(std::max(depth_.load(), 0)) * 2;
  const std::u16string line = std::u16string(blanks, u' ').append(text);
  const std::lock_guard lock(mutex_);
  if (isOn(console)) write_whole(STDERR_FILENO, to_utf8(line));
  if (log_) write_whole(log_.get(), encode(line, Encoding::utf16le).value_or(""));
}

// Rows of 16 bytes, as letters and in hexadecimal digits.
void SMI_TRACE::hexDump(uint32_t mask, std::span<const uint8_t> bytes) {
  constexpr size_t row = 16;
  if (!isOn(mask)) return;
  std::u16string text = format_text(u"\r\nHexdump for %u bytes\r\n", uint32_t(bytes.size()));
  for (; !bytes.empty(); bytes = bytes.subspan(std::min(row, bytes.size()))) {
    std::u16string letters;
    std::u16string digits;
    for (const uint8_t byte : bytes.first(std::min(row, bytes.size()))) {
      const bool is_plain = byte < 0x80 && std::isalnum(byte);
      letters += is_plain ? char16_t(byte) : u'.';
      digits += format_text(u" %02x", byte);
    }
    letters.resize(row, u' ');
    text += letters + digits + u"\r\n";
  }
  write(text);
}

}  // namespace kx
