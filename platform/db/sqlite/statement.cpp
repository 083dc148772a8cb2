// Results of the embedded database: reading rows, scrolling, and keeping rows from coming changes. Whatever fails
// leaves its reason in the connection's outcome.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/db/sqlite/sqlite.h"
#include "platform/number/floating.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// Other programs can leave a blob or an infinite number in a column of numbers. Once read as a text, it would be stored
// there as a text or another number.
bool changes_as_text(const Value& value, const Column& column) {
  const Group group = group_of(column.type);
  const bool holds_numbers = group == Group::whole || group == Group::real || group == Group::decimal;
  if (!holds_numbers || column.type_name.empty()) return false;
  const auto* const number = std::get_if<double>(&value);
  return std::holds_alternative<Bytes>(value) || (number && std::isinf(*number));
}

}  // namespace

SqliteStatement::SqliteStatement(SqliteConnection& connection, std::unique_ptr<Prepared> prepared, bool scrolls)
    : connection_(&connection), prepared_(std::move(prepared)), scrolls_(scrolls) {
  // The connection reads its open statements ahead before a change, and closes them when it ends.
  connection.open_.push_back(this);
}

void SqliteStatement::close() {
  if (!connection_) return;
  // The next use of the prepared statement needs its columns again. They are still there if `start` has failed before
  // it took them.
  if (!columns_.empty()) prepared_->columns = std::move(columns_);
  columns_.clear();
  std::erase(connection_->open_, this);
  connection_->release(std::move(prepared_));
  connection_ = nullptr;
}

// Moves the database to the first row, which tells the types of calculated columns.
bool SqliteStatement::start() {
  ready_ = step();
  if (failure_.status) return false;
  connection_->describe_columns(*prepared_);
  columns_ = std::move(prepared_->columns);
  row_.resize(columns_.size());
  buffers_.resize(columns_.size());
  for (size_t i = 0; i < columns_.size(); i++) {
    if (columns_[i].type_name.empty()) columns_[i].type = type_of_first_value(int(i));
  }
  if (prepared_->reads) return true;
  read_ahead();  // a change that gives rows, as with RETURNING, is only done or refused after the last row
  return !failure_.status;
}

Type SqliteStatement::type_of_first_value(int column) const {
  if (!ready_) return Type::text;
  sqlite3_stmt* const handle = prepared_->handle.get();
  switch (sqlite3_column_type(handle, column)) {
    case SQLITE_INTEGER: {
      if (prepared_->reads_fractions) return Type::real64;
      const int64_t value = sqlite3_column_int64(handle, column);
      return value == int32_t(value) ? Type::integer : Type::int64;
    }
    case SQLITE_FLOAT: return Type::real64;
    case SQLITE_BLOB: return Type::blob;
    default: return Type::text;
  }
}

bool SqliteStatement::step() {
  if (done_) return false;
  sqlite3_stmt* handle = prepared_->handle.get();
  const bool was_writing = connection_->is_writing();
  const int result = sqlite3_step(handle);
  if (result == SQLITE_ROW) return true;
  done_ = true;
  if (result != SQLITE_DONE) {
    failure_ = connection_->fail_here();
    // A full disk, say, undoes the whole transaction, even if it was only needed for reading.
    if (was_writing && !connection_->is_writing()) connection_->lost_ = true;
  }
  sqlite3_reset(handle);  // gives up its lock. A further step would run the statement again, but `done_` prevents it
  return false;
}

void SqliteStatement::take_row(std::vector<Value>& row, std::vector<std::u16string>& buffers) {
  const size_t count = columns_.size() + prepared_->has_row_id;  // the id comes last
  row.resize(count);
  buffers.resize(count);
  for (size_t i = 0; i < count; i++) {
    sqlite3_value* const source = sqlite3_column_value(prepared_->handle.get(), int(i));
    switch (sqlite3_value_type(source)) {
      case SQLITE_NULL: row[i] = Null(); break;
      case SQLITE_INTEGER: row[i] = int64_t(sqlite3_value_int64(source)); break;
      case SQLITE_FLOAT: row[i] = sqlite3_value_double(source); break;
      default: row[i] = take_bytes(source, buffers[i]);
    }
  }
}

