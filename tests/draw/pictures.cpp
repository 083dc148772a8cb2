// Picture files. Those in pictures/ were written by other programs, and each ends with the same picture of 14 x 10:
// red and green above, blue and white (or nothing) below.
#include <gtest/gtest.h>

#include "platform/draw/stock.h"
#include "platform/file/whole_file.h"
#include "tests/places.h"

namespace kx::draw {
namespace {

std::vector<uint8_t> file(const std::string& name) {
  const std::string bytes = read_whole_file(KX_SOURCE "/tests/draw/pictures/" + name).value();
  return {bytes.begin(), bytes.end()};
}

struct Sample {
  const char* name;
  size_t frames = 1;
  bool transparent = false;
};
constexpr Sample samples[] = {{"24.bmp"},
                              {"16.bmp"},
                              {"4.bmp"},
                              {"packed.bmp"},
                              {"oldest.bmp"},
                              {"alpha.bmp", 1, true},
                              {"alpha.png", 1, true},
                              {"photo.jpg"},
                              {"interlaced.gif"},
                              {"moving.gif", 3},
                              {"clip.avi", 3},
                              {"mask.ico", 1, true},
                              {"pointer.cur", 1, true}};

bool near(Color a, Color b) {
  return std::abs(a.red - b.red) + std::abs(a.green - b.green) + std::abs(a.blue - b.blue) < 40 && a.alpha == b.alpha;
}

TEST(Pictures, EveryFormatGivesTheSamePixels) {
  for (const auto& [name, frames, has_hole] : samples) {
    SCOPED_TRACE(name);
    const ImageRef image = Image::decode(file(name));
    ASSERT_TRUE(image);
    ASSERT_EQ(image->size(), (Size{14, 10}));
    ASSERT_EQ(image->frames(), frames);
    EXPECT_TRUE(frames == 1 || image->delay(1) == 50);
    const Color quarters[2][2] = {{Color::hex(0xFF0000), Color::hex(0x00FF00)},
                                  {Color::hex(0x0000FF), has_hole ? transparent : Color::hex(0xFFFFFF)}};
    for (int y = 0; y < 10; ++y)
      for (int x = 0; x < 14; ++x)
        ASSERT_TRUE(near(image->pixel({x, y}, frames - 1), quarters[y / 5][x / 7])) << x << ", " << y;
  }
  EXPECT_EQ(Image::decode(file("pointer.cur"))->hot_spot(), (Point{3, 4}));
}

TEST(Pictures, WhatIsCutShortOrTooLargeIsRefused) {
  for (const auto& [name, frames, has_hole] : samples) {
    const std::vector<uint8_t> whole = file(name);
    // The last bytes are marks of the end; a file that ends between frames is a shorter one.
    for (size_t length = 0; length + 6 < whole.size(); ++length) {
      const ImageRef image = Image::decode(std::vector(whole.begin(), whole.begin() + ptrdiff_t(length)));
      ASSERT_TRUE(!image || image->frames() < frames) << name << " of " << length << " bytes";
    }
    EXPECT_FALSE(Image::decode(whole, int64_t(frames) * 140 - 1)) << name;
  }
}

TEST(Pictures, EveryStockNameIsDrawnSharplyAtBothScales) {
  ASSERT_EQ(stock_picture_names().size(), 466u);
  Surface missing({16, 16});
  missing.canvas().ring({2, 2, 12, 12}, Color::hex(0x8B929C), 2);
  for (const std::u16string& name : stock_picture_names())
    ASSERT_NE(stock_picture(name)->png(), missing.image()->png()) << std::string(name.begin(), name.end());

  Surface doubled({16, 16}, 2), large({32, 32});
  doubled.canvas().image(*stock_picture(u"save!"), {0, 0, 16, 16});
  large.canvas().image(*stock_picture(u"save!"), {0, 0, 32, 32});
  EXPECT_EQ(doubled.image()->png(), large.image()->png());
}

}  // namespace
}  // namespace kx::draw
