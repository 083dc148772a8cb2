// The columns and formulas of a store by their names. Loops name the same ones again and again, mostly in the same
// spelling, so those that were asked for last are found quicker than by a search in the definition.
#pragma once
#include <array>
#include <cstring>
#include <unordered_map>

#include "features/ravelin/definition/definition.h"
#include "features/ravelin/rows/rows.h"

namespace kx::ravelin {

// What a name is recognised by: its length, and its first and last four characters. Most names have no more than these,
// and comparing them takes less time than calling a function.
struct Spelling {
  Spelling() = default;
  // The name mustn't be empty. Four characters are read from either end, or two or one if the name is shorter.
  explicit Spelling(Text name) : size(name.size()) {
    if (size >= 4) read<uint64_t>(name);
    else if (size >= 2) read<uint32_t>(name);
    else read<uint16_t>(name);
  }
  bool operator==(const Spelling&) const = default;
  static constexpr size_t hashes = 128;  // so many that few columns share a hash
  // Multiplying mixes all bits into the highest ones, of which seven are the hash.
  size_t hash() const { return (first + last) * 0x9E3779B97F4A7C15 >> 57; }
  bool is_all() const { return size <= 8; }  // the name has no characters between `first` and `last`

  size_t size = 0;
  uint64_t first = 0;  // up to four characters at the beginning
  uint64_t last = 0;   // as many at the end

 private:
  // `Part` is a number as wide as the characters that are read at once.
  template <class Part>
  void read(Text name) {
    Part part;
    std::memcpy(&part, name.data(), sizeof part);
    first = part;
    std::memcpy(&part, name.data() + size - sizeof part / sizeof(char16_t), sizeof part);
    last = part;
  }
};

struct KnownName {
  Spelling spelling;
  const char16_t* name = nullptr;  // in KnownNames::all_
  int number = 0;                  // of the column or formula; 0: there is none
  const Column* cells = nullptr;   // only of a column
};

class KnownNames {
 public:
  [[gnu::always_inline]] const KnownName& find(Text name, const Definition& definition, const Rows& rows) {
    if (name.empty()) return nothing_;
    const Spelling spelling(name);
    const KnownName& recent = recent_[spelling.hash()];
    const bool same =
        recent.spelling == spelling && (spelling.is_all() || is_same(name, Text(recent.name, name.size())));
    return same ? recent : search(name, definition, rows);
  }
  void forget();  // to be called when the definition or the rows are replaced

 private:
  const KnownName& search(Text name, const Definition&, const Rows&);

  // Unlike NameHash it tells capitals from small letters. `is_transparent` allows to search for a Text without making a
  // string of it.
  struct ExactHash {
    using is_transparent = void;
    size_t operator()(Text name) const {
      size_t hash = name.size();
      for (const char16_t c : name) hash = hash * 31 + c;
      return hash;
    }
  };
  std::unordered_map<std::u16string, int, ExactHash, std::equal_to<>> all_;  // their numbers
  std::array<KnownName, Spelling::hashes> recent_{};                         // by Spelling::hash
  static const KnownName nothing_;
};

}  // namespace kx::ravelin