// A text or a blob, copied into the buffer. A text that another program has stored in another encoding than UTF-8
// counts as a blob, too: no text variable could take its bytes.
Value SqliteStatement::take_bytes(sqlite3_value* source, std::u16string& buffer) {
  const bool is_text = sqlite3_value_type(source) == SQLITE_TEXT;
  const void* const data = is_text ? sqlite3_value_text(source) : sqlite3_value_blob(source);
  if (is_text && !data) throw std::bad_alloc();  // even an empty text has an address
  const std::string_view bytes(static_cast<const char*>(data), size_t(sqlite3_value_bytes(source)));
  if (is_text && read_utf8(bytes, buffer)) return std::u16string_view(buffer);
  buffer.resize((bytes.size() + 1) / 2);  // in units of two bytes
  if (!bytes.empty()) std::memcpy(buffer.data(), bytes.data(), bytes.size());
  return Bytes(reinterpret_cast<const uint8_t*>(buffer.data()), bytes.size());
}

// Rows are kept as the database stores them. `deliver` converts them later, to the types that the caller wants by then.
void SqliteStatement::keep_rows(size_t rows) {
  std::vector<Value> row;  // not `row_`, since the caller may still use the row that was delivered last
  std::vector<std::u16string> buffers;
  if (!connection_) return;
  for (size_t count = places_.size(); count < rows; count++) {
    if (!ready_ && !step()) break;  // `start` has already moved to the first row
    ready_ = false;
    take_row(row, buffers);
    const uint64_t place = kept_.add(row);
    if (scrolls_) places_.push_back(place);
  }
}

const Outcome& SqliteStatement::end() {
  on_row_ = false;
  if (!failure_.status) return connection_->no_row();
  return connection_->fail(failure_.code, failure_.message);
}

const Outcome& SqliteStatement::fetch(Direction direction) {
  if (!connection_) return closed_outcome();
  misfits_.clear();
  if (scrolls_) return scroll(direction);
  if (direction != Direction::next) {
    return connection_->fail(code_refused, u"This result can only be read forwards");
  }
  if (!kept_.at_end()) return deliver_kept();
  if (!ready_ && !step()) return end();
  ready_ = false;
  take_row(row_, buffers_);
  return deliver();
}

// The database only goes forwards, so every row that has been read is kept, and scrolling moves among those.
const Outcome& SqliteStatement::scroll(Direction direction) {
  if (direction == Direction::last) read_ahead();
  size_t target = 1;  // 0 lies before the first row
  switch (direction) {
    case Direction::first: break;
    case Direction::last: target = places_.size(); break;
    case Direction::next: target = position_ + 1; break;
    default: target = std::max<size_t>(position_, 1) - 1;  // the row before, at most back to 0
  }
  keep_rows(target);
  position_ = std::min(target, places_.size() + 1);  // at most just after the last row
  if (target < 1 || target > places_.size()) return end();
  kept_.go_to(places_[target - 1]);
  return deliver_kept();
}

const Outcome& SqliteStatement::deliver_kept() {
  if (!kept_.next(row_)) return connection_->fail(code_refused, KeptRows::unreadable);
  return deliver();
}

// If the statement also reads the row's id, that is the last value, and kept for `current_row`.
const Outcome& SqliteStatement::deliver() {
  on_row_ = true;
  if (prepared_->has_row_id) {
    const auto* id = std::get_if<int64_t>(&row_.back());
    on_row_ = id != nullptr;  // rows of a view have no id
    row_id_ = id ? *id : 0;
    row_.pop_back();
  }
  connection_->succeed(1);
  for (size_t i = 0; i < columns_.size(); i++) {
    const bool is_bound = i < types_.size();
    if (is_bound && types_[i] == Type::none) continue;
    const Type type = is_bound ? types_[i] : columns_[i].type;
    auto* const number = std::get_if<double>(&row_[i]);
    const bool is_calculated = columns_[i].origin.empty();
    if (number && is_calculated && group_of(type) == Group::decimal) *number = sum_without_noise(*number);
    const bool is_refused = group_of(type) == Group::text && changes_as_text(row_[i], columns_[i]);
    if (is_refused || !convert(row_[i], columns_[i], type, buffers_[i])) {
      if (misfits_.empty()) connection_->fail(code_conversion, conversion_message(columns_[i], type));
      misfits_.push_back(i);
      row_[i] = Null();
    }
  }
  return connection_->outcome();
}

// An earlier change by way of this cursor may have given the row another id than it was read with, or deleted it.
std::optional<int64_t> SqliteStatement::current_row() const {
  if (!connection_ || !on_row_ || !prepared_->has_row_id) return {};
  const auto changed = new_ids_.find(row_id_);
  if (changed == new_ids_.end()) return row_id_;
  return changed->second;
}

}  // namespace kx::db
