// Random edits: the text is what a plain string would be, the layout follows, and undo finds the way back.
#include <gtest/gtest.h>

#include <random>

#include "features/richtext/formats/formats.h"
#include "features/richtext/richtext.h"

namespace kx::richtext {
namespace {

TEST(RichText, RandomEdits) {
  std::minstd_rand random(7);
  RichText text(nullptr);
  text.set_undo_depth(10'000);
  Flow& flow = text.flow();
  flow.set_room({.width = 150});
  text.set_value(u"long", u"a value that takes more than one line of the window\r\nand another");
  const auto plain = [&](Range range) { return plain_text(text.paragraphs(), range, text.document().values); };
  const auto rtf = [&] { return write_rtf(text.document(), Extent::part); };
  const std::string blank = rtf();

  for (int round = 0; round < 600; ++round) {
    const Place near{random() % text.paragraphs().size(), random() % 40};
    if (random() % 3) text.select(near, {near.paragraph + (random() % 8 == 0), near.offset + random() % 4});
    const Range selection = text.selection();
    const std::u16string before = plain({{}, selection.from}),
                         behind = plain({selection.to, whole(text.paragraphs()).to});
    std::u16string middle = text.selected_text();
    constexpr Text typed[] = {u"a", u"b", u" ", u"\r\n", u"😀", u"\t", u"several words\r\nin two paragraphs", u""};
    switch (random() % 8) {
      case 0: text.change_style([&](Style& style) { style.set(Emphasis(random() % 6), true); }); break;
      case 1: text.change_format([&](Format& format) { format.left = int32_t(random() % 3000); }); break;
      case 2: {
        const Text name = random() % 2 ? u"long" : u"empty";
        text.insert(make_field(name));
        middle = value_of(text.document().values, name);
        break;
      }
      default: text.type(middle = typed[random() % std::size(typed)]);
    }
    ASSERT_EQ(to_utf8(plain(whole(text.paragraphs()))), to_utf8(before + middle + behind)) << round;
    flow.reveal(text.caret(), 100);
    flow.fill(100);
    ASSERT_TRUE(flow.y_of(text.caret().paragraph, 100)) << round;
  }

  // The caret gets through every paragraph in both directions, and the lines leave nothing out.
  int32_t height = 0;
  for (size_t i = 0; i < text.paragraphs().size(); ++i) {
    const ShapeRef shape = flow.shape(i);
    size_t at = 0;
    for (size_t next; (next = shape->step(at, 1, false)) > at;) {
      ASSERT_EQ(shape->step(next, -1, false), at);
      at = next;
    }
    ASSERT_EQ(at, text.paragraphs()[i]->size());
    ASSERT_EQ(shape->line_end(shape->line_count() - 1), at);
    for (size_t line = 0; line < shape->line_count(); ++line) ASSERT_LE(shape->line_start(line), shape->line_end(line));
    flow.scroll_to({i, 0});
    ASSERT_EQ(flow.position(), height);
    height += shape->height();
  }
  EXPECT_EQ(flow.height(), height);

  const std::string last = rtf();
  EXPECT_EQ(write_rtf(read_rtf(last, Extent::part).value(), Extent::part), last);
  while (text.undo()) {}
  EXPECT_EQ(rtf(), blank);
  while (text.redo()) {}
  EXPECT_EQ(rtf(), last);
}

TEST(RichText, ALineEndsBehindAFieldThatShowsNothing) {
  RichText text(nullptr);
  text.insert(make_field(u"street"));
  text.type(u"\u2028City");
  const ShapeRef shape = text.flow().shape(0);
  ASSERT_EQ(shape->line_count(), 2u);
  EXPECT_EQ(shape->line_end(0), 1u);
}

}  // namespace
}  // namespace kx::richtext
