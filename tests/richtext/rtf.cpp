// RTF as others write it, and as nobody should.
#include <gtest/gtest.h>

#include "features/richtext/formats/formats.h"
#include "platform/file/whole_file.h"
#include "tests/places.h"

namespace kx::richtext {
namespace {

std::string text_of(const Document& document, Band band = detail) {
  return to_utf8(plain_text(document.bands[band], whole(document.bands[band]), document.values));
}

std::string repeated(std::string_view part, size_t times) {
  std::string all;
  while (times--) all += part;
  return all;
}

TEST(Rtf, ReadsWhatLibreOfficeWrites) {
  const auto read = read_rtf(read_whole_file(KX_SOURCE "/tests/richtext/libreoffice.rtf").value(), Extent::file);
  ASSERT_TRUE(read);
  // What we write of it must say the same.
  for (const Document& document : {*read, read_rtf(write_rtf(*read, Extent::file), Extent::file).value()}) {
    EXPECT_EQ(text_of(document), "Grüße Привет 😀\r\nDear Ann\r\n 1.\tfirst\r\na\tb\r\nend");
    const Paragraph &first = *document.bands[detail][0], &second = *document.bands[detail][1];
    EXPECT_EQ(first.style_at(0), (Style{u"Courier New", 28, {200, 0, 0}, 1 << bold}));
    EXPECT_FALSE(first.style_at(6).has(bold));
    EXPECT_EQ(first.format, (Format{.align = draw::Align::center, .spacing = 150}));
    ASSERT_EQ(second.size(), 7u);
    EXPECT_EQ(second.object_at(5)->name, u"name");
    EXPECT_NEAR(second.object_at(6)->size.width, 1440, 15);
    EXPECT_EQ(second.object_at(6)->image->pixel({0, 0}), (draw::Color{255, 0, 0}));
    EXPECT_TRUE(find_field(document.bands[footer], {}, true, page_field));
    EXPECT_EQ(document.page.paper, (draw::Size{12240, 15840}));
  }
}

TEST(Rtf, GapsBetweenParagraphsAddUp) {
  const auto read = read_rtf(std::string_view(R"({\rtf1\pard\sb80\sa100 a\par\pard\sb60 b\par})"), Extent::file);
  for (const Document& document : {read.value(), read_rtf(write_rtf(*read, Extent::file), Extent::file).value()}) {
    ASSERT_EQ(document.bands[detail].size(), 2u);
    EXPECT_EQ(document.bands[detail][0]->format.gap, 160);
    EXPECT_EQ(document.bands[detail][1]->format.gap, 0);
  }
}

TEST(Rtf, Texts) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(a\{\\\}\~\'e9\'80\emdash b)", "a{\\}\u00A0é€—b"},
      {R"({\fonttbl{\f1\fcharset204 A;}{\f2\fcharset128 B;}}{\f1\'c4}{\f2\'82\'a0}\'c4)", "ДあÄ"},
      {R"(\mac\'8a)", "ä"},
      {R"(\u8364?a{\uc2\u8364\'80xb}\u-10179?\u-8704?\uc0\u65 c)", "€a€b😀Ac"},
      {R"(a{\*\unknown b{c}\bin3 }}}}{\info d}\unknown12 e{\v f})", "ae"},
      {R"({\field{\*\fldinst HYPERLINK "x"}{\fldrslt link}})", "link"},
      {R"(a{\field{\*\fldinst{HYPERLINK "x"}}{\*\fldrslt{ b}}}c)", "a bc"},
      {R"({\field{\*\fldinst MERGEFIELD a}{\*\fldrslt 1}})", "1"},
      {R"(A\cell\pard\itap2 b\nestcell\pard\itap2 c\nestcell{\*\nesttableprops\trowd\nestrow}{\nonesttables\par}d\nestcell)"
       R"({\*\nesttableprops\nestrow}\pard\itap1\cell E\cell\cell\row F\cell G\cell\row)",
       "A\r\nb\tc\r\nd\r\nE\t\r\nF\tG"},
      {R"({\field{\*\fldinst { MERGEFIELD "a b" \\* X}}{\fldrslt 1}}{\field{\*\fldinst MERGEFIELD "A B"}})", "11"},
      {R"(a{\pict\wmetafile8 0100}\par\par)", "a\r\n"},
  };
  for (const auto& [rtf, text] : cases) {
    const auto read = read_rtf("{\\rtf1 " + std::string(rtf) + "}", Extent::file);
    EXPECT_EQ(read ? text_of(*read) : "refused", text) << rtf;
  }
}

TEST(Rtf, RefusesWhatIsDamagedOrTooLarge) {
  const std::string field = R"({\field{\*\fldinst MERGEFIELD a})";
  const std::string cases[] = {
      "{open",
      "\\bin9 short",
      "\\bin-1 ",
      "\\'x1",
      "{\\pict\\pngblip 89504e47}",
      repeated("{", 256) + repeated("}", 256),
      "{\\colortbl" + repeated(";", 20'000) + "}",
      field + "{\\fldrslt " + repeated("x", 20'000) + "}}" + repeated(field + "}", 1000),
  };
  for (const std::string& rtf : cases)
    EXPECT_FALSE(read_rtf("{\\rtf1 " + rtf + "}", Extent::file)) << rtf.substr(0, 40);
  EXPECT_FALSE(read_rtf(std::string_view("plain"), Extent::file));
}

TEST(Html, NothingInADocumentBecomesMarkup) {
  const auto read = read_rtf(uR"({\rtf1{\fonttbl{\f0 x'"><script>;}}<script>})", Extent::file);
  EXPECT_EQ(write_html(read.value(), u"<script>", u"utf-8").find(u"<script"), Text::npos);
}

}  // namespace
}  // namespace kx::richtext
