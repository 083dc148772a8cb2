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

// Null when the pool is full and all its connections are in use. `found` gets the free connection of the entry, if it
// has one, which may have been made with other settings.
Pool::Entry* Pool::reserve(const Settings& settings, ConnectionPtr& found) {
  auto entry = std::ranges::find_if(entries_, [&](Entry& e) { return e.free && e.settings == settings; });
  if (entry == entries_.end()) {
    if (entries_.size() < maximum_) return &entries_.emplace_back(Entry{.settings = settings, .free = nullptr});
    entry = std::ranges::find_if(entries_, [](Entry& e) { return e.free != nullptr; });  // with other settings
    if (entry == entries_.end()) return nullptr;
  }
  found = std::move(entry->free);
  return &*entry;
}

// Connecting may take long, so the pool isn't locked meanwhile. The reserved entry already counts as one of the pool's.
ConnectionPtr Pool::take(const Settings& settings, Outcome& outcome) {
  std::unique_lock lock(mutex_);
  Entry* entry = nullptr;
  ConnectionPtr found;
  const auto reserves = [&] {  // tried now, and again each time somebody gives a connection back
    entry = reserve(settings, found);
    return entry != nullptr;
  };
  if (!freed_.wait_for(lock, wait_, reserves)) {
    outcome = {
        .status = Outcome::failed, .code = code_pool_full, .message = std::u16string(message_text(err_pool_full))};
    return nullptr;
  }
  const bool has_same_settings = found && entry->settings == settings;
  lock.unlock();
  // Servers close links that were idle for long, so the connection is asked whether it is alive.
  if (has_same_settings && found->alive()) {
    found->set_dbparm(settings.dbparm);  // the last user may have changed it
    outcome = {};
  } else {
    found.reset();  // first, so that there are never more connections than the maximum
    found = connect(settings, outcome);
  }
  lock.lock();
  entry->settings = settings;
  entry->used = found.get();
  if (!found) {  // connecting has failed, and another thread may try
    entries_.remove_if([&](const Entry& e) { return &e == entry; });
    freed_.notify_one();
  }
  return found;
}

void Pool::give_back(ConnectionPtr connection, bool reusable) {
  if (connection) connection->give_up_claims();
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
