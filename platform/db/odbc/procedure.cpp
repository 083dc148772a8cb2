// Stored procedures of server databases.
#include <algorithm>
#include <cstring>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// The room for what a procedure gives back, in characters of two bytes. A longer result is an error.
constexpr size_t longest_text = 256 << 10;
constexpr size_t longest_data = 4 << 20;  // for blobs, and for arrays as text

// An array as the server reads and writes it: {"a","b \"c\"",NULL}.
std::u16string array_text(std::span<const Value> items) {
  std::u16string text = u"{";
  std::u16string buffer;
  for (Value item : items) {
    if (text.size() > 1) text += u',';
    if (is_null(item) || !convert(item, Type::text, buffer)) {
      text += u"NULL";
      continue;
    }
    text += u'"';
    for (const char16_t c : std::get<std::u16string_view>(item)) {
      if (c == u'"' || c == u'\\') text += u'\\';
      text += c;
    }
    text += u'"';
  }
  return text += u'}';
}

// Reads such an array. False unless it has one dimension and all items fit the array's type. `texts` keeps what they
// borrow.
bool read_array(std::u16string_view text, Argument& array, std::deque<std::u16string>& texts) {
  if (text.starts_with(u'[')) text.remove_prefix(text.find(u'=') + 1);  // the bounds: [0:2]={...}
  if (!text.starts_with(u'{') || !text.ends_with(u'}') || text.starts_with(u"{{")) return false;
  for (size_t at = 1; at + 1 < text.size(); at++) {  // each round reads an item and passes the comma after it
    std::u16string& item = texts.emplace_back();
    const bool is_quoted = text[at] == u'"';
    const char16_t end = is_quoted ? u'"' : u',';
    if (is_quoted) at++;
    while (at + 1 < text.size() && text[at] != end) {
      if (text[at] == u'\\') at++;  // the character after it stands for itself
      item += text[at];
      at++;
    }
    if (is_quoted) at++;
    Value& value = array.items->emplace_back(std::u16string_view(item));
    // The server writes truths as "t" and "f".
    const bool is_truth = group_of(array.type) == Group::whole && (item == u"t" || item == u"f");
    if (!is_quoted && item == u"NULL") value = {};
    else if (is_truth) value = int64_t(item == u"t");
    if (!convert(value, array.type, item)) return false;
  }
  return true;
}

// The form in which an argument goes and comes back: numbers and blobs as such, anything else as text.
SQLSMALLINT c_type(Group group) {
  switch (group) {
    case Group::whole: return SQL_C_SBIGINT;
    case Group::real: return SQL_C_DOUBLE;
    case Group::blob: return SQL_C_BINARY;
    default: return SQL_C_WCHAR;
  }
}

// Readies a slot for an argument that comes back, with room for the longest result. If the argument also goes in, its
// value is put there. False when the value doesn't fit the type.
bool prepare_output(Slot& slot, const Argument& argument, int mode, size_t longest) {
  slot.kind = c_type(group_of(argument.type));
  slot.length = SQL_NULL_DATA;
  if (slot.kind == SQL_C_WCHAR || slot.kind == SQL_C_BINARY) slot.text.resize(longest + 1);
  Value value = argument.value;
  if (mode == SQL_PARAM_OUTPUT || is_null(value)) return true;
  std::u16string buffer;
  const Type type = slot.kind == SQL_C_WCHAR ? Type::text : argument.type;
  if (!convert(value, type, buffer)) return false;
  slot.length = 0;
  if (auto* number = std::get_if<int64_t>(&value)) slot.whole = *number;
  if (auto* number = std::get_if<double>(&value)) slot.real = *number;
  Bytes bytes;
  if (auto* text = std::get_if<std::u16string_view>(&value)) {
    bytes = Bytes(reinterpret_cast<const uint8_t*>(text->data()), text->size() * 2);
  } else if (auto* blob = std::get_if<Bytes>(&value)) {
    bytes = *blob;
  }
  if (bytes.empty()) return true;
  if (bytes.size() / 2 > longest) slot.text.resize(bytes.size() / 2 + 2);  // the value may be longer than `longest`
  std::memcpy(slot.text.data(), bytes.data(), bytes.size());
  slot.length = SQLLEN(bytes.size());
  return true;
}

