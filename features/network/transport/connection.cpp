// One end of a conversation: sending, the thread that reads, and how a connection ends.
#include "features/network/transport/connection.h"

#include <algorithm>
#include <deque>
#include <map>

#include "features/network/transport/sockets.h"
#include "platform/memory/reserve.h"
#include "platform/text/messages.h"
#include "platform/thread/thread.h"
#include "platform/trace/log.h"

namespace kx {
namespace {

// Replies for threads that have no session whose queue could take them.
class PendingReplies final : public SMI_REPLY_WAITER {
 public:
  void expectReply(uint32_t sequence) override {
    const std::lock_guard lock(mutex_);
    waits_[sequence];  // makes the entry
  }
  void dropReply(uint32_t sequence) override {
    const std::lock_guard lock(mutex_);
    waits_.erase(sequence);
  }
  void deliverReply(uint32_t sequence, bool more, const MessagePtr& message) override {
    const std::lock_guard lock(mutex_);
    const auto found = waits_.find(sequence);
    if (found == waits_.end()) return;
    found->second.replies.push_back(message);
    found->second.ended = !more;
    changed_.notify_all();
  }
  uint32_t waitForReply(uint32_t sequence, MessagePtr& reply) override {
    reply = nullptr;
    std::unique_lock lock(mutex_);
    const auto found = waits_.find(sequence);
    if (found == waits_.end()) return smi_failed;
    Wait& wait = found->second;
    changed_.wait(lock, [&] { return !wait.replies.empty() || wait.ended; });
    if (!wait.replies.empty()) {
      reply = std::move(wait.replies.front());
      wait.replies.pop_front();
    }
    if (wait.ended && wait.replies.empty()) waits_.erase(found);
    return reply ? smi_done : smi_wait_aborted;
  }
  void abortWaits() override {
    const std::lock_guard lock(mutex_);
    for (auto& [sequence, wait] : waits_) wait.ended = true;
    changed_.notify_all();
  }

 private:
  struct Wait {
    std::deque<MessagePtr> replies;
    bool ended = false;  // no more will come
  };
  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<uint32_t, Wait> waits_;
};

// Where a driver puts the message that it receives. Of a message that is too long only the first bytes stay, so that
// its sender can be told. Of strangers, whose connection then ends, only the gateway of a web server hears why.
class Incoming final : public SMI_INCOMING {
 public:
  explicit Incoming(const SMI_CONNECTION& connection) : connection_(connection) {}
  uint8_t* add(size_t size) override {
    if (!fits(size)) return nullptr;
    if (too_long && bytes.size() >= SMIMSG::header_size) return passOver(size);
    if (size > connection_.longestMessage()) return nullptr;
    // When the memory is used up, a message no longer than a login still gets memory from the reserve.
    const MemoryEmergency emergency(/*is_one=*/bytes.size() + size <= SmiLimits::before_login);
    bytes.resize(bytes.size() + size);
    return bytes.data() + bytes.size() - size;
  }
  bool fits(size_t size) const override {
    // The limit is asked for only now, since the peer may log in while its next message is awaited.
    if (size > connection_.longestMessage() - bytes.size()) too_long = true;
    // Whoever speaks another protocol has sent letters in place of the length, and may now wait for an answer.
    constexpr size_t letters = 0x2000'0000;
    return !too_long || (connection_.mightTake(size) && size < letters);
  }
  std::vector<uint8_t> bytes;
  mutable bool too_long = false;

 private:
  // If the first bytes aren't a header, the length before them was none either, and the rest may never come.
  uint8_t* passOver(size_t size) {
    SMIMSG::Header header;
    if (unwanted_.empty() && SMIMSG(bytes).readHeader(header) != smi_done) return nullptr;
    unwanted_.resize(size);
    return unwanted_.data();
  }

