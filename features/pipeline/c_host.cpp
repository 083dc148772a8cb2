// The interface for hosts in C.
#include <algorithm>
#include <cstdio>
#include <deque>

#include "features/pipeline/pipe.h"
#include "include/kx/pipeline.h"
#include "platform/text/text.h"

using namespace kx;
using namespace kx::pipeline;

namespace {

std::u16string text_of(const char* text) { return to_utf16(text ? text : ""); }

class RowsInMemory final : public ErrorRows {
 public:
  explicit RowsInMemory(const std::vector<std::u16string>& headings) : headings_(headings.begin(), headings.end()) {}
  bool exist() override { return !closed; }
  std::vector<int32_t> ids() override { return {order_.begin(), order_.end()}; }
  int32_t append(const std::vector<Cell>& cells) override {
    rows_[++last_id_] = cells;
    return order_.emplace_back(last_id_);
  }
  std::optional<std::vector<Cell>> read(int32_t id) override {
    return rows_.contains(id) ? std::optional(rows_[id]) : std::nullopt;
  }
  void remove(int32_t id) override {
    if (rows_.erase(id)) order_.erase(std::ranges::lower_bound(order_, id));
  }

  int32_t count() const { return int32_t(order_.size()); }
  Cell* cell(int32_t row, int32_t column) {
    if (row < 0 || row > count() || column < 0 || size_t(column) >= headings_.size()) return nullptr;
    return &(row ? rows_[order_[size_t(row - 1)]] : headings_)[size_t(column)];
  }
  bool closed = false;

 private:
  std::vector<Cell> headings_;
  std::map<int32_t, std::vector<Cell>> rows_;
  std::deque<int32_t> order_;
  int32_t last_id_ = 0;
};

}  // namespace

// It lasts as long as a pipeline knows it, though without its link.
struct DPConnection {
  std::shared_ptr<DPConnection> self;
  db::ConnectionPtr link;
  bool autocommit = false;

  int32_t end(const db::Outcome& (db::Connection::*how)()) {
    const int32_t code = ((*link).*how)().code;
    if (!autocommit) link->begin();
    return code;
  }
};

