// What PostgreSQL and its driver need done differently.
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// The driver's own list begins with others than the preferred types.
const std::vector<TypeEntry> postgres_types = {{u"varchar", SQL_VARCHAR, Type::text, true, false},
                                               {u"char", SQL_CHAR, Type::fixed_text, true, false},
                                               {u"int4", SQL_INTEGER, Type::integer, false, false},
                                               {u"int2", SQL_SMALLINT, Type::int16, false, false},
                                               {u"int8", SQL_BIGINT, Type::int64, false, false},
                                               {u"float8", SQL_DOUBLE, Type::real64, false, false},
                                               {u"float4", SQL_REAL, Type::real32, false, false},
                                               {u"numeric", SQL_NUMERIC, Type::decimal, true, true},
                                               {u"timestamp", SQL_TYPE_TIMESTAMP, Type::datetime, false, false},
                                               {u"date", SQL_TYPE_DATE, Type::date, false, false},
                                               {u"time", SQL_TYPE_TIME, Type::time, false, false},
                                               {u"text", SQL_LONGVARCHAR, Type::long_text, false, false},
                                               {u"bytea", SQL_LONGVARBINARY, Type::blob, false, false},
                                               {u"bool", SQL_BIT, Type::boolean, false, false}};

// ---- The types of values
// The driver sends values without types, and the server guesses them by what stands beside the markers. Beside other
// markers only, all become texts, and '9' > '10'. Beside a whole number they become whole numbers: 100 / 3 is 33, and
// 100.5 + 3 an error. There, and only there, a value needs its type: anywhere else it would keep the server from using
// an index, or from finding a function.

enum Doubt { none, beside_number, beside_values, before_is_null };

struct Marker {
  size_t at = 0;
  Doubt doubt = none;
  size_t group = 0;  // of those that are compared or calculated with each other; 0 for none
  bool divided = false;
};

struct ValueType {
  std::u16string_view name;
  Doubt needed_in;  // or in greater doubt
};

bool is_fraction(const Value& value) {
  return std::holds_alternative<Decimal>(value) || std::holds_alternative<double>(value);
}

// What the server can take for a whole number of 32 bits, as it is sent. It sends 100000.0 as 1e+05.
bool fits_integer(const Value& value) {
  if (const auto* number = std::get_if<int64_t>(&value)) return *number == int32_t(*number);
  if (const auto* number = std::get_if<double>(&value)) {
    return std::abs(*number) < 100'000 && *number == std::trunc(*number);
  }
  const auto* number = std::get_if<Decimal>(&value);
  return number && number->places() == 0 && number->digits() <= INT32_MAX;
}

// Different ones can only be compared as texts.
enum class Kind { any, text, number, moment, mixed };

Kind kind_of(const Value& value) {
  if (is_fraction(value) || std::holds_alternative<int64_t>(value)) return Kind::number;
  if (std::holds_alternative<DateTime>(value)) return Kind::moment;
  return std::holds_alternative<std::u16string_view>(value) ? Kind::text : Kind::any;
}

ValueType type_of_value(const Value& value) {
  const Doubt needed_in = fits_integer(value) ? beside_values : beside_number;
  const auto* real = std::get_if<double>(&value);
  if (real && !std::isfinite(*real)) return {u"::float8", needed_in};
  if (is_fraction(value)) return {u"::numeric", needed_in};  // fits more functions than a double, such as round
  if (std::holds_alternative<int64_t>(value)) return {u"::int8", needed_in};
  const auto* moment = std::get_if<DateTime>(&value);
  if (!moment) return {std::holds_alternative<Bytes>(value) ? u"::bytea" : u"::text", before_is_null};
  if (!moment->has_time()) return {u"::date", beside_number};
  return {moment->has_date() ? u"::timestamp" : u"::time", beside_number};
}

class MarkerReader {
 public:
  explicit MarkerReader(std::u16string_view text) : tokens_(text, {.dollar_quotes = true}), found_(tokens_.size()) {}

