// What SQLite's ODBC driver needs done differently. It holds every value of a result as a text.
#include <algorithm>
#include <cmath>

#include "platform/db/odbc/odbc.h"
#include "platform/db/sqlite/rules.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// The driver writes 15 digits, which is enough for a real.
bool comes_back(double number) { return parse_double(double_text(number, 15)) == number; }

class SqliteOdbc final : public OdbcConnection {
 public:
  SqliteOdbc(const Settings& settings, std::unique_ptr<Link> link) : OdbcConnection(settings, std::move(link)) {
    manners_.guesses_types = true;
    capabilities_.positioned = false;
    capabilities_.procedures = false;
    capabilities_.primary_keys = false;
    capabilities_.owners = false;
    capabilities_.transactional_ddl = true;
    delimiter_ = u'`';  // a name in double quotes that no column has would pass for a text
  }

  bool set_up() override { return execute(u"pragma foreign_keys = on").ok(); }
  std::u16string file() override {
    return ask(u"select file from pragma_database_list where name = 'main'").value_or(u"");
  }
  bool out_of_order() override { return lost_ || sqlite::is_out_of_order(outcome_.code); }
  Syntax syntax(std::u16string_view) override { return {.bracketed_names = true}; }

  std::u16string refusal(const Value& value) override {
    if (const auto* decimal = std::get_if<Decimal>(&value)) {
      const std::optional<Value> number = sqlite::as_number(*decimal);
      const auto* real = number ? std::get_if<double>(&*number) : nullptr;
      const bool is_exact = !real || comes_back(*real);
      const bool is_kept = number && is_exact;
      return is_kept ? u"" : sqlite::too_many_digits(dec_to_string(*decimal));
    }
    const auto* number = std::get_if<double>(&value);
    if (number && std::isfinite(*number)) {
      const bool is_short = double(float(*number)) == *number;
      if (!is_short && !comes_back(*number)) return sqlite::too_many_digits(double_text(*number));
    }
    return OdbcConnection::refusal(value);
  }

  std::u16string literal(const Value& value) override {
    const Outcome before = outcome_;
    std::u16string text = sqlite::literal(*this, value);
    outcome_ = before;
    return text;
  }

  // The driver doesn't look at a change before it runs.
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override {
    if (!changes(text)) return OdbcConnection::describe(text, columns);
    OdbcConnection::describe(u"explain " + std::u16string(text), columns);
    columns.clear();
    return outcome_;
  }

  std::u16string stored_name(std::u16string_view name) override { return std::u16string(name); }
  const std::vector<TypeEntry>& types() override { return sqlite::types(); }
  std::optional<TableName> find_table(const TableName& name) override { return sqlite::find_table(*this, name); }
  const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) override {
    if (!sqlite::table_columns(*this, table, columns)) return outcome_;
    return succeed(int64_t(columns.size()));
  }
  const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) override {
    if (!sqlite::key_columns(*this, table, names)) return outcome_;
    return succeed(int64_t(names.size()));
  }
  bool rewrites_rows(const TableName& table) override { return sqlite::rewrites_rows(*this, table); }

 private:
  // The driver's transactions would begin with the first reading, and keep others from writing for as long as they
  // last.
  bool enter(std::u16string_view text) override {
    Token token;
    if (begins_with(text, {u"values"}) || Tokens(text).find(u"returning", token)) {
      fail(code_refused, u"This driver would drop the rows of VALUES and RETURNING");
      return false;
    }
    if (!in_transaction_ || begun_ || !changes(text)) return true;
    begun_ = run_directly(u"begin immediate").ok();
    return begun_;
  }
  static bool changes(std::u16string_view text) {
    if (!begins_with(text, {u"with"})) {
      return !begins_with(text, {u"select", u"explain", u"pragma", u"vacuum", u"attach", u"detach", u"begin"});
    }
    Token token;
    const auto has = [&](std::u16string_view word) { return Tokens(text).find(word, token); };
    return has(u"into") || has(u"update") || has(u"delete");
  }

  // A new transaction can only begin when the old one is gone.
  bool gave_up(const Diagnostic&) override { return ask(u"begin").has_value(); }
  bool may_give_several(std::u16string_view) override { return false; }

  // The driver would look for markers and quotes in comments.
  std::optional<std::u16string> adapt(std::u16string_view text, std::span<const Value>) override {
    divided_ = divided_markers(text);
    next_ = 0;
    if (text.find(u"--") == text.npos && text.find(u"/*") == text.npos) return {};
    std::u16string bare;
    Tokens tokens(text);
    size_t end = 0;
    Token token;
    while (tokens.next(token)) {
      if (token.at > end) bare += u' ';
      bare += token.text;
      end = token.at + token.text.size();
    }
    return bare;
  }

  Slot::Parameter set_parameter(Slot& slot, const Value& value) override {
    Value sent = value;
    const bool is_divided = next_ < divided_.size() && divided_[next_];
    next_++;
    if (const auto* number = std::get_if<Decimal>(&value)) sent = *sqlite::as_number(*number, is_divided);
    if (std::holds_alternative<DateTime>(value)) convert(sent, Type::text, slot.text);
    return slot.set(sent, true);
  }

  // The driver names the type of a calculated column by its first value, and fractions may follow a whole number.
  void refine(Column& column, SQLHSTMT, size_t) override {
    const Type declared = sqlite::type_of_declaration(column.type_name);
    column.type = declared == Type::none ? Type::text : declared;
    if (column.table.empty() && declared == Type::integer) column.type = Type::decimal;
    column.length = 0;
    column.origin.clear();
    if (column.table.empty()) return;
    // The driver tells little more about a column of a table, and only the name that the statement gives it.
    const auto [known, is_new] = tables_.try_emplace(column.table);
    if (is_new) {
      const Outcome before = outcome_;
      std::vector<Column> columns;
      sqlite::table_columns(*this, {column.table, u""}, columns);
      known->second = std::move(columns);
      outcome_ = before;
    }
    const auto stored = std::ranges::find(known->second, column.name, &Column::name);
    if (stored == known->second.end()) return;
    column.origin = stored->name;
    column.length = stored->length;
    column.scale = stored->scale;
    column.nullable = stored->nullable;
  }

  void forget_catalog() override {
    OdbcConnection::forget_catalog();
    tables_.clear();
  }

  SQLSMALLINT c_type_of(const Column& column) override { return column.type == Type::blob ? SQL_C_BINARY : SQL_C_CHAR; }

  std::map<std::u16string, std::vector<Column>> tables_;
  std::vector<bool> divided_;  // the markers of the statement at hand
  size_t next_ = 0;            // of these
};

}  // namespace

const Server sqlite_server{.name = u"SQLite", .driver = u"sqlite", .narrow = true, .make = make_connection<SqliteOdbc>};

}  // namespace kx::db
