// Stored procedures of server databases.
#include <algorithm>
#include <cstring>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// What a procedure can give back, in characters and twice as many bytes. More is an error.
constexpr size_t longest_text = 256 << 10, longest_data = 4 << 20;

// An array as the server reads and writes it: {"a","b \"c\"",NULL}.
std::u16string array_text(std::span<const Value> items) {
  std::u16string text = u"{", buffer;
  for (Value item : items) {
    if (text.size() > 1) text += u',';
    if (is_null(item) || !convert(item, Type::text, buffer)) {
      text += u"NULL";
      continue;
    }
    text += u'"';
    for (const char16_t c : std::get<std::u16string_view>(item)) (c == u'"' || c == u'\\' ? text += u'\\' : text) += c;
    text += u'"';
  }
  return text += u'}';
}

// False unless it has one dimension and all items fit their kind.
bool read_array(std::u16string_view text, Argument& array, std::deque<std::u16string>& texts) {
  if (text.starts_with(u'[')) text.remove_prefix(text.find(u'=') + 1);  // its bounds
  if (!text.starts_with(u'{') || !text.ends_with(u'}') || text.starts_with(u"{{")) return false;
  for (size_t at = 1; at + 1 < text.size(); at++) {
    std::u16string& item = texts.emplace_back();
    const bool quoted = text[at] == u'"';
    for (at += quoted; at + 1 < text.size() && text[at] != (quoted ? u'"' : u','); at++) {
      item += text[at += text[at] == u'\\'];
    }
    at += quoted;
    Value& value = array.items->emplace_back(std::u16string_view(item));
    if (!quoted && item == u"NULL") value = {};
    else if (group_of(array.type) == Group::whole && (item == u"t" || item == u"f")) value = int64_t(item == u"t");
    if (!convert(value, array.type, item)) return false;
  }
  return true;
}

SQLSMALLINT c_type(Group group) {
  switch (group) {
    case Group::whole: return SQL_C_SBIGINT;
    case Group::real: return SQL_C_DOUBLE;
    case Group::blob: return SQL_C_BINARY;
    default: return SQL_C_WCHAR;
  }
}

// Readies a slot for an argument that comes back: the value goes in and out in the same form, all but numbers and
// blobs as text.
bool prepare_output(Slot& slot, const Argument& argument, int mode, size_t longest) {
  slot.kind = c_type(group_of(argument.type));
  slot.length = SQL_NULL_DATA;
  if (slot.kind == SQL_C_WCHAR || slot.kind == SQL_C_BINARY) slot.text.resize(longest + 1);
  Value value = argument.value;
  if (mode == SQL_PARAM_OUTPUT || is_null(value)) return true;
  std::u16string buffer;
  if (!convert(value, slot.kind == SQL_C_WCHAR ? Type::text : argument.type, buffer)) return false;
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
  if (bytes.size() / 2 > longest) slot.text.resize(bytes.size() / 2 + 2);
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

// Servers look for a procedure by the types of its arguments, and widen whole numbers but never narrow them.
SQLSMALLINT narrowest(const Slot& slot) {
  if (slot.length == SQL_NULL_DATA || slot.whole == int16_t(slot.whole)) return SQL_SMALLINT;
  return slot.whole == int32_t(slot.whole) ? SQL_INTEGER : SQL_BIGINT;
}

}  // namespace

// "{call NAME(?, ?)}", the driver's own form for every server.
std::u16string OdbcConnection::call_text(std::u16string_view name, std::u16string_view arguments, bool gives_value) {
  return std::u16string(gives_value ? u"{? = call " : u"{call ").append(name).append(u"(").append(arguments) + u")}";
}

const std::vector<std::vector<int>>& OdbcConnection::argument_modes(std::u16string_view name) {
  if (auto known = procedures_.find(name); known != procedures_.end()) return known->second;
  std::vector<std::vector<int>>& modes = procedures_[std::u16string(name)];
  const std::u16string plain = stored_name(name.substr(name.rfind(u'.') + 1));
  const StatementPtr columns = catalog([&](SQLHSTMT handle) {
    return SQLProcedureColumnsW(handle, nullptr, 0, nullptr, 0, wide(plain.data()), SQLSMALLINT(plain.size()), nullptr,
                                0);
  });
  int64_t last = INT64_MAX;
  while (columns && columns->fetch().ok()) {
    const auto row = columns->row();
    if (text_at(*columns, 2) != plain) continue;  // the name was taken for a pattern
    const auto* mode = std::get_if<int64_t>(&row[4]);
    const auto* position = row.size() > 17 ? std::get_if<int64_t>(&row[17]) : nullptr;
    if (!mode || *mode == SQL_RESULT_COL) continue;
    if (!position || *position <= last) modes.emplace_back();  // the next one of the same name
    last = position ? *position : 0;
    if (*mode != SQL_RETURN_VALUE) modes.back().push_back(int(*mode));
  }
  return modes;
}

