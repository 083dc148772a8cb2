// Waiting for peers, and looking after their connections until the server ends.
#include "features/network/transport/connection.h"

#include <algorithm>

#include "platform/memory/reserve.h"
#include "platform/trace/log.h"
#include "platform/thread/thread.h"
#include "runtime/model/servers.h"

namespace kx {
namespace {

constexpr uint32_t listener_id = 0;               // the number that traces show for every listener
constexpr std::chrono::seconds scan_interval{5};  // for connections that are idle or don't log in
// How long sessions have when the server ends. Scripts are halted a little earlier, so that the clients can still be
// told.
constexpr std::chrono::seconds time_to_end = time_to_finish + std::chrono::seconds(2);

}  // namespace

SMI_LISTENER::~SMI_LISTENER() { stopListening(); }

SmiError SMI_LISTENER::startListening() {
  const SmiRoute place(*properties);
  place.traceBeginning(*trace, line_start, listener_id);
  properties->trace(*trace);

  std::shared_ptr<SMI_DRIVER_LISTENER> made;
  SmiError error;
  if (driver_) error = connection_error(smi_already_listening);
  else error = smi_get_service_manager().getListenerDriver(*properties, made);
  SMI_DRIVER_ERROR reason;
  if (!error.failed() && !made->startListening(place.address(), reason)) error = driver_error(reason);
  place.traceOutcome(*trace, line_start, listener_id, error);
  if (error.failed()) {
    trace->traceMessage(SMI_TRACE::any, line_listener_error, listener_id, error.text, error.code);
    return error;
  }

  most_connections_ = size_t(std::max(properties->getLong(u"MaxConnections", SmiLimits::default_connections), 1));
  constexpr int32_t most_seconds = INT32_MAX / 1000;  // 24 days
  idle_time_ = uint32_t(std::clamp(properties->getLong(u"IdleTimeOut", /*otherwise=*/0), 0, most_seconds)) * 1000;
  driver_ = made;
  accepting_ = start_thread("listener", [this, made](std::stop_token) { acceptPeers(*made); });
  watching_ = start_thread("watcher", [this](std::stop_token stop) { watch(stop); });
  return error;
}

// Connections that are open go on.
void SMI_LISTENER::stopListening() {
  std::shared_ptr<SMI_DRIVER_LISTENER> driver;
  {
    const std::lock_guard lock(mutex_);
    driver.swap(driver_);
  }
  if (!driver) return;
  trace->traceMessage(SMI_TRACE::smi_calls, line_stop, listener_id, smi_begins, /*code=*/0);
  driver->stopListening();
  accepting_.join();
  watching_ = {};  // asks the thread to stop, and waits for it
  trace->traceMessage(SMI_TRACE::smi_calls, line_stop, listener_id, outcome_word(smi_done), /*code=*/0);
}

std::u16string SMI_LISTENER::getAddress() const {
  const std::lock_guard lock(mutex_);
  if (!driver_) return {};
  return driver_->getAddress();
}

// On a thread of its own: makes a connection for each peer, until the driver stops.
void SMI_LISTENER::acceptPeers(SMI_DRIVER_LISTENER& driver) {
  const MemoryEmergency emergency;  // without this thread nobody is served, and without memory it would end the process
  while (std::shared_ptr<SMI_DRIVER_CONNECTION> peer{driver.accept()}) {
    awaitRoomForStranger();
    const auto connection = smi_get_service_manager().createConnection(properties, trace, shared_from_this());
    size_t open;
    {
      const std::lock_guard lock(mutex_);
      connections_.push_back(connection);
      open = connections_.size();
    }
    const bool attached = connection->attachDriver(std::move(peer));
    if (attached) ++statistics.connections_opened;
    else connection->close();
    const uint32_t code = attached ? smi_done : smi_no_memory;
    trace->traceMessage(SMI_TRACE::smi_calls, line_open, listener_id, connection->id, uint32_t(open),
                        outcome_word(code), code);
  }
}

// There are only few places for strangers. When a thousand clients come at once, the others wait until a stranger has
// logged in or left. If the oldest stranger has had enough time to log in, his connection is closed.
void SMI_LISTENER::awaitRoomForStranger() {
  std::shared_ptr<SMI_CONNECTION> oldest;
  {
    std::unique_lock lock(mutex_);
    const auto is_stranger = [](const auto& one) { return one->standing != SMI_CONNECTION::client; };
    while (driver_ && size_t(std::ranges::count_if(connections_, is_stranger)) >= SmiLimits::strangers) {
      oldest = *std::ranges::find_if(connections_, is_stranger);
      const uint32_t age = oldest->ageMilliseconds();
      if (age >= SmiLimits::stranger_milliseconds) break;
      oldest = nullptr;
      changed_.wait_for(lock, std::chrono::milliseconds(SmiLimits::stranger_milliseconds - age));
    }
    if (!oldest) return;
    oldest->standing = SMI_CONNECTION::leaving;  // so that it can't log in any more
  }
  constexpr std::u16string_view what = u" hadn't logged in, and was dropped to make room for others";
  write_log_sparingly(oldest->who().append(what), /*kind=*/what);
  oldest->close();
}

bool SMI_LISTENER::takePlace(SMI_CONNECTION& connection, std::u16string_view user) {
  {
    const std::lock_guard lock(mutex_);
    if (connection.standing == SMI_CONNECTION::client) return true;
    const auto is_client = [](const auto& one) { return one->standing == SMI_CONNECTION::client; };
    const bool has_place = size_t(std::ranges::count_if(connections_, is_client)) < most_connections_;
    if (has_place && connection.standing == SMI_CONNECTION::stranger) {
      connection.standing = SMI_CONNECTION::client;
      changed_.notify_all();
      return true;
    }
  }
  constexpr std::u16string_view what = u" was refused: all places are taken";
  write_log_sparingly(connection.who(user).append(what), /*kind=*/what);
  return false;
}

void SMI_LISTENER::leavePlace(SMI_CONNECTION& connection) {
  const std::lock_guard lock(mutex_);
  connection.standing = SMI_CONNECTION::stranger;
}

std::vector<std::shared_ptr<SMI_CONNECTION>> SMI_LISTENER::connections() const {
  const std::lock_guard lock(mutex_);
  return connections_;
}

std::shared_ptr<SMI_CONNECTION> SMI_LISTENER::findConnection(int64_t id) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(connections_, id, [](const auto& connection) { return connection->id; });
  if (found == connections_.end()) return nullptr;
  return *found;
}

