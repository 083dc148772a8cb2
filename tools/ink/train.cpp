// Makes the model of the reader of handwriting: train MODEL [MILLIONS OF SAMPLES] <fonts.txt
// The same fonts, compiler and samples make the same file.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "tools/ink/glyphs.h"

namespace kx::ink {
namespace {

// ---- The texts

// How often letters follow each other: sequences of four, and pairs of kinds such as digit and small letter.
struct Counts {
  static constexpr size_t n = Model::letter_count;
  std::vector<double> sequences = std::vector<double>(n * n * n * n);
  std::array<double, 25> kinds{};  // for each of the five kinds, how often each kind follows it

  // `is_prose`: the file has running texts; else it is a list of words.
  void read(const std::string& path, double weight, bool is_prose) {
    std::ifstream in(path);
    if (!in) throw std::runtime_error("There is no text " + path);
    for (std::string line; std::getline(in, line);) {
      const bool has_apostrophe = line.find('\'') != line.npos;
      if (line == "%") continue;                  // between two texts
      if (has_apostrophe && !is_prose) continue;  // the dictionary also has each word with 's
      count(line + ' ', weight, is_prose);
    }
  }

 private:
  // Letters have the numbers 1 to 26. Any other character is 0 and ends a word. Each character is counted with the
  // three before it, of which those that belong to an earlier word are 0.
  void count(const std::string& line, double weight, bool is_prose) {
    size_t first = 0;
    size_t second = 0;
    size_t third = 0;
    char last = ' ';
    for (const char c : line) {
      const bool is_second_blank = c == ' ' && last == ' ';
      if (uint8_t(c) > 126 || is_second_blank) continue;
      const size_t letter = letter_number(c);
      const bool ends_word = !letter && third;
      if (letter || ends_word) sequences[((first * n + second) * n + third) * n + letter] += weight;
      if (is_prose) kinds[kind_number(last) * 5 + kind_number(c)]++;
      first = letter ? second : 0;
      second = letter ? third : 0;
      third = letter;
      last = c;
    }
  }
};

// The share of the sequence's last letter among all letters that come after the same letters. For rare sequences,
// `shorter` counts more, which is the share after one letter less.
double share(const std::vector<double>& counts, size_t sequence, double shorter, double trust) {
  double all = 0;
  for (size_t letter = 0; letter < Model::letter_count; letter++) {
    all += counts[sequence - sequence % Model::letter_count + letter];
  }
  return (counts[sequence] + trust * shorter) / (all + trust);
}

// The dictionary tells which sequences there are, and running texts tell how often they come.
void learn_language(Model& model) {
  constexpr size_t n = Model::letter_count;
  Counts counts;
  counts.read("/usr/share/dict/american-english", 0.3, /*is_prose=*/false);
  std::vector<std::string> texts;
  for (const auto& entry : std::filesystem::directory_iterator("/usr/share/games/fortunes")) {
    const std::filesystem::path& path = entry.path();
    const bool drawings = path.filename().string().find("art") != std::string::npos;
    if (entry.is_regular_file() && !path.has_extension() && !drawings) texts.push_back(path);
  }
  std::ranges::sort(texts);
  for (const std::string& text : texts) counts.read(text, 1, /*is_prose=*/true);

  const std::vector<double>& four = counts.sequences;
  // The same for shorter sequences: a remainder of `i` is the number of the sequence without its first letters.
  std::vector<double> one(n), two(n * n), three(n * n * n);
  for (size_t i = 0; i < four.size(); i++) {
    three[i % three.size()] += four[i];
    two[i % two.size()] += four[i];
    one[i % n] += four[i];
  }
  for (size_t i = 0; i < four.size(); i++) {
    const double of_one = share(one, i % n, 1. / n, 30);
    const double of_two = share(two, i % two.size(), of_one, 30);
    const double of_four = share(four, i, share(three, i % three.size(), of_two, 20), 10);
    // The model has -16 times the logarithm, which fits into a byte.
    model.letters.push_back(uint8_t(std::min(255L, std::lround(-16 * std::log(of_four)))));
  }
  for (size_t k = 0; k < 25; k++) {
    double all = 0;
    for (size_t next = 0; next < 5; next++) all += counts.kinds[k - k % 5 + next];
    // The five kinds share a part of the probability equally. It is larger after a blank, since notes begin more words
    // with digits than prose does.
    const bool behind_blank = k < 5;
    const double shared = behind_blank ? 0.2 : 0.01;
    model.kinds[k] = float(std::log((1 - shared) * counts.kinds[k] / all + shared / 5));
  }
}

// ---- The shapes

// Has the forms of all characters, and makes as many different samples of them as the caller wants.
class Teacher {
 public:
  // `line` is PATH [CHARACTERS TO LEAVE OUT]; a-z leaves out the small letters.
  void add(const std::string& line) {
    const size_t gap = line.find(' ');
    std::string without;
    if (gap != line.npos) without = line.substr(gap + 1);
    const bool no_small = without.find("a-z") != without.npos;
    std::vector<Glyph> font = glyphs_of(line.substr(0, gap));
    std::erase_if(font, [&](const Glyph& glyph) {
      return without.find(glyph.character) != without.npos || (no_small && kind_number(glyph.character) == 1);
    });
    fonts_.push_back(std::move(font));
    for (const Glyph& glyph : fonts_.back()) forms_[characters.find(glyph.character)].push_back(&glyph);
  }

