// The interface for hosts, programs in C that run pipelines (include/kx/pipeline.h). They hold handles of connections
// and pipelines, hear of the progress by a callback, and read and correct refused rows cell by cell.
#include <algorithm>
#include <cstdio>
#include <deque>

#include "features/pipeline/pipe.h"
#include "include/kx/pipeline.h"
#include "platform/memory/lent.h"
#include "platform/text/text.h"
#include "runtime/values/guard.h"

using namespace kx;
using namespace kx::pipeline;

namespace {

std::u16string text_of(const char* text) { return to_utf16(text ? text : ""); }

// Refused rows. The pipeline finds a row by its id, the host by its place in the order of the ids.
class RowsInMemory final : public ErrorRows {
 public:
  explicit RowsInMemory(const std::vector<std::u16string>& headings) : headings_(headings.begin(), headings.end()) {}
  bool exist() override { return !closed; }
  std::vector<int32_t> ids() override { return {order_.begin(), order_.end()}; }
  int32_t append(const std::vector<Cell>& cells) override {
    ++last_id_;
    rows_[last_id_] = cells;
    order_.push_back(last_id_);
    return last_id_;
  }
  std::optional<std::vector<Cell>> read(int32_t id) override {
    if (!rows_.contains(id)) return {};
    return rows_[id];
  }
  void remove(int32_t id) override {
    if (rows_.erase(id)) order_.erase(std::ranges::lower_bound(order_, id));
  }

  int32_t count() const { return int32_t(order_.size()); }
  // Null for a cell that isn't there. Row 0 has the headings.
  Cell* cell(int32_t row, int32_t column) {
    if (row < 0 || row > count()) return nullptr;
    if (column < 0 || size_t(column) >= headings_.size()) return nullptr;
    std::vector<Cell>& cells = row ? rows_[order_[size_t(row - 1)]] : headings_;
    return &cells[size_t(column)];
  }
  bool closed = false;  // the host has closed the rows, perhaps in the middle of a repair

 private:
  std::vector<Cell> headings_;
  std::map<int32_t, std::vector<Cell>> rows_;  // by id
  std::deque<int32_t> order_;                  // the ids, ascending
  int32_t last_id_ = 0;
};

// A connection of the host's. The record lasts as long as a pipeline knows it, though without its link once the host
// has disconnected.
struct HostConnection {
  db::ConnectionPtr link;
  bool autocommit = false;
  OneThread thread;

  // Ends the transaction by `how`, commit or rollback, and begins the next one. Answers the database's code.
  int32_t end(const db::Outcome& (db::Connection::*how)()) {
    if (!link) return no_connection;
    const int32_t code = (link.get()->*how)().code;
    if (!autocommit) link->begin();
    return code;
  }
};

// Keeps an object of the host's for the calling thread alone. Null while another thread has it.
template <class Object>
class Taken {
 public:
  explicit Taken(std::shared_ptr<Object> object) : object_(std::move(object)) {
    if (object_ && !object_->thread.enter()) object_ = nullptr;
  }
  ~Taken() {
    if (object_) object_->thread.leave();
  }
  Taken(const Taken&) = delete;
  Taken& operator=(const Taken&) = delete;
  explicit operator bool() const { return object_ != nullptr; }
  Object* operator->() const { return object_.get(); }

 private:
  const CalledBack scope_;
  std::shared_ptr<Object> object_;
};

// A pipeline of a host in C, with what the host may still read: the record of the last notice and the last text given.
struct HostPipe final : Host {
  db::Connection* connection(Side side) override {
    const auto& held = side == Side::source ? source : destination;
    if (!held) return nullptr;
    return held->link.get();
  }
  bool autocommit() override { return destination && destination->autocommit; }
  void notify(Notice notice, const Progress& progress) override {
    record.rows_read = progress.read;
    record.rows_written = progress.written;
    record.rows_in_error = progress.in_error;
    record.notification = int32_t(notice);
    record.phase = int32_t(progress.phase);
    record.repairing = progress.repairing;
    keep(progress.failure);
    if (callback) callback(&record, context);
  }
  bool let_others_run() override { return true; }  // there are no scripts here that wait for their turn
  std::optional<std::vector<std::u16string>> ask(std::span<const kx::pipeline::Parameter>) override {
    return arguments;
  }
  std::unique_ptr<ErrorRows> make_error_rows(const std::vector<std::u16string>& headings) override {
    return std::make_unique<RowsInMemory>(headings);
  }

  // Puts the failure into the record, and answers its code.
  int32_t keep(const Failure& failure) {
    message = to_utf8(failure.message);
    record.message = message.c_str();
    record.database_code = failure.database_code;
    record.result = failure.result;
    return record.result;
  }