  std::vector<Marker> read() {
    for (size_t i = 0; i < tokens_.size(); i++) {
      if (strength(i) && !strength(i - 1)) look_at_operator(i);
      else if (is(i, u"is") && is_marker(i - 1) && begins_value(i - 1) &&
               is(is(i + 1, u"not") ? i + 2 : i + 1, u"null"))
        found_[i - 1].doubt = before_is_null;
      else if (is(i, u"between")) look_at_range(i);
      else if (is(i, u"in")) look_at_list(i + 1, before(i));
      else if (is(i, u"greatest") || is(i, u"least")) look_at_list(i + 1);
      else if (is(i, u"coalesce") || is(i, u"nullif")) look_at_list(i + 1, nowhere, false);
    }
    const std::vector<bool> divided = divided_markers(tokens_);
    std::vector<Marker> markers;
    for (size_t i = 0; i < tokens_.size(); i++) {
      if (!is_marker(i)) continue;
      found_[i].at = tokens_[i].at;
      found_[i].divided = divided[markers.size()];
      markers.push_back(found_[i]);
    }
    return markers;
  }

 private:
  static constexpr size_t nowhere = SIZE_MAX;

  bool is(size_t i, std::u16string_view word) const { return tokens_.is(i, word); }
  bool is_marker(size_t i) const { return is(i, u"?"); }
  // One with a cast of its own tells the type of the others.
  bool is_value(size_t i) const {
    if (is(i + 1, u":")) return false;
    return is_marker(i) || (i < tokens_.size() && !tokens_[i].text.empty() && is_digit(tokens_[i].text[0]));
  }
  static bool is_digit(char16_t c) { return c >= u'0' && c <= u'9'; }
  // "x = ? is null" asks about the comparison.
  bool begins_value(size_t i) const {
    constexpr std::u16string_view words[] = {u"(",   u",",  u"select", u"where", u"on",   u"having",
                                             u"and", u"or", u"not",    u"when",  u"then", u"else"};
    return std::ranges::any_of(words, [&](std::u16string_view word) { return is(i - 1, word); });
  }
  size_t before(size_t i) const { return is(i - 1, u"not") ? i - 2 : i - 1; }

  // These are compared or calculated with each other, and with nothing that has a type.
  void doubt(std::span<const size_t> places) {
    const bool has_number = !std::ranges::all_of(places, [&](size_t i) { return is_marker(i); });
    groups_++;
    for (const size_t i : places) found_[i] = {.doubt = has_number ? beside_number : beside_values, .group = groups_};
  }

  // How tightly an operator binds; 0 for none.
  int strength(size_t i) const {
    if (tokens_.is_sign(i, u"*/%")) return 3;
    return tokens_.is_sign(i, u"+-") ? 2 : tokens_.is_sign(i, u"<>=!");
  }
  // What is calculated first may have a type.
  void look_at_operator(size_t i) {
    const size_t left = i - 1;
    const int own = strength(i);
    while (strength(i)) i++;
    if (is_value(left) && is_value(i) && strength(left - 1) < own && strength(i + 1) <= own) doubt(std::array{left, i});
  }
  void look_at_range(size_t i) {
    const size_t value = before(i), low = is(i + 1, u"symmetric") ? i + 2 : i + 1, high = low + 2;
    if (is_value(value) && is_value(low) && is(low + 1, u"and") && is_value(high)) doubt(std::array{value, low, high});
  }
  void look_at_list(size_t i, size_t beside = nowhere, bool compares = true) {
    std::vector<size_t> places;
    if (beside != nowhere) places.push_back(beside);
    if (!is(i, u"(") || (beside != nowhere && !is_value(beside))) return;
    do {
      if (!is_value(++i)) return;
      places.push_back(i);
    } while (is(++i, u","));
    const bool has_number = !std::ranges::all_of(places, [&](size_t place) { return is_marker(place); });
    if (is(i, u")") && (compares || has_number)) doubt(places);
  }

  const TokenList tokens_;
  std::vector<Marker> found_;  // by token
  size_t groups_ = 0;
};

// ----