const Outcome& OdbcConnection::execute_procedure(std::u16string_view text, std::span<const Value> values,
                                                 StatementPtr& result) {
  result.reset();
  Tokens tokens(text);
  Token token;
  tokens.next(token);
  if (token.is(u"execute") || token.is(u"exec")) tokens.next(token);
  const size_t start = token.at;
  size_t end = start + token.text.size();
  while (tokens.next(token) && token.is(u".") && tokens.next(token)) end = token.at + token.text.size();
  const std::u16string_view name = text.substr(start, end - start);
  std::u16string_view arguments = text.substr(std::min(token.at, text.size()));
  const size_t open = token.at;
  if (Token close; token.is(u"(") && tokens.find(u")", close) && !tokens.next(token)) {  // around all of them
    arguments = text.substr(open + 1, close.at - open - 1);
  }
  return run(call_text(name, arguments, false), values, &result);
}

const Outcome& OdbcConnection::call(std::u16string_view name, std::span<Argument> arguments, Argument* result) {
  std::vector<Value> values;
  for (const Argument& argument : arguments) {
    if (argument.items) values.insert(values.end(), argument.items->begin(), argument.items->end());
    else values.push_back(argument.value);
  }
  if (!admit(u"call", values)) return outcome_;
  const auto& procedures = argument_modes(name);
  const auto modes = std::ranges::find_if(procedures, [&](auto& list) { return list.size() == arguments.size(); });
  std::u16string markers;
  for (const Argument& argument : arguments)
    markers.append(markers.empty() ? u"" : u", ").append(argument_marker(argument));
  const std::u16string text = call_text(name, markers, result);
  auto prepared = std::make_unique<OdbcPrepared>(*link_, u"");

  called_.assign(arguments.size() + 1, {});
  called_texts_.clear();
  auto bind = [&](size_t number, Slot& slot, const Argument& given, int mode) {
    Argument argument{given.value, given.type};
    if (given.items) argument = {std::u16string_view(called_texts_.emplace_back(array_text(*given.items))), Type::text};
    Slot::Parameter to;
    if (mode == SQL_PARAM_INPUT) {
      to = set_parameter(slot, argument.value);
    } else {
      const size_t longest = given.items || given.type == Type::blob ? longest_data : longest_text;
      if (!prepare_output(slot, argument, mode, longest)) return false;
      to = {sql_type(slot), longest, 0, slot.place()};
    }
    if (slot.kind == SQL_C_SBIGINT) to.type = narrowest(slot);
    to.type = argument_type(argument.type, to.type);
    const SQLLEN room = mode == SQL_PARAM_INPUT ? std::max<SQLLEN>(slot.length, 0) : slot.room();
    return SQL_SUCCEEDED(SQLBindParameter(prepared->handle, SQLUSMALLINT(number), SQLSMALLINT(mode), slot.kind, to.type,
                                          to.size, to.digits, const_cast<void*>(to.data), room, &slot.length));
  };
  bool bound = !result || bind(1, called_.back(), *result, SQL_PARAM_OUTPUT);
  std::vector<int> used;
  for (size_t i = 0; bound && i < arguments.size(); i++) {
    int mode = arguments[i].output ? SQL_PARAM_INPUT_OUTPUT : SQL_PARAM_INPUT;
    if (modes != procedures.end()) mode = (*modes)[i];  // the server's own word
    used.push_back(mode);
    bound = bind(i + 1 + (result != nullptr), called_[i], arguments[i], used[i]);
  }
  if (!bound) return fail(code_conversion, u"An argument of the procedure can't be passed");

  const SQLRETURN answer = link_->execute(prepared->handle, text);
  finish(std::move(prepared), answer, nullptr);
  if (!outcome_.ok()) return outcome_;
  changed_ = in_transaction_ || begun_;
  auto take = [&](size_t i, Argument& argument) {
    Slot& slot = called_[i];
    if (slot.varies() && slot.length != SQL_NULL_DATA && (slot.length < 0 || slot.length > slot.room() - 2))
      return false;
    if (!slot.value(argument.value)) return false;
    if (!argument.items) return convert(argument.value, argument.type, called_texts_.emplace_back());
    argument.items->clear();
    return is_null(argument.value) ||
           read_array(std::get<std::u16string_view>(argument.value), argument, called_texts_);
  };
  bool taken = !result || take(arguments.size(), *result);
  for (size_t i = 0; i < arguments.size(); i++) {
    if (arguments[i].output && used[i] != SQL_PARAM_INPUT) taken = take(i, arguments[i]) && taken;
  }
  return taken ? outcome_ : fail(code_conversion, u"A result of the procedure doesn't fit its variable");
}

}  // namespace kx::db