  const SMI_CONNECTION& connection_;
  std::vector<uint8_t> unwanted_;
};

}  // namespace

// The requests that were received and aren't finished yet. If there are too many, the reading thread waits here. But
// while this end waits for a reply itself, the thread reads on, up to a higher limit, since the reply may come after
// more requests.
class SmiBacklog : public std::enable_shared_from_this<SmiBacklog> {
 public:
  // Counts a request until the last copy of the ticket has gone. A ticket points to nothing: only its destructor
  // matters.
  std::shared_ptr<void> ticket(size_t size) {
    const std::lock_guard lock(mutex_);
    ++requests_;
    bytes_ += size;
    return std::shared_ptr<void>(nullptr, [self = shared_from_this(), size](void*) {
      const std::lock_guard lock(self->mutex_);
      --self->requests_;
      self->bytes_ -= size;
      self->changed_.notify_all();
    });
  }
  // False when the link has ended, or there is no room though a reply is awaited.
  bool waitForRoom(size_t most_bytes) {
    std::unique_lock lock(mutex_);
    const auto has_room = [&](size_t times) {  // `times`: how many times the usual limits
      return requests_ < SmiLimits::requests * times && bytes_ < most_bytes * times;
    };
    changed_.wait(lock, [&] { return ended_ || awaited_ > 0 || has_room(1); });
    if (ended_) return false;
    return has_room(awaited_ > 0 ? patience : 1);
  }
  bool hasEnded() {
    const std::lock_guard lock(mutex_);
    return ended_;
  }
  bool awaitsReply() {
    const std::lock_guard lock(mutex_);
    return awaited_ > 0;
  }
  bool hasRoom(size_t most_bytes) {
    const std::lock_guard lock(mutex_);
    return !ended_ && requests_ < SmiLimits::requests && bytes_ < most_bytes;
  }
  // The number of replies for which this end waits has changed by `change`.
  void awaited(int change) {
    const std::lock_guard lock(mutex_);
    awaited_ = std::max(awaited_ + change, 0);
    changed_.notify_all();
  }
  void end() {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
  }

