// The table of attributes, and the values that each form takes.
#include "features/ravelin/definition/attributes.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "platform/text/text.h"

namespace kx::ravelin {
namespace {

// The words that open blocks, in the order of Kind. Arguments are no blocks in the text: RETRIEVE
// lists them.
constexpr Text block_words =
    u"ravelin SOURCE COLUMN CHOICE RETRIEVE - HEADER DETAIL FOOTER TOTALS GROUP LABEL FORMULA PICTURE LINE BUTTON GRAPH "
    u"CROSSTAB PAGE DOCUMENT";
constexpr size_t kind_count = size_t(Kind::document) + 1;

// A set of kinds, one bit for each: of(Kind::label, Kind::button).
template <class... Kinds>
constexpr uint32_t of(Kinds... kinds) {
  return (... | (1u << int(kinds)));
}

using Attributes = std::unordered_map<Text, const Attribute*, NameHash, NameEqual>;

// There is a table for each kind of block, made when first needed, since most definitions use few kinds.
class AttributeTable {
 public:
  explicit AttributeTable(Kind kind) : own_kind_(of(kind)) {
    add_head();
    add_source();
    add_look();
    add_editing();
    add_layout();
    add_graphs();
  }
  Attributes by_path;

 private:
  using enum Attribute::Form;
  using enum Attribute::Flag;

  // Says which kinds of blocks have the attributes that are added next, and which flags and which beginning of the path
  // these attributes share. If the table's own kind isn't one of `kinds`, add() passes over these attributes.
  void begin(uint32_t kinds, uint8_t flags = 0, std::u16string prefix = {}) {
    wanted_ = kinds & own_kind_;
    flags_ = flags;
    prefix_ = std::move(prefix);
  }
  // The `standard` of an attribute of this form, unless add() is given another one.
  static Text usual_standard(Attribute::Form form, Text words) {
    if (form == yes_no) return u"no";
    if (form == word) return nth_word(words, 0);
    const bool is_number = form >= number && form <= word;
    return is_number ? u"0" : u"";
  }
  // Adds attributes of one form. `paths` has blanks between their paths.
  void add(Text paths, Attribute::Form form, Text standard = {}, Text words = {}) {
    if (!wanted_) return;
    if (standard.empty()) standard = usual_standard(form, words);
    for (int i = 0; !nth_word(paths, i).empty(); ++i) {
      std::u16string path = prefix_ + std::u16string(nth_word(paths, i));
      const Attribute& added = all_.emplace_back(Attribute{std::move(path), form, standard, words, flags_});
      by_path.emplace(added.path, &added);
    }
  }
  void add_words(Text paths, Text words, Text standard = {}) { add(paths, word, standard, words); }

  void add_head();
  void add_source();
  void add_look();
  void add_editing();
  void add_layout();
  void add_graphs();
  void add_axis(const std::u16string& axis);
  void add_graph_text(const std::u16string& part);