SQLSMALLINT sql_type(const Slot& slot) {
  switch (slot.kind) {
    case SQL_C_SBIGINT: return SQL_BIGINT;
    case SQL_C_DOUBLE: return SQL_DOUBLE;
    case SQL_C_BINARY: return SQL_VARBINARY;
    default: return SQL_WVARCHAR;
  }
}

// The smallest type that holds a whole number or null. Servers look for a procedure by the types of its arguments, and
// widen whole numbers but never narrow them.
SQLSMALLINT narrowest(const Slot& slot) {
  if (slot.length == SQL_NULL_DATA || slot.whole == int16_t(slot.whole)) return SQL_SMALLINT;
  if (slot.whole == int32_t(slot.whole)) return SQL_INTEGER;
  return SQL_BIGINT;
}

}  // namespace

// "{call NAME(?, ?)}", the driver's own form for every server.
std::u16string OdbcConnection::call_text(std::u16string_view name, std::u16string_view arguments, bool gives_value) {
  std::u16string text = gives_value ? u"{? = call " : u"{call ";
  text.append(name).append(u"(").append(arguments).append(u")}");
  return text;
}

OdbcConnection::ArgumentModes OdbcConnection::find_argument_modes(std::u16string_view name) {
  ArgumentModes modes;
  // The name without its owner, in the capitals or small letters in which the server stores names.
  const std::u16string plain = stored_name(name.substr(name.rfind(u'.') + 1));
  const StatementPtr columns = catalog([&](SQLHSTMT handle) {
    return SQLProcedureColumnsW(handle, nullptr, 0, nullptr, 0, wide(plain.data()), SQLSMALLINT(plain.size()), nullptr,
                                0);
  });
  constexpr size_t mode_column = 4;
  // Not all drivers have the position. Without it each argument is taken for a procedure of its own, so that only calls
  // with one argument find theirs.
  constexpr size_t position_column = 17;
  int64_t last = INT64_MAX;  // the position of the argument before; so the first one begins a procedure
  while (columns && columns->fetch().ok()) {
    const auto row = columns->row();
    if (text_at(*columns, 2) != plain) continue;  // the name was taken for a pattern
    const auto* mode = std::get_if<int64_t>(&row[mode_column]);
    const auto* position = row.size() > position_column ? std::get_if<int64_t>(&row[position_column]) : nullptr;
    if (!mode || *mode == SQL_RESULT_COL) continue;            // a column of the rows that the procedure gives
    if (!position || *position <= last) modes.emplace_back();  // the next procedure of the same name
    last = position ? *position : 0;
    if (*mode != SQL_RETURN_VALUE) modes.back().push_back(int(*mode));
  }
  return modes;
}

// Takes the name and the arguments out of "execute NAME ?, ?", with or without parentheses, for the driver's own form.
const Outcome& OdbcConnection::execute_procedure(std::u16string_view text, std::span<const Value> values,
                                                 StatementPtr& result) {
  result.reset();
  Tokens tokens(text);
  Token token;
  tokens.next(token);
  if (token.is(u"execute") || token.is(u"exec")) tokens.next(token);
  const size_t start = token.at;
  size_t end = start + token.text.size();
  while (tokens.next(token) && token.is(u".")) {  // the name may have an owner in front
    if (!tokens.next(token)) break;
    end = token.at + token.text.size();
  }
  const std::u16string_view name = text.substr(start, end - start);
  std::u16string_view arguments = text.substr(std::min(token.at, text.size()));
  const size_t open = token.at;
  Token close;
  const bool has_parentheses = token.is(u"(") && tokens.find(u")", close);
  const bool is_around_all = has_parentheses && !tokens.next(token);
  if (is_around_all) arguments = text.substr(open + 1, close.at - open - 1);
  return run(call_text(name, arguments, /*gives_value=*/false), values, &result);
}

