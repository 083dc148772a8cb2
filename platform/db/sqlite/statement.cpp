// Results of the embedded database: rows, scrolling, and rows kept from changes.
#include <cstring>

#include "platform/db/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace kx::db {

SqliteStatement::SqliteStatement(SqliteConnection& connection, std::unique_ptr<Prepared> prepared, bool scrolls)
    : connection_(&connection), prepared_(std::move(prepared)), scrolls_(scrolls) {
  connection.open_.push_back(this);
}

void SqliteStatement::close() {
  if (!connection_) return;
  prepared_->columns = std::move(columns_);
  columns_.clear();
  std::erase(connection_->open_, this);
  connection_->release(std::move(prepared_));
  connection_ = nullptr;
}

bool SqliteStatement::start() {
  ready_ = step();
  if (failure_.status) return false;
  connection_->describe_columns(*prepared_);
  columns_ = std::move(prepared_->columns);
  row_.resize(columns_.size());
  buffers_.resize(columns_.size());
  // A column without a declared type is what its first value is.
  for (size_t i = 0; i < columns_.size(); i++) {
    if (!columns_[i].type_name.empty()) continue;
    sqlite3_stmt* handle = prepared_->handle.get();
    switch (ready_ ? sqlite3_column_type(handle, int(i)) : SQLITE_NULL) {
      case SQLITE_INTEGER: {
        const int64_t value = sqlite3_column_int64(handle, int(i));
        columns_[i].type = prepared_->reads_fractions ? Type::real64
                           : value == int32_t(value)  ? Type::integer
                                                      : Type::int64;
        break;
      }
      case SQLITE_FLOAT: columns_[i].type = Type::real64; break;
      case SQLITE_BLOB: columns_[i].type = Type::blob; break;
      default: columns_[i].type = Type::text;
    }
  }
  return true;
}

bool SqliteStatement::step() {
  if (done_) return false;
  sqlite3_stmt* handle = prepared_->handle.get();
  const int result = sqlite3_step(handle);
  if (result == SQLITE_ROW) return true;
  done_ = true;
  if (result != SQLITE_DONE) failure_ = connection_->fail_here();
  sqlite3_reset(handle);  // gives up its lock, and a further step would begin again
  return false;
}

SqliteStatement::Row SqliteStatement::copy_row() const {
  Row row;
  const int count = sqlite3_column_count(prepared_->handle.get());
  for (int i = 0; i < count; i++) {
    row.emplace_back(sqlite3_value_dup(sqlite3_column_value(prepared_->handle.get(), i)));
    if (!row.back()) throw std::bad_alloc();
  }
  return row;
}

void SqliteStatement::read_ahead(size_t rows) {
  while (kept_.size() < rows && (ready_ || step())) {
    kept_.push_back(copy_row());
    ready_ = false;
  }
}

const Outcome& SqliteStatement::end() {
  on_row_ = false;
  if (!failure_.status) return connection_->no_row();
  return connection_->fail(failure_.code, failure_.message);
}

const Outcome& SqliteStatement::fetch(Direction direction) {
  if (!connection_) return closed_outcome();
  if (scrolls_) return scroll(direction);
  if (direction != Direction::next) {
    return connection_->fail(code_refused, u"This result can only be read forwards");
  }
  if (!kept_.empty()) {
    const Row row = std::move(kept_.front());
    kept_.pop_front();
    return deliver(&row);
  }
  if (!ready_ && !step()) return end();
  ready_ = false;
  return deliver(nullptr);
}

const Outcome& SqliteStatement::scroll(Direction direction) {
  if (direction == Direction::last) read_ahead();
  const size_t target = direction == Direction::first  ? 1
                        : direction == Direction::last ? kept_.size()
                        : direction == Direction::next ? position_ + 1
                                                       : std::max<size_t>(position_, 1) - 1;
  read_ahead(target);
  position_ = std::min(target, kept_.size() + 1);
  return target >= 1 && target <= kept_.size() ? deliver(&kept_[target - 1]) : end();
}

const Outcome& SqliteStatement::deliver(const Row* row) {
  sqlite3_stmt* handle = prepared_->handle.get();
  auto cell = [&](size_t i) { return row ? (*row)[i].get() : sqlite3_column_value(handle, int(i)); };
  on_row_ = true;
  if (prepared_->has_row_id) row_id_ = sqlite3_value_int64(cell(columns_.size()));
  for (size_t i = 0; i < columns_.size(); i++) {
    const Type type = i < types_.size() ? types_[i] : columns_[i].type;
    sqlite3_value* source = cell(i);
    Value& value = row_[i];
    switch (sqlite3_value_type(source)) {
      case SQLITE_NULL: value = std::monostate(); continue;
      case SQLITE_INTEGER: value = int64_t(sqlite3_value_int64(source)); break;
      case SQLITE_FLOAT: value = sqlite3_value_double(source); break;
      case SQLITE_BLOB: {  // copied, so that reading ahead doesn't take it away
        const auto size = size_t(sqlite3_value_bytes(source));
        buffers_[i].resize((size + 1) / 2);
        if (size) std::memcpy(buffers_[i].data(), sqlite3_value_blob(source), size);
        value = Bytes(reinterpret_cast<const uint8_t*>(buffers_[i].data()), size);
        break;
      }
      default: {
        const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(source));
        if (!text) return connection_->fail_here();
        to_utf16({text, size_t(sqlite3_value_bytes(source))}, buffers_[i]);
        value = std::u16string_view(buffers_[i]);
        if (type == Type::text) continue;
      }
    }
    if (!convert(value, type, buffers_[i])) {
      return connection_->fail(code_conversion, conversion_message(columns_[i], type));
    }
  }
  return connection_->succeed(1);
}

bool SqliteStatement::current(std::u16string& table, int64_t& row_id) const {
  if (!connection_ || !on_row_ || !prepared_->has_row_id) return false;
  table = prepared_->row_table;
  row_id = row_id_;
  return true;
}

}  // namespace kx::db