class Postgres final : public OdbcConnection, public PatientServer {
 public:
  Postgres(const Settings& settings, std::unique_ptr<Link> link) : OdbcConnection(settings, std::move(link)) {
    manners_.rereads = manners_.keeps_columns = manners_.invents_dates = manners_.types_texts = true;
    manners_.most_values = 7'000;  // the client library loses the connection over the description of 7,499
    constexpr SQLINTEGER use_declare_fetch = 65539;  // the driver's own attribute
    SQLGetConnectAttr(link_->handle(), use_declare_fetch, &server_cursors_, sizeof server_cursors_, nullptr);
    capabilities_.array_arguments = capabilities_.batches = capabilities_.returning = true;
  }

  bool set_up() override {
    // A machine that loses its power says nothing to the server, which would keep its locks for two hours.
    ask(u"select set_config('tcp_keepalives_idle', '60', false), set_config('tcp_keepalives_interval', '10', false), "
        u"set_config('tcp_keepalives_count', '6', false) where current_setting('tcp_keepalives_idle')::integer > 60");
    has_commas_ = ask(u"select ('1.50'::money <> 1.5::numeric::money)::integer") == u"1";
    return true;
  }

  Syntax syntax(std::u16string_view text) override {
    return {.backslashes = OdbcConnection::syntax(text).backslashes, .dollar_quotes = true};
  }

  std::u16string refusal(const Value& value) override {
    return std::holds_alternative<double>(value) ? u"" : OdbcConnection::refusal(value);  // it knows infinity
  }

  // E'...' means the same whatever the settings say about backslashes.
  std::u16string literal(const Value& value) override {
    const std::u16string text = Connection::literal(value);
    if (const auto* moment = std::get_if<DateTime>(&value)) {
      return text + word_for(*moment, u"::date", u"::time", u"::timestamp");
    }
    if (std::holds_alternative<Bytes>(value)) return u"E'\\\\x" + text.substr(2) + u"::bytea";
    if (text.find(u'\\') == text.npos) return text;
    std::u16string escaped = u"E";
    for (const char16_t c : text) escaped.append(c == u'\\' ? 2 : 1, c);
    return escaped;
  }

  // Many types that arrive as texts know no "=", such as json, or mean something else by it, such as box. These compare
  // as texts, in the server's own spelling: beside the column the marker takes its type.
  std::u16string text_condition(std::u16string_view name, const Column& column) override {
    constexpr std::u16string_view comparable[] = {u"",     u"varchar",  u"text", u"bpchar", u"char",
                                                  u"name", u"interval", u"bit",  u"varbit", u"timetz"};
    if (group_of(column.type) != Group::text || std::ranges::find(comparable, column.type_name) != std::end(comparable))
      return OdbcConnection::text_condition(name, column);
    const std::u16string own(name);
    return own + u"::text = coalesce(?, " + own + u")::text";
  }

  // Within a transaction the limit goes with it.
  void limit_waits(bool on) override {
    const bool local = in_transaction_;
    if (!on && std::exchange(limited_, false)) execute(u"reset lock_timeout");
    StatementPtr found;
    if (on) execute(u"select current_setting('lock_timeout')", {}, &found);
    if (!found || !found->fetch().ok() || text_at(*found, 0) != u"0") return;  // the user's own limit stays
    found = nullptr;
    limited_ = execute(local ? u"set local lock_timeout = '30s'" : u"set lock_timeout = '30s'").ok() && !local;
  }

  const std::vector<TypeEntry>& types() override { return postgres_types; }

  // The driver gives columns without a declared size one that looks like any other.
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override {
    if (!OdbcConnection::describe(text, columns).ok()) return outcome_;
    const Outcome described = outcome_;
    for (Column& column : columns) {
      const bool number = column.type == Type::decimal && column.length == 28 && column.scale == 6;
      const bool characters = column.type == Type::text && column.length == 255;
      if (column.table.empty() || (!number && !characters)) continue;
      const std::u16string table = table_text({column.table, column.owner});
      const Value place[] = {std::u16string_view(table), std::u16string_view(column.origin)};
      StatementPtr found;
      execute(u"select 1 from pg_attribute where attrelid = to_regclass(?) and attname = ? and atttypmod = -1", place,
              &found);
      if (found && found->fetch().ok()) column.length = column.scale = 0;
    }
    outcome_ = described;
    return outcome_;
  }