void SMI_LISTENER::closeConnection(SMI_CONNECTION& connection) {
  std::shared_ptr<SMI_CONNECTION> last;  // perhaps the last reference, which must not be released under the lock
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(connections_, &connection, [](const auto& c) { return c.get(); });
  if (found == connections_.end()) return;
  last = std::move(*found);
  connections_.erase(found);
  changed_.notify_all();
}

// Ends the connections of peers that don't log in, and of clients that have been idle for too long.
void SMI_LISTENER::watch(std::stop_token stop) {
  const MemoryEmergency emergency;  // without memory this thread, too, would end the process
  // Between two rounds the thread sleeps. Nobody signals this condition, but a request to stop ends the wait at once.
  std::mutex nothing;
  std::condition_variable_any pause;
  std::unique_lock lock(nothing);
  while (!pause.wait_for(lock, stop, scan_interval, [&] { return stop.stop_requested(); })) {
    give_back_memory();  // what calls have freed goes back to the system
    write_log_counts();
    for (const auto& connection : connections()) {
      connection->hurry();
      const uint32_t idle = connection->idleMilliseconds();
      if (connection->isAdmitted()) {
        const bool is_late = idle_time_ && idle > idle_time_;
        if (is_late && connection->isIdle()) connection->forceDisconnect();
      } else {
        const bool is_late = idle > SmiLimits::login_seconds * 1000;
        if (is_late && connection->isIdle()) connection->close();
      }
    }
  }
}

void SMI_LISTENER::stopAccepting() {
  for (const auto& connection : connections()) connection->stopAccepting();
}

// Each client's session first finishes what it still has to do. Connections that haven't ended in time are closed.
void SMI_LISTENER::closeAllConnections() {
  trace->traceMessage(SMI_TRACE::smi_calls, line_close, listener_id, smi_begins, /*code=*/0);
  stopAccepting();
  for (const auto& connection : connections()) {
    trace->traceMessage(SMI_TRACE::smi_calls, line_closing, listener_id, connection->id);
    const bool is_stranger = !connection->isAdmitted() && connection->isIdle();  // who hasn't begun to log in
    if (is_stranger) connection->close();
    else connection->forceDisconnect();
  }
  std::unique_lock lock(mutex_);
  const bool all_gone = changed_.wait_for(lock, time_to_end, [this] { return connections_.empty(); });
  lock.unlock();
  if (!all_gone)
    for (const auto& connection : connections()) connection->close();
  trace->traceMessage(SMI_TRACE::smi_calls, line_close, listener_id, outcome_word(smi_done), /*code=*/0);
}

}  // namespace kx
