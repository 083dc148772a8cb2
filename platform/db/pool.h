// Connections that stay open between one use and the next, shared by the sessions of an application.
#pragma once
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "platform/db/db.h"

namespace kx::db {

class Pool {
 public:
  // Free connections beyond the minimum are closed, and no more than the maximum are open at a time.
  Pool(size_t minimum, size_t maximum, std::chrono::milliseconds wait);

  // Gives a free connection with the same settings, or else a new one. In a full pool, the new connection takes the
  // place of a free one. If none is free there, the call waits. After the pool's wait time it answers null, and the
  // outcome has status -1 and code 999.
  ConnectionPtr take(const Settings& settings, Outcome& outcome);
  // Takes back a connection that `take` gave. `reusable`: the connection is in order and outside a transaction.
  void give_back(ConnectionPtr connection, bool reusable = true);
  bool full() const;

 private:
  struct Entry {
    Settings settings;
    ConnectionPtr free;                // null while in use
    const Connection* used = nullptr;  // null while free, and until a new connection is made
  };
  Entry* reserve(const Settings& settings, ConnectionPtr& found);

  const size_t minimum_;
  const size_t maximum_;
  const std::chrono::milliseconds wait_;
  mutable std::mutex mutex_;
  std::condition_variable freed_;
  std::list<Entry> entries_;  // a list, so that none moves: a thread that connects keeps a pointer to its entry
};

}  // namespace kx::db