// `number` is that of the argument's marker, from 1. `mode` is SQL_PARAM_INPUT, ..._OUTPUT or ..._INPUT_OUTPUT.
bool OdbcConnection::bind_argument(const OdbcPrepared& prepared, size_t number, Slot& slot, const Argument& given,
                                   int mode) {
  Argument argument{.value = given.value, .type = given.type};
  if (given.items) argument = {std::u16string_view(called_texts_.emplace_back(array_text(*given.items))), Type::text};
  Slot::Parameter to;
  SQLLEN room;
  if (mode == SQL_PARAM_INPUT) {
    to = set_parameter(slot, argument.value);
    room = std::max<SQLLEN>(slot.length, 0);
  } else {
    const bool is_data = given.items || given.type == Type::blob;
    const size_t longest = is_data ? longest_data : longest_text;
    if (!prepare_output(slot, argument, mode, longest)) return false;
    to = {.type = sql_type(slot), .size = longest, .data = slot.place()};
    room = slot.room();
  }
  if (slot.kind == SQL_C_SBIGINT) to.type = narrowest(slot);
  to.type = argument_type(argument.type, to.type);  // some servers want another type
  return SQL_SUCCEEDED(SQLBindParameter(prepared.handle, SQLUSMALLINT(number), SQLSMALLINT(mode), slot.kind, to.type,
                                        to.size, to.digits, const_cast<void*>(to.data), room, &slot.length));
}

// Takes what the procedure has left in the argument's room. False when that doesn't fit.
bool OdbcConnection::take_argument(Slot& slot, Argument& argument) {
  const bool has_length = slot.varies() && slot.length != SQL_NULL_DATA;
  const bool is_cut = slot.length < 0 || slot.length > slot.room() - 2;  // two bytes are for the zero after a text
  if (has_length && is_cut) return false;
  if (!slot.value(argument.value)) return false;
  if (!argument.items) return convert(argument.value, argument.type, called_texts_.emplace_back());
  argument.items->clear();
  if (is_null(argument.value)) return true;
  return read_array(std::get<std::u16string_view>(argument.value), argument, called_texts_);
}

// The arguments stay in `called_` until the next call, since callers borrow the results from there. The last slot is
// that of a function's own result, whose marker is the first.
const Outcome& OdbcConnection::call(std::u16string_view name, std::span<Argument> arguments, Argument* result) {
  std::vector<Value> values;  // all that is sent: `admit` refuses what the server can't take
  for (const Argument& argument : arguments) {
    if (argument.items) values.insert(values.end(), argument.items->begin(), argument.items->end());
    else values.push_back(argument.value);
  }
  if (!admit(u"call", values)) return outcome_;
  // The server's catalog is only asked until it has answered, since it is slow.
  ArgumentModes& procedures = procedures_[std::u16string(name)];
  if (procedures.empty() && !arguments.empty()) procedures = find_argument_modes(name);
  // Of several procedures with the name, the one that takes so many arguments.
  const auto modes = std::ranges::find_if(procedures, [&](auto& list) { return list.size() == arguments.size(); });
  std::u16string markers;
  for (const Argument& argument : arguments) {
    if (!markers.empty()) markers += u", ";
    markers += argument_marker(argument);
  }
  const std::u16string text = call_text(name, markers, /*gives_value=*/result);
  auto prepared = std::make_unique<OdbcPrepared>(*link_);

  called_.assign(arguments.size() + 1, {});
  called_texts_.clear();
  bool is_bound = !result || bind_argument(*prepared, /*number=*/1, called_.back(), *result, SQL_PARAM_OUTPUT);
  const size_t first_marker = result ? 2 : 1;
  std::vector<int> used_modes;
  for (size_t i = 0; i < arguments.size() && is_bound; i++) {
    int mode = arguments[i].output ? SQL_PARAM_INPUT_OUTPUT : SQL_PARAM_INPUT;
    if (modes != procedures.end()) mode = (*modes)[i];  // the server's own word
    used_modes.push_back(mode);
    is_bound = bind_argument(*prepared, first_marker + i, called_[i], arguments[i], mode);
  }
  if (!is_bound) return fail(code_conversion, u"An argument of the procedure can't be passed");

  const SQLRETURN answer = link_->execute(prepared->handle, text);
  finish(std::move(prepared), answer, /*result=*/nullptr);
  if (!outcome_.ok()) return outcome_;

  // If a transaction is open, the procedure may have written something in it. The transaction can also have been begun
  // by a statement such as "begin".
  changed_ = in_transaction_ || begun_by_statement_;
  if (!changed_) committed_ = true;
  bool all_fit = !result || take_argument(called_.back(), *result);
  for (size_t i = 0; i < arguments.size(); i++) {
    const bool comes_back = arguments[i].output && used_modes[i] != SQL_PARAM_INPUT;
    if (comes_back && !take_argument(called_[i], arguments[i])) all_fit = false;
  }
  if (!all_fit) return fail(code_conversion, u"A result of the procedure doesn't fit its variable");
  return outcome_;
}

}  // namespace kx::db
