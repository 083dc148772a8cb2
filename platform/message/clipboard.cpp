#include "platform/message/clipboard.h"

#include <mutex>

namespace kx {
namespace {

std::mutex guard;
Clips& kept() {
  static Clips& clips = *new Clips;  // never destroyed, since threads may still ask while the process ends
  return clips;
}

}  // namespace

Clips process_clipboard() {
  const std::lock_guard lock(guard);
  return kept();
}

void set_process_clipboard(Clips clips) {
  const std::lock_guard lock(guard);
  kept() = std::move(clips);
}

}  // namespace kx