 private:
  static constexpr size_t patience = 10;  // while a reply is awaited, the limits are this many times higher
  std::mutex mutex_;
  std::condition_variable changed_;
  size_t requests_ = 0;
  size_t bytes_ = 0;  // the bytes of these requests
  int awaited_ = 0;   // replies that this end waits for
  bool ended_ = false;
};

void end_thread(std::jthread thread) {
  static std::mutex mutex;
  static std::vector<std::jthread> ended;
  std::vector<std::jthread> others;  // waited for at the end of this function, when the lock is free again
  const std::lock_guard lock(mutex);
  for (std::jthread& other : ended)
    if (other.get_id() != std::this_thread::get_id()) others.push_back(std::move(other));
  std::erase_if(ended, [](const std::jthread& other) { return !other.joinable(); });
  if (thread.get_id() == std::this_thread::get_id()) ended.push_back(std::move(thread));
}

SmiError driver_error(const SMI_DRIVER_ERROR& error) {
  switch (error.reason) {
    case SMI_DRIVER_ERROR::busy: return connection_error(smi_busy, error.text);
    case SMI_DRIVER_ERROR::not_found: return connection_error(smi_not_found, error.text);
    case SMI_DRIVER_ERROR::shutting_down: return connection_error(smi_shutting_down, error.text);
    case SMI_DRIVER_ERROR::cut_short: return connection_error(smi_cut_short, error.text);
    case SMI_DRIVER_ERROR::not_connected: return connection_error(smi_not_connected, error.text);
    case SMI_DRIVER_ERROR::other: return connection_error(smi_communication, error.text);
    default: return connection_error(smi_failed, error.text);
  }
}

SmiError error_in_reply(const SMIMSG& reply) {
  SMIMSG::Header header;
  if (const uint32_t reason = reply.readHeader(header)) return connection_error(smi_bad_header, reason);
  if (header.service != SMIMSG::no_service) return {};  // the service reads its own replies
  SMIMSG_READER reader(reply.bytes().subspan(SMIMSG::header_size));
  const uint32_t code = reader.readULong();
  const std::u16string text = reader.readText();
  if (reader.failed()) return reading_error(reader.error());
  SmiError error = connection_error(is_smi_failure(code) ? code : uint32_t(smi_internal));
  if (!text.empty()) error.text = text;
  return error;
}

// What error_in_reply() reads.
static void write_failure(SMIMSG& reply, uint32_t sequence, const SmiError& error) {
  reply.initFailure(SMIMSG::no_service, sequence);
  reply.writeULong(error.code);
  reply.writeString(error.text);
}

// ---- Life

static uint32_t new_connection_id() {
  static std::atomic<uint32_t> last{0};
  return ++last;
}

SMI_CONNECTION::SMI_CONNECTION(std::shared_ptr<SmiProperties> properties, std::shared_ptr<SMI_TRACE> trace,
                               std::shared_ptr<SMI_LISTENER> listener)
    : id(new_connection_id()), properties(std::move(properties)), trace(std::move(trace)),
      listener(std::move(listener)), backlog_(std::make_shared<SmiBacklog>()),
      waiter_(std::make_shared<PendingReplies>()), last_activity_(tick_count()), begun_(last_activity_) {
  this->trace->traceMessage(SMI_TRACE::ref_count, line_add_ref, u"SMI_CONNECTION", id, /*references=*/1);
}

SMI_CONNECTION::~SMI_CONNECTION() {
  close();
  trace->traceMessage(SMI_TRACE::ref_count, line_release, u"SMI_CONNECTION", id, /*references=*/0);
}

SMI_CONNECTION::Driver SMI_CONNECTION::driver() const {
  const std::lock_guard lock(mutex_);
  return driver_;
}

// Without a trace this returns at once, since asking for the thread's number would take longer than all other work on a
// message here.
void SMI_CONNECTION::traceBlock(bool sent, std::span<const uint8_t> bytes, bool secret) {
  const uint32_t count = sent ? SMI_TRACE::send_count : SMI_TRACE::recv_count;
  const uint32_t data = sent ? SMI_TRACE::send_data : SMI_TRACE::recv_data;
  if (!trace->isOn(count | data)) return;
  trace->traceMessage(count, sent ? line_sent : line_read, uint32_t(bytes.size()), uint32_t(::gettid()));
  if (secret) return;
  trace->traceMessage(data, sent ? line_sent_data : line_read_data);
  trace->hexDump(data, bytes);
}

SmiError SMI_CONNECTION::failed(SmiError error) const {
  if (error.failed()) trace->traceMessage(SMI_TRACE::any, line_connection_error, id, error.text, error.code);
  return error;
}

SmiRoute::SmiRoute(const SmiProperties& properties)
    : driver(properties.getString(u"__DriverName")), location_(properties.getString(u"__Location")),
      application_(properties.getString(u"__ApplicationName")) {}

void SmiRoute::traceBeginning(SMI_TRACE& trace, int line, uint32_t id) const {
  trace.traceMessage(SMI_TRACE::smi_calls, line, id, location_, application_, driver, smi_begins, /*code=*/0);
}

void SmiRoute::traceOutcome(SMI_TRACE& trace, int line, uint32_t id, const SmiError& error) const {
  trace.traceMessage(SMI_TRACE::smi_calls, line, id, location_, application_, driver, outcome_word(error.code),
                     error.code);
}

// If there is still an earlier link, it ends first.
SmiError SMI_CONNECTION::connect() {
  const SmiRoute place(*properties);
  place.traceBeginning(*trace, line_connect, id);
  properties->trace(*trace);
  waitForDisconnect();

  SmiError error;
  if (same_name(place.driver, u"Local")) {  // no link: send() processes each message itself
    local_ = true;
    accepting_ = true;
  } else {
    std::shared_ptr<SMI_DRIVER_CONNECTION> made;
    error = smi_get_service_manager().getConnectionDriver(*properties, made);
    SMI_DRIVER_ERROR reason;
    if (!error.failed() && !made->connect(place.address(), reason)) error = driver_error(reason);
    if (!error.failed() && !attachDriver(std::move(made))) error = connection_error(smi_no_memory, u"thread");
  }
  place.traceOutcome(*trace, line_connect, id, error);
  return failed(std::move(error));
}

bool SMI_CONNECTION::attachDriver(Driver made) {
  const std::lock_guard lock(mutex_);
  driver_ = std::move(made);
  const auto socket = std::dynamic_pointer_cast<SocketConnection>(driver_);
  if (socket && listener) peer_ = socket->peer();  // for the server's log
  backlog_ = std::make_shared<SmiBacklog>();
  longest_message_ = uint32_t(
      std::max<int32_t>(properties->getLong(u"MaxMessage", SmiLimits::default_message), SmiLimits::before_login));
  accepting_ = true;
  ending_ = false;
  peer_has_left_ = false;

  auto read = [self = shared_from_this(), link = driver_, backlog = backlog_](std::stop_token) mutable {
    self->readMessages(link, *backlog);
    link.reset();
    self.reset();  // this may destroy the connection on its own reading thread: see end_thread()
  };
  try {
    reader_ = start_thread("connection", std::move(read));
    return true;
  } catch (const std::system_error&) {
    driver_ = nullptr;
    return false;
  }
}

// ---- Sending

// Messages from several threads go one after the other.
SmiError SMI_CONNECTION::send(const SMIMSG& message, bool synchronous) {
  SMIMSG::Header header;
  if (const uint32_t reason = message.readHeader(header)) return failed(connection_error(smi_bad_header, reason));
  // The trace's text has two places for the sequence number.
  const auto report = [&](std::u16string_view result, uint32_t code) {
    trace->traceMessage(SMI_TRACE::smi_calls, line_send, id, header.reply ? u"Reply " : u"", header.sequence,
                        header.sequence, synchronous ? u"Synchronous" : u"Asynchronous", result, code);
  };
  report(smi_begins, /*code=*/0);

  // The reply may come before send() returns, so expectReply() is called before the message is sent.
  const Driver link = driver();
  if (!link && !local_) return failed(connection_error(smi_not_connected));
  const std::shared_ptr<SMI_REPLY_WAITER> waiter = replyWaiter();
  if (synchronous) {
    waiter->expectReply(header.sequence);
    expectReply();
  }

  SmiError error;
  if (local_) {  // a copy of the message arrives at this same connection
    const auto bytes = message.bytes();
    (void)processMessage(std::make_shared<SMIMSG>(std::vector(bytes.begin(), bytes.end())));
  } else {
    const std::lock_guard lock(sending_);
    SMI_DRIVER_ERROR reason;
    if (!link->send(message.bytes().data(), message.size(), reason)) error = driver_error(reason);
  }

  if (error.failed()) {
    if (synchronous) waiter->dropReply(header.sequence);
  } else {
    ++statistics.messages_sent;
    statistics.bytes_sent += message.size();
    if (listener) {
      ++listener->statistics.messages_sent;
      listener->statistics.bytes_sent += message.size();
    }
    traceBlock(/*sent=*/true, message.bytes(), message.secret);
  }
  last_activity_ = tick_count();
  report(outcome_word(error.code), error.code);
  return failed(std::move(error));
}

SmiError SMI_CONNECTION::waitForReply(uint32_t sequence, MessagePtr& reply) {
  trace->traceMessage(SMI_TRACE::smi_calls, line_wait, id, sequence);
  const uint32_t code = replyWaiter()->waitForReply(sequence, reply);
  trace->traceMessage(SMI_TRACE::smi_calls, line_reply, id, sequence, sequence, outcome_word(code), code);
  if (code == smi_wait_aborted) return failed(unanswered());  // the link has ended
  if (is_smi_failure(code)) return failed(connection_error(code));
  return failed(error_in_reply(*reply));
}

SmiError SMI_CONNECTION::shuttingDown() const {
  const std::u16string server =
      properties->getString(u"__Location") + u":" + properties->getString(u"__ApplicationName");
  return connection_error(smi_shutting_down, server);
}

void SMI_CONNECTION::expectReply() { backlog()->awaited(1); }

void SMI_CONNECTION::setReplyWaiter(std::shared_ptr<SMI_REPLY_WAITER> waiter) {
  const std::lock_guard lock(mutex_);
  waiter_ = std::move(waiter);
}

std::shared_ptr<SMI_REPLY_WAITER> SMI_CONNECTION::replyWaiter() const {
  const std::lock_guard lock(mutex_);
  return waiter_;
}

std::shared_ptr<SmiBacklog> SMI_CONNECTION::backlog() const {
  const std::lock_guard lock(mutex_);
  return backlog_;
}

// ---- Receiving

// What the reading thread does until the link ends. `room`: the backlog has room for further requests.
void SMI_CONNECTION::readMessages(const Driver& link, SmiBacklog& backlog) {
  bool room = true;
  bool more = true;
  try {
    while (more) {
      room = backlog.waitForRoom(longest_message_);
      more = room && readMessage(*link, backlog);
    }
  } catch (const std::bad_alloc&) {
    // Only this client's connection ends, even if other clients have used up the memory.
  }
  const MemoryEmergency emergency;  // ending the link needs some memory, too
  if (!room && !backlog.hasEnded()) (void)failed(connection_error(smi_no_memory, u"requests that nothing carries out"));
  link->disconnect();
  linkIsDown(link);
}

// Receives a message and deals with it. False when it was the last one.
bool SMI_CONNECTION::readMessage(SMI_DRIVER_CONNECTION& link, SmiBacklog& backlog) {
  Incoming incoming(*this);
  SMI_DRIVER_ERROR reason;
  if (!link.receive(incoming, reason)) {
    if (reason.reason) (void)failed(driver_error(reason));
    else if (incoming.too_long) refuseTooLong(/*message=*/nullptr);
    return false;
  }

  const MemoryEmergency emergency;  // this message must be handled even if other clients have used up the memory
  const size_t size = incoming.bytes.size();
  ++statistics.messages_received;
  statistics.bytes_received += size;
  if (listener) {
    ++listener->statistics.messages_received;
    listener->statistics.bytes_received += size;
  }
  const bool may_be_login = listener && !admitted_;  // a login has a password in it
  traceBlock(/*sent=*/false, incoming.bytes, may_be_login);

  const auto message = std::make_shared<SMIMSG>(std::move(incoming.bytes));
  if (incoming.too_long) return refuseTooLong(message);
  SMIMSG::Header header;
  const bool has_header = message->readHeader(header) == smi_done;
  if (has_header && !header.reply) message->ticket = backlog.ticket(message->size());
  const uint32_t code = processMessage(message).code;
  // After a damaged message, nobody can tell where the next one begins. And a client for which the server has no place
  // must go.
  return code != smi_bad_header && code != smi_busy;
}

// The message was longer than this end takes: only its first bytes are left, or not even those. Whoever has sent a
// request hears so, and whoever waits for an answer. False when the connection has to end.
bool SMI_CONNECTION::refuseTooLong(const MessagePtr& message) {
  SMIMSG::Header header;
  const bool has_header = message && message->readHeader(header) == smi_done;
  const uint32_t limit = longestMessage();
  SmiError error = connection_error(smi_too_long, limit);
  if (header.reply) error.text = format_message(says_answer_too_long, limit);
  else if (!isKnown()) error.text = format_message(says_too_long_before_login, limit);
  error = failed(std::move(error));
  if (listener && !header.reply) {
    const std::u16string_view what = isKnown() ? u" has sent a request that is longer than MaxMessage"
                                               : u" has sent a request of more than 64 KB without a login";
    const std::shared_ptr<SMI_SERVICE> service = getService();
    write_log_sparingly(who(service ? service->user() : u"").append(what), /*kind=*/what);
  }
  if (!has_header) return false;
  if (!header.reply) {
    if (isKnown()) replyWithError(header.sequence, error);
    else if (const std::shared_ptr<SMI_SERVICE> service = getService(header.service)) service->refuse(message, error);
    return isKnown();
  }
  const auto failure = std::make_shared<SMIMSG>();
  write_failure(*failure, header.sequence, error);
  (void)processMessage(failure);
  return true;
}

// The reading thread has to read if the transport isn't TCP, or if too many requests aren't finished yet.
int SMI_CONNECTION::beginReading() {
  auto link = std::dynamic_pointer_cast<SharedConnection>(driver());
  if (!link || !backlog()->hasRoom(longest_message_)) return -1;
  const int descriptor = link->beginTurn();
  if (descriptor >= 0) turn_ = std::move(link);
  return descriptor;
}

// If the link has ended, the reading thread does the rest.
void SMI_CONNECTION::endReading(bool arrived) {
  const std::shared_ptr<SharedConnection> link = std::move(turn_);
  const std::shared_ptr<SmiBacklog> backlog = this->backlog();
  struct Turn {
    SharedConnection& link;
    ~Turn() { link.endTurn(); }
  } const turn{*link};  // the destructor gives the turn back, however this function ends
  while (arrived && link->hasMessage()) {
    if (!readMessage(*link, *backlog)) return link->disconnect();
    if (link->held().empty()) return;  // no further message has come with this one
  }
}

// A request for a service that doesn't exist is ignored.
SmiError SMI_CONNECTION::processMessage(const MessagePtr& message) {
  SMIMSG::Header header;
  SmiError error;
  if (const uint32_t reason = message->readHeader(header)) {
    error = connection_error(smi_bad_header, reason);
  } else if (header.reply) {
    replyWaiter()->deliverReply(header.sequence, header.more, message);
    if (!header.more) backlog()->awaited(-1);
  } else if (!accepting_ && !backlog()->awaitsReply()) {  // the peer may need an answer before it can reply
    error = shuttingDown();
  } else if (const std::shared_ptr<SMI_SERVICE> service = getService(header.service)) {
    // The peer takes one of the server's places. The session service does that itself at the login.
    if (header.service != session_service_id) error = enter();
    if (!error.failed()) error = service->handleRequest(message);
  }
  trace->traceMessage(SMI_TRACE::smi_calls, line_process, id, header.reply ? u"reply" : u"request", header.sequence,
                      header.service, header.sequence, outcome_word(error.code), error.code);
  const bool wants_answer = !header.reply && header.sequence != 0;
  if (error.failed() && wants_answer) {
    const std::shared_ptr<SMI_SERVICE> service = getService(header.service);
    if (!service || !service->refuse(message, error)) replyWithError(header.sequence, error);
  }
  last_activity_ = tick_count();
  return failed(std::move(error));
}

// Answers a request that no service has answered. error_in_reply() reads this reply.
void SMI_CONNECTION::replyWithError(uint32_t sequence, const SmiError& error) {
  SMIMSG reply;
  write_failure(reply, sequence, error);
  (void)send(reply);
}

// ---- Services

std::shared_ptr<SMI_SERVICE> SMI_CONNECTION::getService(uint8_t number) const {
  const std::lock_guard lock(mutex_);
  if (number >= services_.size()) return nullptr;
  return services_[number];
}

void SMI_CONNECTION::setService(uint8_t number, std::shared_ptr<SMI_SERVICE> service) {
  const std::lock_guard lock(mutex_);
  services_.resize(std::max<size_t>(services_.size(), number + 1u));
  services_[number] = std::move(service);
}

std::vector<std::shared_ptr<SMI_SERVICE>> SMI_CONNECTION::services() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<SMI_SERVICE>> all = services_;
  std::erase(all, nullptr);
  return all;
}