  // Runs the body with both connections taken, and answers a result code: no exception may reach the host.
  template <class Body>
  int32_t attempt(const Body& body) try {
    if (pipe.busy()) return already_running;  // the callback has called this
    const Taken from(source);
    const Taken to(destination);
    if (source && !from) return already_running;
    if (destination && !to) return already_running;
    body();
    return keep({});
  } catch (const Failure& failure) {
    return keep(failure);
  } catch (const SyntaxError& error) {
    return keep(failure_of(error));
  } catch (const std::exception& error) {
    return keep({unreadable, to_utf16(error.what())});
  }
  // The connection, or a Failure without one.
  db::Connection& needed(Side side) {
    db::Connection* const found = connection(side);
    if (!found) throw Failure{no_connection};
    return *found;
  }
  RowsInMemory* error_rows() { return static_cast<RowsInMemory*>(pipe.error_rows()); }
  // The host may read the text until it asks for the next one.
  const char* give(const std::optional<std::u16string>& text) {
    if (!text) return nullptr;
    given = to_utf8(*text);
    return given.c_str();
  }

  Pipe pipe;
  DPNotify* callback = nullptr;
  void* context = nullptr;  // the host's own, for its callback
  std::shared_ptr<HostConnection> source;
  std::shared_ptr<HostConnection> destination;
  std::vector<std::u16string> arguments;
  DPRunRecord record{};
  std::string message;   // that `record` points to
  std::string given;     // the text that `give` has given last
  Definition draft;      // that the functions for making definitions work on
  bool closing = false;  // the callback is hearing of the end
  OneThread thread;
};

// What the host has handles of.
LentObjects<DPConnection, HostConnection>& connections() {
  static auto* const all = new LentObjects<DPConnection, HostConnection>;  // hosts may end theirs at exit
  return *all;
}
LentObjects<DPinfo, HostPipe>& pipes() {
  static auto* const all = new LentObjects<DPinfo, HostPipe>;
  return *all;
}

// Answers what `work` does with the pipeline behind the handle, if no other thread has that pipeline. `unreadable` also
// stands for a handle that leads to no pipeline.
template <class Work>
int32_t with(DPinfo* info, Work&& work) {
  const std::shared_ptr<HostPipe> known = pipes().find(info);
  if (!known) return unreadable;
  const Taken pipe(known);
  if (!pipe) return already_running;
  return work(*known);
}

// Takes the pipeline's connections, too. Answers 0, or the code of what is thrown.
template <class Body>
int32_t attempt(DPinfo* info, const Body& body) {
  return with(info, [&](HostPipe& host) { return host.attempt([&] { body(host); }); });
}

}  // namespace

// ---- Connections

DPConnection* DP_Connect(const DPSettings* settings_given, char* error, size_t size) {
  constexpr DPSettings none{};
  const DPSettings* const given = settings_given ? settings_given : &none;
  const db::Settings settings{.dbms = text_of(given->dbms),
                              .database = text_of(given->database),
                              .userid = text_of(given->userid),
                              .logid = text_of(given->logid),
                              .servername = text_of(given->servername),
                              .lock = text_of(given->lock),
                              .dbpass = text_of(given->dbpass),
                              .logpass = text_of(given->logpass),
                              .dbparm = text_of(given->dbparm)};
  db::Outcome outcome;
  const auto connection = std::make_shared<HostConnection>();
  connection->link = db::connect(settings, outcome);
  if (error) std::snprintf(error, size, "%s", to_utf8(outcome.message).c_str());
  if (!connection->link) return nullptr;
  connection->autocommit = given->autocommit != 0;
  if (!connection->autocommit) connection->link->begin();
  return connections().add(connection);
}

int32_t DP_Commit(DPConnection* handle) {
  const Taken connection(connections().find(handle));
  if (!connection) return no_connection;
  return connection->end(&db::Connection::commit);
}
int32_t DP_Rollback(DPConnection* handle) {
  const Taken connection(connections().find(handle));
  if (!connection) return no_connection;
  return connection->end(&db::Connection::rollback);
}

void DP_Disconnect(DPConnection* handle) {
  const Taken connection(connections().find(handle));
  if (!connection || !connections().end(handle)) return;
  if (connection->link->capabilities().commit_at_disconnect) connection->link->commit();
  connection->link = nullptr;
}

// ---- Running

DPinfo* DP_RTCreatePipe(DPNotify* callback, void* context) {
  const auto host = std::make_shared<HostPipe>();
  host->callback = callback;
  host->context = context;
  host->keep({});
  return pipes().add(host);
}

const DPRunRecord* DP_GetRunRecord(DPinfo* info) {
  const auto host = pipes().find(info);
  return host ? &host->record : nullptr;
}

int32_t DP_SetConnections(DPinfo* info, DPConnection* source, DPConnection* destination) {
  return with(info, [&](HostPipe& host) -> int32_t {
    if (host.pipe.busy()) return already_running;
    host.source = connections().find(source);
    host.destination = connections().find(destination);
    return done;
  });
}

