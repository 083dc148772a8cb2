// How a line is read. Neighbouring strokes, one to five, form a group, which is looked at as if it were a character. A
// first search finds the likeliest way through these groups by shape alone, which tells where the baseline runs and how
// tall an x is. A second search also asks how each character sits on the baseline, how far apart characters stand, and
// which letters follow each other. All these witnesses give logarithms of probabilities, which are added up to the
// score of a reading.
#include "platform/ink/line.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace kx::ink {
namespace {

// How much each witness counts, found by trial on lines in the fonts that taught the model.
constexpr float shape_weight = 0.5f;
constexpr float place_weight = 0.35f;
constexpr float language_weight = 0.6f;
constexpr float per_character = -1.35f;  // added for each character
// In heights of an x. Ink that is smaller, such as a dot, isn't enlarged to the size of a letter.
constexpr float smallest_letter = 0.5f;
// Also in heights of an x, each with the width of the doubtful range around it (`blur`).
constexpr float overlap_cut = 0.08f;  // strokes that overlap by more than this belong together
constexpr float cut_blur = 0.06f;
constexpr float word_gap = 0.4f;  // the gap between words, beyond the usual gap between letters
constexpr float gap_blur = 0.07f;
constexpr float hopeless = 9;         // a reading this far behind the best is dropped
constexpr size_t most_strokes = 5;    // of a character
constexpr size_t most_kept = 40;      // readings of the strokes up to some place
constexpr size_t most_readings = 10;  // of a whole line or word

// The logarithm of a probability. The probability is nearly 1 for x far above 0, a half for 0, and nearly 0 for x far
// below 0.
float logistic(float x) { return -std::log1p(std::exp(-std::max(x, -30.f))); }

// The value that would be at that place if all values were sorted.
template <class T>
T& value_at_rank(std::vector<T>& values, size_t place) {
  std::ranges::nth_element(values, values.begin() + ptrdiff_t(place));
  return values[place];
}

// The line on which the characters stand.
struct Ruler {
  float unit;   // the height of an x
  float base;   // where the baseline is at x = 0
  float slope;  // how much the baseline falls on the way to the right
};

struct Group {  // neighbouring strokes that may be one character
  Box box;
  Scores shape;  // how likely the group is each of the `characters`; after these: no character
};

struct GroupPlace {  // a group that was read as a character: the strokes from `first` to `first + more`
  size_t first;
  size_t more;
};

// A reading of the strokes up to some place.
struct Path {
  std::string text;
  float score = 0;
  std::vector<GroupPlace> characters;  // only the first search fills this
  std::vector<size_t> words;           // the strokes with which words begin, except the first word
};

bool by_score(const Path& a, const Path& b) { return a.score > b.score; }

// The strokes of one line, and what is known of them. find_ruler() comes first; then read() can read any part of the
// line.
class LineReader {
 public:
  LineReader(const Model& model, const Strokes& strokes, const Allowed& allowed) : model_(model), allowed_(allowed) {
    for (const Stroke& stroke : strokes) {
      if (!stroke.empty()) strokes_.push_back(stroke);
    }
    std::ranges::stable_sort(strokes_, {}, [](const Stroke& stroke) { return box_of(stroke).middle().x; });
    for (const Stroke& stroke : strokes_) boxes_.push_back(box_of(stroke));
    measure_gaps();
  }

  size_t size() const { return strokes_.size(); }

  // Finds out from a rough reading by shape alone how tall an x is, where the line runs, and how far apart letters
  // stand.
  void find_ruler() {
    std::vector<float> heights;
    for (const Box& box : boxes_) heights.push_back(std::max(box.height(), box.width() / 2));
    // A first guess at the height of an x. It is never 0, since other values are divided by it.
    const float unit = std::max(value_at_rank(heights, heights.size() * 6 / 10) * 0.8f, 1e-3f);
    group(unit);
    const Path rough = search(unit);
    ruler_ = settle(rough, unit);
    // A line with few gaps of its own needs these.
    std::vector<float> gaps{0.1f * ruler_.unit, 0.2f * ruler_.unit, 0.3f * ruler_.unit};
    for (const GroupPlace place : rough.characters) {
      if (place.first) gaps.push_back(gaps_[place.first]);
    }
    usual_gap_ = std::clamp(value_at_rank(gaps, gaps.size() / 2), 0.f, ruler_.unit);
    group(ruler_.unit);  // once more, now that the unit is known: small ink is judged by it
  }

