// Reads RTF from anywhere. Groups lie on a stack of our own, and all that a file can make us keep has a limit.
#include <algorithm>
#include <map>
#include <utility>

#include "features/richtext/formats/formats.h"
#include "features/richtext/formats/rtf_tokens.h"
#include "platform/text/characters.h"
#include "platform/text/code_pages.h"

namespace kx::richtext {
namespace {

constexpr size_t deepest = 256, most_table_entries = 16384, most_picture_bytes = 64 << 20;
constexpr size_t most_paragraphs = 1'000'000, most_value_units = 16 << 20;  // the second: of all fields, as shown
constexpr int64_t most_pixels = 2 * draw::Image::most_pixels;               // of all pictures together

template <class Value, size_t count>
const Value* look_up(const std::pair<std::string_view, Value> (&table)[count], std::string_view word) {
  const auto found = std::ranges::find(table, word, &std::pair<std::string_view, Value>::first);
  return found == std::end(table) ? nullptr : &found->second;
}

constexpr std::pair<std::string_view, char16_t> characters[] = {
    {"tab", u'\t'},      {"cell", u'\t'},       {"nestcell", u'\t'},   {"line", line_break}, {"~", 0xA0},
    {"-", 0xAD},         {"_", 0x2011},         {"emdash", 0x2014},    {"endash", 0x2013},   {"lquote", 0x2018},
    {"rquote", 0x2019},  {"ldblquote", 0x201C}, {"rdblquote", 0x201D}, {"bullet", 0x2022},   {"emspace", 0x2003},
    {"enspace", 0x2002}, {"zwj", 0x200D},       {"zwnj", 0x200C}};

constexpr std::pair<std::string_view, Emphasis> marks[] = {
    {"b", bold},           {"i", italic},      {"ul", underline},      {"uldb", underline},
    {"uld", underline},    {"ulw", underline}, {"ulth", underline},    {"ulwave", underline},
    {"strike", strikeout}, {"sub", subscript}, {"super", superscript}, {"striked", strikeout}};

constexpr std::pair<std::string_view, draw::Align> alignments[] = {
    {"ql", draw::Align::left}, {"qj", draw::Align::left}, {"qc", draw::Align::center}, {"qr", draw::Align::right}};

constexpr std::pair<std::string_view, draw::TabAlign> tab_alignments[] = {
    {"tqc", draw::TabAlign::center}, {"tqr", draw::TabAlign::right}, {"tqdec", draw::TabAlign::decimal}};

constexpr std::pair<std::string_view, int32_t PageSetup::*> margins[] = {{"margl", &PageSetup::left},
                                                                         {"margt", &PageSetup::top},
                                                                         {"margr", &PageSetup::right},
                                                                         {"margb", &PageSetup::bottom}};

constexpr std::string_view skipped_groups[] = {
    "nonshppict", "stylesheet", "info",    "object",  "footnote", "listtable", "listoverridetable", "xe",
    "tc",         "shp",        "headerl", "headerf", "footerl",  "footerf",   "nonesttables",      "pn"};

// 0: the document's.
int code_page_of(int32_t charset) {
  constexpr std::pair<int32_t, int> pages[] = {{0, 1252},   {77, 10000}, {128, 932},  {129, 949},  {134, 936},
                                               {136, 950},  {161, 1253}, {162, 1254}, {163, 1258}, {177, 1255},
                                               {178, 1256}, {186, 1257}, {204, 1251}, {222, 874},  {238, 1250}};
  for (const auto& [number, page] : pages)
    if (number == charset) return page;
  return 0;
}

// Empty for other fields than ours.
std::u16string field_name(Text instruction) {
  instruction = trimmed(instruction);
  const Text kind = instruction.substr(0, instruction.find_first_of(u" \\"));
  if (same_name(kind, u"PAGE")) return std::u16string(page_field);
  if (same_name(kind, u"NUMPAGES")) return std::u16string(pages_field);
  if (!same_name(kind, u"MERGEFIELD")) return {};
  Text name = trimmed(instruction.substr(kind.size()));
  name = name.starts_with(u'"') ? name.substr(1, name.find(u'"', 1) - 1) : name.substr(0, name.find(u' '));
  return std::u16string(name.substr(0, longest_name));
}

class Reader {
 public:
  Reader(Extent extent, const PageSetup& page) : extent_(extent) { document_.page = page; }
  Document read(std::string_view bytes);

