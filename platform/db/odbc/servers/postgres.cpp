// What PostgreSQL and its driver need done differently.
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

#include "platform/date/infinity.h"
#include "platform/db/odbc/odbc.h"
#include "platform/db/odbc/servers/postgres_types.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// The driver has a list, too, but it doesn't begin with the preferred types.
const std::vector<TypeEntry> postgres_types = {
    {u"varchar", SQL_VARCHAR, Type::text, true, false},
    {u"char", SQL_CHAR, Type::fixed_text, true, false},
    {u"int4", SQL_INTEGER, Type::integer, false, false},
    {u"int2", SQL_SMALLINT, Type::int16, false, false},
    {u"int8", SQL_BIGINT, Type::int64, false, false},
    {u"float8", SQL_DOUBLE, Type::real64, false, false},
    {u"float4", SQL_REAL, Type::real32, false, false},
    {u"numeric", SQL_NUMERIC, Type::decimal, true, true},
    {u"timestamp", SQL_TYPE_TIMESTAMP, Type::datetime, false, false},
    {u"timestamptz", SQL_TYPE_TIMESTAMP, Type::datetime, false, false, u"", true},
    {u"date", SQL_TYPE_DATE, Type::date, false, false},
    {u"time", SQL_TYPE_TIME, Type::time, false, false},
    {u"text", SQL_LONGVARCHAR, Type::long_text, false, false},
    {u"bytea", SQL_LONGVARBINARY, Type::blob, false, false},
    {u"bool", SQL_BIT, Type::boolean, false, false}};

// Begins a query with the table itself and all others whose triggers may run for its rows: those behind a view or rule,
// its partitions, and what inherits from it.
constexpr std::u16string_view tables_behind =
    u"with recursive behind(id) as (select to_regclass(?)::oid union select next from behind, lateral ("
    u"select refobjid from pg_depend join pg_rewrite r on objid = r.oid where ev_class = id "
    u"and classid = 'pg_rewrite'::regclass and refclassid = 'pg_class'::regclass "
    u"union all select inhrelid from pg_inherits where inhparent = id) others(next))";

class Postgres final : public OdbcConnection, public PatientServer, public GuardingServer {
 public:
  Postgres(const Settings& settings, std::unique_ptr<Link> link) : OdbcConnection(settings, std::move(link)) {
    manners_.rereads = true;
    manners_.keeps_columns = true;
    manners_.invents_dates = true;
    manners_.types_texts = true;
    manners_.forgets_work = true;
    manners_.most_values = 7'000;  // the client library loses the connection over the description of 7,499
    capabilities_.array_arguments = true;
    capabilities_.batches = true;
    capabilities_.renames_tables = true;
    capabilities_.zones = true;
    capabilities_.reads_offsets = true;
    capabilities_.truths_are_texts = true;
  }

  bool set_up() override {
    // A machine that loses its power says nothing to the server, which would keep its locks for two hours.
    ask(u"select set_config('tcp_keepalives_idle', '60', false), set_config('tcp_keepalives_interval', '10', false), "
        u"set_config('tcp_keepalives_count', '6', false) where current_setting('tcp_keepalives_idle')::integer > 60");
    // As long as MariaDB waits by itself. A limit that somebody else has set stays.
    if (settings_.limits_waits)
      ask(u"select set_config('lock_timeout', '50s', false) where current_setting('lock_timeout') = '0'");

    // Where a comma stands before the decimals, the point in '1.50' parts thousands.
    const auto told = ask(u"select ('1.50'::money <> 1.5::numeric::money)::integer || ' ' || string_agg(word, ' ') "
                          u"|| ' ' from pg_get_keywords() where catcode <> 'U'");
    has_commas_ = told && told->starts_with(u'1');
    if (told) keywords_ = told->substr(std::min<size_t>(told->size(), 1));
    return true;
  }

  Syntax syntax(std::u16string_view text) override {
    return {.backslashes = OdbcConnection::syntax(text).backslashes, .dollar_quotes = true};
  }

  std::u16string refusal(const Value& value) override {
    const bool may_be_infinite = std::holds_alternative<double>(value) || std::holds_alternative<DateTime>(value);
    if (may_be_infinite) return u"";  // which the server knows
    return OdbcConnection::refusal(value);
  }

