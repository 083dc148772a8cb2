// The log of a server, on the error output: each line with its time, and of lines that are much the same only a few.
#include "platform/trace/log.h"

#include <sys/time.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <map>
#include <mutex>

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

// When the minute is over, a line says how many others weren't written.
void tell_count(const Kind& kind) {
  if (kind.count <= most_of_a_kind) return;
  write_log(format_text(u"%d more like this: %s", kind.count - most_of_a_kind, kind.last));
}

}  // namespace

void write_log(std::u16string_view line) {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char time[32];
  std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);

  // A text from outside could hold a line break, and then what looks like a line of its own.
  std::string text = to_utf8(line);
  std::ranges::replace_if(
      text, [](char c) { return uint8_t(c) < ' '; }, ' ');
  std::fprintf(stderr, "%s.%03d %s\n", time, int(now.tv_usec / 1000), text.c_str());
}

void write_log_sparingly(std::u16string_view line, std::u16string_view kind_name) {
  static std::mutex mutex;
  static std::map<std::u16string, Kind, std::less<>> kinds;

  // Lines that differ in their numbers only are of one kind.
  std::u16string name(kind_name.empty() ? line : kind_name);
  if (kind_name.empty()) std::erase_if(name, is_digit);
  line = line.substr(0, longest);

  // Kinds whose minute is over are forgotten.
  const std::lock_guard lock(mutex);
  const uint32_t now = tick_count();  // read under the lock, so that no kind has begun later
  for (auto known = kinds.begin(); known != kinds.end();) {
    const bool is_over = now - known->second.begun >= minute;
    if (is_over) {
      tell_count(known->second);
      known = kinds.erase(known);
    } else {
      ++known;
    }
  }

  // When there are too many kinds, all new ones share the one without a name.
  if (kinds.size() >= most_kinds && !kinds.contains(name)) name.clear();
  Kind& kind = kinds.try_emplace(std::move(name), Kind{now}).first->second;
  ++kind.count;
  if (kind.count <= most_of_a_kind) write_log(line);
  else kind.last = line;
}

}  // namespace kx
