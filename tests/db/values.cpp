// Values on their way into a database and out again.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <random>

#include "tests/db/database.h"

namespace kx::db {
namespace {

class Values : public DatabaseTest {};
DATABASES(Values, EVERY_DATABASE);
class ServerValues : public DatabaseTest {};
DATABASES(ServerValues, "postgres", "mariadb");
class ValuesOfNoType : public DatabaseTest {};
DATABASES(ValuesOfNoType, "sqlite", "sqlite_odbc", "mariadb");  // PostgreSQL wants to be told the type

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
    std::u16string declared = sample.type == Type::blob ? blob_type() : sample.declared;
    if (is("mariadb") && declared.starts_with(u"time")) declared = declared == u"time" ? u"time(6)" : u"datetime(6)";
    if (is("mariadb") && declared == u"text") declared = u"longtext";
    SCOPED_TRACE(narrow(declared));
    run(u"create table v (x " + declared + u")");
    EXPECT_EQ(run(u"insert into v values (?)", {sample.value}), 1);
    const bool number_for_truth = is("postgres") && declared == u"boolean";  // which a server may refuse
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

// Random values; a text or blob lives until the next one is made.
class Dice {
 public:
  Value make(Type type) {
    switch (type) {
      case Type::long_text: return text();
      case Type::int64: return int64_t(random_()) >> below(64);
      case Type::real64:
        return below(2) ? double(below(2'000'000)) / 100 - 10'000
                        : std::ldexp(double(int64_t(random_())), below(1800) - 1000);
      case Type::decimal:
        return Decimal::make(below(2), 8, (uint128(random_()) << 64 | random_()) % max_decimal_digits >> below(90));
      case Type::date: return date_only(1 + below(9999), 1 + below(12), 1 + below(28));
      case Type::time: return time_only(below(24), below(60), below(60), fraction());
      case Type::datetime:
        return moment(1 + below(9999), 1 + below(12), 1 + below(28), below(24), below(60), below(60), fraction());
      default:
        bytes_.resize(length());
        for (uint8_t& byte : bytes_) byte = uint8_t(random_());
        return Bytes(bytes_);
    }
  }
  int below(int limit) { return int(random_() % uint64_t(limit)); }

