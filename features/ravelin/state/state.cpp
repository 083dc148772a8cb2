// Writes a whole store into a blob, or its rows into a result set, and makes a new store from either of them.
#include "features/ravelin/state/state.h"

#include <numeric>
#include <unordered_set>

#include "features/ravelin/sql/link.h"
#include "features/ravelin/store/hosts.h"

namespace kx::ravelin {

void write_row(BlobWriter& out, const Rows& rows, RowSlot slot) {
  out.number(uint64_t(rows.status(slot)), 1);
  for (int column = 0; column < rows.columns(); ++column) {
    out.value(rows.get(slot, column));
    out.number(rows.changed(slot, column), 1);
    if (rows.changed(slot, column)) out.value(rows.original(slot, column));
  }
}

std::vector<int> same_order(int columns) {
  std::vector<int> order(static_cast<size_t>(columns));
  std::iota(order.begin(), order.end(), 0);
  return order;
}

RowImage::RowImage(BlobReader& in, std::span<const Field> columns, std::span<const int> order)
    : status(Status(in.number(1))), values(columns.size()), originals(columns.size()) {
  in.expect(status <= Status::new_changed);
  for (const int column : order) {
    const auto read = [&] {
      if (column == passed_over) return in.value();
      return in.value(ItemType{columns[size_t(column)].type});  // without places and size, which may be others by now
    };
    Kept value = read();
    std::optional<Kept> original;
    if (in.number(1)) original = read();
    in.expect(!original || is_changed(status));
    if (column == passed_over) continue;
    values[size_t(column)] = std::move(value);
    originals[size_t(column)] = std::move(original);
  }
}

void write_known(BlobWriter& out, std::span<const Exchange::Name> names,
                 const std::map<int, Exchange::Version>& versions) {
  out.number(names.size(), 4);
  for (const auto& [store, id] : names) {
    out.number(store, 8);
    out.number(uint64_t(id), 4);
  }
  out.number(versions.size(), 4);
  for (const auto& [column, version] : versions) {
    out.number(uint64_t(column), 4);
    out.number(version.stamps.size(), 4);
    for (const Exchange::Stamp& stamp : version.stamps) {
      out.number(stamp.store, 8);
      out.number(stamp.edit, 8);
      out.number(stamp.stands, 1);
    }
  }
}

Exchange::Row read_known(BlobReader& in, std::span<const int> order) {
  Exchange::Row known;
  for (size_t left = in.count(/*least_bytes_each=*/12); left; --left) {
    const uint64_t store = in.number(8);
    known.names.emplace_back(store, int32_t(in.number(4)));
    in.expect(known.names.back().second > 0);
  }
  for (size_t left = in.count(/*least_bytes_each=*/8); left; --left) {
    const int column = int32_t(in.number(4));
    in.expect(column >= Exchange::there && column < int(order.size()));
    const int ours = column == Exchange::there ? column : order[size_t(column)];
    std::vector<Exchange::Stamp>& stamps = known.versions[ours].stamps;
    for (size_t more = in.count(/*least_bytes_each=*/17); more; --more) {
      const uint64_t store = in.number(8);
      const uint64_t edit = in.number(8);
      stamps.push_back({store, edit, in.number(1) != 0});
    }
  }
  known.versions.erase(passed_over);
  return known;
}

// ---- The state

namespace {

// A store that reads this state counts as another one from then on, so this one is its ancestor. If no row has its
// name, it isn't kept.
void write_exchange(BlobWriter& out, const Rows& rows) {
  const Exchange& exchange = rows.exchange;
  std::vector<Exchange::Name> ancestors = exchange.ancestors;
  const int32_t last_of_others = ancestors.empty() ? 0 : ancestors.back().second;
  if (rows.last_id() > last_of_others) ancestors.emplace_back(exchange.sender, rows.last_id());
  write_known(out, ancestors, {});
  out.number(exchange.rows.size(), 4);
  for (const auto& [id, known] : exchange.rows) {
    out.number(uint64_t(id), 4);
    write_known(out, known.names, known.versions);
    out.number(known.told, 1);
    out.number(known.pending, 1);
    out.number(known.stored, 1);
    out.number(known.missed, 1);
    out.number(known.deleted != 0, 1);
  }
}

void read_exchange(BlobReader& in, Rows& rows) {
  Exchange& exchange = rows.exchange;
  exchange.ancestors = read_known(in, {}).names;
  in.expect(std::ranges::is_sorted(exchange.ancestors, {}, &Exchange::Name::second));
  const int32_t last = exchange.ancestors.empty() ? 0 : exchange.ancestors.back().second;
  rows.reserve_ids(last);
  const std::vector<int> order = same_order(rows.columns());
  for (size_t left = in.count(/*least_bytes_each=*/16); left; --left) {
    const auto id = int32_t(in.number(4));
    in.expect(id > 0 && id <= last);
    Exchange::Row known = read_known(in, order);
    known.told = in.number(1);
    known.pending = in.number(1);
    known.stored = in.number(1);
    known.missed = in.number(1);
    known.deleted = in.number(1);
    exchange.adopt(id, std::move(known));
  }
  rows.note_sending();
}

}  // namespace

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
  write_exchange(out, rows);
  int32_t all = 0;
  for (const Buffer buffer : all_buffers) {
    out.number(uint64_t(rows.count(buffer)), 4);
    for (int32_t row = 1; row <= rows.count(buffer); ++row) {
      out.number(uint64_t(rows.id(rows.slot(buffer, row))), 4);
      write_row(out, rows, rows.slot(buffer, row));
    }
    all += rows.count(buffer);
  }
  out.number(uint64_t(store.current_row()), 4);
  bytes = out.finish();
  rows.note_sending();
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
  const std::vector<int> order = same_order(rows.columns());
  std::unordered_set<int32_t> ids;
  for (const Buffer buffer : all_buffers) {
    for (size_t left = in.count(/*least_bytes_each=*/5); left; --left) {
      const auto id = int32_t(in.number(4));
      const bool is_first = ids.insert(id).second;
      const auto known = rows.exchange.rows.find(id);
      const bool is_gone = known != rows.exchange.rows.end() && known->second.deleted;
      in.expect(id > 0 && id <= rows.last_id() && is_first && !is_gone);
      const RowImage image(in, store.definition().columns(), order);
      const RowSlot slot = rows.make(image.status);
      rows.set_id(slot, id);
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
  read_exchange(in, store->rows());
  read_buffers(in, *store);
  const auto current = int32_t(in.number(4));
  const bool has_no_rows = !current && !store->row_count();
  in.expect(store->row_id(current) || has_no_rows);
  in.finish();
  store->set_current(current, store->current_column());
  return store;
} catch (const DamagedBlob&) {
  error = u"this isn't the state of a store, or it is damaged or from another version";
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
