// Files of other programs.
#include <gtest/gtest.h>

#include "features/ravelin/files/tables.h"

namespace kx::ravelin {
namespace {

// A file of dBASE III with one field and one record.
std::string dbase_file(char page, std::string text) {
  std::string bytes(66, '\0');
  bytes[0] = 3;
  bytes[4] = 1;
  bytes[8] = 65;
  bytes[10] = 11;
  bytes[29] = page;
  bytes.replace(32, 4, "NAME");
  bytes[43] = 'C';
  bytes[48] = 10;
  bytes[64] = '\r';
  bytes[65] = ' ';
  text.resize(10, ' ');
  return bytes + text + '\x1A';
}

TEST(DbaseFiles, SayInWhichCodePageTheirTextsAre) {
  const struct {
    int page;
    std::string text, expected;
  } cases[] = {{0x02, "M\x81ller", "Müller"},      {0x03, "M\xFCller", "Müller"},      {0x57, "Zo\xEB", "Zoë"},
               {0x65, "\x88\xA2\xA0\xAD", "Иван"}, {0x7A, "\xC1\xAA\xCD\xA8", "联通"},  // which could be UTF-8, too
               {0, "M\xC3\xBCller", "Müller"},     {0x02, "M\xC3\xBCller", "Müller"}};
  for (const auto& c : cases) {
    std::string read;
    read_dbase(dbase_file(char(c.page), c.text), [&](std::span<const Cell> cells) {
      read = to_utf8(cells[0].value_or(u""));
      return true;
    });
    EXPECT_EQ(read, c.expected) << c.page;
  }
  const auto ignore = [](std::span<const Cell>) { return true; };
  EXPECT_THROW(read_dbase(dbase_file(char(0xCB), "\xD2"), ignore), FileProblem);
}

}  // namespace
}  // namespace kx::ravelin
