// The texts and formats of the user's country.
#include <atomic>
#include <forward_list>
#include <mutex>

#include "platform/format/format.h"

namespace kx {
namespace {
std::atomic<const DisplaySettings*> current;
}

const DisplaySettings& display_settings() {
  static const DisplaySettings english;
  const DisplaySettings* settings = current.load(std::memory_order_acquire);
  return settings ? *settings : english;
}

void set_display_settings(DisplaySettings settings) {
  static std::mutex mutex;
  static std::forward_list<DisplaySettings> all;  // kept, since somebody may still be reading the old ones
  const std::lock_guard lock(mutex);
  all.push_front(std::move(settings));
  current.store(&all.front(), std::memory_order_release);
}

}  // namespace kx
