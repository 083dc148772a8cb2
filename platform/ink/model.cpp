#include "platform/ink/model.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "platform/text/characters.h"

extern "C" const std::byte kx_ink_model[], kx_ink_model_end[];

namespace kx::ink {
namespace {

// A file: the mark, then the parts in their order, little-endian. Weights are bytes with one scale for each layer.
constexpr char mark[8] = {'i', 'n', 'k', 'm', 'o', 'd', '0', '1'};

// Takes the parts off a file.
class Reader {
 public:
  explicit Reader(std::span<const std::byte> bytes) : bytes_(bytes) {}

  template <class T>
  void read(T* to, size_t count) {
    if (bytes_.size() < count * sizeof(T)) throw std::runtime_error("The model is too short");
    std::memcpy(to, bytes_.data(), count * sizeof(T));
    bytes_ = bytes_.subspan(count * sizeof(T));
  }
  template <class T>
  T read() {
    T value;
    read(&value, 1);
    return value;
  }

 private:
  std::span<const std::byte> bytes_;
};

template <class T>
void write(std::vector<std::byte>& to, const T* values, size_t count) {
  const auto* const first = reinterpret_cast<const std::byte*>(values);
  to.insert(to.end(), first, first + count * sizeof(T));
}

// `in` is the size of the layer before, which this one has to fit.
Layer read_layer(Reader& from, int32_t in) {
  Layer layer{.in = from.read<int32_t>(), .out = from.read<int32_t>(), .weights = {}, .bias = {}};
  const auto scale = from.read<float>();
  if (layer.in != in || layer.out < 1 || layer.out > 4096) throw std::runtime_error("The model is damaged");
  std::vector<int8_t> weights(size_t(layer.in) * size_t(layer.out));
  from.read(weights.data(), weights.size());
  for (const int8_t weight : weights) layer.weights.push_back(float(weight) * scale);
  layer.bias.resize(size_t(layer.out));
  from.read(layer.bias.data(), layer.bias.size());
  return layer;
}

// The largest weight becomes 127, and all others follow.
void write_layer(std::vector<std::byte>& to, const Layer& layer) {
  float scale = 1e-9f;
  for (const float weight : layer.weights) scale = std::max(scale, std::abs(weight) / 127);
  std::vector<int8_t> weights;
  for (const float weight : layer.weights) weights.push_back(int8_t(std::lround(weight / scale)));
  write(to, &layer.in, 1);
  write(to, &layer.out, 1);
  write(to, &scale, 1);
  write(to, weights.data(), weights.size());
  write(to, layer.bias.data(), layer.bias.size());
}

bool is_small(char c) { return c >= 'a' && c <= 'z'; }
bool is_capital(char c) { return c >= 'A' && c <= 'Z'; }

}  // namespace

Allowed allow(std::string_view these) {
  Allowed allowed;
  for (const char c : these) {
    const size_t at = characters.find(c);
    if (at != characters.npos) allowed.set(at);
  }
  return allowed;
}

size_t letter_number(char c) {
  if (is_small(c)) return size_t(c - 'a' + 1);
  if (is_capital(c)) return size_t(c - 'A' + 1);
  return 0;
}

size_t kind_number(char c) {
  if (c == ' ' || c == 0) return 0;
  if (is_small(c)) return 1;
  if (is_capital(c)) return 2;
  return is_digit(c) ? 3 : 4;
}

// Most cells of a shape are empty, and cost nothing.
std::vector<float> Layer::run(std::span<const float> x) const {
  std::vector<float> y = bias;
  for (size_t i = 0; i < x.size(); i++) {
    if (x[i] == 0) continue;
    const float* const row = &weights[i * y.size()];
    for (size_t o = 0; o < y.size(); o++) y[o] += x[i] * row[o];
  }
  return y;
}

// The net's answers become the logarithms of probabilities, none below -12.
Scores Model::judge(const Shape& shape) const {
  std::vector<float> x(shape.begin(), shape.end());
  for (const Layer& layer : net) {
    x = layer.run(x);
    if (&layer == &net.back()) continue;
    for (float& value : x) value = std::max(value, 0.f);
  }
  const float most = *std::ranges::max_element(x);
  float sum = 0;
  for (const float value : x) sum += std::exp(value - most);
  Scores scores;
  for (size_t c = 0; c < classes; c++) scores[c] = std::max(x[c] - most - std::log(sum), -12.f);
  return scores;
}

// How likely the character is behind this text: by the letters before it, and by the kinds of characters.
float Model::language(std::string_view before, char next) const {
  const auto back = [&](size_t count) { return before.size() >= count ? before[before.size() - count] : ' '; };
  // The three letters before it, as far as they belong to the same word.
  const size_t fourth = letter_number(next);
  const size_t third = letter_number(back(1));
  const size_t second = third ? letter_number(back(2)) : 0;
  const size_t first = second ? letter_number(back(3)) : 0;
  const size_t kind = kind_number(next);
  float score = kinds[kind_number(back(1)) * 5 + kind];
  if (third || fourth) {
    const size_t sequence = ((first * letter_count + second) * letter_count + third) * letter_count + fourth;
    score -= float(letters[sequence]) / 16;
  }
  if (kind == 3) score -= std::log(10.f);
  const bool is_common = std::string_view(".,-'?!:").find(next) != std::string_view::npos;
  if (kind == 4) score -= is_common ? 1.8f : 4.f;
  return score;
}

const Model& Model::own() {
  static const Model model = parse({kx_ink_model, kx_ink_model_end});
  return model;
}

// The sizes of all parts are checked, since they decide how much memory is taken.
Model Model::parse(std::span<const std::byte> bytes) {
  Reader from(bytes);
  char found[sizeof mark];
  from.read(found, sizeof found);
  if (!std::ranges::equal(found, mark)) throw std::runtime_error("This is no model");
  const auto count = from.read<int32_t>();
  if (count < 1 || count > 8) throw std::runtime_error("The model is damaged");
  Model model;
  int32_t in = std::tuple_size_v<Shape>;
  for (int32_t i = 0; i < count; i++) {
    model.net.push_back(read_layer(from, in));
    in = model.net.back().out;
  }
  if (in != int32_t(classes)) throw std::runtime_error("The model knows other characters");
  model.letters.resize(letter_count * letter_count * letter_count * letter_count);
  from.read(model.places.data(), model.places.size());
  from.read(model.letters.data(), model.letters.size());
  from.read(model.kinds.data(), model.kinds.size());
  return model;
}

std::vector<std::byte> Model::bytes() const {
  std::vector<std::byte> result;
  const auto count = int32_t(net.size());
  write(result, mark, sizeof mark);
  write(result, &count, 1);
  for (const Layer& layer : net) write_layer(result, layer);
  write(result, places.data(), places.size());
  write(result, letters.data(), letters.size());
  write(result, kinds.data(), kinds.size());
  return result;
}

}  // namespace kx::ink
