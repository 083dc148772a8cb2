// Result sets as they travel on a stream: column after column, each with all its values. In IDL:
//
//   typedef sequence<octet> Octets;
//   struct Moment { double day, fraction; };
//   union Values switch (long) {              // the SQL type's number
//     case -7: case -6: Octets bytes;         // bit, tinyint
//     case 5: sequence<short> shorts;         // smallint; then integer, real, double
//     case 4: sequence<long> longs;
//     case 7: sequence<float> floats;
//     case 6: case 8: sequence<double> doubles;
//     case -1: case 1: case 12: sequence<string> texts;
//     case -4: case -3: case -2: sequence<Octets> binaries;
//     case -5: case 2: case 3: sequence<Octets> decimals;   // as text
//     case 91: case 92: sequence<double> days;              // since 1858-11-17, or parts of one
//     case 93: sequence<Moment> moments;
//   };
//   struct Column { octet flags; long size, places; string name, label; Values values; Octets nulls; };
//   struct ResultSet { unsigned long rows; sequence<Column> columns; };
#include <algorithm>
#include <array>
#include <limits>

#include "features/components/marshal/marshal.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

using orb::Octets;
using Moment = std::array<double, 2>;  // the day, and the fraction of it that has passed
using Values = std::variant<Octets, std::vector<int16_t>, std::vector<int32_t>, std::vector<float>, std::vector<double>,
                            std::vector<std::string>, std::vector<Octets>, std::vector<Moment>>;

// clang-format off
enum SqlType : int32_t {
  sql_bit = -7, sql_tinyint = -6, sql_bigint = -5, sql_longvarbinary = -4, sql_varbinary = -3, sql_binary = -2,
  sql_longvarchar = -1, sql_char = 1, sql_numeric = 2, sql_decimal = 3, sql_integer = 4, sql_smallint = 5,
  sql_float = 6, sql_real = 7, sql_double = 8, sql_varchar = 12, sql_date = 91, sql_time = 92, sql_timestamp = 93
};
// clang-format on
constexpr uint8_t flag_unsigned = 0x80;

// A column as it travels: all its values side by side, and for each row whether it is null.
struct Column {
  uint8_t flags = 0;
  int32_t size = 0;
  int32_t places = 0;
  std::string name;
  std::string label;
  int32_t type = 0;
  Values values;
  Octets nulls;
};

// Makes an empty list for the values of a column of this SQL type; false for an unknown type.
bool make_list(int32_t type, Values& values) {
  switch (type) {
    case sql_bit:
    case sql_tinyint: values = Octets(); break;
    case sql_smallint: values = std::vector<int16_t>(); break;
    case sql_integer: values = std::vector<int32_t>(); break;
    case sql_real: values = std::vector<float>(); break;
    case sql_float:
    case sql_double:
    case sql_date:
    case sql_time: values = std::vector<double>(); break;
    case sql_longvarchar:
    case sql_char:
    case sql_varchar: values = std::vector<std::string>(); break;
    case sql_longvarbinary:
    case sql_varbinary:
    case sql_binary:
    case sql_bigint:
    case sql_numeric:
    case sql_decimal: values = std::vector<Octets>(); break;
    case sql_timestamp: values = std::vector<Moment>(); break;
    default: return false;
  }
  return true;
}

// The type that scripts see.
uint16_t script_type(const Column& c) {
  const bool is_unsigned = c.flags & flag_unsigned;
  switch (c.type) {
    case sql_longvarchar:
    case sql_char:
    case sql_varchar: return type_string;
    case sql_numeric:
    case sql_decimal:
    case sql_bigint: return type_decimal;
    case sql_integer: return is_unsigned ? type_ulong : type_long;
    case sql_smallint:
    case sql_tinyint: return is_unsigned ? type_uint : type_integer;
    case sql_float:
    case sql_double: return type_double;
    case sql_real: return type_real;
    case sql_bit: return type_boolean;
    case sql_date: return type_date;
    case sql_time: return type_time;
    case sql_timestamp: return type_datetime;
    default: return type_blob;
  }
}