  // The server knows where it would look.
  std::optional<TableName> find_table(const TableName& wanted) override {
    for (const std::u16string& owner : {wanted.owner, stored_name(wanted.owner), std::u16string()}) {
      for (const std::u16string& name : {wanted.name, stored_name(wanted.name)}) {
        const std::u16string place = table_text({name, owner});
        const Value value = std::u16string_view(place);
        StatementPtr found;
        execute(u"select c.relname::text, n.nspname::text from pg_class c "
                u"join pg_namespace n on n.oid = c.relnamespace where c.oid = to_regclass(?)",
                {&value, 1}, &found);
        if (!found) return {};
        if (found->fetch().ok())
          return TableName{std::u16string(text_at(*found, 0)), std::u16string(text_at(*found, 1))};
      }
    }
    return {};
  }

  // A view may stand for any table.
  bool rewrites_rows(const TableName& table) override {
    const std::u16string place = table_text(table);
    const Value value = std::u16string_view(place);
    StatementPtr found;
    execute(u"select 1 from pg_class c where oid = to_regclass(?) and (relkind = 'v' or "
            u"exists (select from pg_trigger where tgrelid = c.oid and not tgisinternal) or "
            u"exists (select from pg_attribute where attrelid = c.oid and attgenerated <> ''))",
            {&value, 1}, &found);
    return found && found->fetch().ok();
  }

 private:
  // The driver goes back to a savepoint of its own after each failure, also after a deadlock. But it can be told to
  // undo the whole transaction, and does so without a word when it has forgotten the savepoint: then the next statement
  // begins a new one.
  bool gave_up(const Diagnostic& failure) override {
    return failure.state.starts_with(u"08") ||
           (changed_ && ask(u"select (transaction_timestamp() = statement_timestamp())::integer") == u"1");
  }

  // Numbers arrive as texts, and where the server's money has decimal commas, 77.25 would be 7,725. Other databases
  // keep the server's words for money, since to_char has them, too.
  // Somebody else may add a column for money at any time, and a setting goes with the transaction that is undone.
  void take_points_for_money(std::u16string_view text) {
    if (makes_money(text)) ask(u"select set_config('lc_monetary', 'C', false)");
    else if (!in_transaction_ && !begun_)
      ask(u"select set_config('lc_monetary', 'C', false) "
          u"where exists (select from pg_attribute where atttypid = 'money'::regtype and attrelid > 16383)");
  }

  static bool makes_money(std::u16string_view text) {
    if (!begins_with(text, {u"create", u"alter"})) return false;
    Tokens tokens(text);
    Token token;
    while (tokens.next(token)) {
      if (token.is(u"money")) return true;
    }
    return false;
  }

  // It forgets the savepoint for the statement that follows a fetch from a cursor on the server.
  bool enter(std::u16string_view text) override {
    if (!OdbcConnection::enter(text)) return false;
    if (has_commas_) take_points_for_money(text);
    if (std::exchange(fetched_, false) && server_cursors_ && (in_transaction_ || begun_)) ask(u"reset kx.nothing");
    return true;
  }

  // Where it is told to do neither, the server refuses all further statements itself, but confirms the commit although
  // it undoes everything.
  bool can_commit() override { return !failed_ || ask(u"select 1"); }

  // The driver keeps its own savepoints in step with these only when they are not prepared.
  bool runs_unprepared(std::u16string_view text) override {
    return begins_with(text, {u"begin", u"start", u"savepoint", u"release", u"rollback", u"commit"});
  }

  // The server refuses a kept plan whose tables have changed since, before it does anything.
  bool is_outdated(std::u16string_view, const Outcome& outcome) override {
    return outcome.message.starts_with(u"SQLSTATE = 0A000");
  }