  bool has_literal(const Value& value, std::u16string_view statement) override {
    const auto* const decimal = std::get_if<Decimal>(&value);
    const bool has_fraction = std::holds_alternative<double>(value) || (decimal && decimal->places() > 0);
    if (has_fraction && types_.has_single(statement)) return false;
    return OdbcConnection::has_literal(value, statement);
  }

  std::u16string literal(const Value& value) override {
    if (const auto* characters = std::get_if<std::u16string_view>(&value)) return postgres_literal(*characters);
    const std::u16string text = Connection::literal(value);
    if (const auto* moment = std::get_if<DateTime>(&value)) {
      if (is_infinite(*moment)) return moment->year > 0 ? u"'infinity'::timestamp" : u"'-infinity'::timestamp";
      return text + word_for(*moment, u"::date", u"::time", u"::timestamp");
    }
    // The general form is X'..'.
    if (std::holds_alternative<Bytes>(value)) return u"E'\\\\x" + text.substr(2) + u"::bytea";
    return text;
  }

  // Among the types that arrive as texts, some have no "=", such as json, and some mean something else by it, such as
  // box. For these, both sides are compared as texts. `coalesce` gives the marker the column's type, so that the server
  // spells both values in the same way.
  std::u16string text_condition(std::u16string_view name, const Column& column) override {
    constexpr std::u16string_view comparable[] = {u"",     u"varchar",  u"text", u"bpchar", u"char",
                                                  u"name", u"interval", u"bit",  u"varbit", u"timetz"};
    const bool is_comparable =
        group_of(column.type) != Group::text || std::ranges::find(comparable, column.type_name) != std::end(comparable);
    if (is_comparable) return OdbcConnection::text_condition(name, column);
    const std::u16string own(name);
    return own + u"::text = coalesce(?, " + own + u")::text";
  }

  std::u16string spelling(std::u16string_view name) override { return std::u16string(name) + u"::text"; }

  // The offsets of a day before and a day after are tried. Where the clocks are set back in between, both may lead to a
  // moment that has this local time.
  bool comes_twice(const DateTime& local) override {
    const Value value = local;
    return finds(
        u"select 1 from (select cast(? as timestamp) as l) given, (values (interval '1 day'), ('-1 day')) days(day), "
        u"lateral (select l at time zone 'UTC' as u) utc, "
        u"lateral (select u - ((u + day)::timestamp - ((u + day) at time zone 'UTC')) as moment) moments "
        u"where moment::timestamp = l having count(distinct moment) = 2",
        {&value, 1});
  }

  // From noon to noon, two days have 48 hours, unless the clocks are set between.
  bool sets_clocks(const DateTime& day) override {
    const Value value = day;
    return finds(
        u"select 1 where ((cast(? as date) - interval '12 hours')::timestamptz + interval '48 hours')::time <> '12:00'",
        {&value, 1});
  }

  std::u16string in_utc(std::u16string_view moment) override {
    return std::u16string(moment) + u"::timestamptz at time zone 'UTC'";
  }
  std::u16string from_utc(std::u16string_view moment) override {
    return std::u16string(moment) + u"::timestamp at time zone 'UTC'";
  }

  // A limit that the user has set stays.
  void limit_waits(bool on) override {
    if (!on) {
      if (!unlimited_.empty()) execute(unlimited_);
      unlimited_ = {};
      return;
    }
    StatementPtr found;
    execute(u"select current_setting('lock_timeout')", {}, &found);
    if (!found || !found->fetch().ok() || text_at(*found, 0) != u"0") return;
    found = nullptr;
    // A limit that is set within a transaction ends with it at the latest.
    const bool is_local = in_transaction_;
    const std::u16string_view limit = is_local ? u"set local lock_timeout = '30s'" : u"set lock_timeout = '30s'";
    if (execute(limit).ok()) unlimited_ = is_local ? u"set local lock_timeout = 0" : u"set lock_timeout = 0";
  }

  // From the isolation level "repeatable read" on, the server refuses to write over a row that others have changed. The
  // state 40001 stands for "could not serialize access".
  bool was_overtaken() const override {
    return outcome_.has_failed() && outcome_.message.starts_with(u"SQLSTATE = 40001");
  }

  const std::vector<TypeEntry>& types() override { return postgres_types; }

