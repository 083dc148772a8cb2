// Writes a whole store into a blob, or its rows into a result set, and makes a new store from either of them.
#include "features/ravelin/state/state.h"

#include <unordered_set>

#include "features/ravelin/sql/link.h"
#include "features/ravelin/store/hosts.h"

namespace kx::ravelin {

// Behind each item a mark says whether the item is changed. If it is, its original follows.
constexpr uint64_t unchanged_mark = 0;
constexpr uint64_t changed_mark = 1;
constexpr uint64_t answer_mark = 4;  // added to the others: the author and replaced values follow

void write_row(BlobWriter& out, const Rows& rows, RowSlot slot, Status status, bool answers) {
  const Exchange& exchange = rows.exchange;
  out.number(uint64_t(rows.id(slot)), 4);
  out.number(uint64_t(status), 1);
  for (int column = 0; column < rows.columns(); ++column) {
    const Exchange::Item item{rows.id(slot), column};
    const uint64_t author = answers ? exchange.version(item).made.first : exchange.sender;
    const bool is_own = author == exchange.sender;
    const auto replaced = answers && is_own ? exchange.replaced.find(item) : exchange.replaced.end();
    const bool is_answer = !is_own || replaced != exchange.replaced.end();
    const bool is_changed = rows.changed(slot, column);
    const uint16_t type = rows.column(column).type();
    std::u16string buffer;
    out.value(without_text(rows.get(slot, column), type, buffer));
    out.number((is_changed ? changed_mark : unchanged_mark) | (is_answer ? answer_mark : 0), 1);
    if (is_changed) out.value(without_text(rows.original(slot, column), type, buffer));
    if (!is_answer) continue;
    out.number(is_own ? 0 : author, 8);
    out.number(is_own, 4);
    if (is_own) out.value(replaced->second);
  }
}

// The row is written like a new row without changes.
void write_dropped_row(BlobWriter& out, int32_t id, std::span<const Kept> values) {
  out.number(uint64_t(id), 4);
  out.number(uint64_t(Status::new_row), 1);
  for (const Kept& value : values) {
    out.value(value);
    out.number(unchanged_mark, 1);
  }
}

RowImage::RowImage(BlobReader& in, std::span<const Field> columns)
    : id(int32_t(in.number(4))), status(Status(in.number(1))) {
  in.expect(id > 0 && status <= Status::new_changed);
  for (const Field& column : columns) {
    const ItemType exact{column.type};  // without places and size, which a script may have modified since
    values.emplace_back(in.value(exact));
    const uint64_t marks = in.number(1);
    originals.emplace_back();
    if (marks & ~answer_mark) originals.back() = in.value(exact);
    in.expect(!originals.back() || is_changed(status));
    authors.emplace_back();
    overtaken.emplace_back();
    if (!(marks & answer_mark)) continue;
    authors.back() = in.number(8);
    for (size_t left = in.count(/*least_bytes_each=*/1); left; --left) overtaken.back().emplace_back(in.value(exact));
  }
}

// ---- The state

int32_t get_full_state(Store& store, Bytes& bytes) {
  BlobWriter out(BlobKind::state);
  out.text(store.whole_definition()->text());
  out.number(store.arguments().size(), 4);
  for (const Argument& argument : store.arguments()) {
    out.number(argument.array, 1);
    out.number(argument.values.size(), 4);
    for (const Kept& value : argument.values) out.value(value);
  }
  Rows& rows = store.rows();
  int32_t all = 0;
  for (const Buffer buffer : all_buffers) {
    out.number(uint64_t(rows.count(buffer)), 4);
    for (int32_t row = 1; row <= rows.count(buffer); ++row) {
      const RowSlot slot = rows.slot(buffer, row);
      write_row(out, rows, slot, rows.status(slot));
    }
    all += rows.count(buffer);
  }
  out.number(uint64_t(store.current_row()), 4);
  bytes = out.finish();
  rows.exchange.learn_state(checksum_in(bytes), rows.last_id());
  return all;
}

namespace {

std::vector<Argument> read_arguments(BlobReader& in) {
  std::vector<Argument> arguments(in.count(/*least_bytes_each=*/5));
  for (Argument& argument : arguments) {
    argument.array = in.number(1);
    for (size_t left = in.count(/*least_bytes_each=*/1); left; --left) argument.values.emplace_back(in.value());
  }
  return arguments;
}

// Rows keep their ids, by which other stores may know them.
void read_buffers(BlobReader& in, Store& store) {
  Rows& rows = store.rows();
  std::unordered_set<int32_t> ids;
  for (const Buffer buffer : all_buffers) {
    for (size_t left = in.count(/*least_bytes_each=*/5); left; --left) {
      const RowImage image(in, store.definition().columns());
      const bool is_first = ids.insert(image.id).second;
      in.expect(is_first);
      const RowSlot slot = rows.make(image.status);
      rows.set_id(slot, image.id);
      for (int column = 0; column < rows.columns(); ++column) {
        rows.fill(slot, column, image.values[size_t(column)]);
        if (image.originals[size_t(column)]) rows.mark_changed(slot, column, image.original(size_t(column)));
      }
      rows.append_quietly(buffer, slot);
    }
  }
  rows.tell({Change::rows});
}

}  // namespace

// The blob is read into a new store, so a damaged one changes nothing.
StorePtr store_from_state(ObThis* s, db::Bytes bytes, std::u16string& error) try {
  BlobReader in(bytes, BlobKind::state);
  const DefinitionPtr definition = read_definition(s, in.text(), error);
  if (!definition) return nullptr;
  const auto store = std::make_shared<Store>(s, definition);
  store->set_arguments(read_arguments(in));
  read_buffers(in, *store);
  const auto current = int32_t(in.number(4));
  const bool has_no_rows = !current && !store->row_count();
  in.expect(store->row_id(current) || has_no_rows);
  in.finish();
  store->rows().exchange.learn_state(checksum_in(bytes), store->rows().last_id());
  store->set_current(current, store->current_column());
  return store;
} catch (const DamagedBlob&) {
  error = u"this is no state of a store, or a damaged one";
  return nullptr;
}

// ---- Result sets

namespace {

// Result sets know fewer kinds of numbers.
ResultCell result_cell(const Value& value, uint16_t type) {
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    if (type == type_decimal) return dec_from_longlong(*whole);
    return double(*whole);
  }
  if (const auto* number = std::get_if<double>(&value)) return *number;
  if (const auto* number = std::get_if<Decimal>(&value)) return *number;
  if (const auto* moment = std::get_if<DateTime>(&value)) return datetime_normal(*moment);
  if (const auto* text = std::get_if<Text>(&value)) return std::u16string(*text);
  if (const auto* bytes = std::get_if<db::Bytes>(&value)) return std::vector<uint8_t>(bytes->begin(), bytes->end());
  return {};
}

ColumnType column_type_of(uint16_t type) {
  switch (type) {
    case type_boolean: return ColumnType::bit;
    case type_integer: return ColumnType::int_;
    case type_uint: return ColumnType::uint;
    case type_character: return ColumnType::char_;
    case type_string: return ColumnType::varchar;
    default: break;
  }
  // For most other types there is a column whose items have just this type.
  for (int known = int(ColumnType::long_); known <= int(ColumnType::blob); ++known) {
    if (item_type(ColumnType(known)) == type) return ColumnType(known);
  }
  return ColumnType::varchar;
}

DefinitionPtr grid_for(ObThis* s, IKX_NativeResultSet& source) {
  Block root{Kind::ravelin};
  const std::optional<uint32_t> count = source.GetColumnCount();
  if (!count) mistake(nowhere, u"the result set can't tell its columns");
  for (uint32_t number = 1; number <= *count; ++number) {
    const std::optional<ResultColumn> column = source.GetColumnMetaData(number);
    if (!column) mistake(nowhere, u"the result set can't describe column %d", number);
    const std::u16string name = column->name.empty() ? format_text(u"column_%d", number) : column->name;
    Block& block = add_column(root, name, column_type_of(column->type));
    if (!column->label.empty()) block.set(u"label", column->label);
    if (!column->size) continue;  // `size` is the number of characters of a text, or of a decimal's places
    if (column->type == type_string && column->size <= INT32_MAX) block.set(u"size", longlong_text(column->size));
    if (column->type == type_decimal && column->size <= max_decimal_places)
      block.set(u"places", longlong_text(column->size));
  }
  return std::make_shared<Definition>(s, std::move(root));
}

}  // namespace

