// Values on their way into a database and out again.
#include <algorithm>
#include <cstring>

#include "tests/db/database.h"

namespace kx::db {
namespace {

class Values : public DatabaseTest {};
DATABASES(Values, "sqlite", "postgres");
class ServerValues : public DatabaseTest {};
DATABASES(ServerValues, "postgres");

DateTime moment(int year, int month, int day, int hour, int minute, int second, int microseconds) {
  DateTime result;
  datetime_set(result, year, month, day, hour, minute, second, microseconds);
  return result;
}
DateTime date_only(int year, int month, int day) {
  DateTime result = moment(year, month, day, 0, 0, 0, 0);
  result.hour = DateTime::no_time;
  return result;
}
DateTime time_only(int hour, int minute, int second, int microseconds) {
  DateTime result = moment(1900, 1, 1, hour, minute, second, microseconds);
  result.year = DateTime::no_date;
  result.month = result.day = 0;
  return result;
}
Decimal decimal(const char* text) {
  Decimal result;
  EXPECT_TRUE(dec_from_string(result, std::string_view(text)));
  return result;
}

bool same(const Value& a, const Value& b) {
  if (a.index() != b.index()) return false;
  if (auto* x = std::get_if<Decimal>(&a)) return dec_compare(*x, std::get<Decimal>(b)) == 0;
  if (auto* x = std::get_if<DateTime>(&a)) return !std::memcmp(x, &std::get<DateTime>(b), sizeof *x);
  if (auto* x = std::get_if<Bytes>(&a)) return std::ranges::equal(*x, std::get<Bytes>(b));
  if (auto* x = std::get_if<std::u16string_view>(&a)) return *x == std::get<std::u16string_view>(b);
  if (auto* x = std::get_if<int64_t>(&a)) return *x == std::get<int64_t>(b);
  if (auto* x = std::get_if<double>(&a)) return *x == std::get<double>(b);
  return true;
}

const uint8_t some_bytes[] = {0, 1, 0x27, 0x5C, 0xFF, 0};
const std::u16string long_text = std::u16string(70'000, u'x') + u"\u00E4\U0001F600";
const std::vector<uint8_t> long_bytes(3'000'001, 0xAB);

struct Sample {
  const char16_t* declared;
  Type type;
  Value value;
};
const std::vector<Sample> samples = {{u"integer", Type::int32, int64_t(-2147483648)},
                                     {u"bigint", Type::int64, INT64_MIN},
                                     {u"smallint", Type::uint16, int64_t(-1)},
                                     {u"boolean", Type::int16, int64_t(1)},
                                     {u"double precision", Type::real64, 0.1},
                                     {u"real", Type::real32, 0.5},
                                     {u"decimal(15, 2)", Type::decimal, decimal("-9876543210123.45")},
                                     {u"varchar(200)", Type::text, u"O'Neil \\ \"x\" ? :1 -- \u00E4\u4E2D\U0001F600"},
                                     {u"varchar(20)", Type::text, u""},
                                     {u"text", Type::text, std::u16string_view(long_text)},
                                     {u"date", Type::date, date_only(2024, 2, 29)},
                                     {u"time", Type::time, time_only(23, 59, 58, 123456)},
                                     {u"timestamp", Type::datetime, moment(1899, 12, 31, 1, 2, 3, 4)},
                                     {u"blob", Type::blob, Bytes(some_bytes)},
                                     {u"blob", Type::blob, Bytes()},
                                     {u"blob", Type::blob, Bytes(long_bytes)},
                                     {u"integer", Type::int32, {}},
                                     {u"blob", Type::blob, {}},
                                     {u"timestamp", Type::datetime, {}}};

// Bound, and written into the text, each value comes back as it was.
TEST_P(Values, ComeBackAsTheyWere) {
  for (const Sample& sample : samples) {
    const std::u16string declared = server() && sample.type == Type::blob ? u"bytea" : sample.declared;
    SCOPED_TRACE(narrow(declared));
    run(u"create table v (x " + declared + u")");
    EXPECT_EQ(run(u"insert into v values (?)", {sample.value}), 1);
    const bool number_for_truth = server() && declared == u"boolean";  // which a server may refuse
    run(u"insert into v values (" + (number_for_truth ? u"true" : connection_->literal(sample.value)) + u")");
    const auto found = query(u"select x, x from v");
    found->bind(std::vector{sample.type, sample.type});
    for (int i = 0; i < 2; i++) {
      ASSERT_TRUE(found->fetch().ok()) << testing::PrintToString(connection_->outcome());
      EXPECT_TRUE(same(found->row()[0], sample.value)) << (i ? "as a literal" : "bound");
      EXPECT_TRUE(same(found->row()[1], sample.value));
    }
    EXPECT_EQ(found->fetch().status, 100);
    run(u"drop table v");
  }
}

TEST_P(ServerValues, BackslashesStayWhateverTheyMean) {
  for (const char16_t* meaning : {u"on", u"off"}) {
    connection_ = open();
    run(u"set standard_conforming_strings = " + std::u16string(meaning));
    EXPECT_EQ(all(u"select " + connection_->literal(u"a\\' b\\")), "a\\' b\\");
  }
}

// The embedded database keeps 15 digits, a server all 28.
TEST_P(ServerValues, DecimalsAreExact) {
  const Value exact = decimal("12345678901234567890.12345678");
  run(u"create table v (x numeric(28, 8))");
  run(u"insert into v values (?)", {exact});
  const auto found = query(u"select x from v where x = ?", {exact});
  ASSERT_TRUE(found->fetch().ok());
  EXPECT_TRUE(same(found->row()[0], exact));
}

// What a variable of another type gets.
TEST_P(Values, ChangeTheirKind) {
  struct Case {
    const char16_t* sql;
    Type type;
    std::optional<Value> expected;  // none: an error
  };
  // clang-format off
  const std::vector<Case> cases = {
      {u"'12.75'", Type::int32, int64_t(12)},       {u"12.75", Type::int16, int64_t(12)},
      {u"70000", Type::int16, {}},                  {u"40000", Type::uint16, int64_t(40000)},
      {u"3000000000", Type::uint32, int64_t(3'000'000'000)}, {u"3000000000", Type::int32, {}},
      {u"'abc'", Type::int32, {}},                  {u"'abc'", Type::decimal, {}},
      {u"42", Type::text, u"42"},                   {u"'2.5'", Type::real64, 2.5},
      {u"7", Type::decimal, decimal("7")},          {u"'2024-02-29'", Type::date, date_only(2024, 2, 29)},
      {u"'2024-02-29 10:11:12'", Type::date, date_only(2024, 2, 29)},
      {u"'2024-02-29 10:11:12'", Type::time, time_only(10, 11, 12, 0)},
      {u"'2024-02-29'", Type::datetime, moment(2024, 2, 29, 0, 0, 0, 0)},
      {u"'2024-02-30'", Type::date, {}},            {u"5", Type::date, {}},
      {u"'ab'", Type::blob, Bytes(reinterpret_cast<const uint8_t*>(u"ab"), 4)}};
  // clang-format on
  for (const Case& test : cases) {
    SCOPED_TRACE(narrow(test.sql));
    const auto found = query(u"select " + std::u16string(test.sql));
    found->bind(std::vector{test.type});
    ASSERT_EQ(found->fetch().ok(), test.expected.has_value()) << testing::PrintToString(connection_->outcome());
    EXPECT_TRUE(!test.expected || same(found->row()[0], *test.expected));
  }
}

TEST_P(Values, DescribedBeforeAndAfterRunning) {
  run(u"create table item (id integer primary key, name varchar(40) not null, price decimal(10, 2), made date)");
  const auto* text = u"select id, name, price, made, id + 1 as next from item where id = ?";
  std::vector<Column> columns;
  ASSERT_TRUE(connection_->describe(text, columns).ok());
  const auto found = query(text, {int64_t(1)});
  for (const auto& list : {columns, found->columns()}) {
    ASSERT_EQ(list.size(), 5u);
    EXPECT_EQ(list[0].type, Type::integer);
    EXPECT_EQ(list[1].type, Type::text);
    EXPECT_EQ(list[1].length, 40);
    EXPECT_FALSE(list[1].nullable);
    EXPECT_EQ(narrow(list[1].table), "item");
    EXPECT_EQ(list[2].type, Type::decimal);
    EXPECT_EQ(list[2].scale, 2);
    EXPECT_EQ(list[3].type, Type::date);
    EXPECT_EQ(narrow(list[4].name), "next");
    EXPECT_EQ(narrow(list[4].table), "");
  }
}

// A computed column whose first value happens to be whole.
TEST_P(Values, ComputedFractionsStay) {
  run(u"create table item (id integer, price decimal(10, 2))");
  run(u"insert into item values (1, 2), (2, 2.25)");
  const auto found = query(u"select price * 2 from item order by id");
  ASSERT_TRUE(found->fetch().ok() && found->fetch().ok());
  const Value& value = found->row()[0];
  const auto* exact = std::get_if<Decimal>(&value);
  EXPECT_DOUBLE_EQ(exact ? dec_to_double(*exact) : std::get<double>(value), 4.5);
}

}  // namespace
}  // namespace kx::db