  // For columns without a declared size the driver tells a usual one: 28 digits with 6 places, or 255 characters. Only
  // the server's catalog tells whether that was declared (if not, atttypmod is -1). A column without a declared size
  // gets the length 0. Of columns with bits the driver tells neither the size nor the name in the table.
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override {
    // The server can't describe "day + ?" without a type for the marker. Any value will do to find one that fits.
    const std::vector<Value> values(markers(text).size(), int64_t(1));
    const std::optional<std::u16string> typed = adapt(text, values, /*scrolls=*/false);
    if (!OdbcConnection::describe(typed ? *typed : text, columns).ok()) return outcome_;
    const Outcome described = outcome_;
    for (Column& column : columns) {
      if (column.table.empty()) continue;
      const bool may_be_number = column.type == Type::decimal && column.length == 28 && column.scale == 6;
      const bool may_be_text = column.type == Type::text && column.length == 255;
      if (!may_be_number && !may_be_text && !column.origin.empty()) continue;
      const std::u16string table = table_text({column.table, column.owner});
      const bool has_bits = column.origin.empty();
      const Value place[] = {std::u16string_view(table), std::u16string_view(has_bits ? column.name : column.origin)};
      StatementPtr found;
      execute(u"select attname::text, atttypmod from pg_attribute where attrelid = to_regclass(?) and attname = ?",
              place, &found);
      if (!found || !found->fetch().ok()) continue;
      const int64_t declared = number_at(*found, 1);
      if (has_bits) column.origin = text_at(*found, 0);
      else if (declared != -1) continue;
      column.length = int32_t(std::max<int64_t>(declared, 0));
      column.scale = 0;
    }
    outcome_ = described;
    return outcome_;
  }

  // If the owner has no such table, the name alone is tried: the server looks for it in the schemas of its search path.
  // `to_regclass` would be shorter, but within a transaction it misses tables that others have made meanwhile.
  std::optional<TableName> find_table(const TableName& wanted) override {
    for (const std::u16string& owner : {wanted.owner, stored_name(wanted.owner), std::u16string()}) {
      for (const std::u16string& name : {wanted.name, stored_name(wanted.name)}) {
        const Value values[] = {name, owner};
        StatementPtr found;
        execute(std::u16string(u"select c.relname::text, n.nspname::text from pg_class c "
                               u"join pg_namespace n on n.oid = c.relnamespace where c.relname = ? and ") +
                    (owner.empty() ? u"pg_table_is_visible(c.oid)" : u"n.nspname = ?"),
                {values, owner.empty() ? 1u : 2u}, &found);
        if (!found) return {};
        if (found->fetch().ok())
          return TableName{std::u16string(text_at(*found, 0)), std::u16string(text_at(*found, 1))};
      }
    }
    return {};
  }