uint32_t SMI_CONNECTION::idleMilliseconds() const { return milliseconds_since(last_activity_); }

bool SMI_CONNECTION::isIdle() const {
  return std::ranges::all_of(services(), [](const auto& service) { return service->isIdle(); });
}

uint32_t SMI_CONNECTION::ageMilliseconds() const { return tick_count() - begun_; }

SmiError SMI_CONNECTION::enter(std::u16string_view user) {
  if (!listener || listener->takePlace(*this, user)) return {};
  return connection_error(smi_busy, listener->getAddress());
}

void SMI_CONNECTION::turnAway() {
  if (listener) listener->leavePlace(*this);
}

std::u16string SMI_CONNECTION::who(std::u16string_view user) const {
  constexpr size_t longest = 100;  // characters of a name that a stranger has sent
  return format_text(u"%s, from %s,", user.empty() ? u"Somebody" : user.substr(0, longest),
                     peer_.empty() ? u"here" : peer_);
}

void SMI_CONNECTION::forceDisconnect(std::u16string_view requester) {
  accepting_ = false;
  for (const auto& service : services()) service->forceDisconnect(requester);
}

// The reading thread notices when the peer has gone, but it doesn't read while the backlog is full.
void SMI_CONNECTION::hurry() {
  const auto socket = std::dynamic_pointer_cast<SocketConnection>(driver());
  const bool peer_has_gone = socket && socket->peerHasGone();
  for (const auto& service : services()) service->hurry(peer_has_gone);
}