struct DPinfo final : Host {
  db::Connection* connection(Side side) override {
    const auto& held = side == Side::source ? source : destination;
    return held ? held->link.get() : nullptr;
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
  bool let_others_run() override { return true; }
  std::optional<std::vector<std::u16string>> ask(std::span<const kx::pipeline::Parameter>) override {
    return arguments;
  }
  std::unique_ptr<ErrorRows> make_error_rows(const std::vector<std::u16string>& headings) override {
    return std::make_unique<RowsInMemory>(headings);
  }

  int32_t keep(const Failure& failure) {
    message = to_utf8(failure.message);
    record.message = message.c_str();
    record.database_code = failure.database_code;
    return record.result = failure.result;
  }

  // No exception may reach the host.
  template <class Body>
  int32_t attempt(const Body& body) try {
    if (pipe.busy()) return already_running;
    body();
    return keep({});
  } catch (const Failure& failure) {
    return keep(failure);
  } catch (const SyntaxError& error) {
    return keep(failure_of(error));
  } catch (const std::exception& error) {
    return keep({unreadable, to_utf16(error.what())});
  }
  db::Connection& needed(Side side) { return connection(side) ? *connection(side) : throw Failure{no_connection}; }
  RowsInMemory* error_rows() { return static_cast<RowsInMemory*>(pipe.error_rows()); }
  const char* give(const Cell& text) { return text ? (given = to_utf8(*text)).c_str() : nullptr; }

  Pipe pipe;
  DPNotify* callback = nullptr;
  void* context = nullptr;
  std::shared_ptr<DPConnection> source, destination;
  std::vector<std::u16string> arguments;
  DPRunRecord record{};
  std::string message, given;
  Definition draft;
};

template <class Body>
static int32_t attempt(DPinfo* info, const Body& body) {
  return info ? info->attempt(body) : unreadable;
}
static RowsInMemory* error_rows_of(DPinfo* info) { return info ? info->error_rows() : nullptr; }

// ---- Connections

DPConnection* DP_Connect(const DPSettings* settings_given, char* error, size_t size) {
  constexpr DPSettings none{};
  const DPSettings* const given = settings_given ? settings_given : &none;
  db::Settings settings{text_of(given->dbms),   text_of(given->database),   text_of(given->userid),
                        text_of(given->logid),  text_of(given->servername), text_of(given->lock),
                        text_of(given->dbpass), text_of(given->logpass),    text_of(given->dbparm)};
  db::Outcome outcome;
  const auto connection = std::make_shared<DPConnection>();
  connection->link = db::connect(settings, outcome);
  if (error) std::snprintf(error, size, "%s", to_utf8(outcome.message).c_str());
  if (!connection->link) return nullptr;
  connection->autocommit = given->autocommit != 0;
  if (!connection->autocommit) connection->link->begin();
  return (connection->self = connection).get();
}

int32_t DP_Commit(DPConnection* connection) {
  return connection ? connection->end(&db::Connection::commit) : no_connection;
}
int32_t DP_Rollback(DPConnection* connection) {
  return connection ? connection->end(&db::Connection::rollback) : no_connection;
}

void DP_Disconnect(DPConnection* connection) {
  if (!connection) return;
  const std::shared_ptr<DPConnection> last = std::move(connection->self);
  if (connection->link->capabilities().commit_at_disconnect) connection->link->commit();
  connection->link = nullptr;
}

// ---- Running

DPinfo* DP_RTCreatePipe(DPNotify* callback, void* context) {
  auto* info = new DPinfo;
  info->callback = callback;
  info->context = context;
  info->keep({});
  return info;
}

const DPRunRecord* DP_GetRunRecord(DPinfo* info) { return info ? &info->record : nullptr; }

int32_t DP_SetConnections(DPinfo* info, DPConnection* source, DPConnection* destination) {
  if (!info) return unreadable;
  if (info->pipe.busy()) return already_running;
  info->source = source ? source->self : nullptr;
  info->destination = destination ? destination->self : nullptr;
  return done;
}

void DP_SetArguments(DPinfo* info, const char* const* values, size_t count) {
  if (!info) return;
  info->arguments.clear();
  for (size_t i = 0; values && i < count; i++) info->arguments.push_back(text_of(values[i]));
}

int32_t DP_RTRunPipe(DPinfo* info, const char* definition) {
  return attempt(info, [&] {
    if (info->pipe.run(*info, text_of(definition), {}) != done) throw info->pipe.progress().failure;
  });
}

int32_t DP_RTRepairPipe(DPinfo* info, DPConnection* destination) {
  return attempt(info, [&] {
    info->destination = destination ? destination->self : nullptr;
    if (info->pipe.repair(*info) != done) throw info->pipe.progress().failure;
  });
}

int32_t DP_RTCancelPipe(DPinfo* info) {
  if (info) info->pipe.cancel();
  return info ? done : unreadable;
}

int32_t DP_RTClosePipe(DPinfo* info) {
  if (!info) return done;
  if (info->pipe.busy()) return info->record.result = still_running;
  info->notify(Notice::closing, info->pipe.progress());
  delete info;
  return done;
}

// ---- Error rows

int32_t DP_ErrorRowCount(DPinfo* info) {
  const RowsInMemory* const rows = error_rows_of(info);
  return rows ? rows->count() : 0;
}

const char* DP_GetErrorCell(DPinfo* info, int32_t row, int32_t column) {
  RowsInMemory* const rows = error_rows_of(info);
  const Cell* const cell = rows ? rows->cell(row, column) : nullptr;
  return cell ? info->give(*cell) : nullptr;
}

int32_t DP_SetErrorCell(DPinfo* info, int32_t row, int32_t column, const char* text) {
  RowsInMemory* const rows = error_rows_of(info);
  Cell* const cell = rows && row > 0 && column > 0 ? rows->cell(row, column) : nullptr;
  if (cell) *cell = text ? Cell(text_of(text)) : Cell();
  return cell ? 0 : -1;
}

void DP_zqCloseError(DPinfo* info) {
  if (RowsInMemory* const rows = error_rows_of(info)) rows->closed = true;
  if (info) info->pipe.drop_error_rows();
}

// ---- Making definitions

int32_t DP_TextToBlocks(DPinfo* info, const char* definition) {
  return attempt(info, [&] { info->draft = read_definition(text_of(definition)); });
}

int32_t DP_genSQLData(DPinfo* info, const char* statement, const char* arguments, const char* destination_table) {
  return attempt(info, [&] {
    Definition d{.statement = text_of(statement)};
    if (arguments) d.parameters = read_parameters(text_of(arguments));
    analyse_source(info->needed(Side::source), d);
    d.destination = {text_of(destination_table), d.source.columns};
    for (Column& column : d.destination.columns) column.initial_value = usual_initial_value(column.type);
    if (!d.keyname.empty()) d.keyname = split_name(d.destination.name, 3).back().text.substr(0, 29) + u"_x";
    info->draft = std::move(d);
  });
}

int32_t DP_setKeys(DPinfo* info) {
  return attempt(info, [&] { find_keys(info->needed(Side::source), info->draft); });
}

int32_t DP_getTblDef(DPinfo* info, const char* table) {
  return attempt(info, [&] {
    Definition d = info->draft;
    read_destination(info->needed(Side::destination), text_of(table), d);
    if (d.destination.columns.empty()) throw Failure{table_missing};
    d.mode = Mode::append;
    info->draft = std::move(d);
  });
}

const char* DP_BlocksToText(DPinfo* info) { return info ? info->give(write_definition(info->draft)) : nullptr; }
