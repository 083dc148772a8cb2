#include "platform/db/pool.h"

#include <algorithm>

#include "platform/db/driver.h"
#include "platform/text/errors.h"
#include "platform/text/text.h"

namespace kx::db {

Pool::Pool(size_t minimum, size_t maximum, std::chrono::milliseconds wait)
    : minimum_(minimum), maximum_(maximum), wait_(wait) {}

bool Pool::full() const {
  std::lock_guard guard(mutex_);
  return entries_.size() >= maximum_;
}

// Marks an entry as used, with the connection that is free in it, if any; null when all are in use.
Pool::Entry* Pool::reserve(const Settings& settings, ConnectionPtr& found) {
  auto entry = std::ranges::find_if(entries_, [&](Entry& e) { return e.free && e.settings == settings; });
  if (entry == entries_.end()) {
    if (entries_.size() < maximum_) return &entries_.emplace_back(Entry{settings, nullptr});
    entry = std::ranges::find_if(entries_, [](Entry& e) { return e.free != nullptr; });  // with other settings
    if (entry == entries_.end()) return nullptr;
  }
  found = std::move(entry->free);
  return &*entry;
}

// Connecting may take long, so the pool isn't locked meanwhile. The entry keeps the place.
ConnectionPtr Pool::take(const Settings& settings, Outcome& outcome) {
  std::unique_lock lock(mutex_);
  Entry* entry = nullptr;
  ConnectionPtr found;
  const auto reserves = [&] {
    entry = reserve(settings, found);
    return entry != nullptr;
  };
  if (!freed_.wait_for(lock, wait_, reserves)) {
    outcome = {Outcome::failed, code_pool_full, 0, std::u16string(message_text(err_pool_full)), u""};
    return nullptr;
  }
  const bool same = found && entry->settings == settings;
  lock.unlock();
  // Servers close links that were idle for long.
  if (same && found->alive()) {
    found->set_dbparm(settings.dbparm);
    outcome = {};
  } else {
    found.reset();
    found = connect(settings, outcome);
  }
  lock.lock();
  entry->settings = settings;
  entry->used = found.get();
  if (!found) {
    entries_.remove_if([&](const Entry& e) { return &e == entry; });
    freed_.notify_one();
  }
  return found;
}

void Pool::give_back(ConnectionPtr connection, bool reusable) {
  std::unique_lock lock(mutex_);
  const auto entry = std::ranges::find(entries_, connection.get(), &Entry::used);
  if (entry == entries_.end()) return;
  entry->used = nullptr;
  if (reusable && entries_.size() <= minimum_) entry->free = std::move(connection);
  else entries_.erase(entry);
  freed_.notify_one();
  lock.unlock();
  connection.reset();  // closing may take long
}

}  // namespace kx::db