  // Readings of the strokes from `from` up to `to`, without that one. The likeliest reading comes first.
  std::vector<Path> read(size_t from, size_t to, bool blanks) const {
    Steps steps(to + 1);
    steps[from].paths.push_back({});  // where nothing has been read yet
    for (size_t i = from; i < to; i++) {
      keep_the_best(steps[i]);
      extend(steps, from, i, to, blanks);
    }
    std::vector<Path> result;
    std::ranges::sort(steps[to].paths, by_score);
    for (Path& path : steps[to].paths) {
      const auto same = [&](const Path& other) { return other.text == path.text; };
      if (result.size() < most_readings && std::ranges::none_of(result, same)) result.push_back(std::move(path));
    }
    return result;
  }

 private:
  // What may have been read before some stroke.
  struct Step {
    std::vector<Path> paths;  // the readings that end before this stroke
    float best = -1e30f;      // the score of the best reading
  };
  using Steps = std::vector<Step>;

  // Finds the free space left of each stroke. It is negative where ink overlaps.
  void measure_gaps() {
    std::vector<float> left(boxes_.size() + 1, 1e9f);  // the left end of this stroke and all after it
    for (size_t i = boxes_.size(); i-- > 0;) left[i] = std::min(left[i + 1], boxes_[i].left);
    float right = -1e9f;
    for (size_t i = 0; i < boxes_.size(); i++) {
      gaps_.push_back(left[i] - right);
      right = std::max(right, boxes_[i].right);
    }
  }

  // Judges all neighbouring strokes that may be one character.
  void group(float unit) {
    groups_.assign(size(), {});
    for (size_t i = 0; i < size(); i++) {
      Box box;
      for (size_t count = 1; count <= most_strokes && i + count <= size(); count++) {
        box.add(boxes_[i + count - 1]);
        if (count > 1 && box.width() > 3 * unit) break;  // too wide for a character
        groups_[i].push_back(
            {box, model_.judge(shape_of(std::span(strokes_).subspan(i, count), unit * smallest_letter))});
      }
    }
  }

  // How well the group would sit on the line if it were this character, compared with where the character usually has
  // its top and bottom.
  float fit(const Group& group, size_t character, const Ruler& ruler) const {
    const Model::Place& place = model_.places[character];
    const float base = ruler.base + ruler.slope * group.box.middle().x;
    const float top = (base - group.box.top) / ruler.unit - place.top;
    const float bottom = (base - group.box.bottom) / ruler.unit - place.bottom;
    const float off = place_weight * (top * top + bottom * bottom) / (place.spread * place.spread);
    // A character that can stand nearly anywhere gains less if its place fits. No character is ruled out by its place.
    return std::max(-off - 0.85f * std::log(place.spread), -5.f);
  }

  // How likely a stroke belongs to the same character as the one before it, or begins another character.
  float joined(size_t stroke, float unit) const { return logistic(-(gaps_[stroke] / unit + overlap_cut) / cut_blur); }
  float parted(size_t stroke, float unit) const { return logistic((gaps_[stroke] / unit + overlap_cut) / cut_blur); }

  // The likeliest way through the groups, by shape alone.
  Path search(float unit) const {
    // best[i]: the likeliest way through the strokes before stroke i.
    std::vector<Path> best(size() + 1, Path{.text = {}, .score = -1e30f, .characters = {}, .words = {}});
    best[0].score = 0;
    for (size_t i = 0; i < size(); i++) {
      const float cut = i ? parted(i, unit) : 0;  // how likely a character begins here
      float inside = 0;                           // how likely the further strokes belong to it
      for (size_t more = 0; more < groups_[i].size(); more++) {
        if (more) inside += joined(i + more, unit);
        float shape = -1e9f;
        for (size_t c = 0; c < no_character; c++) {
          if (allowed_[c]) shape = std::max(shape, groups_[i][more].shape[c]);
        }
        const float score = best[i].score + cut + inside + per_character + shape_weight * shape;
        Path& next = best[i + more + 1];
        if (score <= next.score) continue;
        next = best[i];
        next.score = score;
        next.characters.push_back({i, more});
      }
    }
    return best.back();
  }