  // Where a character usually stands on the line, and how much that differs. Places are measured upwards from the
  // baseline, but strokes downwards.
  Model::Place place_of(size_t character) const {
    double top = 0;
    double bottom = 0;
    double square = 0;
    const auto count = double(forms_[character].size());
    for (const Glyph* form : forms_[character]) {
      Box box;
      for (const Stroke& stroke : form->strokes) box.add(box_of(stroke));
      top -= box.top / count;
      bottom -= box.bottom / count;
      square += (box.top * box.top + box.bottom * box.bottom) / count;
    }
    const double spread = std::sqrt(std::max(0., square - top * top - bottom * bottom) / 2);
    return {float(top), float(bottom), float(std::hypot(spread, 0.17))};  // hands differ more than fonts
  }

  struct Sample {
    size_t truth;
    Shape shape;
  };
  // A character as some hand writes it. Five times as often as any one character comes ink that is no character.
  Sample next() {
    const float distortion = std::uniform_real_distribution<float>(0.2f, 1.6f)(random);
    const Hand hand(random, distortion);
    const size_t truth = std::min(any(classes + 4), no_character);
    Strokes ink;
    if (truth < no_character) ink = hand.shake(forms_[truth][any(forms_[truth].size())]->strokes, random);
    else ink = neighbours(hand);
    // Shapes are scaled to one size. But in two thirds of the samples small ink stays small, as dots do when notes are
    // read.
    const float smallest = any(3) ? 0.5f : 0.f;
    return {truth, shape_of(ink, smallest)};
  }

  std::mt19937 random{1};

 private:
  size_t any(size_t count) { return size_t(random() % count); }

  // Makes ink that is no character: two characters side by side, whole or in part.
  Strokes neighbours(const Hand& hand) {
    const std::vector<Glyph>& font = fonts_[any(fonts_.size())];
    const Glyph& left = font[any(font.size())];
    const Glyph& right = font[any(font.size())];
    Strokes ink = hand.shake(left.strokes, random);
    for (Stroke& stroke : hand.shake(right.strokes, random)) {
      for (Point& p : stroke) p.x += left.advance * hand.width;
      ink.push_back(std::move(stroke));
    }
    if (left.strokes.size() > 1 && any(3) == 0) ink.erase(ink.begin());
    else if (right.strokes.size() > 1 && any(3) == 0) ink.pop_back();
    return ink;
  }