// In a result set, a 64-bit number becomes a decimal, which has room for all its digits.
std::shared_ptr<IKX_NativeResultSet> result_set_from(Store& store, Buffer buffer) {
  if (buffer > last_buffer) {
    store.fail(u"there is no such buffer");
    return nullptr;
  }
  const auto result = std::make_shared<StoredResultSet>();
  const Definition& definition = store.definition();
  for (const Field& column : definition.columns()) {
    const uint16_t type = column.type == type_longlong ? uint16_t(type_decimal) : column.type;
    uint32_t size = 0;
    if (column.type == type_decimal) size = uint32_t(std::max(column.places, 0));
    if (column.type == type_string) size = uint32_t(column.size);
    result->columns.push_back(
        {std::u16string(column.name), definition.effective_text(*column.block, u"label"), type, size});
  }
  const Rows& rows = store.rows();
  for (int32_t row = 1; row <= rows.count(buffer); ++row) {
    const RowSlot slot = rows.slot(buffer, row);
    for (int index = 0; const ResultColumn& column : result->columns) {
      std::u16string buffer;
      result->cells.push_back(result_cell(without_text(rows.get(slot, index), column.type, buffer), column.type));
      ++index;
    }
  }
  return result;
}

StorePtr store_from_result_set(ObThis* s, IKX_NativeResultSet& source, std::u16string& error) try {
  const auto store = std::make_shared<Store>(s, grid_for(s, source));
  Rows& rows = store->rows();
  std::u16string buffer;  // for texts that fit() makes
  const std::optional<uint32_t> count = source.GetRowCount();
  if (!count) mistake(nowhere, u"the result set can't tell how many rows it has");
  for (uint32_t row = 1; row <= *count; ++row) {
    const RowSlot slot = rows.make(Status::unchanged);
    for (int index = 0; const Field& column : store->definition().columns()) {
      const std::optional<ResultCell> cell = source.GetItem(row, uint32_t(index + 1));
      Value value;  // stays null where the cell is empty
      const auto take = [&]<class T>(const T& content) {
        if constexpr (!std::is_same_v<T, std::monostate>) value = content;
      };
      if (cell) std::visit(take, *cell);
      if (!cell || !fit(value, column, buffer))
        mistake(nowhere, u"row %d of the result set has no value for %s", row, column.name);
      rows.fill(slot, index, value);
      ++index;
    }
    rows.append_quietly(Buffer::primary, slot);
  }
  rows.tell({Change::rows});
  return store;
} catch (const Mistake& mistake) {
  error = mistake.reason;
  return nullptr;
}

}  // namespace kx::ravelin