  // How likely the characters of this path are if the ruler is right.
  float agreement(const Path& path, const Ruler& ruler) const {
    float score = 0;
    for (const GroupPlace place : path.characters) {
      const Group& group = groups_[place.first][place.more];
      float sum = 1e-6f;  // never 0, since 0 has no logarithm
      for (size_t c = 0; c < no_character; c++) {
        // Less likely shapes would add hardly anything.
        if (allowed_[c] && group.shape[c] > -5) sum += std::exp(group.shape[c] + fit(group, c, ruler));
      }
      score += std::log(sum);
    }
    return score;
  }

  // The ruler on which these shapes would most likely stand. It is sought first in a raster, then in ever smaller
  // steps.
  Ruler settle(const Path& path, float unit) const {
    Box all;
    for (const Box& box : boxes_) all.add(box);
    Ruler best{unit, all.bottom, 0};
    float best_score = -1e30f;
    const auto attempt = [&](const Ruler& ruler) {
      const float score = agreement(path, ruler);
      if (score <= best_score) return;
      best_score = score;
      best = ruler;
    };
    // An x takes `part` of the ink's height, and the baseline lies `raised` above the ink's bottom.
    const float height = std::max(all.height(), 1e-3f);
    for (float part = 0.2f; part <= 1.01f; part *= 1.12f) {
      for (float raised = 0; raised <= 0.6f; raised += 0.05f) attempt({part * height, all.bottom - raised * height, 0});
    }
    const float length = std::max(all.width(), 4 * height);
    for (const float step : {0.5f, 0.25f, 0.12f}) {
      const Ruler from = best;
      for (const float taller : {-0.2f, 0.f, 0.2f}) {
        for (const float lower : {-0.3f, 0.f, 0.3f}) {
          for (const float steeper : {-1.f, -0.5f, 0.f, 0.5f, 1.f}) {
            const float slope = steeper * step * from.unit / length;  // a turn around the middle of the ink
            attempt({from.unit * (1 + taller * step), from.base + lower * step * from.unit - slope * all.middle().x,
                     from.slope + slope});
          }
        }
      }
    }
    return best;
  }

  // How a text can go on depends only on its last three letters. So of all readings that end alike, the best one is
  // enough.
  static void keep_the_best(Step& step) {
    const auto tail = [](const Path& path) {
      return std::string_view(path.text).substr(path.text.size() - std::min<size_t>(3, path.text.size()));
    };
    std::ranges::sort(step.paths, by_score);
    std::vector<Path> kept;
    for (Path& path : step.paths) {
      if (kept.size() == most_kept || path.score < step.paths.front().score - hopeless) break;
      const auto ends_alike = [&](const Path& other) { return tail(other) == tail(path); };
      if (std::ranges::none_of(kept, ends_alike)) kept.push_back(path);
    }
    step.paths = std::move(kept);
  }

  // The characters that a group most likely is, by shape and place.
  std::vector<std::pair<float, char>> candidates(const Group& group) const {
    std::vector<std::pair<float, char>> result;
    for (size_t c = 0; c < no_character; c++) {
      if (!allowed_[c]) continue;
      result.emplace_back(per_character + shape_weight * group.shape[c] + fit(group, c, ruler_), characters[c]);
    }
    const size_t few = std::min<size_t>(8, result.size());
    std::ranges::partial_sort(result, result.begin() + ptrdiff_t(few), std::greater<>());
    result.resize(few);
    return result;
  }

