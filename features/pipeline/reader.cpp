// Reads the text of a pipeline. It may come from anywhere, so whatever isn't as the tools write it is an error.
#include <algorithm>

#include "features/pipeline/definition.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"
#include "runtime/model/pipelines.h"

namespace kx::pipeline {

using db::Type;

// Two types are written as "long"; a "long" is read as the first of them.
// clang-format off
const std::vector<TypeWord> type_words = {
    {u"char", Type::fixed_text}, {u"varchar", Type::text}, {u"double", Type::real64}, {u"decimal", Type::decimal},
    {u"int", Type::int16}, {u"long", Type::integer}, {u"datetime", Type::datetime}, {u"date", Type::date},
    {u"time", Type::time}, {u"uint", Type::uint16}, {u"ulong", Type::uint32}, {u"real", Type::real32},
    {u"blob", Type::blob}, {u"string", Type::long_text}, {u"timestamp", Type::timestamp}, {u"money", Type::money},
    {u"bit", Type::boolean}, {u"bigint", Type::int64}, {u"long", Type::int32}};
// clang-format on

namespace {

// In characters
constexpr size_t longest_statement = 64000;
constexpr size_t longest_keyname = 31;
constexpr size_t longest_parameter = 40;

std::u16string_view without_trailing_spaces(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}

// Reads from the beginning to the end, and throws a SyntaxError at the first mistake.
class Reader {
 public:
  explicit Reader(std::u16string_view text) : text_(text) {}
  Definition definition();
  std::vector<Parameter> parameters();

 private:
  SyntaxError mistake(std::u16string reason) const;
  [[noreturn]] void fail(std::u16string reason) const { throw mistake(std::move(reason)); }
  void skip_blanks();
  bool take(std::u16string_view word);
  void expect(std::u16string_view word);
  bool next_attribute();  // false at the end of the block
  bool is(std::u16string_view keyword) const { return !opens_block_ && same_name(keyword_, keyword); }
  bool opens(std::u16string_view keyword) const { return opens_block_ && same_name(keyword_, keyword); }
  [[noreturn]] void unknown() const {
    constexpr size_t most_shown = 60;  // characters, since in a wrong text the keyword may be long
    fail(format_text(u"'%s' doesn't belong here", keyword_.substr(0, most_shown)));
  }
  std::u16string value();
  std::u16string filled_value();
  bool yes() { return same_name(value(), u"yes"); }
  int32_t count();

  void head(Definition&);
  Mode mode();
  Table table(bool is_destination);
  Column column(bool of_blob);
  void retrieve(Definition&);
  Parameter parameter();
  Blob blob();