  // The driver sends everything as text, and is slow at making it.
  Slot::Parameter set_parameter(Slot& slot, const Value& value) override {
    Slot::Parameter to = slot.set(value, false);
    char digits[40];
    const auto* number = std::get_if<double>(&value);
    if (number && std::isfinite(*number)) {
      slot.encoded.assign(digits, std::to_chars(digits, std::end(digits), *number).ptr);
    } else if (std::holds_alternative<Decimal>(value)) {
      to_utf8(slot.text, slot.encoded);
    } else {
      return to;
    }
    slot.kind = SQL_C_CHAR;
    slot.length = SQLLEN(slot.encoded.size());
    to.data = slot.encoded.c_str();
    return to;
  }

  void refine(Column& column, SQLHSTMT, size_t) override {
    if (column.type_name == u"bool") column.type = Type::boolean;  // the driver shows it as a text
  }

  // Loops send the same statement again and again.
  const std::vector<Marker>& markers_of(std::u16string_view text) {
    if (last_read_.text != text) last_read_ = {std::u16string(text), MarkerReader(text).read()};
    return last_read_.markers;
  }

  std::optional<std::u16string> adapt(std::u16string_view text, std::span<const Value> values) override {
    // What a backslash means only the server could tell, and a question here would cost the driver its savepoint.
    if (values.empty() || text.find(u'\\') != text.npos) return {};
    const std::vector<Marker>& markers = markers_of(text);
    const size_t count = std::min(markers.size(), values.size());
    std::map<size_t, Kind> kinds;  // by group
    for (size_t i = 0; i < count; i++) {
      const Kind kind = kind_of(values[i]);
      if (kind == Kind::any) continue;
      Kind& known = kinds.try_emplace(markers[i].group, kind).first->second;
      if (known != kind) known = Kind::mixed;
    }
    std::u16string adapted;
    size_t copied = 0;
    for (size_t i = 0; i < count; i++) {
      const ValueType type = type_of_value(values[i]);
      const bool as_texts = markers[i].group && kinds[markers[i].group] == Kind::mixed;
      const bool doubtful = markers[i].doubt >= type.needed_in && !as_texts;
      if (!doubtful && !(markers[i].divided && is_fraction(values[i]))) continue;
      adapted.append(text.substr(copied, markers[i].at + 1 - copied)).append(type.name);
      copied = markers[i].at + 1;
    }
    return adapted.append(text.substr(copied));
  }

  // The driver's form only calls functions.
  std::u16string call_text(std::u16string_view name, std::u16string_view arguments, bool gives_value) override {
    const auto [known, is_new] = is_procedure_.try_emplace(stored_name(name.substr(name.rfind(u'.') + 1)));
    if (is_new) {
      const Value value = std::u16string_view(known->first);
      StatementPtr found;
      execute(u"select 1 from pg_proc where proname = ? and prokind = 'p'", {&value, 1}, &found);
      known->second = found && found->fetch().ok();
    }
    if (!known->second) return OdbcConnection::call_text(name, arguments, gives_value);
    return std::u16string(u"call ").append(name).append(u"(").append(arguments) + u")";
  }

  SQLSMALLINT argument_type(Type type, SQLSMALLINT usual) override {
    return type == Type::boolean ? SQL_VARCHAR : usual;  // fits its booleans and its numbers
  }

  void forget_catalog() override {
    OdbcConnection::forget_catalog();
    is_procedure_.clear();
  }

  struct {
    std::u16string text;
    std::vector<Marker> markers;
  } last_read_;
  std::map<std::u16string, bool> is_procedure_;
  SQLINTEGER server_cursors_ = 0;
  bool has_commas_ = false;  // in money, unless it is told otherwise
  bool limited_ = false;  // how long a statement waits for locks, outside transactions
};

}  // namespace

const Server postgres_server{.name = u"PostgreSQL", .driver = u"psqlodbc", .make = make_connection<Postgres>};

}  // namespace kx::db
