// The log of a server, on the error output: each line with its time, and of lines that are much the same only a few.
#include "platform/trace/log.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>

#include "platform/date/date.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"
#include "platform/thread/thread.h"

namespace kx {
namespace {

constexpr uint32_t minute = 60'000;      // milliseconds
constexpr uint32_t most_of_a_kind = 10;  // lines of a kind in a minute
constexpr size_t most_kinds = 100;       // all lines beyond these are of one kind
constexpr size_t longest = 4000;         // characters of a line

// Lines that say much the same, within a minute from the first one.
struct Kind {
  uint32_t begun;  // by tick_count(), in milliseconds
  uint32_t count = 0;
  std::u16string last;  // the last line that wasn't written
};

std::mutex log_mutex;  // guards `log_kinds`, which is never destroyed: threads may still write while the process ends
std::map<std::u16string, Kind, std::less<>>& log_kinds = *new std::map<std::u16string, Kind, std::less<>>;

// Forgets the kinds whose minute is over, or all. For each, a line says how many others weren't written. The lock is
// held.
void end_minutes(uint32_t now, bool all) {
  std::erase_if(log_kinds, [&](const auto& entry) {
    const Kind& kind = entry.second;
    const bool is_over = all || now - kind.begun >= minute;
    const bool has_more = kind.count > most_of_a_kind;
    if (is_over && has_more) write_log(format_text(u"%d more like this: %s", kind.count - most_of_a_kind, kind.last));
    return is_over;
  });
}

}  // namespace

std::u16string without_controls(std::u16string_view text, bool has_lines) {
  std::u16string shown(text);
  for (char16_t& c : shown) {
    const bool is_control = c < u' ' || (c >= 0x7F && c < 0xA0);
    const bool may_stay = has_lines && (c == u'\n' || c == u'\t');
    if (is_control && !may_stay) c = u' ';
  }
  return shown;
}

void write_log(std::u16string_view line) {
  const DateTime t = datetime_now();
  const std::string text = to_utf8(without_controls(line));
  std::fprintf(stderr, "%04d-%02d-%02d %02d:%02d:%02d.%03d %s\n", t.year + 1900, t.month + 1, t.day, t.hour, t.minute,
               t.second, int(t.microseconds / 1000), text.c_str());
}

void write_log_sparingly(std::u16string_view line, std::u16string_view kind_name) {
  std::u16string name(kind_name.empty() ? line : kind_name);
  if (kind_name.empty()) std::erase_if(name, is_digit);
  line = line.substr(0, longest);

  const std::lock_guard lock(log_mutex);
  const uint32_t now = tick_count();  // read under the lock, so that no kind has begun later
  end_minutes(now, /*all=*/false);

  // When there are too many kinds, all new ones share the one without a name.
  if (log_kinds.size() >= most_kinds && !log_kinds.contains(name)) name.clear();
  Kind& kind = log_kinds.try_emplace(std::move(name), Kind{now}).first->second;
  ++kind.count;
  if (kind.count <= most_of_a_kind) write_log(line);
  else kind.last = line;
}

void write_log_counts() {
  const std::lock_guard lock(log_mutex);
  end_minutes(tick_count(), /*all=*/false);
}

void write_all_log_counts() {
  const std::lock_guard lock(log_mutex);
  end_minutes(tick_count(), /*all=*/true);
}

}  // namespace kx