 private:
  enum class Target : uint8_t { text, skipped, fonts, colors, instruction, value, picture };
  struct Group {
    Target target = Target::text;
    Band band = detail;
    Style style;
    Format format;
    std::optional<int32_t> font;  // none: the document's
    int32_t substitutes = 1;      // characters behind \u for readers that don't know it
    int32_t line = 0;             // of \sl, in 240ths if it is a multiple, else in twips
    int32_t gap_above = 0;
    draw::TabAlign next_tab = {};  // of the \tx that follows
    bool is_multiple = false, hidden = false;
    bool opens_field = false, opens_picture = false, opens_band = false;
  };
  struct Font {
    std::u16string name;
    int code_page = 0;
    bool named = false;
  };
  struct Field {
    std::u16string instruction, value;
    std::optional<Style> style;  // of its value
  };
  struct Picture {
    std::string file;
    bool known = false;
    int half = -1;
    draw::Size goal, scale{100, 100};
  };
  struct Story {
    Paragraphs done;
    Paragraph open;
  };

  Group& group() { return groups_.back(); }
  Paragraph& paragraph() { return stories_[group().band].open; }
  Style style();
  void close_group();
  void word(std::string_view, std::optional<int32_t>);
  bool target_word(std::string_view);
  void table_word(std::string_view, int32_t);
  void picture_word(std::string_view, int32_t);
  bool character_word(std::string_view, std::optional<int32_t>);
  bool paragraph_word(std::string_view, std::optional<int32_t>);
  void document_word(std::string_view, int32_t);
  void add_bytes(std::string_view);
  void flush_bytes();
  void add_text(Text);
  void add_font_name(Text);
  void end_paragraph();
  void end_story(Extent);
  void end_field();
  void end_picture();
  void check_values() const;

