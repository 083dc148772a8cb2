#include "platform/db/odbc/servers/postgres_types.h"

#include <algorithm>
#include <cmath>

#include "platform/text/text.h"

namespace kx::db {

// ---- The types of literals

namespace {

// The server's own numbers for types.
// clang-format off
enum : int {
  boolean = 16, bytea = 17, int8 = 20, int2 = 21, int4 = 23, text = 25, oid = 26, float4 = 700, float8 = 701,
  money = 790, date = 1082, time = 1083, timestamp = 1114, timestamptz = 1184, timetz = 1266, numeric = 1700
};
// clang-format on

}  // namespace

struct LiteralType {
  std::u16string_view name;
  int same[8];  // the server's guesses with which a value means the same as with this type
};

namespace {

// `whole_real` is for a floating number without a fraction. `choose` replaces it by `whole` where the server guesses a
// whole number, and `fraction` by `single` where it can't leave the value without a type beside a `real`.
// clang-format off
namespace literal {
constexpr LiteralType
    whole      = {u"int4", {int4, int8, numeric, float4, oid, money, boolean}},
    large      = {u"int8", {int8, numeric, boolean}},
    fraction   = {u"numeric", {numeric, float4, money}},
    single     = {u"float4", {float4}},
    whole_real = {u"numeric", {numeric, float4, money}},
    no_number  = {u"float8", {float8, float4}},  // infinity or NaN
    day        = {u"date", {date, timestamp, timestamptz}},
    hour       = {u"time", {time, timetz}},
    moment     = {u"timestamp", {timestamp, timestamptz}},
    bytes      = {u"bytea", {}},
    characters = {u"text", {}};
}
// clang-format on

// The type of a null, judged by the type of its variable. The answer is nullptr when the null may get any type.
const LiteralType* type_of_null(Type type) {
  switch (group_of(type)) {
    case Group::whole:
      if (type == Type::boolean) return nullptr;
      return &literal::whole;
    case Group::real:
    case Group::decimal: return &literal::whole_real;
    case Group::moment:
      if (type == Type::date) return &literal::day;
      if (type == Type::time) return &literal::hour;
      return &literal::moment;
    default: return nullptr;
  }
}

// The type of the value's literal. The answer is nullptr when the literal can have any type, like a text in quotes.
// With `divided`, a whole decimal gets a type with a fraction, too (divided_markers).
const LiteralType* type_of(const Value& value, bool divided) {
  if (const auto* null = std::get_if<Null>(&value)) return type_of_null(null->type);
  if (const auto* number = std::get_if<int64_t>(&value))
    return *number == int32_t(*number) ? &literal::whole : &literal::large;
  if (const auto* number = std::get_if<Decimal>(&value)) {
    const bool is_whole = number->places() == 0 && number->digits() <= INT64_MAX;
    if (!is_whole || divided) return &literal::fraction;
    return number->digits() <= INT32_MAX ? &literal::whole : &literal::large;
  }
  if (const auto* number = std::get_if<double>(&value)) {
    if (!std::isfinite(*number)) return &literal::no_number;
    const bool is_whole = std::abs(*number) <= INT32_MAX && *number == std::trunc(*number);
    if (is_whole && !divided) return &literal::whole_real;
    return &literal::fraction;
  }
  if (const auto* when = std::get_if<DateTime>(&value)) {
    if (!when->has_time()) return &literal::day;
    if (!when->has_date()) return &literal::hour;
    return &literal::moment;
  }
  if (std::holds_alternative<Bytes>(value)) return &literal::bytes;
  return nullptr;
}

bool means_same(const LiteralType& type, int guess) {
  return std::ranges::find(type.same, guess) != std::end(type.same);
}

// Whether the server can read a text as a value of the type that it guesses.
bool is_readable(std::u16string_view value, int guess) {
  switch (guess) {
    case int2:
    case int4:
    case int8:
    case oid:
    case float4:
    case float8:
    case numeric: return is_number(value);
    case date:
    case time:
    case timestamp:
    case timestamptz: {
      Value read = value;  // a copy, only to see whether it can be converted
      std::u16string unused;
      return convert(read, guess == time ? Type::time : Type::datetime, unused) || read_offset(value);
    }
    default: return true;
  }
}

}  // namespace

std::u16string postgres_literal(std::u16string_view text) {
  std::u16string quoted = text.find(u'\\') == text.npos ? u"'" : u"E'";
  for (const char16_t c : text) {
    if (c == u'\'' || c == u'\\') quoted += c;  // doubled
    quoted += c;
  }
  return quoted + u"'";
}

// ---- Statements

void ValueTypes::forget() {
  statements_.clear();
  kept_ = 0;
}

// What is known of a statement. It is read anew when the settings may have changed its meaning.
ValueTypes::Statement& ValueTypes::find(std::u16string_view text) {
  const auto known = statements_.find(text);
  if (known != statements_.end() && !known->second.depends_on_settings) return known->second;
  constexpr size_t most_kept = 2'000'000;  // characters
  if (kept_ > most_kept) forget();
  kept_ += text.size();
  return statements_.insert_or_assign(std::u16string(text), read(text)).first->second;
}

namespace {

std::vector<size_t> places_of_markers(const TokenList& tokens) {
  std::vector<size_t> places;
  for (size_t i = 0; i < tokens.size(); i++) {
    if (tokens.is(i, u"?")) places.push_back(tokens[i].at);
  }
  return places;
}

bool begins_query(const Token& token) {
  constexpr std::u16string_view words[] = {u"select", u"insert", u"update", u"delete",
                                           u"values", u"with",   u"merge",  u"("};
  return std::ranges::any_of(words, [&](std::u16string_view word) { return token.is(word); });
}

// The place of the query's first token in the list. This is the first token of all, unless the statement begins with
// "explain", which can have options in front of the query, also in parentheses.
size_t start_of_query(const TokenList& tokens) {
  if (!tokens.is(0, u"explain")) return 0;
  const bool has_list = tokens.is(1, u"(") && !begins_query(tokens[2]);
  size_t at = has_list ? 2 : 1;
  while (at < tokens.size() && (tokens[at].depth > 0 || !begins_query(tokens[at]))) at++;
  return at;
}

// The text as PREPARE takes it: with $1 for the first marker, and without "explain". Empty for a statement that PREPARE
// doesn't take, and for a text with several statements.
std::u16string prepared_text(std::u16string_view text, const TokenList& tokens) {
  const size_t first = start_of_query(tokens);
  if (first == tokens.size() || !begins_query(tokens[first])) return {};
  std::u16string built;
  size_t copied = tokens[first].at;
  int64_t markers = 0;
  for (size_t i = first; i < tokens.size(); i++) {
    const Token& token = tokens[i];
    if (token.text == u";") {
      const bool is_last = tokens[i + 1].text.empty();
      if (!is_last) return {};
      return built.append(text.substr(copied, token.at - copied));
    }
    if (token.text != u"?") continue;
    ++markers;
    built.append(text.substr(copied, token.at - copied)).append(u" $" + longlong_text(markers) + u" ");
    copied = token.at + 1;
  }
  return built.append(text.substr(copied));
}

}  // namespace

ValueTypes::Statement ValueTypes::read(std::u16string_view text) const {
  Statement statement;
  std::optional<TokenList> tokens(std::in_place, text, Syntax{.dollar_quotes = true});
  statement.markers = places_of_markers(*tokens);
  if (text.find(u'\\') != text.npos) {  // where a backslash is an escape, as in 'it\'s?', texts end elsewhere
    TokenList escaped(text, {.backslashes = true, .dollar_quotes = true});
    std::vector<size_t> others = places_of_markers(escaped);
    statement.depends_on_settings = statement.markers != others;
    if (statement.depends_on_settings && server_.takes_backslashes()) {
      statement.markers = std::move(others);
      tokens.emplace(std::move(escaped));
    }
  }
  statement.divided = divided_markers(*tokens);
  for (size_t i = 0; i < tokens->size(); i++) {
    if (tokens->is(i, u"?")) statement.follows.push_back(tokens->is(i - 1, u",") && tokens->is(i - 2, u"?"));
  }
  statement.question = prepared_text(text, *tokens);
  return statement;
}

// ---- What the server says

// Chooses the type for a value that has none of its own and stands beside values of several types. `names` is the part
// of the server's message that names these types, such as "date versus text".
static const LiteralType* type_among(std::u16string_view names) {
  constexpr std::pair<std::u16string_view, const LiteralType*> known[] = {
      {u"timestamp", &literal::moment}, {u"date", &literal::day},     {u"time", &literal::hour},
      {u"numeric", &literal::fraction}, {u"int", &literal::fraction}, {u"double", &literal::fraction},
      {u"real", &literal::fraction}};
  for (const auto& [name, type] : known) {
    if (names.find(name) != names.npos) return type;
  }
  return &literal::characters;
}

// Asks the server to prepare the statement with these types, only to learn which type it gives each marker.
ValueTypes::Answer ValueTypes::ask(const Statement& statement, const Types& types) const {
  std::u16string list;
  for (const LiteralType* type : types) {
    if (!list.empty()) list += u", ";
    list += type ? type->name : u"unknown";
  }
  // The statement is prepared within a block, where a refusal harms neither the transaction nor the driver's
  // savepoints. An earlier question that was cancelled may have left its prepared statement behind. The block then
  // removes that statement, and gives no answer this time.
  const std::u16string block =
      u"declare detail text; begin execute " +
      postgres_literal(u"prepare kx_question(" + list + u") as " + statement.question) +
      u"; perform set_config('kx.answer', parameter_types::oid[]::text, false) from pg_prepared_statements "
      u"where name = 'kx_question'; deallocate kx_question; "
      u"exception when duplicate_prepared_statement then deallocate kx_question; "
      u"perform set_config('kx.answer', '', false); "
      u"when others then get stacked diagnostics detail = pg_exception_detail; "
      u"perform set_config('kx.answer', concat_ws(chr(10), sqlstate, sqlerrm, detail), false); end";
  const auto reply = server_.ask(u"do " + postgres_literal(block) + u"; select current_setting('kx.answer')");
  Answer answer;
  if (!reply) return answer;
  if (reply->starts_with(u'{')) {  // the numbers of the types: {23,25}
    answer.outcome = Answer::taken;
    size_t at = 1;
    while (answer.guesses.size() < types.size()) {
      answer.guesses.push_back(int(parse_longlong(std::u16string_view(*reply).substr(at))));
      at = reply->find(u',', at) + 1;
    }
    return answer;
  }
  // Otherwise the reply is an SQL state with its messages. The states below can be due to the types that the server was
  // told.
  const auto is_state = [&](std::u16string_view state) { return reply->starts_with(state); };
  constexpr std::u16string_view about_types[] = {u"22", u"42883", u"42804", u"42725", u"42846", u"42P08", u"42P18"};
  if (std::ranges::any_of(about_types, is_state)) answer.outcome = Answer::refused;
  // "could not determine data type of parameter $1", or "inconsistent types deduced for parameter $1"
  const size_t marker = reply->find(u'$');
  const bool has_untold = is_state(u"42P18") || is_state(u"42P08");
  if (!has_untold || marker == reply->npos) return answer;
  answer.untold = size_t(parse_longlong(std::u16string_view(*reply).substr(marker + 1)));
  const size_t detail = std::min(reply->find(u'\n', marker), reply->size());  // the line after that message
  answer.missing = type_among(std::u16string_view(*reply).substr(detail));
  return answer;
}

// If the server can't guess the type at a marker, `types` gets a type for this marker, and the server is asked again.
const ValueTypes::Answer& ValueTypes::find_answer(Statement& statement, Types& types, const Types& own) {
  while (true) {
    auto known = statement.answers.find(types);
    if (known == statement.answers.end()) known = statement.answers.emplace(types, ask(statement, types)).first;
    const Answer& answer = known->second;
    if (answer.untold == 0 || answer.untold > types.size() || types[answer.untold - 1]) return answer;
    const size_t marker = answer.untold - 1;
    types[marker] = own[marker] ? own[marker] : answer.missing;
  }
}

// Whether the statement runs with these types and values. The server may accept the types and still fail to read a
// text: beside a number, it reads the text as a number, too. This only counts if our types are the reason. If the
// server wanted to read the text in the same way without them (`untyped`), the statement itself is wrong.
bool ValueTypes::works(Statement& statement, Types& types, const Types& own, const Answer& untyped,
                       std::span<const Value> values) {
  const Answer& answered = find_answer(statement, types, own);
  if (answered.outcome != Answer::taken) return false;
  for (size_t i = 0; i < values.size(); i++) {
    const auto* value = std::get_if<std::u16string_view>(&values[i]);
    if (!value || types[i]) continue;
    const int guess = answered.guesses[i];
    const bool is_by_our_types = untyped.outcome != Answer::taken || untyped.guesses[i] != guess;
    if (is_by_our_types && !is_readable(*value, guess)) return false;
  }
  return true;
}

// The markers from `begin` up to `end` get their own types where the server's guess wouldn't mean the same. The answer
// is false when no type was added.
bool ValueTypes::add_types(Types& types, const Types& own, const Answer& answer, size_t begin, size_t end) {
  bool has_added = false;
  for (size_t i = begin; i < end; i++) {
    if (types[i] || !own[i]) continue;
    const bool guess_is_right = answer.outcome == Answer::taken && means_same(*own[i], answer.guesses[i]);
    if (guess_is_right) continue;
    types[i] = own[i];
    has_added = true;
  }
  return has_added;
}

// The server has no operation for some of these types, such as a number beside a column of texts. So each marker is
// tried by itself. Where there are many markers, those of a list are tried together: an "in (...)" can have thousands.
ValueTypes::Types ValueTypes::choose_by_markers(Statement& statement, const Types& own, Types& least, const Types& all,
                                                const Answer& untyped, std::span<const Value> values, bool is_inlined) {
  const size_t count = values.size();
  static const Answer no_answer;
  const auto is_taken = [&](Types& types) { return works(statement, types, own, untyped, values); };
  const bool are_many = count > 50;
  std::vector<std::pair<size_t, size_t>> lists;  // each from its first marker to the one after its last
  for (size_t i = 0; i < count; i++) {
    if (are_many && statement.follows[i]) lists.back().second = i + 1;
    else lists.emplace_back(i, i + 1);
  }
  const auto complete = [&](Types types) {  // adds each type that the server takes
    for (const auto& [begin, end] : lists) {
      Types more = types;
      const Answer& known = is_inlined ? no_answer : find_answer(statement, types, own);
      if (add_types(more, own, known, begin, end) && is_taken(more)) types = std::move(more);
    }
    return types;
  };
  if (is_taken(least)) return complete(least);
  // Without any types the server refuses the statement, since some markers need a type, as in "day + ?". So two
  // beginnings are tried for each list: all types but those of this list, and only the types of this list.
  for (const auto& [begin, end] : lists) {
    Types without = all;
    Types alone = least;
    std::copy(least.begin() + begin, least.begin() + end, without.begin() + begin);
    std::copy(all.begin() + begin, all.begin() + end, alone.begin() + begin);
    if (is_taken(without)) return complete(without);
    if (is_taken(alone)) return complete(alone);
  }
  return all;  // the server will say what is wrong
}

// At first, types are written only where the server guesses wrong. If the server refuses that, they are written at all
// markers. If it refuses that, too, they are written at as many markers as it accepts.
ValueTypes::Types ValueTypes::choose(Statement& statement, std::span<const Value> values, bool is_inlined) {
  const size_t count = values.size();
  Types own(count);
  Types least(count);  // what must be written in any case
  for (size_t i = 0; i < count; i++) {
    own[i] = type_of(values[i], statement.divided[i]);
    if (own[i] == &literal::bytes) least[i] = &literal::bytes;  // else the server takes four bytes for a whole number
  }
  if (statement.question.empty()) return least;
  static const Answer no_answer;
  // The server's answer without our types. This adds a type to `least` only where the server can't guess one.
  const Answer& untyped = find_answer(statement, least, own);
  // Where the server expects a whole number, a double without a fraction is sent as one. Otherwise an index on whole
  // numbers would be of no use.
  for (size_t i = 0; i < untyped.guesses.size(); i++) {
    const bool is_whole = untyped.guesses[i] == int4 || untyped.guesses[i] == int8;
    if (is_whole && own[i] == &literal::whole_real) own[i] = &literal::whole;
    // A `real` of 9.8 isn't the numeric 9.8, and only finds itself as a number of its own type.
    const bool is_single = is_inlined && untyped.guesses[i] == float4;
    if (is_single && own[i] == &literal::fraction) own[i] = &literal::single;
  }
  // This may add types to `types`, too, since it calls find_answer().
  const auto is_taken = [&](Types& types) { return works(statement, types, own, untyped, values); };

  // An added type can change the server's guesses at other markers, so the server is asked again after each round. The
  // loop is skipped where the driver writes the values into the text, since guesses are worth nothing there.
  Types types = least;
  const Answer* latest = is_inlined ? &no_answer : &untyped;
  while (latest->outcome == Answer::taken) {
    if (!add_types(types, own, *latest, 0, count)) {
      if (is_taken(types)) return types;
      break;
    }
    latest = &find_answer(statement, types, own);
  }

  Types all = least;
  add_types(all, own, no_answer, 0, count);
  if (untyped.outcome == Answer::none) {
    statement.answers.clear();  // the refusal isn't kept, since a missing table may be made later
    return all;
  }
  if (is_taken(all)) return all;

  return choose_by_markers(statement, own, least, all, untyped, values, is_inlined);
}

bool ValueTypes::has_single(std::u16string_view text) {
  Statement& statement = find(text);
  if (statement.question.empty()) return false;
  Types types(statement.markers.size());
  return std::ranges::count(find_answer(statement, types, Types(types.size())).guesses, float4);
}

std::optional<std::u16string> ValueTypes::write_types(std::u16string_view text, std::span<const Value> values,
                                                      bool is_inlined) {
  if (values.empty()) return {};
  Statement& statement = find(text);
  if (statement.markers.size() != values.size()) return {};  // the driver will report the wrong number
  const Types types = choose(statement, values, is_inlined);
  if (std::ranges::all_of(types, [](const LiteralType* type) { return !type; })) return {};
  std::u16string written;
  size_t copied = 0;
  for (size_t i = 0; i < types.size(); i++) {
    if (!types[i]) continue;
    const size_t marker = statement.markers[i];
    written.append(text.substr(copied, marker - copied)).append(u" cast(? as ").append(types[i]->name).append(u")");
    copied = marker + 1;
  }
  return written.append(text.substr(copied));
}

}  // namespace kx::db
