// The functions that select, search, edit and format.
#include "features/richtext/formats/formats.h"
#include "features/richtext/natives/control.h"
#include "features/windows/resources.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace richtext;

namespace {

enum class Indent : uint16_t { first, left, right };  // the enumeration `paragraphsetting`

// Lengths that scripts get count the characters of the plain text, in which fields are as long as their values.
std::u16string plain(const RichText& t, Range range) { return plain_text(t.paragraphs(), range, t.document().values); }
int32_t length_of(const RichText& t, Range range) { return int32_t(plain(t, range).size()); }
int32_t select_and_count(RichText& t, Range range) {
  t.select(range);
  return length_of(t, t.selection());
}
Range line_of_selection(RichText& t) { return t.flow().range_of(t.flow().line_at(t.selection().from)); }

bool enter(RichText& t, std::optional<Band> band) {
  if (!band) return true;
  if (!t.can_enter(*band)) return false;
  t.enter(*band);
  return true;
}

// A place as scripts know it; both numbers count from 1.
struct LineAndColumn {
  int32_t line = 0;
  int32_t column = 0;
};
LineAndColumn numbers_of(RichText& t, Place place) {
  const Flow::Line line = t.flow().line_at(place);
  return {int32_t(t.flow().number_of(line)) + 1, int32_t(place.offset - t.flow().range_of(line).from.offset) + 1};
}

// The place in front of a character, or after it. After a line's last character lies the line break, if there is one,
// and then the next line. Nothing if there is no such line.
std::optional<Place> place_of(RichText& t, LineAndColumn at, bool behind) {
  if (at.line <= 0 || at.column <= 0) return {};
  const std::optional<Flow::Line> line = t.flow().line_numbered(size_t(at.line - 1));
  if (!line) return {};
  const auto [from, to] = t.flow().range_of(*line);
  const auto passed = size_t(behind ? at.column : at.column - 1);  // characters in front of the place
  const Place place{from.paragraph, from.offset + passed};
  if (place <= to || !behind) return std::min(place, to);
  const Place next_line = t.flow().range_of(t.flow().moved(*line, /*by=*/1)).from;
  return std::max(to, next_line);  // after the last line there is no next one
}

// Selects the next match and answers its length, or 0.
int32_t find_from(RichText& t, Place start) {
  const std::optional<Range> match = find_text(t.paragraphs(), start, t.search);
  if (!match) return 0;
  return select_and_count(t, *match);
}
int32_t find_next(RichText& t) {
  const auto [from, to] = t.selection();
  return find_from(t, t.search.forward ? to : from);
}

// Commands of the clipboard are sent to the widget as messages, since scripts have events that can stop these.
int32_t send(ObThis* s, uint32_t message) {
  return text_method<int32_t>(s, [=](RichRecord& c) { return c.widget->send(message); });
}

int32_t Format::*member_for(Indent which) {
  switch (which) {
    case Indent::first: return &Format::first;
    case Indent::left: return &Format::left;
    default: return &Format::right;
  }
}

OBDATA chosen(ObThis* s, uint16_t value, uint16_t type) { return node_enumerated(value, type, s->typedef_group_id); }

}  // namespace

// ---- The selection

// Answers the length of what is selected, or -1.
int32_t rtcSelectText(ObThis* s, uint32_t) {
  const auto body = [](RichText& t, int32_t from_line, int32_t from_column, int32_t to_line, int32_t to_column,
                       std::optional<Band> band) {
    const Band before = t.band();
    const Place anchor = t.anchor();
    const Place caret = t.caret();
    if (!enter(t, band)) return -1;

    // Without an end, only the caret is placed. Start and end may be given in any order.
    const bool is_caret = to_line == 0 && to_column == 0;
    if (!is_caret && std::pair(to_line, to_column) < std::pair(from_line, from_column)) {
      std::swap(from_line, to_line);
      std::swap(from_column, to_column);
    }
    const std::optional<Place> from = place_of(t, {from_line, from_column}, /*behind=*/false);
    std::optional<Place> to = from;
    if (!is_caret) to = place_of(t, {to_line, to_column}, /*behind=*/true);
    if (!to && to_column > 0) to = whole(t.paragraphs()).to;  // beyond the last line
    if (from && to) return select_and_count(t, {*from, *to});

    // There is no such place: everything is as before.
    t.enter(before);
    t.select(anchor, caret);
    return -1;
  };
  return text_method<int32_t>(s, body);
}

int32_t rtcSelectTextAll(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, std::optional<Band> band) {
    if (!enter(t, band)) return -1;
    return select_and_count(t, whole(t.paragraphs()));
  });
}

