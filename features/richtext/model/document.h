// What a rich text is made of. A document has three bands: the text itself, a header and a footer. A band consists of
// paragraphs, and a paragraph of runs that each look the same throughout. Lengths are twips, 1,440 to the inch, as in
// RTF, so that files keep their numbers.
//
// A paragraph never changes once it is shared: an edit puts new ones in the place of old ones. So undo, the clipboard
// and a print job keep references rather than copies, and what is known of a paragraph's layout can't go stale.
#pragma once
#include <array>
#include <unordered_map>

#include "platform/draw/draw.h"
#include "platform/draw/tabs.h"
#include "platform/text/text.h"

namespace kx::richtext {

using Text = std::u16string_view;

constexpr char16_t object_character = 0xFFFC;  // stands in the text for a field or picture
constexpr char16_t line_break = 0x2028;        // begins a line within a paragraph
constexpr int32_t twips_per_pixel = 15;
constexpr int32_t longest_length = 22 * 1440;  // 22 inches
constexpr size_t longest_name = 255;           // of a face or field
constexpr size_t most_tab_stops = 64;

// To the nearest whole number: half a unit is added before the division, which cuts off what is after the point. (A
// mil is a thousandth of an inch.)
constexpr int32_t pixels(int32_t twips) { return (twips + (twips < 0 ? -7 : 7)) / twips_per_pixel; }
constexpr int32_t twips_of_mils(int32_t mils) { return (mils * 144 + (mils < 0 ? -50 : 50)) / 100; }
constexpr int32_t mils_of_twips(int32_t twips) { return (twips * 100 + (twips < 0 ? -72 : 72)) / 144; }

// In the order of the enumerations `band` and `textstyle`.
enum Band : uint8_t { detail, header, footer };
enum Emphasis : uint8_t { bold, underline, subscript, superscript, italic, strikeout };

// How characters look.
struct Style {
  std::u16string face = u"Arial";
  int32_t half_points = 20;  // the size, as RTF counts it: 10 points
  draw::Color color;
  uint8_t marks = 0;  // a bit for each Emphasis

  bool has(Emphasis mark) const { return marks >> mark & 1; }
  void set(Emphasis, bool on);  // superscript and subscript exclude each other
  bool operator==(const Style&) const = default;
};

// An input field or a picture: one character of the text.
struct Object {
  std::u16string name;   // of a field
  draw::ImageRef image;  // of a picture, as are the next two
  std::string file;      // the bytes of the PNG or JPEG
  draw::Size size;       // as it is shown, in twips

  bool is_field() const { return !image; }
  bool is_jpeg() const { return file.starts_with("\xFF\xD8"); }
};
using ObjectRef = std::shared_ptr<const Object>;
ObjectRef make_field(Text name);
ObjectRef make_picture(draw::ImageRef, std::string file);  // in its own size; other files than PNG and JPEG become PNG

// Fields of these names show the number of the page, and how many pages there are.
inline constexpr Text page_field = u"@page";
inline constexpr Text pages_field = u"@pages";
inline bool counts_pages(Text field) { return same_name(field, page_field) || same_name(field, pages_field); }
using Values = std::unordered_map<std::u16string, std::u16string, NameHash, NameEqual>;  // of fields, by their names
Text value_of(const Values&, Text name);

// A part of a paragraph that looks the same throughout, or a single field or picture.
struct Run {
  size_t end = 0;  // a run begins where the one before ends
  Style style;
  ObjectRef object;
  bool operator==(const Run&) const = default;
};

struct TabStop {
  int32_t at = 0;
  draw::TabAlign align = draw::TabAlign::left;
  bool operator==(const TabStop&) const = default;
};

// How a paragraph is laid out.
struct Format {
  draw::Align align = draw::Align::left;
  int32_t spacing = 100;  // per cent of a line
  int32_t first = 0;      // the indent of the first line, from that of the others
  int32_t left = 0;
  int32_t right = 0;
  int32_t gap = 0;                 // below the paragraph
  std::vector<TabStop> tab_stops;  // ascending, from the margin
  bool new_page = false;           // the paragraph begins a page

  void add_tab_stop(TabStop);
  bool operator==(const Format&) const = default;
};

struct Shape;

struct Paragraph {
  std::u16string text;
  std::vector<Run> runs;
  Format format;
  Style end_style;                                             // of what is typed at the end, also while it is empty
  mutable std::array<std::shared_ptr<const Shape>, 2> shapes;  // as last laid out for a window, and for paper

  size_t size() const { return text.size(); }
  const Run* run_at(size_t offset) const;  // null at the end
  const Object* object_at(size_t offset) const;
  const Style& style_at(size_t offset) const;

  void append(Text, const Style&);
  void append(ObjectRef, const Style&);
  void append(const Paragraph&, size_t from, size_t to);
  // Calls visit(start, end, run) for what each run has between the two offsets.
  template <class Visit>
  void each_run(size_t from, size_t to, const Visit& visit) const {
    to = std::min(to, size());
    for (const Run* run = run_at(from); from < to; ++run) {
      visit(from, std::min(run->end, to), *run);
      from = run->end;
    }
  }
};
using ParagraphRef = std::shared_ptr<const Paragraph>;
using Paragraphs = std::vector<ParagraphRef>;  // never empty; a line end lies between two, and none after the last
ParagraphRef share(Paragraph);
bool same_content(const Paragraph&, const Paragraph&);  // however they are laid out

// A place between two characters of a band.
struct Place {
  size_t paragraph = 0;
  size_t offset = 0;
  auto operator<=>(const Place&) const = default;
};
struct Range {
  Place from;
  Place to;
  bool empty() const { return from == to; }
  bool operator==(const Range&) const = default;
};

// The paper and its margins.
struct PageSetup {
  std::optional<draw::Size> paper;  // none: the printer's
  int32_t left = 1440;
  int32_t top = 1440;
  int32_t right = 1440;
  int32_t bottom = 1440;
};

// A text with its header and footer. A new one has an empty paragraph in each.
struct Document {
  Document();
  std::array<Paragraphs, 3> bands;
  PageSetup page;
  Values values;  // every field has an entry, which may outlive it
};

Range whole(const Paragraphs&);
bool is_blank(const Paragraphs&);
struct Offsets {
  size_t from;
  size_t to;
};
Offsets offsets_in(const Paragraphs&, Range, size_t paragraph);  // what the range has of one of its paragraphs
Paragraphs slice(const Paragraphs&, Range);
Paragraphs paragraphs_of(Text plain, const Style&, Format);

// The text alone: CR LF for the ends of paragraphs and lines, values for fields, and nothing for pictures.
std::u16string plain_text(const Paragraphs&, Range, const Values&);
Place place_behind(const Paragraphs&, size_t characters, const Values&);  // of the plain text

// The first field after a place or, if `forward` is false, the last one before it. Without a name, any field counts.
std::optional<Place> find_field(const Paragraphs&, Place from, bool forward, Text name = {});

// What people look for in a text.
struct Search {
  std::u16string text;
  bool forward = true;
  bool ignore_case = false;
  bool whole_word = false;
};
std::optional<Range> find_text(const Paragraphs&, Place from, const Search&);  // within one paragraph

}  // namespace kx::richtext