void DP_SetArguments(DPinfo* info, const char* const* values, size_t count) {
  with(info, [&](HostPipe& host) {
    host.arguments.clear();
    for (size_t i = 0; values && i < count; i++) host.arguments.push_back(text_of(values[i]));
    return 0;
  });
}

int32_t DP_RTRunPipe(DPinfo* info, const char* definition) {
  return attempt(info, [&](HostPipe& host) {
    host.record.rows_read = host.record.rows_written = host.record.rows_in_error = 0;
    // Without arguments the pipeline asks HostPipe::ask for them.
    if (host.pipe.run(host, text_of(definition), /*arguments=*/{}) != done) throw host.pipe.progress().failure;
  });
}

int32_t DP_RTRepairPipe(DPinfo* info, DPConnection* destination) {
  return with(info, [&](HostPipe& host) {
    if (!host.pipe.busy()) host.destination = connections().find(destination);
    return host.attempt([&] {
      if (host.pipe.repair(host) != done) throw host.pipe.progress().failure;
    });
  });
}

// Other threads may call this one, too, while the pipeline is at work.
int32_t DP_RTCancelPipe(DPinfo* info) {
  const auto host = pipes().find(info);
  if (!host) return unreadable;
  host->pipe.cancel();
  return done;
}

int32_t DP_RTClosePipe(DPinfo* info) {
  if (!info) return done;
  return with(info, [&](HostPipe& host) -> int32_t {
    if (host.pipe.busy()) {
      host.record.result = still_running;
      return still_running;
    }
    if (host.closing) return done;  // the callback has called this
    host.closing = true;
    host.notify(Notice::closing, host.pipe.progress());
    pipes().end(info);
    return done;
  });
}

// ---- Error rows

int32_t DP_ErrorRowCount(DPinfo* info) {
  const Taken host(pipes().find(info));
  if (!host) return 0;
  const RowsInMemory* const rows = host->error_rows();
  return rows ? rows->count() : 0;
}

const char* DP_GetErrorCell(DPinfo* info, int32_t row, int32_t column) {
  const Taken host(pipes().find(info));
  if (!host) return nullptr;
  RowsInMemory* const rows = host->error_rows();
  if (!rows) return nullptr;
  const Cell* const cell = rows->cell(row, column);
  if (!cell) return nullptr;
  return host->give(*cell);
}

int32_t DP_SetErrorCell(DPinfo* info, int32_t row, int32_t column, const char* text) {
  if (row < 1 || column < 1) return -1;  // headings and messages are ours
  const Taken host(pipes().find(info));
  if (!host) return -1;
  RowsInMemory* const rows = host->error_rows();
  if (!rows) return -1;
  Cell* const cell = rows->cell(row, column);
  if (!cell) return -1;
  *cell = text ? Cell(text_of(text)) : Cell();
  return 0;
}

void DP_zqCloseError(DPinfo* info) {
  const Taken host(pipes().find(info));
  if (!host) return;
  if (RowsInMemory* const rows = host->error_rows()) rows->closed = true;
  host->pipe.drop_error_rows();
}

// ---- Making definitions

int32_t DP_TextToBlocks(DPinfo* info, const char* definition) {
  return attempt(info, [&](HostPipe& host) { host.draft = read_definition(text_of(definition)); });
}

// A definition that copies what the statement gives into a new table.
int32_t DP_genSQLData(DPinfo* info, const char* statement, const char* arguments, const char* destination_table) {
  return attempt(info, [&](HostPipe& host) {
    Definition d{.statement = text_of(statement)};
    if (arguments) d.parameters = read_parameters(text_of(arguments));
    analyse_source(host.needed(Side::source), d);
    d.destination = {.name = text_of(destination_table), .columns = d.source.columns};
    for (Column& column : d.destination.columns) column.initial_value = usual_initial_value(column.type);
    if (!d.keyname.empty())  // the source has a key; that of the new table is named after the table
      d.keyname = split_name(d.destination.name, table_parts).back().text.substr(0, longest_key_stem) + u"_x";
    host.draft = std::move(d);
  });
}

int32_t DP_setKeys(DPinfo* info) {
  return attempt(info, [&](HostPipe& host) { find_keys(host.needed(Side::source), host.draft); });
}

// From now on the draft adds rows to this table, which exists.
int32_t DP_getTblDef(DPinfo* info, const char* table) {
  return attempt(info, [&](HostPipe& host) {
    Definition d = host.draft;  // a copy, so that a failure leaves the draft as it was
    read_destination(host.needed(Side::destination), text_of(table), d);
    if (d.destination.columns.empty()) throw Failure{table_missing};
    d.mode = Mode::append;
    host.draft = std::move(d);
  });
}

const char* DP_BlocksToText(DPinfo* info) {
  const Taken host(pipes().find(info));
  if (!host) return nullptr;
  return host->give(write_definition(host->draft));
}