// ---- The end

// The reading thread calls this last. If this end hasn't ended the link itself, its services are told.
void SMI_CONNECTION::linkIsDown(const Driver& link) {
  {
    const std::lock_guard lock(mutex_);
    if (driver_ != link) return;  // this end has ended the link itself, and may have a new one
    accepting_ = false;           // comes first, since a thread that finds no driver may connect anew at once
    driver_ = nullptr;
  }
  replyWaiter()->abortWaits();
  bool more_to_do = false;
  if (!ending_) {
    for (const auto& service : services()) {
      if (service->onDisconnected()) more_to_do = true;
    }
  }
  if (!more_to_do && listener) close();  // a client's connection may be used again
}

void SMI_CONNECTION::end(bool wait) {
  std::shared_ptr<SMI_DRIVER_CONNECTION> link;
  std::jthread reader;
  std::shared_ptr<SmiBacklog> backlog;
  {
    const std::lock_guard lock(mutex_);
    link = std::move(driver_);
    backlog = backlog_;
    if (wait) reader = std::move(reader_);
  }
  local_ = false;
  backlog->end();
  if (link) {
    link->disconnect();
    replyWaiter()->abortWaits();
  }
  if (reader.joinable()) end_thread(std::move(reader));
}

void SMI_CONNECTION::disconnect() {
  trace->traceMessage(SMI_TRACE::smi_calls, line_disconnect, id, smi_begins, /*code=*/0);
  end(/*wait=*/false);
  trace->traceMessage(SMI_TRACE::smi_calls, line_disconnect, id, outcome_word(smi_done), /*code=*/0);
}

void SMI_CONNECTION::waitForDisconnect() {
  trace->traceMessage(SMI_TRACE::smi_calls, line_wait_for_disconnect, id, smi_begins, /*code=*/0);
  end(/*wait=*/true);
  trace->traceMessage(SMI_TRACE::smi_calls, line_wait_for_disconnect, id, outcome_word(smi_done), /*code=*/0);
}

// Only the first call does anything.
void SMI_CONNECTION::close() {
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return;
    closed_ = true;
  }
  end(/*wait=*/true);

  // The services are destroyed after the lock is released, since they may use the connection.
  std::vector<std::shared_ptr<SMI_SERVICE>> services;
  {
    const std::lock_guard lock(mutex_);
    services.swap(services_);
  }
  services.clear();
  if (listener) listener->closeConnection(*this);
}

}  // namespace kx