  const Extent extent_;
  Document document_;
  std::vector<Group> groups_;
  std::array<Story, 3> stories_;
  std::map<int32_t, Font> fonts_;
  std::vector<draw::Color> colors_;
  draw::Color color_;
  std::vector<Field> fields_;
  Picture picture_;
  std::string bytes_;  // a character of some code pages has several
  draw::Size paper_;
  int32_t usual_font_ = 0, defined_font_ = 0, to_skip_ = 0;
  int code_page_ = 1252;
  int64_t pixels_left_ = most_pixels;
  bool starred_ = false;
};

Document Reader::read(std::string_view bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  bytes.remove_prefix(std::min(bytes.find_first_not_of(" \t\r\n"), bytes.size()));
  if (!bytes.starts_with("{\\rtf")) throw BadRtf();
  Tokens tokens(bytes.substr(1));
  groups_.push_back({.opens_band = true});
  while (!groups_.empty()) {
    const Token token = tokens.next();
    if (token.kind != Token::bytes && token.kind != Token::escaped) {
      flush_bytes();
      to_skip_ = 0;
    }
    switch (token.kind) {
      case Token::end: throw BadRtf();
      case Token::open:
        if (groups_.size() == deepest) throw BadRtf();
        groups_.push_back(group());
        group().opens_field = group().opens_picture = group().opens_band = false;
        break;
      case Token::close: close_group(); break;
      case Token::word: word(token.text, token.number); break;
      case Token::bytes: add_bytes(token.text); break;
      case Token::escaped: add_bytes(std::string(1, char(*token.number))); break;
      case Token::binary:
        if (group().target == Target::picture) picture_.file += token.text;
    }
    if (picture_.file.size() > most_picture_bytes) throw BadRtf();
  }
  if (paper_.width && paper_.height) document_.page.paper = paper_;
  check_values();
  return std::move(document_);
}

Style Reader::style() {
  Style now = group().style;
  const auto font = fonts_.find(group().font.value_or(usual_font_));
  if (font != fonts_.end() && !trimmed(font->second.name).empty()) now.face = trimmed(font->second.name);
  return now;
}

void Reader::close_group() {
  if (group().opens_picture) end_picture();
  if (group().opens_field) end_field();
  if (group().opens_band) end_story(groups_.size() == 1 ? extent_ : Extent::file);
  groups_.pop_back();
  starred_ = false;
}

// ---- Words

void Reader::word(std::string_view name, std::optional<int32_t> number) {
  Group& g = group();
  if (g.target == Target::skipped) return;
  if (std::exchange(starred_, name == "*") && name != "shppict" && name != "fldinst") g.target = Target::skipped;
  else if (target_word(name)) return;
  else if (name == "uc") g.substitutes = std::clamp(number.value_or(1), 0, 16);
  else if (name == "u") {
    add_text(std::u16string(1, char16_t(number.value_or(0))));
    to_skip_ = g.substitutes;
  } else if (g.target == Target::fonts || g.target == Target::colors) table_word(name, number.value_or(0));
  else if (g.target == Target::picture) picture_word(name, number.value_or(0));
  else if (const char16_t* c = look_up(characters, name)) add_text(Text(c, 1));
  else if (!character_word(name, number) && !paragraph_word(name, number)) document_word(name, number.value_or(0));
}

bool Reader::target_word(std::string_view name) {
  Group& g = group();
  const bool in_text = g.target == Target::text, is_header = name == "header" || name == "headerr";
  if (std::ranges::count(skipped_groups, name)) {
    g.target = Target::skipped;
  } else if (name == "fonttbl" || name == "colortbl") {
    g.target = name == "fonttbl" ? Target::fonts : Target::colors;
  } else if (is_header || name == "footer" || name == "footerr") {
    // Of several sections, the first one that has any counts.
    const Band band = is_header ? header : footer;
    if (!in_text || g.opens_band || g.band != detail || !is_blank(document_.bands[band])) g.target = Target::skipped;
    else {
      g.band = band;
      g.opens_band = true;
      g.format = {};
    }
  } else if (name == "pict") {
    g.target = in_text ? Target::picture : Target::skipped;
    if (in_text) {
      g.opens_picture = true;
      picture_ = {};
    }
  } else if (name == "field") {
    if (in_text && !g.opens_field) {
      g.opens_field = true;
      fields_.emplace_back();
    }
  } else if (name == "fldinst") {
    g.target = in_text && !fields_.empty() ? Target::instruction : Target::skipped;
  } else if (name == "fldrslt") {
    if (in_text && !fields_.empty() && !field_name(fields_.back().instruction).empty()) g.target = Target::value;
  } else {
    return false;
  }
  return true;
}

void Reader::table_word(std::string_view name, int32_t number) {
  if (name == "f") fonts_[defined_font_ = number] = {};
  if (name == "fcharset") fonts_[defined_font_].code_page = code_page_of(number);
  if (name == "red") color_.red = uint8_t(number);
  if (name == "green") color_.green = uint8_t(number);
  if (name == "blue") color_.blue = uint8_t(number);
  if (fonts_.size() > most_table_entries) throw BadRtf();
}

void Reader::picture_word(std::string_view name, int32_t number) {
  number = std::clamp(number, 0, longest_length);
  if (name == "pngblip" || name == "jpegblip") picture_.known = true;
  if (name == "picwgoal") picture_.goal.width = number;
  if (name == "pichgoal") picture_.goal.height = number;
  if (name == "picscalex" && number) picture_.scale.width = number;
  if (name == "picscaley" && number) picture_.scale.height = number;
}

bool Reader::character_word(std::string_view name, std::optional<int32_t> number) {
  Group& g = group();
  if (const Emphasis* mark = look_up(marks, name)) g.style.set(*mark, number != 0);
  else if (name == "ulnone") g.style.set(underline, false);
  else if (name == "nosupersub") {
    g.style.set(subscript, false);
    g.style.set(superscript, false);
  } else if (name == "plain") {
    g.style = {};
    g.font.reset();
    g.hidden = false;
  } else if (name == "f") g.font = number;
  else if (name == "fs") g.style.half_points = std::clamp(number.value_or(24), 2, 2000);
  else if (name == "v") g.hidden = number != 0;
  else if (name != "cf") return false;
  else
    g.style.color = size_t(number.value_or(0)) < colors_.size() ? colors_[size_t(number.value_or(0))] : draw::Color();
  return true;
}

bool Reader::paragraph_word(std::string_view name, std::optional<int32_t> number) {
  Group& g = group();
  const int32_t length = std::clamp(number.value_or(0), -longest_length, longest_length);
  if (const draw::Align* align = look_up(alignments, name)) g.format.align = *align;
  else if (name == "pard") {
    g.format = {};
    g.line = g.gap_above = 0;
    g.is_multiple = false;
  } else if (name == "fi") g.format.first = length;
  else if (name == "li") g.format.left = std::max(length, 0);
  else if (name == "ri") g.format.right = std::max(length, 0);
  else if (name == "sa") g.format.gap = std::max(length, 0);
  else if (name == "sb") g.gap_above = std::max(length, 0);
  else if (name == "sl") g.line = length;
  else if (name == "slmult") g.is_multiple = length != 0;
  else if (const draw::TabAlign* tab = look_up(tab_alignments, name)) g.next_tab = *tab;
  else if (name == "tx") g.format.add_tab_stop({length, std::exchange(g.next_tab, {})});
  else if (name == "pagebb") g.format.new_page = number != 0;
  else if (name != "par" && name != "row" && name != "nestrow" && name != "sect" && name != "page") return false;
  else if (g.target != Target::text) add_text(u"\r\n");
  else {
    if (name.ends_with("row") && paragraph().text.ends_with(u'\t')) {  // the end of its last cell
      Paragraph& open = paragraph();
      open.text.pop_back();
      if (--open.runs.back().end == (open.runs.size() > 1 ? open.runs.end()[-2].end : 0)) open.runs.pop_back();
    }
    if (name == "par" || paragraph().size()) end_paragraph();
    paragraph().format.new_page |= name == "page";
  }
  return true;
}

void Reader::document_word(std::string_view name, int32_t number) {
  if (name.ends_with("sxn")) name.remove_suffix(3);  // what a section says holds for all
  if (const auto* margin = look_up(margins, name)) document_.page.** margin = std::clamp(number, 0, longest_length);
  if (name == "paperw" || name == "pgw") paper_.width = std::clamp(number, 1440, 2 * longest_length);
  if (name == "paperh" || name == "pgh") paper_.height = std::clamp(number, 1440, 2 * longest_length);
  if (name == "deff") usual_font_ = number;
  if (name == "ansicpg" && number > 0) code_page_ = number;
  if (name == "pc" || name == "pca") code_page_ = name == "pc" ? 437 : 850;
  if (name == "chpgn" && group().target == Target::text) paragraph().append(make_field(page_field), style());
}

// ---- Text

void Reader::add_bytes(std::string_view bytes) {
  for (; to_skip_ && !bytes.empty(); --to_skip_) bytes.remove_prefix(1);
  if (group().target == Target::skipped) return;
  if (group().target != Target::picture) return void(bytes_ += bytes);
  for (const char c : bytes) {
    const int digit = hex_digit(c);
    if (digit < 0) continue;
    if (picture_.half >= 0) picture_.file += char(picture_.half << 4 | digit);
    picture_.half = picture_.half < 0 ? digit : -1;
  }
}

void Reader::flush_bytes() {
  if (bytes_.empty()) return;
  const auto font = fonts_.find(group().target == Target::fonts ? defined_font_ : group().font.value_or(usual_font_));
  const int page = font != fonts_.end() && font->second.code_page ? font->second.code_page : code_page_;
  const bool is_ascii = std::ranges::all_of(bytes_, [](char c) { return uint8_t(c) < 0x80; });
  add_text(is_ascii ? to_utf16(bytes_) : from_code_page(bytes_, page));
  bytes_.clear();
}

void Reader::add_text(Text text) {
  switch (group().target) {
    case Target::text:
      if (!group().hidden) paragraph().append(text, style());
      break;
    case Target::instruction:
      fields_.back().instruction += text.substr(0, 1024 - fields_.back().instruction.size());
      break;
    case Target::value:
      if (!fields_.back().style) fields_.back().style = style();
      for (const char16_t& c : text) fields_.back().value += c == line_break ? Text(u"\r\n") : Text(&c, c != 0);
      break;
    case Target::fonts: add_font_name(text); break;
    case Target::colors:
      for (auto n = std::ranges::count(text, u';'); n > 0; --n) colors_.push_back(std::exchange(color_, {}));
      if (colors_.size() > most_table_entries) throw BadRtf();
      break;
    default: break;
  }
}

void Reader::add_font_name(Text text) {
  Font& font = fonts_[defined_font_];
  for (const char16_t c : text) {
    font.named |= c == u';';
    if (!font.named && c >= u' ' && font.name.size() < longest_name) font.name += c;
  }
}

// ---- Ends

void Reader::end_paragraph() {
  const Group& g = group();
  Paragraph made = std::exchange(paragraph(), {});
  const bool new_page = made.format.new_page;
  made.format = g.format;
  made.format.new_page |= new_page;
  made.format.first = std::max(made.format.first, -made.format.left);
  made.end_style = style();
  // A line in twips becomes a multiple of the usual one, which has 1.2 times the font's size.
  const int32_t single = g.is_multiple ? 240 : 12 * made.style_at(0).half_points;
  if (g.line)
    made.format.spacing = std::clamp((std::abs(g.line) * 100 + single / 2) / single, g.is_multiple ? 50 : 100, 1000);
  std::vector<ParagraphRef>& done = stories_[g.band].done;
  if (g.gap_above && !done.empty()) {  // it belongs to the paragraph before
    Paragraph above = *done.back();
    above.format.gap = std::min(above.format.gap + g.gap_above, longest_length);
    done.back() = share(std::move(above));
  }
  done.push_back(share(std::move(made)));
  if (done.size() > most_paragraphs) throw BadRtf();
}

void Reader::end_story(Extent extent) {
  Story& story = stories_[group().band];
  if (extent == Extent::part || story.open.size() || story.done.empty()) end_paragraph();
  document_.bands[group().band] = std::exchange(story, {}).done;
}

void Reader::end_field() {
  const Field field = std::move(fields_.back());
  fields_.pop_back();
  const std::u16string name = field_name(field.instruction);
  if (name.empty()) return;
  paragraph().append(make_field(name), field.style.value_or(style()));
  std::u16string& value = document_.values[name];
  if (value.empty() && name != page_field && name != pages_field && !same_name(field.value, u'«' + name + u'»'))
    value = field.value;
}

void Reader::end_picture() {
  Picture read = std::exchange(picture_, {});
  if (!read.known) return;
  const std::span file(reinterpret_cast<const uint8_t*>(read.file.data()), read.file.size());
  const draw::ImageRef image = draw::Image::decode(file, std::min(pixels_left_, draw::Image::most_pixels));
  if (!image) throw BadRtf();
  pixels_left_ -= int64_t(image->size().width) * image->size().height * int64_t(image->frames());
  Object picture = *make_picture(image, std::move(read.file));
  const auto side = [](int32_t goal, int32_t own, int32_t scale) {
    return std::clamp((goal ? goal : own) * scale / 100, 1, longest_length);
  };
  picture.size = {side(read.goal.width, picture.size.width, read.scale.width),
                  side(read.goal.height, picture.size.height, read.scale.height)};
  paragraph().append(std::make_shared<Object>(std::move(picture)), style());
}

// One long value in many fields would make a small file a huge text.
void Reader::check_values() const {
  size_t units = 0;
  for (const Paragraphs& band : document_.bands)
    for (const ParagraphRef& paragraph : band)
      for (const Run& run : paragraph->runs)
        if (run.object) units += value_of(document_.values, run.object->name).size();
  if (units > most_value_units) throw BadRtf();
}

}  // namespace

std::optional<Document> read_rtf(std::string_view bytes, Extent extent, const PageSetup& page) try {
  return Reader(extent, page).read(bytes);
} catch (const BadRtf&) {
  return {};
}

std::optional<Document> read_rtf(Text text, Extent extent, const PageSetup& page) {
  std::string bytes;
  if (text.starts_with(u'\uFEFF')) text.remove_prefix(1);
  for (const char16_t c : text) {
    if (c < 0x80) bytes += char(c);
    else bytes += "{\\uc0\\u" + std::to_string(c) + "}";
  }
  return read_rtf(bytes, extent, page);
}

}  // namespace kx::richtext