  const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) override {
    if (!OdbcConnection::table_columns(table, columns).ok()) return outcome_;
    const std::u16string place = table_text(table);
    const Value values[] = {std::u16string_view(place), std::u16string_view(place)};
    StatementPtr found;
    // An INSERT needs no right to the sequence of an identity, but whoever draws from it does. A default is rounded as
    // the column rounds it, but not cut: the INSERT is to refuse a text that is too long.
    execute(u"select attname::text, (attgenerated <> '')::integer, "
            u"case when attgenerated <> '' or not has_column_privilege(attrelid, attnum, 'insert') then '' "
            u"when sequence is null "
            u"then '(' || pg_get_expr(adbin, adrelid) || ')::' || "
            u"case attcollation when 0 then format_type(atttypid, atttypmod) else 'text' end "
            u"when has_sequence_privilege(sequence, 'usage, update') then format('nextval(%L)', sequence) end "
            u"from pg_attribute left join pg_attrdef on adrelid = attrelid and adnum = attnum, "
            u"lateral (select case when attidentity <> '' then pg_get_serial_sequence(?, attname) end) s(sequence) "
            u"where attrelid = to_regclass(?) and attnum > 0 and not attisdropped",
            values, &found);
    while (found && found->fetch().ok()) {
      const auto column = std::ranges::find(columns, text_at(*found, 0), &Column::name);
      if (column == columns.end()) continue;
      column->generated = number_at(*found, 1);
      column->next_value = text_at(*found, 2);
    }
    if (outcome_.has_failed()) return outcome_;
    return succeed(int64_t(columns.size()));
  }

  // The driver also takes a unique index for a key that only holds for some of the rows (indpred).
  const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) override {
    names.clear();
    const std::u16string place = table_text(table);
    const Value value = std::u16string_view(place);
    StatementPtr found;
    execute(u"select a.attname::text from (select indrelid, indkey, indnkeyatts from pg_index "
            u"where indrelid = to_regclass(?) and indisunique and indisvalid and indpred is null and 0 <> all(indkey) "
            u"order by indisprimary desc, indexrelid limit 1) i, unnest(i.indkey) with ordinality k(number, place) "
            u"join pg_attribute a on a.attnum = k.number where a.attrelid = i.indrelid and place <= indnkeyatts "
            u"order by place",
            {&value, 1}, &found);
    while (found && found->fetch().ok()) names.emplace_back(text_at(*found, 0));
    if (outcome_.has_failed()) return outcome_;
    return succeed(int64_t(names.size()));
  }

  bool rewrites_rows(const TableName& table) override {
    const std::u16string place = table_text(table);
    const Value value = std::u16string_view(place);
    return finds(
        std::u16string(tables_behind) +
            u" select 1 from behind where exists (select from pg_rewrite where ev_class = id) or "  // or a view
            u"exists (select from pg_trigger where tgrelid = id and not tgisinternal) or "
            u"exists (select from pg_attribute where attrelid = id and attgenerated <> '')",
        {&value, 1});
  }

  // A statement that returns something is refused to those who may write rows but not see them, and where a rule takes
  // its place that returns nothing. A key can only be another one than was written if a trigger runs for the row before
  // the statement or in its place.
  Writing writing(const TableName& table) override {
    const std::u16string place = table_text(table);
    const std::vector<Value> values(3, std::u16string_view(place));
    StatementPtr found;
    execute(
        std::u16string(tables_behind) +
            u", triggers as (select bit_or(tgtype::integer) as events from behind join pg_trigger on tgrelid = id "
            u"where not tgisinternal and tgenabled <> 'D' and (tgtype & 67) in (3, 65)), "
            u"rules as (select ev_type as event, bool_or(pg_get_ruledef(r.oid) like '% RETURNING %') as returns "
            u"from pg_rewrite r where ev_class = to_regclass(?) and is_instead group by ev_type) "
            u"select coalesce(events, 0), (has_any_column_privilege(c.oid, 'select') "
            u"and (not row_security_active(c.oid) or exists (select from pg_policy, unnest(polroles) as role "
            u"where polrelid = c.oid and polcmd in ('r', '*') and (role = 0 or pg_has_role(role, 'usage')))))::integer, "
            u"(select coalesce(string_agg(event::text, ''), '') from rules where not returns or event = '4'), "
            u"row_security_active(c.oid)::integer "
            u"from triggers, pg_class c where c.oid = to_regclass(?)",
        values, &found);
    if (!found || !found->fetch().ok()) return {};
    const int64_t triggers = number_at(*found, 0);
    const bool may_read = number_at(*found, 1);
    const std::u16string_view silent_rules = text_at(*found, 2);  // by the numbers of their events
    const bool may_hide = number_at(*found, 3);                   // a new row from the user who writes it
    const auto returning = [&](int trigger, char16_t rule) {
      const bool works = may_read && silent_rules.find(rule) == silent_rules.npos;
      return Returning{.works = works, .needed = works && (triggers & trigger)};
    };
    const auto may_divert = [&](int trigger, char16_t rule) {
      return (triggers & trigger) || silent_rules.find(rule) != silent_rules.npos;
    };
    return {.insert = returning(4, u'3'),
            .update = returning(16, u'2'),
            .remove = {},
            .counts_removed = !may_divert(8, u'4'),
            .draws_keys = may_read && (may_hide || may_divert(4, u'3'))};
  }

  // The rows of tables that inherit from this one are also its own, unless they are its partitions.
  const Outcome& check_emptying(const TableName& table) override {
    const std::u16string place = table_text(table);
    const Value values[] = {std::u16string_view(place), std::u16string_view(place)};
    StatementPtr found;
    execute(u"select conrelid::regclass::text, (select string_agg(quote_ident(attname) || ' is not null', ' and ') "
            u"from pg_attribute where attrelid = conrelid and attnum = any (conkey)) from pg_constraint "
            u"where contype = 'f' and confrelid = to_regclass(?) and conrelid <> confrelid "
            u"and confdeltype in ('c', 'n', 'd') union all "
            u"select inhrelid::regclass::text, 'true' from pg_inherits join pg_class on oid = inhparent "
            u"where inhparent = to_regclass(?) and relkind = 'r'",
            values, &found);
    if (!found) return outcome_;
    std::vector<std::pair<std::u16string, std::u16string>> others;  // tables, with what is true of rows that count
    while (found->fetch().ok()) others.emplace_back(text_at(*found, 0), text_at(*found, 1));
    found = nullptr;
    for (const auto& [other, condition] : others) {
      if (in_transaction_ && !execute(u"lock table " + other + u" in share mode").ok()) return outcome_;
      const bool has_rows = finds(u"select 1 from " + other + u" where " + condition + u" limit 1");
      if (outcome_.has_failed()) return outcome_;
      if (!has_rows) continue;
      const bool inherits = condition == u"true";
      return fail(code_refused, inherits
                                    ? u"The rows of \"" + other + u"\", which inherits from the table, would go, too"
                                    : referring_message(other));
    }
    return succeed();
  }

  // The server itself knows best, so the table is dropped for a moment. But it says nothing of a partitioned table, or
  // one from which this one inherits, that would lose the rows.
  const Outcome& check_drop(const TableName& table) override {
    const std::u16string place = table_text(table);
    const Value value = std::u16string_view(place);
    StatementPtr found;
    execute(u"select inhparent::regclass::text from pg_inherits where inhrelid = to_regclass(?)", {&value, 1}, &found);
    if (!found) return outcome_;
    if (found->fetch().ok())
      return fail(code_refused, u"The table is a part of \"" + std::u16string(text_at(*found, 0)) + u"\"");
    found = nullptr;
    if (!execute(u"SAVEPOINT kx_drop").ok()) return outcome_;
    const Outcome dropped = execute(u"DROP TABLE " + table_text(table));
    if (!execute(u"ROLLBACK TO kx_drop").ok() || !execute(u"RELEASE kx_drop").ok()) return outcome_;
    outcome_ = dropped;
    return outcome_;
  }

 private:
  // The server has locks that mean nothing to itself. It knows them by numbers, and drops them with the connection.
  std::u16string lock_call(std::u16string_view function, const TableName& table, bool alone) {
    const std::u16string owner = table.owner.empty() ? u"current_schema()" : postgres_literal(table.owner);
    return std::u16string(function) + (alone ? u"" : u"_shared") + u"(('x' || left(md5('kx pipeline ' || " + owner +
           u" || '.' || " + postgres_literal(table.name) + u"), 16))::bit(64)::bigint)";
  }
  bool keep_others_out(const TableName& table, bool alone) override {
    StatementPtr found;
    execute(u"select " + lock_call(u"pg_try_advisory_lock", table, alone) + u"::integer", {}, &found);
    return !found || !found->fetch().ok() || number_at(*found, 0) == 1;  // after a failure the next statement tells why
  }
  void let_others_in(const TableName& table, bool alone, bool work_is_open) override {
    std::u16string calls = lock_call(u"pg_advisory_unlock", table, alone);
    if (work_is_open && in_transaction_)  // a lock of the transaction takes over
      calls = lock_call(u"pg_try_advisory_xact_lock", table, alone) + u", " + calls;
    execute(u"select " + calls);
  }

  // The driver's own attributes of a connection, named as the options that set them. `fetch` is how many rows it reads
  // at once from a cursor on the server.
  enum : SQLINTEGER { use_declare_fetch = 65539, use_server_side_prepare, fetch };
  int attribute(SQLINTEGER which) const {
    SQLINTEGER value = 0;
    SQLGetConnectAttr(link_->handle(), which, &value, sizeof value, nullptr);
    return value;
  }

  void read_one_by_one(bool on) override {
    if (!server_cursors_ || rows_at_once_ <= 1) return;
    const intptr_t rows = on ? 1 : rows_at_once_;
    SQLSetConnectAttr(link_->handle(), fetch, reinterpret_cast<void*>(rows), 0);
  }

  // The driver goes back to a savepoint of its own after each failure, also after a deadlock. But it can be told to
  // undo the whole transaction, and does so without a word when it has forgotten the savepoint. Then our question
  // begins a new transaction, which has the same time as the question itself.
  bool gave_up(const Diagnostic&) override {
    return changed_ && ask(u"select (transaction_timestamp() = statement_timestamp())::integer") == u"1";
  }

  // Numbers arrive as texts, and where the server's money has decimal commas, 77.25 would be 7,725. So the server is
  // told to use points, but only when there is money in the database, since to_char follows the same setting. Outside
  // of transactions the database is searched each time: somebody else may have added a column for money, and a setting
  // is lost with a transaction that is undone. Tables up to number 16383 are the server's own.
  void take_points_for_money(std::u16string_view text) {
    if (makes_money(text)) {
      ask(u"select set_config('lc_monetary', 'C', false)");
    } else if (!in_transaction_ && !begun_by_statement_) {
      ask(u"select set_config('lc_monetary', 'C', false) "
          u"where exists (select from pg_attribute where atttypid = 'money'::regtype and attrelid > 16383)");
    }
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

  bool make_ready(std::u16string_view text) override {
    if (!OdbcConnection::make_ready(text)) return false;
    if (has_commas_) take_points_for_money(text);
    if (std::exchange(fetched_, false)) renew_savepoint();
    // Where a savepoint begins the transaction, the driver would undo all of it when the next statement fails.
    if (begins_with(text, {u"savepoint"})) ask(u"select 1");
    return true;
  }
  // The driver forgets the savepoint for the statement that follows a fetch from a cursor on the server. So we send a
  // statement that does nothing and can't fail, before the next statement that matters.
  void renew_savepoint() {
    if (server_cursors_ && (in_transaction_ || begun_by_statement_)) ask(u"reset kx.nothing");
  }
  std::optional<std::u16string> ask_before_statement(std::u16string_view question) {
    auto answer = ask(question);
    renew_savepoint();
    return answer;
  }

  // The driver can be told to do nothing after a failure. Then the server refuses all further statements, but confirms
  // the commit although it undoes everything. So we see first whether it still answers.
  bool can_commit() override { return !failed_ || ask(u"select 1"); }

  // The driver must notice the script's own transactions and savepoints, to keep its savepoints in step with them. It
  // doesn't see them in statements that were prepared.
  bool runs_unprepared(std::u16string_view text) override {
    return begins_with(text, {u"begin", u"start", u"savepoint", u"release", u"rollback", u"commit"});
  }

  // The server refuses a kept plan whose tables have changed since, before it does anything.
  bool is_outdated(std::u16string_view, const Outcome& outcome) override {
    return outcome.message.starts_with(u"SQLSTATE = 0A000");
  }

  // Numbers and moments go as texts. The driver would write them, too, but slower, and with some of its settings it
  // adds types that it thinks fit. A whole number must look like one: 100000, not 1e+05.
  Slot::Parameter set_parameter(Slot& slot, const Value& value) override {
    constexpr size_t longest = 40;  // characters. A text of five, such as 19.99, would be a truth for the driver
    const auto* number = std::get_if<double>(&value);
    if (number && std::isfinite(*number)) {
      char digits[longest];
      const bool is_whole = std::abs(*number) <= INT32_MAX && *number == std::trunc(*number);
      std::to_chars_result end;
      if (is_whole) end = std::to_chars(digits, std::end(digits), int64_t(*number));
      else end = std::to_chars(digits, std::end(digits), *number);
      slot.encoded.assign(digits, end.ptr);
    } else if (std::holds_alternative<Decimal>(value) || std::holds_alternative<DateTime>(value)) {
      Value written = value;
      convert(written, Type::text, slot.text);
      to_utf8(slot.text, slot.encoded);
    } else {
      return slot.set(value, /*narrow=*/false);
    }
    slot.kind = SQL_C_CHAR;
    slot.length = SQLLEN(slot.encoded.size());
    return {.type = SQL_VARCHAR, .size = longest, .data = slot.encoded.c_str()};
  }

  void refine(Column& column, SQLHSTMT, size_t) override {
    if (column.type_name == u"bool") column.type = Type::boolean;     // the driver shows it as a text
    else if (column.type == Type::boolean) column.type = Type::text;  // and some texts of bits as a truth
    else if (column.type_name == u"oid") column.type = Type::int64;   // which has no sign
    column.zoned = column.type_name == u"timestamptz";
  }

  // Whether the driver writes values into the text, since the statement isn't prepared on the server. The driver can be
  // told to prepare nothing, and it never prepares what reads through a cursor.
  bool inlines_values(std::u16string_view text, bool scrolls) const {
    const bool is_change = begins_with(text, {u"insert", u"update", u"delete"});
    const bool prepares = attribute(use_server_side_prepare);
    const bool is_cursor = (server_cursors_ || scrolls) && !is_change;
    return !prepares || is_cursor;
  }

  std::optional<std::u16string> adapt(std::u16string_view text, std::span<const Value> values, bool scrolls) override {
    return types_.write_types(text, values, inlines_values(text, scrolls));
  }

  // The usual text, which the driver translates, only calls functions. For a procedure the server wants "call".
  std::u16string call_text(std::u16string_view name, std::u16string_view arguments, bool gives_value) override {
    const std::u16string plain = plain_name(name);
    auto known = is_procedure_.find(plain);
    if (known == is_procedure_.end()) {
      const Value value = std::u16string_view(plain);
      const bool is_it = finds(u"select 1 from pg_proc where proname = ? and prokind = 'p'", {&value, 1});
      if (!outcome_.has_failed()) known = is_procedure_.emplace(plain, is_it).first;
    }
    const bool is_procedure = known != is_procedure_.end() && known->second;
    if (!is_procedure) return OdbcConnection::call_text(name, arguments, gives_value);
    return std::u16string(u"call ").append(name).append(u"(").append(arguments) + u")";
  }

  // The driver's own function for this crashes when the server refuses its question, or can't be reached.
  ArgumentModes find_argument_modes(std::u16string_view name) override {
    const std::u16string plain = plain_name(name);
    const Value value = std::u16string_view(plain);
    StatementPtr found;
    execute(u"select coalesce(array_to_string(proargmodes, ''), repeat('i', pronargs)) from pg_proc where proname = ?",
            {&value, 1}, &found);
    ArgumentModes all;
    while (found && found->fetch().ok()) {
      std::vector<int>& modes = all.emplace_back();
      for (const char16_t letter : text_at(*found, 0)) {
        if (letter == u'o') modes.push_back(SQL_PARAM_OUTPUT);
        else if (letter == u'b') modes.push_back(SQL_PARAM_INPUT_OUTPUT);
        else if (letter != u't') modes.push_back(SQL_PARAM_INPUT);  // t: a column of the rows that the function gives
      }
    }
    return all;
  }

  // Without the schema.
  std::u16string plain_name(std::u16string_view name) { return stored_name(name.substr(name.rfind(u'.') + 1)); }

  SQLSMALLINT argument_type(Type type, SQLSMALLINT usual) override {
    if (usual == SQL_LONGVARBINARY) return SQL_VARBINARY;  // else a function's only blob has no type
    return type == Type::boolean ? SQL_VARCHAR : usual;    // this type fits the server's booleans and its numbers
  }

  // Without its type, the server would take a blob of four bytes for a whole number.
  std::u16string_view argument_marker(const Argument& argument) override {
    const bool is_blob = std::holds_alternative<Bytes>(argument.value) && !argument.output;
    return is_blob ? u"cast(? as bytea)" : u"?";
  }

  void forget_catalog() override {
    OdbcConnection::forget_catalog();
    is_procedure_.clear();
    types_.forget();
  }

  const bool server_cursors_ = attribute(use_declare_fetch);
  const int rows_at_once_ = attribute(fetch);  // how many the driver reads from such a cursor
  ValueTypes types_{{.ask = [this](std::u16string_view question) { return ask_before_statement(question); },
                     .takes_backslashes = [this] { return takes_backslashes(); }}};
  std::map<std::u16string, bool> is_procedure_;  // by name; false: a function
  bool has_commas_ = false;        // the server writes money with a decimal comma, unless it is told otherwise
  std::u16string_view unlimited_;  // the statement that takes back the limit of `limit_waits`, if there is one
};

}  // namespace

const Server postgres_server{.name = u"PostgreSQL", .driver = u"psqlodbc", .make = make_connection<Postgres>};

}  // namespace kx::db