  const std::u16string_view text_;
  size_t at_ = 0;
  size_t blamed_ = 0;            // where an error is reported: the beginning of what is being read
  std::u16string_view keyword_;  // of the attribute that is being read
  bool opens_block_ = false;     // whether a block in brackets follows the keyword, not a value
};

SyntaxError Reader::mistake(std::u16string reason) const {
  const std::u16string_view before = text_.substr(0, blamed_);
  const auto line = uint32_t(std::ranges::count(before, u'\n') + 1);
  const size_t last_line_end = before.rfind(u'\n');
  const size_t line_start = last_line_end == before.npos ? 0 : last_line_end + 1;
  const auto column = uint32_t(before.size() - line_start + 1);
  return {line, column, std::move(reason)};
}

void Reader::skip_blanks() {
  at_ = std::min(text_.find_first_not_of(u" \r\n", at_), text_.size());
  blamed_ = at_;
}

bool Reader::take(std::u16string_view word) {
  skip_blanks();
  if (!text_.substr(at_).starts_with(word)) return false;
  at_ += word.size();
  return true;
}

void Reader::expect(std::u16string_view word) {
  if (!take(word)) fail(format_text(u"'%s' is expected", word));
}

// Reads "keyword=" or "keyword(" and leaves what follows to the caller.
bool Reader::next_attribute() {
  if (take(u")")) return false;
  const size_t end = text_.find_first_of(u"=(", at_);
  if (end == text_.npos) fail(u"an attribute or ')' is expected");
  keyword_ = without_trailing_spaces(text_.substr(at_, end - at_));
  opens_block_ = text_[end] == u'(';
  at_ = opens_block_ ? end : end + 1;  // whoever reads a block begins with its bracket
  return true;
}

// The text up to a comma or bracket outside quotes. A ~ stands in front of a character that is meant as it is.
std::u16string Reader::value() {
  skip_blanks();
  std::u16string value;
  bool quoted = false;
  for (;; at_++) {
    if (at_ == text_.size()) fail(u"the text ends in the middle of this value");
    char16_t c = text_[at_];
    const bool ends_value = c == u',' || c == u')';
    if (ends_value && !quoted) break;
    if (c == u'"') {
      quoted = !quoted;
      continue;
    }
    if (c == u'~' && at_ + 1 < text_.size()) {
      at_++;
      c = text_[at_];
    }
    value += c;
  }
  if (text_[at_] == u',') at_++;
  value.resize(without_trailing_spaces(value).size());
  return value;
}

// For names and types, which can't be empty.
std::u16string Reader::filled_value() {
  std::u16string text = value();
  if (text.empty()) fail(format_text(u"'%s' needs a value", keyword_));
  return text;
}

// Reads the whole number with which a value begins; 0 without one. A value that is too long to be a number stands for
// the usual count of `commit` and `errors`.
int32_t Reader::count() {
  constexpr int32_t usual = 100;
  constexpr size_t longest = 40;  // characters
  const std::u16string text = value();
  if (text.size() >= longest) return usual;
  return int32_t(std::clamp<int64_t>(parse_longlong(text), INT32_MIN, INT32_MAX));
}

Mode Reader::mode() {
  const auto* found = std::ranges::find(mode_words, to_lower(value()));
  if (found == std::end(mode_words)) fail(u"the type is create, replace, refresh, append or update");
  return Mode(found - mode_words);  // the words have the order of the modes
}

void Reader::head(Definition& d) {
  expect(u"(");
  while (next_attribute()) {
    if (is(u"source_connect")) d.source_connect = value();
    else if (is(u"destination_connect")) d.destination_connect = value();
    else if (is(u"keyname")) d.keyname = value().substr(0, longest_keyname);
    else if (is(u"commit")) d.commit = count();
    else if (is(u"errors")) d.errors = uint32_t(count());
    else if (is(u"attributes")) d.attributes = yes();
    else if (is(u"type")) d.mode = mode();
    else unknown();
  }
}

// A blob's column has only a type and names.
Column Reader::column(bool of_blob) {
  Column column{.nulls = of_blob ? Nulls::allowed : Nulls::unsaid};
  expect(u"(");
  while (next_attribute()) {
    if (is(u"type")) {
      const auto found = std::ranges::find(type_words, to_lower(value()), &TypeWord::word);
      if (found == type_words.end()) fail(u"this isn't a type for a column");
      column.type = found->type;
    } else if (is(u"dbtype")) column.dbtype = filled_value();
    else if (is(u"name")) column.name = filled_value();
    else if (of_blob) unknown();
    else if (is(u"key")) column.key = yes();
    else if (is(u"nulls_allowed")) column.nulls = yes() ? Nulls::allowed : Nulls::refused;
    else if (is(u"initial_value")) column.initial_value = value();
    else if (is(u"default_value")) column.default_value = value();
    else unknown();
  }
  return column;
}

// A source may leave out what the statement tells: its name and those of columns.
Table Reader::table(bool is_destination) {
  Table table;
  expect(u"(");
  while (next_attribute()) {
    if (is(u"name")) {
      table.name = value();
      continue;
    }
    if (!opens(u"column")) unknown();
    table.columns.push_back(column(/*of_blob=*/false));
    if (is_destination && table.columns.back().name.empty()) fail(u"the column has no name");
  }
  if (table.columns.empty()) fail(u"the table has no columns");
  if (table.columns.size() > most_columns) {
    SyntaxError error = mistake(format_message(says_too_many_columns, table.columns.size(), most_columns));
    error.too_many_columns = true;  // it has a result code of its own
    throw error;
  }
  if (table.name.empty() && is_destination) fail(u"the table has no name");
  return table;
}

// "(NAME,TYPE)"
Parameter Reader::parameter() {
  expect(u"(");
  skip_blanks();
  const size_t comma = text_.find(u',', at_);
  const size_t end = text_.find(u')', at_);
  if (end == text_.npos || comma > end) fail(u"an argument is written (NAME,TYPE)");
  const std::u16string_view name = without_trailing_spaces(text_.substr(at_, comma - at_));
  if (name.empty() || name.size() > longest_parameter) fail(u"the name of an argument has 1 to 40 characters");
  blamed_ = comma + 1;
  const std::u16string_view type = without_trailing_spaces(text_.substr(blamed_, end - blamed_));
  const auto* found = std::ranges::find_if(parameter_words, [&](auto word) { return same_name(word, type); });
  if (found == std::end(parameter_words)) fail(u"the type of an argument is expected right after the comma");
  at_ = end + 1;
  // Single values have odd codes, and the code of an array comes right after that of its items.
  const auto code = int(found - parameter_words) + 1;
  const bool is_array = code % 2 == 0;
  return {.name = std::u16string(name), .kind = Parameter::Kind(is_array ? code - 1 : code), .array = is_array};
}

std::vector<Parameter> Reader::parameters() {
  std::vector<Parameter> list;
  expect(u"(");
  while (!take(u")")) {
    list.push_back(parameter());
    take(u",");
  }
  return list;
}

void Reader::retrieve(Definition& d) {
  expect(u"(");
  while (next_attribute()) {
    if (opens(u"arguments")) {
      d.parameters = parameters();
      continue;
    }
    if (!is(u"statement")) unknown();
    d.statement = value();
    if (d.statement.size() > longest_statement) fail(u"the statement has more than 64,000 characters");
  }
}

Blob Reader::blob() {
  Blob blob;
  expect(u"(");
  while (next_attribute()) {
    if (is(u"source_table")) blob.table = filled_value();
    else if (is(u"keylist")) blob.keylist = filled_value();
    else if (opens(u"source_column")) blob.source = column(/*of_blob=*/true);
    else if (opens(u"destination_column")) blob.destination = column(/*of_blob=*/true);
    else unknown();
  }
  if (blob.table.empty() || blob.source.name.empty() || blob.destination.name.empty()) {
    fail(u"a blob needs its table and the names of both columns");
  }
  return blob;
}

Definition Reader::definition() {
  Definition d;
  expect(u"PIPELINE");
  head(d);
  expect(u"SOURCE");
  d.source = table(/*is_destination=*/false);
  expect(u"RETRIEVE");
  retrieve(d);
  expect(u"DESTINATION");
  d.destination = table(/*is_destination=*/true);
  // What follows the last block is ignored, also a block whose word isn't in capitals.
  while (take(u"BLOB")) d.blobs.push_back(blob());
  return d;
}

}  // namespace

Definition read_definition(std::u16string_view text) { return Reader(text).definition(); }
std::vector<Parameter> read_parameters(std::u16string_view list) { return Reader(list).parameters(); }

}  // namespace kx::pipeline

// When an application is compiled, runtime/build looks this function up and calls it for each pipeline.
extern "C" bool kx_check_pipeline(std::u16string_view text, kx::PipelineProblem& problem) try {
  kx::pipeline::read_definition(text);
  return true;
} catch (kx::pipeline::SyntaxError& error) {
  problem = {error.line, error.column, std::move(error.reason)};
  return false;
}