int32_t rtcSelectTextLine(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return select_and_count(t, line_of_selection(t)); });
}

int32_t rtcSelectTextWord(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) {
    const auto [paragraph, offset] = t.selection().from;
    const auto [start, end] = t.flow().shape(paragraph)->word_at(offset);
    return select_and_count(t, {{paragraph, start}, {paragraph, end}});
  });
}

// Goes to the header or back to the text.
int32_t rtcShowHeadFoot(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, bool on) {
    if (!on) return status(enter(t, Band::detail));
    const Band band = t.band() == footer ? footer : header;  // a caret in the footer stays there
    return status(enter(t, band));
  });
}

// Puts the ends of the selection into the script's variables, as `selecttext` takes them, and answers the band.
int32_t rtcPosition(ObThis* s, uint32_t) {
  using Variable = std::optional<RefPackage*>;
  const auto body = [s](RichText& t, Variable from_line, Variable from_column, Variable to_line, Variable to_column) {
    const auto [from, to] = t.selection();
    const LineAndColumn first = numbers_of(t, from);
    // The last selected character, which may be the end of the paragraph above. Without a selection, 0 and 0.
    LineAndColumn last;
    if (from != to && to.offset > 0) last = numbers_of(t, {to.paragraph, to.offset - 1});
    else if (from != to) last = numbers_of(t, {to.paragraph - 1, t.paragraphs()[to.paragraph - 1]->size()});
    const std::pair<Variable, int32_t> results[] = {
        {from_line, first.line}, {from_column, first.column}, {to_line, last.line}, {to_column, last.column}};
    for (const auto& [variable, number] : results)
      if (variable && *variable) ot_assign_ref_long(s, *variable, number);
    return chosen(s, t.band(), ids::type::band);
  };
  return text_method(s, body, chosen(s, Band::detail, ids::type::band));
}

int32_t rtcSelectedColumn(ObThis* s, uint32_t) {
  const auto body = [](RichText& t) { return t.selection().from.offset - line_of_selection(t).from.offset + 1; };
  return text_method<int32_t>(s, body);
}

int32_t rtcSelectedLine(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) { return numbers_of(t, t.selection().from).line; });
}

int32_t rtcSelectedStart(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return length_of(t, {{}, t.selection().from}) + 1; });
}

int32_t rtcSelectedLength(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) { return t.selected_text().size(); });
}

int32_t rtcSelectedText(ObThis* s, uint32_t) {
  return text_method<Text>(s, [](RichText& t) { return t.selected_text(); });
}

int32_t rtcTextLine(ObThis* s, uint32_t) {
  return text_method<Text>(s, [](RichText& t) { return plain(t, line_of_selection(t)); });
}

int32_t rtcLineLength(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return length_of(t, line_of_selection(t)); });
}

int32_t rtcLineCount(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) {
    if (is_blank(t.paragraphs())) return size_t(0);
    return t.flow().line_count();
  });
}

// ---- Searching

int32_t rtcFind(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Text text, bool forward, bool any_case, bool word, bool from_caret) {
    t.search = {.text = std::u16string(text), .forward = forward, .ignore_case = any_case, .whole_word = word};
    if (from_caret) return find_next(t);
    if (forward) return find_from(t, Place());
    return find_from(t, whole(t.paragraphs()).to);
  });
}

int32_t rtcFindNext(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return find_next(t); });
}

// ---- Editing

int32_t rtcClear(ObThis* s, uint32_t) { return send(s, WM_CLEAR); }
int32_t rtcCopy(ObThis* s, uint32_t) { return send(s, WM_COPY); }
int32_t rtcCut(ObThis* s, uint32_t) { return send(s, WM_CUT); }

// Like the three functions above, but the script gets an integer, not a long.
int32_t rtcPaste(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichRecord& c) { return c.widget->send(WM_PASTE); });
}

int32_t rtcReplaceText(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Text text) {
    const Place start = t.selection().from;
    t.insert(text);
    return length_of(t, {start, t.caret()});
  });
}

int32_t rtcCanUndo(ObThis* s, uint32_t) {
  return text_method<bool>(s, [](RichText& t) { return t.can_undo(); });
}

int32_t rtcUndo(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return status(t.undo()); });
}

// ---- RTF