 private:
  int fraction() { return below(2) ? 0 : below(2) ? below(1'000'000) : below(10) * 100'000; }
  size_t length() { return size_t(below(3) == 0 ? below(5001) : below(2) ? 245 + below(20) : below(12)); }
  std::u16string_view text() {
    constexpr std::u16string_view signs = u"'\"`\\?;{}%_$#-/* \r\n\t\x1A\uFEFF\uFFFD\uFFFE\uFFFF";
    const int range = std::array{0x7F, 0x7FF, 0xFFFF, 0x10FFFF}[size_t(below(4))];
    text_.clear();
    for (const size_t size = length(); text_.size() < size;) {
      const int c = below(5) ? 1 + below(range) : signs[size_t(below(int(signs.size())))];
      if (c > 0xFFFF) text_ += {char16_t(0xD7C0 + (c >> 10)), char16_t(0xDC00 + (c & 0x3FF))};
      else if (c < 0xD800 || c > 0xDFFF) text_ += char16_t(c);
    }
    if (!text_.empty() && below(20) == 0) text_[size_t(below(int(text_.size())))] = below(2) ? 0 : 0xD800;
    return text_;
  }

  std::mt19937_64 random_{uint64_t(testing::UnitTest::GetInstance()->random_seed())};
  std::u16string text_;
  std::vector<uint8_t> bytes_;
};

// Other values come with --gtest_shuffle --gtest_repeat=100.
TEST_P(Values, RandomOnesComeBackOrAreRefused) {
  Dice dice;
  for (const Type type : {Type::long_text, Type::int64, Type::real64, Type::decimal, Type::date, Type::time,
                          Type::datetime, Type::blob}) {
    const std::u16string name = std::ranges::find(connection_->types(), type, &TypeEntry::type)->name;
    const Column column{.name = u"x", .type_name = name, .length = 28, .scale = 8};
    run(connection_->create_table_text({u"v", u""}, {&column, 1}));
    int refused = 0;
    for (int i = 0; i < 60; i++) {
      const Value value = dice.below(20) ? dice.make(type) : Value();
      auto execute = [&](std::u16string text, bool bound, StatementPtr* result) {
        std::vector<Value> values = {value};
        if (!bound) text = connection_->with_literals(text, values);
        return connection_->execute(text, values, result);
      };
      SCOPED_TRACE(narrow(name + u" " + connection_->literal(value).substr(0, 200)) + (i % 2 ? " bound" : ""));
      if (const Outcome outcome = execute(u"insert into v values (?)", i % 2, nullptr); !outcome.ok()) {
        ASSERT_EQ(outcome.message, connection_->refusal(value)) << narrow(outcome.message);
        refused++;
        continue;
      }
      for (const bool bound : {true, false}) {
        StatementPtr found;
        if (is_null(value)) found = query(u"select x from v");
        else execute(u"select x from v where x = ?", bound, &found);
        ASSERT_TRUE(found && found->fetch().ok()) << bound << testing::PrintToString(connection_->outcome());
        ASSERT_TRUE(same(found->row()[0], value)) << narrow(connection_->literal(found->row()[0]).substr(0, 200));
      }
      run(u"delete from v");
    }
    EXPECT_LT(refused, server() ? 15 : 55) << narrow(name);
    run(u"drop table v");
  }
}

TEST_P(ServerValues, BackslashesStayWhateverTheyMean) {
  for (const bool escapes : {true, false, true}) {
    if (is("postgres"))
      run(escapes ? u"set standard_conforming_strings = off" : u"set standard_conforming_strings = on");
    else run(escapes ? u"set sql_mode = ''" : u"set sql_mode = 'NO_BACKSLASH_ESCAPES'");
    EXPECT_EQ(all(u"select " + connection_->literal(u"a\\' b\\")), "a\\' b\\");
    EXPECT_EQ(connection_->markers(u"select '\\', ?, ''").size(), escapes ? 0u : 1u);
  }
}

TEST_P(Values, DecimalsAreNumbers) {
  run(u"create table v (x decimal(28, 2))");
  run(u"insert into v values (?)", {decimal(server() ? "12345678901234567890.25" : "1234.25")});
  EXPECT_EQ(all(u"select x + ? from v where x * 2 > ?", {decimal("0.01"), decimal("0.5")}),
            server() ? "12345678901234567890.26" : "1234.26");
}

// Beside a whole number, neither may a decimal pass for one nor a double.
TEST_P(Values, KeepTheirFractionsWhenDivided) {
  run(u"create table v (n integer)");
  run(u"insert into v values (4)");
  std::vector<Value> values = {decimal("2"), decimal("2.50"), 2.0};
  const std::u16string text = u"select ? / n * 100, ? / n * 100, ? / 4 * 100 from v";
  const std::u16string written = connection_->with_literals(text, values);
  for (const auto& found : {query(text, {decimal("2"), decimal("2.50"), 2.0}), query(written)}) {
    found->bind(std::vector(3, Type::int32));
    ASSERT_TRUE(found->fetch().ok());
    EXPECT_EQ(row(*found), "50,62,50");
  }
  // Where nothing is divided, a whole number stays one.
  EXPECT_EQ(all(u"select ? || '/' /* / */ from v", {decimal("2")}), is("mariadb") ? "1" : "2/");
}

// Also where no column tells the server what they are: as texts, 9 would be more than 10.
TEST_P(Values, AreComparedAsWhatTheyAre) {
  const Value nine = int64_t(9), ten = decimal("10.50"), real = 100.0;
  const std::pair<const char16_t*, std::vector<Value>> cases[] = {
      {u"? < ?", {nine, int64_t(10)}},
      {u"? < ? and ? > ?", {nine, ten, real, ten}},
      {u"? between ? and ?", {ten, nine, real}},
      {u"? not in (?, ?)", {decimal("9.00"), ten, real}},
      {u"? in (?, ?)", {decimal("9.00"), nine, real}},
      {u"? + ? * ? > ? - ?", {nine, nine, ten, real, nine}},
      {u"(? is null or ? = 'a') and ? is not null", {u"a", u"a", ten}},
      {u"? is null", {Value()}},
      {u"(? = 0 or 11 > ?) and coalesce(?, 0) > 9", {ten, ten, ten}},
  };
  for (const auto& [condition, values] : cases) {
    EXPECT_EQ(all(u"select case when " + std::u16string(condition) + u" then 'yes' else 'no' end", values), "yes")
        << narrow(condition);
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
  const auto* text = u"select id, name, price, made as day, id + 1 as next from item where id = ?";
  std::vector<Column> columns;
  ASSERT_TRUE(connection_->describe(text, columns).ok());
  const auto found = query(text, {int64_t(1)});
  for (const auto& list : {columns, found->columns()}) {
    ASSERT_EQ(list.size(), 5u);
    EXPECT_EQ(list[0].type, Type::integer);
    EXPECT_EQ(list[1].type, Type::text);
    EXPECT_EQ(list[1].length, 40);
    EXPECT_FALSE(list[1].nullable);
    EXPECT_EQ(narrow(list[3].name), "day");
    EXPECT_EQ(narrow(list[3].origin), is("sqlite_odbc") ? "" : "made");
    EXPECT_EQ(narrow(list[1].table), "item");
    EXPECT_EQ(list[2].type, Type::decimal);
    EXPECT_EQ(list[2].scale, 2);
    EXPECT_EQ(list[3].type, Type::date);
    EXPECT_EQ(narrow(list[4].name), "next");
    EXPECT_EQ(narrow(list[4].table), "");
  }
}

// The same statement again, with a value of another kind.
TEST_P(ValuesOfNoType, KeepTheirKindInAKeptStatement) {
  for (const Value& value : std::vector<Value>{int64_t(7), u"\u00DAltima", 0.5, {}, int64_t(8)}) {
    const auto found = query(u"select ?", {value});
    if (value.index() == 1) found->bind(std::vector{Type::int64});
    ASSERT_TRUE(found->fetch().ok());
    EXPECT_TRUE(same(found->row()[0], value)) << value.index();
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
