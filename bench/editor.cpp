// From a key to its pixels in a megabyte of text, beside the same in a text of one page.
#include "platform/toolkit/text/editor.h"

#include "bench/bench.h"

using namespace kx;

namespace {

constexpr size_t count = 200;
constexpr ui::Size view{600, 400};

struct Typist {
  // Each pass adds 71 letters and the separator until the size is reached, so the text ends with a
  // whole sentence. With a line break that makes 73 units, and 1,048,576 / 73 gives the 14,000
  // paragraphs; with a space it all stays one paragraph to wrap.
  Typist(size_t size, std::u16string_view between) {
    std::u16string text;
    while (text.size() < size)
      text.append(u"The quick brown fox jumps over the lazy dog, and then it does so again.") += between;
    editor.configure({.multiline = true, .wrap = true, .view = view});
    editor.set_text(text);
  }

  void press(std::initializer_list<uint8_t> keys) {
    // Every round starts from the middle, so an edit has half of the text behind it.
    editor.select(editor.text().size() / 2, editor.text().size() / 2);
    editor.reveal_caret();
    for (size_t i = 0; i < count; ++i) {
      // The keys take turns. As count is even, a letter or Enter is followed by its backspace and
      // each round ends with the text it began with.
      const uint8_t key = keys.begin()[i % keys.size()];
      if (!editor.key({key})) editor.type(key);
      keep(editor.extent().lines + editor.caret().x);
      draw::Canvas canvas = surface.canvas();
      // The damage is taken after the key has acted, and the clip confines both the fill and the
      // paint to it.
      const draw::Canvas::Clipped clipped(canvas, editor.take_damage());
      canvas.fill({0, 0, view.width, view.height}, draw::Color::hex(0xFFFFFF));
      editor.paint(canvas, {});
    }
  }

  ui::TextEditor editor;
  draw::Surface surface{view};
};

void measure(const char* what, std::u16string_view between, std::initializer_list<uint8_t> keys) {
  Typist large(1 << 20, between), small(2000, u"\r\n");
  compare(
      what, count, [&] { large.press(keys); }, "one page", [&] { small.press(keys); });
}

}  // namespace

int main() {
  measure("a letter, 14,000 paragraphs", u"\r\n", {'x', ui::key_back});
  measure("Enter, 14,000 paragraphs", u"\r\n", {ui::key_enter, ui::key_back});
  measure("a page down, 14,000 paragraphs", u"\r\n", {ui::key_page_down});
  measure("a letter, one paragraph", u" ", {'x', ui::key_back});
}