  std::deque<Attribute> all_;  // whose elements never move
  const uint32_t own_kind_;
  bool wanted_ = false;  // the table's kind has the attributes that are added next
  uint8_t flags_ = 0;
  std::u16string prefix_;
};

constexpr uint32_t elements =
    of(Kind::label, Kind::formula, Kind::picture, Kind::line, Kind::button, Kind::graph, Kind::crosstab);
constexpr Text white = u"16777215";

void AttributeTable::add_head() {
  begin(of(Kind::ravelin));
  add_words(u"processing", u"- grid form document", u"grid");
  add_words(u"units", u"pixels mm mils");
  add(u"color", color, white);
  add(u"font", text, u"Roboto 9");  // as in controls
  add(u"sort", sort);
  add(u"filter", condition);
  add(u"locked selected.mouse row.resize", yes_no);
  add(u"grid.columnmove", yes_no, u"yes");
  add(u"split", length);
  begin(of(Kind::ravelin), read_only);
  add(u"definition names error", text);
  add(u"columns pages", whole);
  begin(of(Kind::ravelin), of_window);
  add(u"toprow", whole);
}

void AttributeTable::add_source() {
  begin(of(Kind::source));
  add(u"name", text);
  add_words(u"guard", u"changed all key");
  begin(of(Kind::retrieve));
  add(u"statement", text);
  begin(of(Kind::column, Kind::group, Kind::argument) | elements, fixed);
  add(u"name", name);
  begin(of(Kind::argument), fixed);
  add(u"type", text);
  begin(of(Kind::column), fixed);
  add_words(u"type",
            u"char varchar string bit int uint long ulong bigint decimal money real double date time datetime "
            u"timestamp blob",
            u"varchar");
  begin(of(Kind::column));
  add(u"size places", whole);
  add(u"dbtype origin", text);
  add(u"key automatic", yes_no);
  add(u"nulls_allowed write", yes_no, u"yes");
  begin(of(Kind::column), computable);
  add(u"initial_value", text);
}

void AttributeTable::add_look() {
  begin(of(Kind::column) | elements, computable);
  add(u"label font format under", text);
  add(u"x y", number);
  add(u"width height", length);
  add(u"newline sameline grow", yes_no);
  add(u"visible", yes_no, u"yes");
  add(u"ink", color);
  add_words(u"alignment", u"left center right");
  add_words(u"border", u"noborder shadowbox box resizeborder underlined lowered raised");
  add(u"background.color", color, white);
  add_words(u"background.mode", u"0 1", u"1");
}

void AttributeTable::add_editing() {
  begin(of(Kind::column));
  add_words(u"editor", u"text lines mask check radio list lookup ole");
  add(u"mask complaint hint lookup.from lookup.value lookup.label", text);
  add(u"check", condition);
  add(u"taborder", whole);
  begin(of(Kind::column), computable);
  add(u"edit.displayonly", yes_no);
  begin(of(Kind::choice));
  add(u"value label", text);
}

void AttributeTable::add_layout() {
  begin(of(Kind::header, Kind::detail, Kind::footer, Kind::totals));
  add(u"height", length);
  add(u"color", color, white);
  begin(of(Kind::group));
  add(u"on", sort);
  add(u"ownpage", yes_no);
  begin(of(Kind::label, Kind::button));
  add(u"text", text);
  begin(of(Kind::formula));
  add(u"value", expression);
  begin(of(Kind::picture, Kind::document));
  add(u"file", text);
  begin(of(Kind::document));
  add(u"rtf", text);
  begin(of(Kind::button));
  add_words(u"runs", u"none retrieve update insertrow deleterow print scrollnextpage scrollnextrow scrollpriorpage "
                     u"scrollpriorrow");
  begin(of(Kind::page));
  add(u"paper range", text);
  add(u"landscape", yes_no);
  add(u"margins margin.left margin.top margin.right margin.bottom", length);
  add(u"copies", whole, u"1");
}

// Graphs have attributes for the fields of the graph control, and others that say where the data come from.
void AttributeTable::add_graphs() {
  begin(of(Kind::graph, Kind::crosstab));
  add(u"category.from series.from values.from", expression);
  add_words(u"seriessort categorysort", u"unsorted ascending descending userdefinedsort");
  add(u"title", text);
  begin(of(Kind::graph));
  add_words(u"graphtype",
            u"- areagraph bargraph columngraph linegraph piegraph scattergraph stackedbargraph stackedcolumngraph "
            u"areagraph3d bargraph3d columngraph3d linegraph3d piegraph3d stackedbargraph3d stackedcolumngraph3d "
            u"blockgraph3d",
            u"columngraph");
  add(u"textcolor shadecolor", color);
  add(u"backcolor", color, white);
  add(u"overlappercent elevation rotation perspective depth", number);
  add(u"spacing", number, u"-1");
  add_words(u"legend", u"nolegend legendatleft legendatright legendattop legendatbottom");
  add(u"plotnulldata", yes_no);
  for (const auto* part : {u"titledispattr.", u"legenddispattr.", u"piedispattr."}) add_graph_text(part);
  for (const auto* axis : {u"series.", u"category.", u"values."}) add_axis(axis);
}

void AttributeTable::add_axis(const std::u16string& axis) {
  begin(of(Kind::graph), /*flags=*/0, axis);
  add(u"label minvaldatetime maxvaldatetime", text);
  add(u"autoscale", yes_no, u"yes");
  add(u"shadebackedge", yes_no);
  add(u"minimumvalue maximumvalue roundto", number);
  add(u"majordivisions minordivisions displayeverynlabels", whole);
  add_words(u"scalevalue", u"scaleactual scalecumulative scalepercent scalecumulativepercent");
  add_words(u"scaletype", u"scalelinear scalelog10 scaleloge");
  constexpr Text lines = u"continuous dash dot dashdot dashdotdot noline";
  const bool of_values = axis == u"values.";
  add_words(u"originline", lines);
  add_words(u"primaryline", lines, of_values ? u"noline" : u"continuous");
  add_words(u"majorgridline", lines, of_values ? u"continuous" : u"noline");
  add_words(u"frame secondaryline minorgridline droplines", lines, u"noline");
  add_words(u"majortic minortic", u"noticks ticksinside ticksoutside ticksacross");
  add_words(u"datatype", u"axisdefault axisnumber axisdate axisdatetime axistext axistime");
  add_words(u"roundtounit",
            u"roundautomatic roundtoyears roundtomonths roundtodays roundtohours roundtominutes roundtoseconds "
            u"roundtomicroseconds");
  add_graph_text(axis + u"dispattr.");
  add_graph_text(axis + u"labeldispattr.");
}

void AttributeTable::add_graph_text(const std::u16string& part) {
  begin(of(Kind::graph), /*flags=*/0, part);
  add(u"textsize weight escapement", number);
  add(u"facename format", text);
  add(u"italic underline autosize", yes_no);
  add(u"textcolor", color);
  add(u"backcolor", color, white);
  add_words(u"fillpattern", u"solid horizontal vertical fdiagonal bdiagonal square diamond");
  add_words(u"alignment", u"left center right", u"center");
  add(u"displayexpression", expression);
}

const Attributes& attributes_of(Kind kind) {
  struct LazyTable {
    std::once_flag made;
    const AttributeTable* table;  // never freed: other threads may still need it while the process ends
  };
  static LazyTable tables[kind_count];
  LazyTable& own = tables[size_t(kind)];
  std::call_once(own.made, [&] { own.table = new AttributeTable(kind); });
  return own.table->by_path;
}

std::optional<double> read_number(Text text) {
  if (!is_number(text)) return {};
  const double number = parse_double(text);
  if (!std::isfinite(number)) return {};
  return number + 0.0;  // makes 0 of -0
}

// A colour as scripts write it, or as web pages do: "#RRGGBB".
std::optional<double> read_color(Text text) {
  if (!text.starts_with(u'#')) {
    const auto number = read_number(text);
    if (!number || *number != std::trunc(*number)) return {};
    if (*number < INT32_MIN || *number > INT32_MAX) return {};
    return number;
  }
  if (text.size() != 7) return {};
  uint32_t rgb = 0;
  for (const char16_t c : text.substr(1)) {
    const int digit = hex_digit(c);
    if (digit < 0) return {};
    rgb = rgb << 4 | uint32_t(digit);
  }
  return __builtin_bswap32(rgb) >> 8;  // scripts have red in the lowest byte, web pages blue
}

// One of the words, or its number.
std::optional<double> read_word(Text words, Text text) {
  if (const auto number = word_number(words, text)) return *number;
  const auto number = read_number(text);
  if (!number || *number != std::trunc(*number) || *number < 0) return {};
  if (*number >= 100) return {};  // no list is that long
  const Text word = nth_word(words, int64_t(*number));
  if (word.empty() || word == u"-") return {};
  return number;
}

// The words as a sentence has them: "left, center or right".
std::u16string word_list(Text words) {
  std::u16string list;
  for (int i = 0; !nth_word(words, i).empty(); ++i) {
    if (nth_word(words, i) == u"-") continue;
    const bool is_last = nth_word(words, i + 1).empty();
    if (!list.empty()) list.append(is_last ? u" or " : u", ");
    list.append(nth_word(words, i));
  }
  return list;
}

}  // namespace

Text nth_word(Text words, int64_t number) {
  for (; number > 0 && !words.empty(); --number) {
    const size_t blank = std::min(words.find(u' '), words.size() - 1);
    words.remove_prefix(blank + 1);
  }
  if (number) return {};  // there are fewer words
  return words.substr(0, words.find(u' '));
}

std::optional<int> word_number(Text words, Text word) {
  for (int number = 0; !words.empty(); ++number) {
    const Text first = words.substr(0, words.find(u' '));
    if (first != u"-" && same_name(first, word)) return number;
    words.remove_prefix(std::min(first.size() + 1, words.size()));
  }
  return {};
}

Text word_of(Kind kind) { return kind == Kind::argument ? u"arguments" : nth_word(block_words, int(kind)); }

std::optional<Kind> kind_of(Text word) {
  const auto number = word_number(block_words, word);
  if (!number) return {};
  return Kind(*number);
}

uint16_t item_type(ColumnType type) {
  // In the order of ColumnType.
  static constexpr uint16_t types[] = {type_string,   type_string,   type_string, type_long,     type_long,
                                       type_long,     type_long,     type_ulong,  type_longlong, type_decimal,
                                       type_decimal,  type_real,     type_double, type_date,     type_time,
                                       type_datetime, type_datetime, type_blob};
  return types[size_t(type)];
}

ColumnType column_type(db::Type type) {
  switch (type) {
    case db::Type::fixed_text: return ColumnType::char_;
    case db::Type::long_text: return ColumnType::string;
    case db::Type::boolean: return ColumnType::bit;
    case db::Type::int16: return ColumnType::int_;
    case db::Type::uint16: return ColumnType::uint;
    case db::Type::integer:
    case db::Type::int32: return ColumnType::long_;
    case db::Type::uint32: return ColumnType::ulong;
    case db::Type::int64: return ColumnType::bigint;
    case db::Type::decimal: return ColumnType::decimal;
    case db::Type::money: return ColumnType::money;
    case db::Type::real32: return ColumnType::real;
    case db::Type::real64: return ColumnType::double_;
    case db::Type::date: return ColumnType::date;
    case db::Type::time: return ColumnType::time;
    case db::Type::datetime: return ColumnType::datetime;
    case db::Type::blob: return ColumnType::blob;
    default: return ColumnType::varchar;
  }
}

const Attribute* find_attribute(Kind kind, Text path) {
  const auto& all = attributes_of(kind);
  const auto found = all.find(path);
  return found == all.end() ? nullptr : found->second;
}

bool begins_attribute(Kind kind, Text path) {
  const std::u16string prefix = std::u16string(path) + u'.';
  for (const auto& [known, attribute] : attributes_of(kind))
    if (same_name(known.substr(0, prefix.size()), prefix)) return true;
  return false;
}

bool is_name(Text text) {
  if (text.empty() || is_digit(text[0])) return false;
  return std::ranges::all_of(text, is_name_character);
}

std::optional<std::u16string> Attribute::read(std::u16string& value, double& as_number) const {
  const auto wrong = [&](Text wanted) { return format_text(u"%s takes %s, not '%s'", path, wanted, value); };
  if (form == name && !is_name(value)) return wrong(u"letters, digits and _");
  if (!is_numeric()) return {};
  const Text choices = form == yes_no ? u"no yes" : words;
  std::optional<double> found;
  if (form == color) {
    found = read_color(value);
    if (!found) return wrong(u"a colour");
  } else if (choices.empty()) {
    found = read_number(value);
    if (!found) return wrong(u"a number");
  } else {
    found = read_word(choices, value);
    if (!found) return wrong(word_list(choices));
  }
  const bool is_count = *found == std::trunc(*found) && *found >= 0 && *found <= INT32_MAX;
  if (form == whole && !is_count) return wrong(u"a whole number from 0");
  if (form == length && (*found < 0 || *found > 1e7)) return wrong(u"a length");

  as_number = *found;
  if (!choices.empty()) value = nth_word(choices, int64_t(as_number));
  else if (form == color || form == whole) value = longlong_text(int64_t(as_number));
  else value = double_text(as_number);
  return {};
}

}  // namespace kx::ravelin