// The SQL type as which a column travels; 0 for types that no column has.
int32_t sql_type(const ResultColumn& c) {
  switch (c.type) {
    case type_integer:
    case type_uint: return sql_smallint;
    case type_long:
    case type_ulong: return sql_integer;
    case type_longlong: return sql_bigint;
    case type_real: return sql_real;
    case type_double: return sql_double;
    case type_decimal: return sql_decimal;
    case type_string: return c.size <= 255 ? sql_varchar : sql_longvarchar;
    case type_boolean: return sql_bit;
    case type_blob: return sql_longvarbinary;
    case type_date: return sql_date;
    case type_time: return sql_time;
    case type_datetime: return sql_timestamp;
    default: return 0;
  }
}

// Rows in the form in which they travel. They are kept in this form, since a row of small values would take twenty
// times the room as ResultCells.
class TabularResultSet final : public IKX_NativeResultSet {
 public:
  std::optional<uint32_t> GetRowCount() override { return rows; }
  std::optional<uint32_t> GetColumnCount() override { return uint32_t(columns.size()); }
  std::optional<ResultColumn> GetColumnMetaData(uint32_t column) override {
    if (column == 0 || column > columns.size()) return {};  // they count from 1
    const Column& c = columns[column - 1];
    const uint16_t type = script_type(c);
    const int32_t size = type == type_decimal ? c.places : c.size;  // in a ResultColumn, a decimal's size is its places
    return ResultColumn{to_utf16(c.name), to_utf16(c.label), type, uint32_t(size)};
  }
  std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) override;

  bool CopyFrom(IKX_NativeResultSet&);

  uint32_t rows = 0;  // how many
  std::vector<Column> columns;
};

// The value of a date, time or timestamp. Dates come with a `fraction` of 0, so their time is 00:00:00. A time loses
// its date here.
ResultCell moment(int32_t type, double day, double fraction) {
  DateTime value;
  if (!datetime_from_daynum(value, day, fraction)) return {};
  if (type == sql_time) {
    value.year = 0;
    value.month = 0;
    value.day = 0;
  }
  return value;
}

// Rows and columns count from 1. Nothing for a cell that doesn't exist; an empty cell for null.
std::optional<ResultCell> TabularResultSet::GetItem(uint32_t row, uint32_t column) {
  if (row == 0 || row > rows) return {};
  if (column == 0 || column > columns.size()) return {};
  const Column& c = columns[column - 1];
  const size_t i = row - 1;
  if (c.nulls[i]) return ResultCell();
  const auto number = [&](auto signed_value) -> ResultCell {
    using Unsigned = std::make_unsigned_t<decltype(signed_value)>;
    return c.flags & flag_unsigned ? double(Unsigned(signed_value)) : double(signed_value);
  };
  if (const auto* bytes = std::get_if<Octets>(&c.values)) return ResultCell(double((*bytes)[i]));
  if (const auto* shorts = std::get_if<std::vector<int16_t>>(&c.values)) return number((*shorts)[i]);
  if (const auto* longs = std::get_if<std::vector<int32_t>>(&c.values)) return number((*longs)[i]);
  if (const auto* floats = std::get_if<std::vector<float>>(&c.values)) return ResultCell(double((*floats)[i]));
  if (const auto* texts = std::get_if<std::vector<std::string>>(&c.values)) return ResultCell(to_utf16((*texts)[i]));
  if (const auto* moments = std::get_if<std::vector<Moment>>(&c.values))
    return moment(c.type, (*moments)[i][0], (*moments)[i][1]);
  if (const auto* doubles = std::get_if<std::vector<double>>(&c.values)) {
    const double value = (*doubles)[i];
    if (c.type == sql_date) return moment(c.type, value, 0);
    if (c.type == sql_time) return moment(c.type, 0, value);
    return ResultCell(value);
  }

  // Decimals travel as the digits of their text.
  const Octets& bytes = std::get<std::vector<Octets>>(c.values)[i];
  if (script_type(c) == type_blob) return ResultCell(bytes);
  Decimal value;
  if (!dec_from_string(value, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())))
    return ResultCell();
  return ResultCell(value);
}