// Gives the whole document, a band of it, or what is selected.
int32_t rtcCopyRTF(ObThis* s, uint32_t) {
  const auto body = [](RichText& t, std::optional<bool> selected, std::optional<Band> band) -> std::u16string {
    const bool of_selection = selected.value_or(!t.selection().empty());
    if (!of_selection && !band) return to_utf16(write_rtf(t.document(), Extent::part));
    if (band > footer) return {};  // the script's number is no band; without a band, this comparison is false

    const bool is_elsewhere = band.value_or(t.band()) != t.band();
    const bool has_selection = !t.selection().empty() && !is_elsewhere;
    if (of_selection && !has_selection) return {};
    Document part;
    if (of_selection) part.bands[Band::detail] = slice(t.paragraphs(), t.selection());
    else part.bands[Band::detail] = t.document().bands[*band];
    part.values = t.document().values;
    return to_utf16(write_rtf(part, Extent::part, /*with_page=*/false));
  };
  return text_method<Text>(s, body);
}

// Puts RTF in place of the selection. If a band is given and the selection is in another one, the RTF goes to the end
// of the given band. Answers the length of the new plain text.
int32_t rtcPasteRTF(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t, Text rtf, std::optional<Band> band) {
    const std::optional<Document> part = read_rtf(rtf, Extent::part, t.document().page);
    if (!part || band > footer) return -1;
    const Band before = t.band();
    const Place anchor = t.anchor();
    const Place caret = t.caret();
    const bool elsewhere = band && band != before;
    if (elsewhere) {
      t.enter(*band);
      const Place end = whole(t.paragraphs()).to;
      t.select(end, end);
    }
    const Place start = t.selection().from;
    t.insert(*part);
    const Range pasted{start, t.caret()};
    const Paragraphs added = slice(t.paragraphs(), pasted);  // before the old band is entered again
    if (elsewhere) {
      t.enter(before);
      t.select(anchor, caret);
    }
    t.fetch();  // new fields get the values of the row, which count for the length
    return int32_t(plain_text(added, whole(added), t.document().values).size());
  });
}

// ---- Formats

// A script may also give a number that stands for no style.
int32_t rtcGetText(ObThis* s, uint32_t) {
  return text_method<bool>(s, [](RichText& t, Emphasis mark) { return mark <= strikeout && t.style().has(mark); });
}

int32_t rtcSetTextStyle(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, bool b, bool u, bool sub, bool sup, bool i, bool struck) {
    t.change_style([&](Style& style) {
      uint8_t mark = bold;
      for (const bool on : {b, u, sub, sup, i, struck}) {  // in the order of Emphasis
        style.set(Emphasis(mark), on);
        ++mark;
      }
    });
    return 1;
  });
}

int32_t rtcGetTextColor(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) { return t.style().color.number(); });
}

int32_t rtcSetTextColor(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, int32_t color) {
    if (color < 0) return -1;
    t.change_style([&](Style& style) { style.color = draw::Color::from_number(FN_ResolveColor(color).number()); });
    return 1;
  });
}

int32_t rtcGetAlignment(ObThis* s, uint32_t) {
  const auto body = [s](RichText& t) { return chosen(s, uint16_t(t.format().align), ids::type::alignment); };
  return text_method(s, body, chosen(s, 0, ids::type::alignment));
}

int32_t rtcSetAlignment(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, draw::Align align) {
    if (align > draw::Align::right) return -1;
    t.change_format([&](Format& format) { format.align = align; });
    return 1;
  });
}

// Scripts know three spacings: 100, 150 and 200 per cent are 0, 1 and 2. A file may have any other spacing, for which
// scripts get the nearest of the three.
int32_t rtcGetSpacing(ObThis* s, uint32_t) {
  const auto body = [s](RichText& t) {
    const int32_t nearest = std::clamp((t.format().spacing - 100 + 25) / 50, 0, 2);
    return chosen(s, uint16_t(nearest), ids::type::spacing);
  };
  return text_method(s, body, chosen(s, 0, ids::type::spacing));
}

int32_t rtcSetSpacing(ObThis* s, uint32_t) {
  enum class Spacing : uint16_t { single, one_and_a_half, twice };
  return text_method<int16_t>(s, [](RichText& t, Spacing spacing) {
    if (spacing > Spacing::twice) return -1;
    t.change_format([&](Format& format) { format.spacing = 100 + 50 * int32_t(spacing); });
    return 1;
  });
}

int32_t rtcGetParagraphSetting(ObThis* s, uint32_t) {
  const auto body = [](RichText& t, Indent which) { return mils_of_twips(t.format().*member_for(which)); };
  return text_method<int32_t>(s, body);
}

int32_t rtcSetParagraphSetting(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Indent which, int32_t mils) {
    constexpr int32_t most = mils_of_twips(longest_length);
    const int32_t least = which == Indent::first ? -most : 0;
    if (mils < least || mils > most) return -1;
    t.change_format([&](Format& format) { format.*member_for(which) = twips_of_mils(mils); });
    return 1;
  });
}

}  // namespace kx