  // Extends the readings that end before stroke `i` by each character that may begin there, with and without a blank.
  void extend(Steps& steps, size_t from, size_t i, size_t to, bool blanks) const {
    const bool inner = i > from;
    const float cut = inner ? parted(i, ruler_.unit) : 0;  // how likely a character begins here
    float inside = 0;                                      // how likely the further strokes belong to it
    // Above 0 if the gap before the stroke is rather a gap between words.
    const float wide = ((gaps_[i] - usual_gap_) / ruler_.unit - word_gap) / gap_blur;
    const bool may_part = blanks && inner && wide >= -5;  // below -5, a blank is out of the question
    for (size_t more = 0; more < groups_[i].size() && i + more < to; more++) {
      if (more) inside += joined(i + more, ruler_.unit);
      Step& next = steps[i + more + 1];
      for (const auto& [likely, character] : candidates(groups_[i][more])) {
        for (const Path& path : steps[i].paths) {
          const float score = path.score + cut + inside + likely;
          const float together = inner && blanks ? logistic(-wide) : 0;
          add(next, path, character, score + together + language_weight * model_.language(path.text, character));
          if (!may_part) continue;
          const float apart = model_.language(path.text, ' ') + model_.language(" ", character);
          add(next, path, character, score + logistic(wide) + language_weight * apart, /*word=*/i);
        }
      }
    }
  }

  // Adds the path with one more character, unless the new path is hopeless. If the character begins a new word, `word`
  // is the first stroke of that word.
  static void add(Step& step, const Path& path, char character, float score, size_t word = 0) {
    if (score < step.best - hopeless) return;
    step.best = std::max(step.best, score);
    Path next = path;
    next.score = score;
    if (word) {
      next.text += ' ';
      next.words.push_back(word);
    }
    next.text += character;
    step.paths.push_back(std::move(next));
  }

  const Model& model_;
  const Allowed allowed_;
  Strokes strokes_;  // from left to right
  std::vector<Box> boxes_;
  std::vector<float> gaps_;
  std::vector<std::vector<Group>> groups_;  // groups_[i][n]: the strokes from i to i + n
  Ruler ruler_{};
  float usual_gap_ = 0;
};

// Each word is read once more by itself, which shows what else the word may be.
Line words_of(const LineReader& reader, const Path& path) {
  Line line;
  size_t from = 0;  // the stroke with which the word begins
  size_t at = 0;    // where the word begins in the text
  for (size_t i = 0; i <= path.words.size(); i++) {
    const size_t to = i < path.words.size() ? path.words[i] : reader.size();
    const size_t end = std::min(path.text.find(' ', at), path.text.size());
    Word word{path.text.substr(at, end - at), {}};
    for (const Path& other : reader.read(from, to, /*blanks=*/false)) {
      if (other.text != word.text) word.others.push_back(other.text);
    }
    line.push_back(std::move(word));
    from = to;
    at = end + 1;
  }
  return line;
}

}  // namespace

std::vector<Guess> read_character(const Model& model, const Strokes& strokes, const Allowed& allowed,
                                  float height_of_x) {
  if (std::ranges::all_of(strokes, &Stroke::empty)) return {};
  const Scores scores = model.judge(shape_of(strokes, height_of_x * smallest_letter));
  std::vector<Guess> guesses;
  for (size_t c = 0; c < no_character; c++) {
    if (!allowed[c]) continue;
    guesses.push_back({std::string(1, characters[c]), scores[c] + model.language("", characters[c])});
  }
  std::ranges::stable_sort(guesses, std::greater<>(), &Guess::score);
  return guesses;
}

Line read_line(const Model& model, const Strokes& strokes, const Expected& expected) {
  LineReader reader(model, strokes, expected.characters);
  if (!reader.size() || expected.characters.none()) return {};
  reader.find_ruler();
  const std::vector<Path> readings = reader.read(0, reader.size(), expected.blanks);
  if (readings.empty()) return {};
  auto chosen = readings.begin();
  if (expected.fits) {
    const auto fitting = std::ranges::find_if(readings, expected.fits, &Path::text);
    if (fitting != readings.end()) chosen = fitting;
  }
  return words_of(reader, *chosen);
}

std::string text_of(const Line& line) {
  std::string text;
  for (const Word& word : line) {
    if (!text.empty()) text += ' ';
    text += word.text;
  }
  return text;
}

}  // namespace kx::ink