// ---- Rows of other result sets are copied into this form

// An integer of type T. If the number is beyond the range of T, its low bits remain. A number that is even beyond the
// range of int64_t, which ends at 9.2e18, is first cut off at 9e18.
template <class T>
T whole(double value) {
  return T(int64_t(std::clamp(value, -9e18, 9e18)));
}

// The text of a decimal, or of another number without its fraction.
Octets digits(const ResultCell& cell) {
  if (const auto* decimal = std::get_if<Decimal>(&cell)) {
    const std::string text = dec_to_ascii(*decimal);
    return {text.begin(), text.end()};
  }
  const std::string text = std::to_string(whole<int64_t>(std::get<double>(cell)));
  return {text.begin(), text.end()};
}

// For null, the column gets an entry that only fills the place. False for a value of another kind than the column's.
bool add_value(Column& c, const ResultCell& cell) {
  const auto* number = std::get_if<double>(&cell);
  const auto* date = std::get_if<DateTime>(&cell);
  const bool null = std::holds_alternative<std::monostate>(cell);
  const double value = number ? *number : 0;
  double day = 0;
  double fraction = 0;
  if (date) datetime_to_daynum(datetime_normal(*date), day, fraction);
  c.nulls.push_back(null);
  if (auto* bytes = std::get_if<Octets>(&c.values)) {
    bytes->push_back(value != 0);
    return number || null;
  }
  if (auto* shorts = std::get_if<std::vector<int16_t>>(&c.values)) {
    shorts->push_back(whole<int16_t>(value));
    return number || null;
  }
  if (auto* longs = std::get_if<std::vector<int32_t>>(&c.values)) {
    longs->push_back(whole<int32_t>(value));
    return number || null;
  }
  if (auto* floats = std::get_if<std::vector<float>>(&c.values)) {
    floats->push_back(float(value));
    return number || null;
  }
  if (auto* moments = std::get_if<std::vector<Moment>>(&c.values)) {
    moments->push_back({day, fraction});
    return date || null;
  }
  if (auto* doubles = std::get_if<std::vector<double>>(&c.values)) {
    if (c.type == sql_date) doubles->push_back(day);
    else if (c.type == sql_time) doubles->push_back(fraction);
    else doubles->push_back(value);
    const bool fits = c.type == sql_double ? number != nullptr : date != nullptr;
    return fits || null;
  }
  if (auto* texts = std::get_if<std::vector<std::string>>(&c.values)) {
    const auto* text = std::get_if<std::u16string>(&cell);
    texts->push_back(text ? to_utf8(*text) : std::string());
    return text || null;
  }
  auto& binaries = std::get<std::vector<Octets>>(c.values);
  const auto* blob = std::get_if<std::vector<uint8_t>>(&cell);
  const bool is_number = number || std::holds_alternative<Decimal>(cell);
  if (c.type == sql_longvarbinary) {  // all others in such lists are decimals
    binaries.push_back(blob ? *blob : Octets());
    return blob || null;
  }
  binaries.push_back(is_number ? digits(cell) : Octets{'0'});
  return is_number || null;
}

// False for a column of a type that can't travel, or when a value doesn't fit its column.
bool TabularResultSet::CopyFrom(IKX_NativeResultSet& source) {
  const std::optional<uint32_t> row_count = source.GetRowCount();
  const std::optional<uint32_t> column_count = source.GetColumnCount();
  if (!row_count || !column_count) return false;
  rows = *row_count;
  for (uint32_t i = 1; i <= *column_count; ++i) {
    const std::optional<ResultColumn> about = source.GetColumnMetaData(i);
    if (!about) return false;
    Column& c = columns.emplace_back();
    c.type = sql_type(*about);
    if (!make_list(c.type, c.values)) return false;
    const bool is_unsigned = about->type == type_uint || about->type == type_ulong;
    c.flags = is_unsigned ? flag_unsigned : 0;
    c.size = int32_t(about->size);
    c.places = about->type == type_decimal ? c.size : 0;
    c.name = about->name.empty() ? "col" + std::to_string(i) : to_utf8(about->name);
    c.label = to_utf8(about->label);
    for (uint32_t row = 1; row <= rows; ++row) {
      const std::optional<ResultCell> cell = source.GetItem(row, i);
      if (!cell || !add_value(c, *cell)) return false;
    }
  }
  return true;
}