  std::vector<std::vector<Glyph>> fonts_;
  std::array<std::vector<const Glyph*>, no_character> forms_;
};

// Steepest descent on one sample at a time. Most inputs are zero, and cost no time.
void learn(std::vector<Layer>& net, const Teacher::Sample& sample, float rate) {
  std::vector<std::vector<float>> x{{sample.shape.begin(), sample.shape.end()}};
  for (const Layer& layer : net) {
    x.push_back(layer.run(x.back()));
    if (&layer == &net.back()) continue;
    for (float& value : x.back()) value = std::max(value, 0.f);
  }

  // How far the answer is from the truth, for each character.
  std::vector<float> slope = x.back();
  const float most = *std::ranges::max_element(slope);
  float sum = 0;
  for (float& value : slope) {
    value = std::exp(value - most);
    sum += value;
  }
  for (float& value : slope) value /= sum;
  slope[sample.truth] -= 1;

  // From the last layer to the first, each weight moves a little against its part in the error.
  for (size_t n = net.size(); n-- > 0;) {
    Layer& layer = net[n];
    std::vector<float> before(x[n].size());
    for (size_t i = 0; i < before.size(); i++) {
      if (x[n][i] == 0) continue;
      float* const weights = &layer.weights[i * slope.size()];
      const float step = rate * x[n][i];
      for (size_t o = 0; o < slope.size(); o++) {
        before[i] += weights[o] * slope[o];
        weights[o] -= step * slope[o];
      }
    }
    for (size_t o = 0; o < slope.size(); o++) layer.bias[o] -= rate * slope[o];
    slope = std::move(before);
  }
}

// Makes three layers with random weights, from which learning begins.
void make_net(Model& model, std::mt19937& random) {
  int32_t in = std::tuple_size_v<Shape>;
  for (const int32_t out : {256, 128, int32_t(classes)}) {
    Layer layer{in, out, {}, std::vector<float>(size_t(out))};
    std::normal_distribution<float> normal(0, std::sqrt(2.f / float(in)));
    for (int32_t i = 0; i < in * out; i++) layer.weights.push_back(normal(random));
    model.net.push_back(std::move(layer));
    in = out;
  }
}

int run(int count, char** words) {
  if (count < 2) {
    std::fprintf(stderr, "train MODEL [MILLIONS OF SAMPLES] <fonts.txt\n");
    return 2;
  }
  const double millions = count > 2 ? std::atof(words[2]) : 3;
  const long samples = long(millions * 1e6);
  Teacher teacher;
  for (std::string line; std::getline(std::cin, line);) {
    if (!line.empty() && line[0] != '#') teacher.add(line);
  }
  Model model;
  learn_language(model);
  for (size_t c = 0; c < no_character; c++) model.places[c] = teacher.place_of(c);
  make_net(model, teacher.random);
  int right = 0;
  for (long k = 1; k <= samples; k++) {
    const Teacher::Sample sample = teacher.next();
    if (k % 50 == 0) {
      const Scores scores = model.judge(sample.shape);
      right += size_t(std::ranges::max_element(scores) - scores.begin()) == sample.truth;
    }
    learn(model.net, sample, 0.01f * float(1 - 0.98 * double(k) / double(samples)));
    if (k % 500000 == 0) {
      std::fprintf(stderr, "%ld: %.1f %%\n", k, right / 100.);  // percent of the 10,000 samples that were judged
      right = 0;
    }
  }
  const std::vector<std::byte> bytes = model.bytes();
  std::ofstream out(words[1], std::ios::binary);
  if (!out.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size())).flush()) {
    throw std::runtime_error(std::string("Can't write ") + words[1]);
  }
  return 0;
}

}  // namespace
}  // namespace kx::ink

int main(int count, char** words) try { return kx::ink::run(count, words); } catch (const std::exception& e) {
  std::fprintf(stderr, "%s\n", e.what());
  return 1;
}
