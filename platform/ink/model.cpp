// Runs the net, and reads and writes the file of a model.
#include "platform/ink/model.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "platform/text/characters.h"

// The file letters.model, which embedded.S makes a part of this library.
extern "C" const std::byte kx_ink_model[], kx_ink_model_end[];

namespace kx::ink {
namespace {

// The file of a model has this mark, then the parts in the order of Model::bytes, little-endian. A weight is one byte,
// to be multiplied by the scale of its layer.
constexpr char mark[8] = {'i', 'n', 'k', 'm', 'o', 'd', '0', '1'};

// The kinds of characters, with their numbers in Model::kinds.
enum CharacterKind : size_t { other_kind, small_kind, capital_kind, digit_kind, sign_kind, kind_count };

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

// `in` is the number of outputs of the layer before. This layer must have the same number of inputs.
Layer read_layer(Reader& from, int32_t in) {
  Layer layer{.in = from.read<int32_t>(), .out = from.read<int32_t>(), .weights = {}, .bias = {}};
  const auto scale = from.read<float>();
  constexpr int32_t most_outputs = 4096;  // so that a damaged file can't ask for much memory
  if (layer.in != in || layer.out < 1 || layer.out > most_outputs) throw std::runtime_error("The model is damaged");
  std::vector<int8_t> weights(size_t(layer.in) * size_t(layer.out));
  from.read(weights.data(), weights.size());
  for (const int8_t weight : weights) layer.weights.push_back(float(weight) * scale);
  layer.bias.resize(size_t(layer.out));
  from.read(layer.bias.data(), layer.bias.size());
  return layer;
}

// Weights are scaled so that the largest one becomes 127, which a byte can hold.
void write_layer(std::vector<std::byte>& to, const Layer& layer) {
  float scale = 1e-9f;  // never 0, since weights are divided by it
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
  if (c == ' ' || c == 0) return other_kind;
  if (is_small(c)) return small_kind;
  if (is_capital(c)) return capital_kind;
  return is_digit(c) ? digit_kind : sign_kind;
}

// Adds each input to all outputs, with the input's weights. Most cells of a shape are empty: they add nothing and cost
// no time.
std::vector<float> Layer::run(std::span<const float> inputs) const {
  std::vector<float> outputs = bias;
  for (size_t i = 0; i < inputs.size(); i++) {
    if (inputs[i] == 0) continue;
    const float* const input_weights = &weights[i * outputs.size()];
    for (size_t o = 0; o < outputs.size(); o++) outputs[o] += inputs[i] * input_weights[o];
  }
  return outputs;
}

Scores Model::judge(const Shape& shape) const {
  std::vector<float> values(shape.begin(), shape.end());
  for (const Layer& layer : net) {
    values = layer.run(values);
    if (&layer == &net.back()) continue;
    for (float& value : values) value = std::max(value, 0.f);  // between layers, only positive values count
  }
  const float most = *std::ranges::max_element(values);  // subtracted from all values, so that exp() can't overflow
  float sum = 0;
  for (const float value : values) sum += std::exp(value - most);
  constexpr float least = -12;  // no character is ruled out by its shape alone
  Scores scores;
  for (size_t c = 0; c < classes; c++) scores[c] = std::max(values[c] - most - std::log(sum), least);
  return scores;
}

// The answer depends on the kind of `next` and that of the character before. For letters, the letters before count,
// too; for digits and signs, the share of `next` among all digits or signs.
float Model::language(std::string_view before, char next) const {
  // The last character of the text is back(1), the one before it back(2).
  const auto back = [&](size_t count) { return before.size() >= count ? before[before.size() - count] : ' '; };
  // `next` is the fourth letter. The three before it count as far as they belong to the same word.
  const size_t fourth = letter_number(next);
  const size_t third = letter_number(back(1));
  const size_t second = third ? letter_number(back(2)) : 0;
  const size_t first = second ? letter_number(back(3)) : 0;
  const size_t kind = kind_number(next);
  float score = kinds[kind_number(back(1)) * kind_count + kind];
  if (third || fourth) {
    const size_t sequence = ((first * letter_count + second) * letter_count + third) * letter_count + fourth;
    score -= float(letters[sequence]) / 16;  // stored as -16 times the logarithm, which a byte can hold
  }
  if (kind == digit_kind) score -= std::log(10.f);  // all ten digits are equally likely
  const bool is_common = std::string_view(".,-'?!:").find(next) != std::string_view::npos;
  if (kind == sign_kind) score -= is_common ? 1.8f : 4.f;  // a rough share: one in 6, or one in 55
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
  if (!std::ranges::equal(found, mark)) throw std::runtime_error("This isn't a model");
  const auto layer_count = from.read<int32_t>();
  if (layer_count < 1 || layer_count > 8) throw std::runtime_error("The model is damaged");
  Model model;
  int32_t in = std::tuple_size_v<Shape>;  // how many inputs the next layer has
  for (int32_t i = 0; i < layer_count; i++) {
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
  const auto layer_count = int32_t(net.size());
  write(result, mark, sizeof mark);
  write(result, &layer_count, 1);
  for (const Layer& layer : net) write_layer(result, layer);
  write(result, places.data(), places.size());
  write(result, letters.data(), letters.size());
  write(result, kinds.data(), kinds.size());
  return result;
}

}  // namespace kx::ink