// ---- Rows to and from a stream

void put(orb::Stream& to, const Moment& m) {
  to.put(m[0]);
  to.put(m[1]);
}
template <class T>
void put(orb::Stream& to, const T& value) {
  to.put(value);
}

template <class T>
void get(orb::Stream& from, T& value) {
  value = from.get<T>();
}
void get(orb::Stream& from, Moment& m) { m = {from.get<double>(), from.get<double>()}; }

// The fewest bytes that a value takes on the stream: texts and lists of bytes begin with a length of 4.
template <class T>
constexpr size_t least = std::is_arithmetic_v<T> ? sizeof(T) : 4;

bool read_values(orb::Stream& from, Octets& values, uint32_t rows) {
  values = from.get<Octets>();
  return values.size() == rows;
}
template <class T>
bool read_values(orb::Stream& from, std::vector<T>& values, uint32_t rows) {
  if (from.get<uint32_t>() != rows || rows > from.left() / least<T>) return false;
  values.resize(rows);
  for (T& value : values) get(from, value);
  return true;
}

// False for an unknown type, and for a column that hasn't as many values as there are rows.
bool read_column(orb::Stream& from, Column& c, uint32_t rows) {
  c.flags = uint8_t(from.get<char>());
  c.size = from.get<int32_t>();
  c.places = from.get<int32_t>();
  c.name = from.get<std::string>();
  c.label = from.get<std::string>();
  c.type = from.get<int32_t>();
  if (!make_list(c.type, c.values)) return false;
  const bool complete = std::visit([&](auto& values) { return read_values(from, values, rows); }, c.values);
  if (!complete) return false;
  c.nulls = from.get<Octets>();
  return c.nulls.size() == rows && !from.has_failed();
}

}  // namespace

// Rows that have arrived from another peer are in the form that travels, and go on as they are.
bool write_rows(orb::Stream& to, IKX_NativeResultSet& source) {
  TabularResultSet copy;
  const auto* set = dynamic_cast<TabularResultSet*>(&source);
  if (!set && !copy.CopyFrom(source)) return false;
  if (!set) set = &copy;
  to.put(set->rows);
  to.put(uint32_t(set->columns.size()));
  for (const Column& c : set->columns) {
    to.put(char(c.flags));
    to.put(c.size);
    to.put(c.places);
    to.put(c.name);
    to.put(c.label);
    to.put(c.type);
    std::visit(
        [&](const auto& values) {
          if constexpr (std::is_same_v<decltype(values), const Octets&>) return to.put(values);
          to.put(uint32_t(values.size()));
          for (const auto& value : values) put(to, value);
        },
        c.values);
    to.put(c.nulls);
  }
  return true;
}

std::shared_ptr<IKX_NativeResultSet> read_rows(orb::Stream& from) {
  auto set = std::make_shared<TabularResultSet>();
  set->rows = from.get<uint32_t>();
  const uint32_t columns = from.get<uint32_t>();
  constexpr uint32_t least_column = 30;  // no column takes fewer bytes, even without names and values
  // The number of rows is checked against the values of each column. Without columns, any number could be claimed.
  const bool has_rows_without_columns = columns == 0 && set->rows > 0;
  bool good = columns <= from.left() / least_column && !has_rows_without_columns;
  for (uint32_t i = 0; i < columns && good; ++i) good = read_column(from, set->columns.emplace_back(), set->rows);
  if (good) return set;
  if (from.status == orb::fine) from.status = orb::marshal;
  return nullptr;
}

}  // namespace kx
