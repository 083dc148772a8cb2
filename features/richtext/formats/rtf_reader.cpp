// Reads RTF, which may come from anywhere and be damaged. A file can't use up the stack, since the groups that are open
// are kept in a list; and all that it can make us keep in memory has a limit.
#include <algorithm>
#include <map>
#include <utility>

#include "features/richtext/formats/formats.h"
#include "features/richtext/formats/rtf_tokens.h"
#include "platform/text/characters.h"
#include "platform/text/code_pages.h"

namespace kx::richtext {
namespace {

constexpr size_t deepest = 256;  // groups within each other
constexpr size_t most_table_entries = 16384;
constexpr size_t most_picture_bytes = 64 << 20;
constexpr size_t most_paragraphs = 1'000'000;
constexpr size_t most_value_units = 16 << 20;                  // UTF-16 units that all fields show together
constexpr int64_t most_pixels = 2 * draw::Image::most_pixels;  // of all pictures together

template <class Value, size_t count>
const Value* look_up(const std::pair<std::string_view, Value> (&table)[count], std::string_view word) {
  const auto found = std::ranges::find(table, word, &std::pair<std::string_view, Value>::first);
  if (found == std::end(table)) return nullptr;
  return &found->second;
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

// Groups that hold no text of the document, or nothing that we could show.
constexpr std::string_view skipped_groups[] = {
    "nonshppict", "stylesheet", "info",    "object",  "footnote", "listtable", "listoverridetable", "xe",
    "tc",         "shp",        "headerl", "headerf", "footerl",  "footerf",   "nonesttables",      "pn"};

// The code page of a font's character set; 0 when the font has the document's.
int code_page_of(int32_t charset) {
  constexpr std::pair<int32_t, int> pages[] = {{0, 1252},   {77, 10000}, {128, 932},  {129, 949},  {134, 936},
                                               {136, 950},  {161, 1253}, {162, 1254}, {163, 1258}, {177, 1255},
                                               {178, 1256}, {186, 1257}, {204, 1251}, {222, 874},  {238, 1250}};
  for (const auto& [number, page] : pages)
    if (number == charset) return page;
  return 0;
}

// The name of the field that an instruction stands for: "Name" for MERGEFIELD Name. Empty for kinds that we don't have.
std::u16string field_name(Text instruction) {
  instruction = trimmed(instruction);
  const Text kind = instruction.substr(0, instruction.find_first_of(u" \\"));
  if (same_name(kind, u"PAGE")) return std::u16string(page_field);
  if (same_name(kind, u"NUMPAGES")) return std::u16string(pages_field);
  if (!same_name(kind, u"MERGEFIELD")) return {};
  Text name = trimmed(instruction.substr(kind.size()));
  // In quotes, up to the second one; or to the end, if that is missing.
  if (name.starts_with(u'"')) name = name.substr(1, name.find(u'"', 1) - 1);
  else name = name.substr(0, name.find(u' '));
  return std::u16string(name.substr(0, longest_name));
}

// Carries out one token after the other. What a word or a text means depends on the innermost open group.
class Reader {
 public:
  Reader(Extent extent, const PageSetup& page) : extent_(extent) { document_.page = page; }
  Document read(std::string_view bytes);

 private:
  // What a group is read for. A field has two such groups: its instruction, which names the field, and its value.
  enum class Target : uint8_t { text, skipped, fonts, colors, instruction, value, picture };
  // The settings that hold between two braces. A group begins with the settings of the group around it, except for the
  // last three.
  struct Group {
    Target target = Target::text;
    Band band = detail;
    Style style;
    Format format;
    std::optional<int32_t> font;  // none: the document's
    int32_t substitutes = 1;      // how many characters after \u are for readers that don't know that word
    int32_t line = 0;             // of \sl, in 240ths if it is a multiple, else in twips
    int32_t gap_above = 0;
    draw::TabAlign next_tab = {};  // the alignment of the \tx that follows
    bool is_multiple = false;
    bool hidden = false;
    // Whether this group itself is a field, a picture or a band, which then ends with it.
    bool opens_field = false;
    bool opens_picture = false;
    bool opens_band = false;
  };
  struct Font {
    std::u16string name;
    int code_page = 0;   // 0: the document's
    bool named = false;  // the name is complete; what follows are other names for it
  };
  // A field while it is read: {\field{\*\fldinst INSTRUCTION}{\fldrslt VALUE}}.
  struct Field {
    std::u16string instruction;
    std::u16string value;
    std::optional<Style> style;  // of its value
  };
  struct Picture {
    std::string file;
    bool known = false;          // a kind that we read
    int half = -1;               // the first digit of a byte, until the second one comes
    draw::Size goal;             // in twips; 0: the picture's own
    draw::Size scale{100, 100};  // per cent
  };
  // The paragraphs of a band that are done, and the one that is being filled.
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
  void open_band(Band);
  void table_word(std::string_view, int32_t);
  void picture_word(std::string_view, int32_t);
  bool character_word(std::string_view, std::optional<int32_t>);
  bool paragraph_word(std::string_view, std::optional<int32_t>);
  bool end_word(std::string_view);
  void begin_table_in_cell(int32_t depth);
  void drop_last_tab();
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
  draw::Color color_;  // the one that the table of colours defines just now
  std::vector<Field> fields_;
  Picture picture_;
  std::string bytes_;  // text that is still to be converted; a character of some code pages has several bytes
  draw::Size paper_;
  int32_t usual_font_ = 0;    // the document's
  int32_t defined_font_ = 0;  // the one that the table of fonts defines just now
  size_t to_skip_ = 0;        // bytes that stand for the \u before them
  int code_page_ = 1252;
  int64_t pixels_left_ = most_pixels;
  int32_t table_depth_ = 0;      // in how many tables within each other the text lies
  bool cell_had_table_ = false;  // a table has ended in the open cell
  bool starred_ = false;         // the last word was \*
};

// The document ends with the brace that closes its first group, whatever follows. Without that brace it is damaged.
Document Reader::read(std::string_view bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  bytes.remove_prefix(std::min(bytes.find_first_not_of(" \t\r\n"), bytes.size()));
  if (!bytes.starts_with("{\\rtf")) throw BadRtf();
  // The first brace is taken here. Its group is the document, whose text is a band.
  Tokens tokens(bytes.substr(1));
  groups_.push_back({.opens_band = true});
  while (!groups_.empty()) {
    const Token token = tokens.next();
    const bool is_text = token.kind == Token::bytes || token.kind == Token::escaped;
    if (!is_text) {  // this ends a run of text, and with it the characters that stand for a \u
      flush_bytes();
      to_skip_ = 0;
    }
    switch (token.kind) {
      case Token::end: throw BadRtf();
      case Token::open:
        if (groups_.size() == deepest) throw BadRtf();
        groups_.push_back(group());
        group().opens_field = false;
        group().opens_picture = false;
        group().opens_band = false;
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

// How characters look at this place. Groups know their font by its number only; here it gets its name.
Style Reader::style() {
  Style now = group().style;
  const auto font = fonts_.find(group().font.value_or(usual_font_));
  if (font != fonts_.end() && !trimmed(font->second.name).empty()) now.face = trimmed(font->second.name);
  return now;
}

void Reader::close_group() {
  const bool is_document = groups_.size() == 1;
  if (group().opens_picture) end_picture();
  if (group().opens_field) end_field();
  // In a header or footer every paragraph ends with \par, the last one, too, even in a part of a text.
  if (group().opens_band) end_story(is_document ? extent_ : Extent::file);
  groups_.pop_back();
  starred_ = false;
}

// ---- Words

void Reader::word(std::string_view name, std::optional<int32_t> number) {
  if (group().target == Target::skipped) return;

  // A word after \* is newer than RTF itself: readers that don't know it skip its group. Some programs also put \* in
  // front of \fldrslt.
  constexpr std::string_view known[] = {"shppict", "fldinst", "fldrslt", "nesttableprops"};
  const bool was_starred = starred_;
  starred_ = name == "*";
  if (was_starred && std::ranges::count(known, name) == 0) {
    group().target = Target::skipped;
    return;
  }
  if (target_word(name)) return;

  // \u8364 is a character by its number. A few more follow for old readers; \uc says how many.
  if (name == "uc") {
    group().substitutes = std::clamp(number.value_or(1), 0, 16);
    return;
  }
  const int32_t value = number.value_or(0);
  if (name == "u") {
    add_text(std::u16string(1, char16_t(value)));  // from 32768 on they are written as negative numbers
    to_skip_ = size_t(group().substitutes);
    return;
  }

  if (group().target == Target::fonts || group().target == Target::colors) return table_word(name, value);
  if (group().target == Target::picture) return picture_word(name, value);
  if (name == "itap") return begin_table_in_cell(value);
  if (name == "cell") table_depth_ = 1;
  const bool ends_cell = name == "cell" || name == "nestcell";
  const bool had_table = ends_cell && std::exchange(cell_had_table_, false);
  if (had_table && paragraph().size() == 0)
    return;  // the last row has ended the paragraph, and with it the cell's text
  if (const char16_t* const c = look_up(characters, name)) return add_text(Text(c, 1));
  if (character_word(name, number)) return;
  if (paragraph_word(name, number)) return;
  if (end_word(name)) return;
  document_word(name, value);
}

// Words that say what their group is for. False for any other word.
bool Reader::target_word(std::string_view name) {
  const bool in_text = group().target == Target::text;
  const bool in_field = in_text && !fields_.empty();
  if (std::ranges::count(skipped_groups, name)) {
    group().target = Target::skipped;
  } else if (name == "fonttbl") {
    group().target = Target::fonts;
  } else if (name == "colortbl") {
    group().target = Target::colors;
  } else if (name == "header" || name == "headerr") {
    open_band(header);
  } else if (name == "footer" || name == "footerr") {
    open_band(footer);
  } else if (name == "pict") {
    if (in_text) {
      group().target = Target::picture;
      group().opens_picture = true;
      picture_ = {};
    } else {
      group().target = Target::skipped;
    }
  } else if (name == "field") {
    if (in_text && !group().opens_field) {
      group().opens_field = true;
      fields_.emplace_back();
    }
  } else if (name == "fldinst") {
    group().target = in_field ? Target::instruction : Target::skipped;
  } else if (name == "fldrslt") {
    // What a field that isn't ours shows is text like any other.
    if (in_field && !field_name(fields_.back().instruction).empty()) group().target = Target::value;
  } else {
    return false;
  }
  return true;
}

// The group is a header or footer. It must lie in the body, and be neither the document's own group nor another band's.
// Of several sections, the first one that has such a band counts.
void Reader::open_band(Band band) {
  const bool is_in_body = group().target == Target::text && group().band == detail && !group().opens_band;
  if (!is_in_body || !is_blank(document_.bands[band])) {
    group().target = Target::skipped;
    return;
  }
  group().band = band;
  group().opens_band = true;
  group().format = {};
}

void Reader::table_word(std::string_view name, int32_t number) {
  if (name == "f") {
    defined_font_ = number;
    fonts_[number] = {};
  }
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
  if (const Emphasis* const mark = look_up(marks, name)) {
    group().style.set(*mark, number != 0);
  } else if (name == "ulnone") {
    group().style.set(underline, false);
  } else if (name == "nosupersub") {
    group().style.set(subscript, false);
    group().style.set(superscript, false);
  } else if (name == "plain") {
    group().style = {};
    group().font.reset();
    group().hidden = false;
  } else if (name == "f") {
    group().font = number;
  } else if (name == "fs") {
    constexpr int32_t usual_half_points = 24;
    group().style.half_points = std::clamp(number.value_or(usual_half_points), 2, 2000);
  } else if (name == "v") {
    group().hidden = number != 0;
  } else if (name == "cf") {
    const auto color = size_t(number.value_or(0));
    group().style.color = color < colors_.size() ? colors_[color] : draw::Color();
  } else {
    return false;
  }
  return true;
}

bool Reader::paragraph_word(std::string_view name, std::optional<int32_t> number) {
  const int32_t length = std::clamp(number.value_or(0), -longest_length, longest_length);
  const int32_t positive = std::max(length, 0);
  if (const draw::Align* const align = look_up(alignments, name)) {
    group().format.align = *align;
  } else if (const draw::TabAlign* const tab = look_up(tab_alignments, name)) {
    group().next_tab = *tab;
  } else if (name == "tx") {
    group().format.add_tab_stop({length, group().next_tab});
    group().next_tab = {};
  } else if (name == "pard") {
    group().format = {};
    group().line = 0;
    group().gap_above = 0;
    group().is_multiple = false;
  } else if (name == "fi") {
    group().format.first = length;
  } else if (name == "li") {
    group().format.left = positive;
  } else if (name == "ri") {
    group().format.right = positive;
  } else if (name == "sa") {
    group().format.gap = positive;
  } else if (name == "sb") {
    group().gap_above = positive;
  } else if (name == "sl") {
    group().line = length;
  } else if (name == "slmult") {
    group().is_multiple = length != 0;
  } else if (name == "pagebb") {
    group().format.new_page = number != 0;
  } else {
    return false;
  }
  return true;
}

// A row of a table becomes a paragraph.
bool Reader::end_word(std::string_view name) {
  constexpr std::string_view ends[] = {"par", "row", "nestrow", "sect", "page"};
  if (std::ranges::count(ends, name) == 0) return false;
  if (group().target != Target::text) {
    add_text(u"\r\n");
    return true;
  }
  if (name.ends_with("row")) {
    drop_last_tab();
    cell_had_table_ = name == "nestrow";
  }
  if (name == "par" || paragraph().size() > 0) end_paragraph();
  if (name == "page") paragraph().format.new_page = true;
  return true;
}

// The paragraph lies in as many tables within each other. The first row of an inner one doesn't go on with the cells
// that stand in front of it.
void Reader::begin_table_in_cell(int32_t depth) {
  const bool goes_deeper = depth > std::exchange(table_depth_, depth);
  const bool is_behind_cells = group().target == Target::text && paragraph().text.ends_with(u'\t');
  if (depth < 2 || !goes_deeper || !is_behind_cells) return;
  drop_last_tab();
  end_paragraph();
}

// Each cell of a table's row ends with a tab. That of the last cell separates it from nothing, and goes.
void Reader::drop_last_tab() {
  Paragraph& open = paragraph();
  if (!open.text.ends_with(u'\t')) return;
  open.text.pop_back();

  // Without the tab its run may be empty.
  Run& last = open.runs.back();
  --last.end;
  const size_t start = open.runs.size() > 1 ? open.runs.end()[-2].end : 0;
  if (last.end == start) open.runs.pop_back();
}

// Unknown words end up here, too, and do nothing.
void Reader::document_word(std::string_view name, int32_t number) {
  if (name.ends_with("sxn")) name.remove_suffix(3);  // what a section says holds for the whole document
  if (const auto* const margin = look_up(margins, name)) {
    int32_t& length = document_.page.*(*margin);
    length = std::clamp(number, 0, longest_length);
  }
  constexpr int32_t inch = 1440;  // in twips; no paper is smaller
  if (name == "paperw" || name == "pgw") paper_.width = std::clamp(number, inch, 2 * longest_length);
  if (name == "paperh" || name == "pgh") paper_.height = std::clamp(number, inch, 2 * longest_length);
  if (name == "deff") usual_font_ = number;
  if (name == "ansicpg" && number > 0) code_page_ = number;
  if (name == "pc") code_page_ = 437;
  if (name == "pca") code_page_ = 850;
  if (name == "mac") code_page_ = 10000;
  // The number of the page.
  if (name == "chpgn" && group().target == Target::text) paragraph().append(make_field(page_field), style());
}

// ---- Text

void Reader::add_bytes(std::string_view bytes) {
  const size_t skipped = std::min(to_skip_, bytes.size());
  bytes.remove_prefix(skipped);
  to_skip_ -= skipped;
  if (group().target == Target::skipped) return;
  if (group().target != Target::picture) {
    bytes_ += bytes;
    return;
  }

  // Two digits for each byte of the picture's file.
  for (const char c : bytes) {
    const int digit = hex_digit(c);
    if (digit < 0) continue;
    if (picture_.half < 0) {
      picture_.half = digit;
    } else {
      picture_.file += char(picture_.half << 4 | digit);
      picture_.half = -1;
    }
  }
}

void Reader::flush_bytes() {
  if (bytes_.empty()) return;
  int32_t number = group().font.value_or(usual_font_);
  if (group().target == Target::fonts) number = defined_font_;
  const auto font = fonts_.find(number);
  const bool has_own_page = font != fonts_.end() && font->second.code_page != 0;
  const int page = has_own_page ? font->second.code_page : code_page_;
  const bool is_ascii = std::ranges::all_of(bytes_, [](char c) { return uint8_t(c) < 0x80; });
  if (is_ascii) add_text(to_utf16(bytes_));
  else add_text(from_code_page(bytes_, page));
  bytes_.clear();
}

void Reader::add_text(Text text) {
  constexpr size_t longest_instruction = 1024;
  switch (group().target) {
    case Target::text:
      if (!group().hidden) paragraph().append(text, style());
      break;
    case Target::instruction: {
      std::u16string& instruction = fields_.back().instruction;
      instruction += text.substr(0, longest_instruction - instruction.size());
      break;
    }
    case Target::value: {
      Field& field = fields_.back();
      if (!field.style) field.style = style();
      for (const char16_t c : text) {
        if (c == line_break) field.value += u"\r\n";
        else if (c != 0) field.value += c;
      }
      break;
    }
    case Target::fonts: add_font_name(text); break;
    case Target::colors:  // a semicolon ends each colour, whose parts have come as words
      for (auto left = std::ranges::count(text, u';'); left > 0; --left) {
        colors_.push_back(color_);
        color_ = {};
      }
      if (colors_.size() > most_table_entries) throw BadRtf();
      break;
    default: break;
  }
}

void Reader::add_font_name(Text text) {
  Font& font = fonts_[defined_font_];
  for (const char16_t c : text) {
    if (c == u';') font.named = true;
    const bool has_room = !font.named && font.name.size() < longest_name;
    if (has_room && c >= u' ') font.name += c;
  }
}

// ---- Ends

// The format that holds here, at its end, is that of the whole paragraph.
void Reader::end_paragraph() {
  Paragraph made = std::exchange(paragraph(), {});
  const bool new_page = made.format.new_page || group().format.new_page;  // by a \page before it, or by its format
  made.format = group().format;
  made.format.new_page = new_page;
  made.format.first = std::max(made.format.first, -made.format.left);  // no line begins left of the margin
  made.end_style = style();
  if (group().line) {
    // The distance of lines becomes a percentage. One in twips is compared with the usual distance, which is 1.2 times
    // the font's size: 12 twips for each half point. It only widens lines.
    const int32_t single = group().is_multiple ? 240 : 12 * made.style_at(0).half_points;
    const int32_t spacing = (std::abs(group().line) * 100 + single / 2) / single;
    made.format.spacing = std::clamp(spacing, group().is_multiple ? 50 : 100, 1000);
  }

  // A gap above goes to the paragraph before, since our paragraphs only have a gap below.
  std::vector<ParagraphRef>& done = stories_[group().band].done;
  if (group().gap_above && !done.empty()) {
    Paragraph above = *done.back();
    above.format.gap = std::min(above.format.gap + group().gap_above, longest_length);
    done.back() = share(std::move(above));
  }
  done.push_back(share(std::move(made)));
  if (done.size() > most_paragraphs) throw BadRtf();
}

// In a file the last paragraph may have ended already. In a part of a text one more follows, even if it is empty (see
// Extent).
void Reader::end_story(Extent extent) {
  Story& story = stories_[group().band];
  const bool has_open = story.open.size() > 0 || story.done.empty();
  if (extent == Extent::part || has_open) end_paragraph();
  document_.bands[group().band] = std::move(story.done);
  story = {};
}

// Fields of kinds that we don't have leave the text that they show.
void Reader::end_field() {
  const Field field = std::move(fields_.back());
  fields_.pop_back();
  const std::u16string name = field_name(field.instruction);
  if (name.empty()) return;
  paragraph().append(make_field(name), field.style.value_or(style()));

  // All fields of a name have one value, the first that was shown. Numbers of pages aren't kept, and a field that shows
  // its own name has none.
  std::u16string& value = document_.values[name];
  const bool is_counted = name == page_field || name == pages_field;
  const bool shows_its_name = same_name(field.value, u'«' + name + u'»');
  if (value.empty() && !is_counted && !shows_its_name) value = field.value;
}

// Kinds that we don't read are left out; a broken picture is damage.
void Reader::end_picture() {
  Picture read = std::exchange(picture_, {});
  if (!read.known) return;
  const std::span file(reinterpret_cast<const uint8_t*>(read.file.data()), read.file.size());
  const draw::ImageRef image = draw::Image::decode(file, std::min(pixels_left_, draw::Image::most_pixels));
  if (!image) throw BadRtf();
  pixels_left_ -= int64_t(image->size().width) * image->size().height * int64_t(image->frames());

  // The size that the file asks for, in twips, else the picture's own; both may be scaled.
  Object picture = *make_picture(image, std::move(read.file));
  const auto side = [](int32_t goal, int32_t own, int32_t scale) {
    const int32_t wanted = goal ? goal : own;
    return std::clamp(wanted * scale / 100, 1, longest_length);
  };
  picture.size = {side(read.goal.width, picture.size.width, read.scale.width),
                  side(read.goal.height, picture.size.height, read.scale.height)};
  paragraph().append(std::make_shared<Object>(std::move(picture)), style());
}

// Fields of one name share their value, so a small file with one long value and many fields would become a huge text.
// Such a file counts as damaged.
void Reader::check_values() const {
  size_t units = 0;
  for (const Paragraphs& band : document_.bands) {
    for (const ParagraphRef& paragraph : band) {
      for (const Run& run : paragraph->runs)
        if (run.object) units += value_of(document_.values, run.object->name).size();
    }
  }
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
    else bytes += "{\\uc0\\u" + std::to_string(c) + "}";  // by its number, and nothing for old readers
  }
  return read_rtf(bytes, extent, page);
}

}  // namespace kx::richtext
