// Tells how well a model reads fonts that it wasn't trained with: measure MODEL FONT... If the environment variable
// SHOW is set, it also prints each line as it was read.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <numeric>

#include "platform/ink/line.h"
#include "tools/ink/glyphs.h"

namespace kx::ink {
namespace {

constexpr std::string_view lines[] = {"The quick brown fox jumps over the lazy dog",
                                      "Please call me back before noon",
                                      "Meeting moved to Thursday, 14:30",
                                      "Invoice 20461 paid in full",
                                      "12 Station Road, Oxford",
                                      "milk, bread, 6 eggs and butter",
                                      "Dr. Helen Marsh",
                                      "Total: 1,385.70",
                                      "Is the door locked?",
                                      "He said: wait for the next train!",
                                      "0171 496 0825",
                                      "Room 5B (second floor)",
                                      "size 42, colour blue",
                                      "k.novak@example.org",
                                      "Order 3 boxes of A4 paper",
                                      "Thank you for your help",
                                      "Peter and Zoe will arrive on 28/11",
                                      "The pump was replaced in June",
                                      "Serial XJ7-90Q",
                                      "water level ok, valve closed"};
constexpr std::string_view numbers[] = {"0171 496 0825", "20461", "1,385.70", "28.11.2026",
                                        "5907",          "-12.5", "60 34 18", "9,99"};
constexpr std::string_view digits = "0123456789";
enum Kind : size_t { other, small_letter, capital, digit, sign };  // what kind_number() answers
constexpr float distortion = 0.7f;  // how much a hand changes the font's letters; 0: not at all

// How many characters have to be changed, added or taken away to turn the found text into the wanted text. When the
// loop has done n characters of the wanted text, row[k] is this number for these n characters and the first k
// characters of the found text.
int faults(std::string_view wanted, std::string_view found) {
  std::vector<int> row(found.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (const char c : wanted) {
    int corner = row[0];  // what the last row had one place further left
    ++row[0];
    for (size_t k = 1; k < row.size(); k++) {
      const int cost = std::min({row[k] + 1, row[k - 1] + 1, corner + (c != found[k - 1])});
      corner = std::exchange(row[k], cost);
    }
  }
  return row.back();
}

// A part of a whole, in per cent.
struct Share {
  long part = 0;
  long all = 0;
  void add(long more, long of) {
    part += more;
    all += of;
  }
  double percent() const { return 100. * double(part) / double(std::max(all, 1L)); }
};

struct Figures {
  // Characters that were written alone and read rightly
  Share kinds[5];         // by their Kind, when any character may come
  Share narrowed_digits;  // when only digits may come

  // Wrong characters
  Share wrong;             // in lines
  Share numbers;           // in numbers, when any character may come
  Share narrowed_numbers;  // in numbers, when only the characters of numbers may come

  Share whole;         // lines without a fault
  double seconds = 0;  // for reading all lines
};

// Writes lines with a font's letters, as somebody's hand would.
class Writer {
 public:
  explicit Writer(const std::string& font) : glyphs_(read_outlines(font)) {}

  const std::vector<Glyph>& glyphs() const { return glyphs_; }

  // Letters stand unevenly, and the line rises or falls. What the font doesn't have becomes a blank.
  Strokes write(std::string_view text, std::mt19937& random) const {
    constexpr float size = 20;  // the height of an x, which is 1 in the outlines
    std::normal_distribution<float> normal;
    const Hand hand(random, distortion);
    const float fall = normal(random) * 0.02f;
    Strokes ink;
    float x = 0;
    for (const char c : text) {
      const auto glyph = std::ranges::find(glyphs_, c, &Glyph::character);
      if (glyph == glyphs_.end()) {
        x += 0.9f + 0.1f * normal(random);
        continue;
      }
      const float lower = x * fall + normal(random) * 0.05f;
      for (Stroke& stroke : hand.shake(glyph->strokes, random)) {
        for (Point& p : stroke) p = {(p.x + x) * size, (p.y + lower) * size};
        ink.push_back(std::move(stroke));
      }
      x += glyph->advance * hand.width + 0.12f + 0.05f * normal(random);
    }
    return ink;
  }

 private:
  std::vector<Glyph> glyphs_;
};

void read_characters(Figures& figures, const Model& model, const Writer& writer, std::mt19937& random) {
  for (int round = 0; round < 10; round++) {
    const Hand hand(random, distortion);
    for (const Glyph& glyph : writer.glyphs()) {
      const Strokes ink = hand.shake(glyph.strokes, random);
      const size_t kind = kind_number(glyph.character);
      const auto is_read_rightly = [&](const Allowed& allowed) {
        return read_character(model, ink, allowed, /*height_of_x=*/1).front().text[0] == glyph.character;
      };
      const Allowed any_character = Allowed().set();
      figures.kinds[kind].add(is_read_rightly(any_character), 1);
      if (kind == digit) figures.narrowed_digits.add(is_read_rightly(allow(digits)), 1);
    }
  }
}

// Reads whole lines, and also numbers, which are easier when only the characters of numbers are allowed.
void read_lines(Figures& figures, const Model& model, const Writer& writer, std::mt19937& random) {
  for (const std::string_view text : lines) {
    for (int round = 0; round < 2; round++) {
      const Strokes ink = writer.write(text, random);
      const auto start = std::chrono::steady_clock::now();
      const std::string found = text_of(read_line(model, ink, {}));
      figures.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
      const int wrong = faults(text, found);
      figures.wrong.add(wrong, long(text.size()));
      figures.whole.add(!wrong, 1);
      if (std::getenv("SHOW") && round == 0) std::printf("    %-45s %s\n", std::string(text).c_str(), found.c_str());
    }
  }
  Expected number;
  number.characters = allow("0123456789-.,");
  for (const std::string_view text : numbers) {
    for (int round = 0; round < 4; round++) {
      const Strokes ink = writer.write(text, random);
      figures.numbers.add(faults(text, text_of(read_line(model, ink, {}))), long(text.size()));
      figures.narrowed_numbers.add(faults(text, text_of(read_line(model, ink, number))), long(text.size()));
    }
  }
}

int run(int count, char** words) {
  if (count < 3) {
    std::fprintf(stderr, "measure MODEL FONT...\n");
    return 2;
  }
  std::ifstream in(words[1], std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(in), {}};
  const Model model = Model::parse(std::as_bytes(std::span(bytes)));
  std::mt19937 random(7);  // always the same hands, so that models can be compared
  Figures figures;
  for (int i = 2; i < count; i++) {
    const Writer writer(words[i]);
    const Share before = figures.wrong;
    read_characters(figures, model, writer, random);
    read_lines(figures, model, writer, random);
    const Share here{figures.wrong.part - before.part, figures.wrong.all - before.all};
    std::printf("%s: %.1f %% of the characters in lines wrong\n", words[i], here.percent());
  }
  std::printf(
      "alone, right: small letters %.1f %%, capitals %.1f %%, digits %.1f %% (narrowed %.1f %%), signs %.1f %%\n",
      figures.kinds[small_letter].percent(), figures.kinds[capital].percent(), figures.kinds[digit].percent(),
      figures.narrowed_digits.percent(), figures.kinds[sign].percent());
  std::printf("lines: %.1f %% of the characters wrong, %.0f %% without a fault, %.1f ms a line\n",
              figures.wrong.percent(), figures.whole.percent(), 1000 * figures.seconds / double(figures.whole.all));
  std::printf("numbers: %.1f %% of the characters wrong, narrowed %.1f %%\n", figures.numbers.percent(),
              figures.narrowed_numbers.percent());
  return 0;
}

}  // namespace
}  // namespace kx::ink

int main(int count, char** words) try { return kx::ink::run(count, words); } catch (const std::exception& e) {
  std::fprintf(stderr, "%s\n", e.what());
  return 1;
}
