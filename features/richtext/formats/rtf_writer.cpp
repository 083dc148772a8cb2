// Writes RTF. Each paragraph and run says all about itself, so nothing depends on what a reader carries over.
#include <algorithm>

#include "features/richtext/formats/formats.h"

namespace kx::richtext {
namespace {

class Writer {
 public:
  explicit Writer(const Document& document) : document_(document) {}
  std::string write(Extent, bool with_page);

 private:
  void word(std::string_view name, int64_t number) {
    out_ += '\\';
    out_ += name;
    out_ += std::to_string(number);
  }
  void text(Text);
  void style(const Style&);
  void format(const Format&);
  void field(const Object&, const Style&);
  void picture(const Object&);
  void story(const Paragraphs&, Extent);
  void page(const PageSetup&);
  void tables();

  const Document& document_;
  std::string out_;
  std::vector<std::u16string> faces_;
  std::vector<draw::Color> colors_;
};

// A new entry is added to the table.
template <class T>
int64_t index_in(std::vector<T>& table, const T& entry) {
  const auto at = std::ranges::find(table, entry) - table.begin();
  if (size_t(at) == table.size()) table.push_back(entry);
  return at;
}

// Characters beyond ASCII are written as signed numbers of 16 bits, as RTF wants them, each with a "?" for readers that
// don't know \u.
void Writer::text(Text text) {
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t c = text[i];
    if (text.substr(i, 2) == u"\r\n") continue;  // the \n is written as the end of the line
    if (c == u'\t') {
      out_ += "\\tab ";
    } else if (c == line_break || c == u'\r' || c == u'\n') {
      out_ += "\\line ";
    } else if (c == u'\\' || c == u'{' || c == u'}') {
      out_ += {'\\', char(c)};
    } else if (c >= u' ' && c < 0x7F) {
      out_ += char(c);
    } else {
      word("u", int16_t(c));
      out_ += '?';
    }
  }
}

// What \plain sets anyway needn't be said.
void Writer::style(const Style& style) {
  constexpr const char* marks[] = {"\\b", "\\ul", "\\sub", "\\super", "\\i", "\\strike"};  // in the order of Emphasis
  word("plain\\f", index_in(faces_, style.face));
  word("fs", style.half_points);
  if (style.color != draw::Color()) word("cf", index_in(colors_, style.color) + 1);  // 0 is the reader's own colour
  for (uint8_t mark = bold; mark <= strikeout; ++mark)
    if (style.has(Emphasis(mark))) out_ += marks[mark];
  out_ += ' ';
}

// What \pard sets anyway needn't be said.
void Writer::format(const Format& format) {
  constexpr const char* alignments[] = {"\\pard\\ql", "\\pard\\qc", "\\pard\\qr"};
  out_ += alignments[int(format.align)];
  if (format.first) word("fi", format.first);
  if (format.left) word("li", format.left);
  if (format.right) word("ri", format.right);
  if (format.gap) word("sa", format.gap);
  if (format.spacing != 100) {
    // From per cent of a line to 240ths, in which RTF counts with \slmult1. Adding 50 rounds to the nearest.
    word("sl", (format.spacing * 240 + 50) / 100);
    word("slmult", 1);
  }
  constexpr const char* tabs[] = {"", "\\tqc", "\\tqr", "\\tqdec"};  // in the order of TabAlign
  for (const auto& [at, align] : format.tab_stops) {
    out_ += tabs[int(align)];
    word("tx", at);
  }
  if (format.new_page) out_ += "\\pagebb";
}

// In other programs an empty field shows its name, since some hide the paragraph of a field that has nothing.
void Writer::field(const Object& field, const Style& look) {
  const bool has_blank = field.name.find(u' ') != Text::npos;
  std::u16string instruction = u"MERGEFIELD " + field.name;
  if (has_blank) instruction = u"MERGEFIELD \"" + field.name + u'"';
  std::u16string shown(value_of(document_.values, field.name));
  if (same_name(field.name, page_field)) {
    instruction = u"PAGE";
    shown = u"1";
  } else if (same_name(field.name, pages_field)) {
    instruction = u"NUMPAGES";
    shown = u"1";
  } else if (shown.empty()) {
    shown = u'«' + field.name + u'»';
  }
  out_ += "{\\field{\\*\\fldinst ";
  text(instruction);
  out_ += "}{\\fldrslt";
  style(look);
  text(shown);
  out_ += "}}";
}

void Writer::picture(const Object& picture) {
  out_ += picture.is_jpeg() ? "{\\pict\\jpegblip" : "{\\pict\\pngblip";
  word("picw", picture.image->size().width);
  word("pich", picture.image->size().height);
  word("picwgoal", picture.size.width);
  word("pichgoal", picture.size.height);
  constexpr char digits[] = "0123456789abcdef";
  for (size_t i = 0; i < picture.file.size(); ++i) {
    if (i % 64 == 0) out_ += "\r\n";  // so that no line is very long
    const auto byte = uint8_t(picture.file[i]);
    out_ += {digits[byte >> 4], digits[byte & 15]};
  }
  out_ += '}';
}

// Each run is a group: LibreOffice takes raised text for the number of a footnote until its group ends.
void Writer::story(const Paragraphs& all, Extent extent) {
  for (const ParagraphRef& paragraph : all) {
    format(paragraph->format);
    Style outside_groups = paragraph->end_style;
    outside_groups.set(superscript, /*on=*/false);
    style(outside_groups);
    paragraph->each_run(0, paragraph->size(), [&](size_t start, size_t end, const Run& run) {
      out_ += '{';
      style(run.style);
      if (!run.object) text(Text(paragraph->text).substr(start, end - start));
      else if (run.object->is_field()) field(*run.object, run.style);
      else picture(*run.object);
      out_ += '}';
    });
    const bool is_last = &paragraph == &all.back();
    if (extent == Extent::file || !is_last) out_ += "\\par\r\n";
  }
}

void Writer::page(const PageSetup& page) {
  if (page.paper) {
    word("paperw", page.paper->width);
    word("paperh", page.paper->height);
    if (page.paper->width > page.paper->height) out_ += "\\landscape";
  }
  word("margl", page.left);
  word("margr", page.right);
  word("margt", page.top);
  word("margb", page.bottom);
  out_ += "\r\n";
}

// Colour 0 is the reader's own.
void Writer::tables() {
  out_ += "{\\fonttbl";
  for (size_t i = 0; i < faces_.size(); ++i) {
    out_ += '{';
    word("f", int64_t(i));
    out_ += "\\fnil ";
    text(faces_[i]);
    out_ += ";}";
  }
  out_ += "}{\\colortbl;";
  for (const draw::Color color : colors_) {
    word("red", color.red);
    word("green", color.green);
    word("blue", color.blue);
    out_ += ';';
  }
  out_ += "}\r\n";
}

// The tables of fonts and colours stand in front, but are complete only once all text is written.
std::string Writer::write(Extent extent, bool with_page) {
  if (with_page) page(document_.page);
  for (const Band band : {header, footer}) {
    if (is_blank(document_.bands[band])) continue;
    out_ += band == header ? "{\\header" : "{\\footer";
    story(document_.bands[band], Extent::file);  // read_rtf expects that last \par here, also in a part of a text
    out_ += '}';
  }
  story(document_.bands[detail], extent);
  const std::string body = std::move(out_);
  out_ = "{\\rtf1\\ansi\\ansicpg1252\\deff0";
  tables();
  return out_ + body + '}';
}

}  // namespace

std::string write_rtf(const Document& document, Extent extent, bool with_page) {
  return Writer(document).write(extent, with_page);
}

}  // namespace kx::richtext
