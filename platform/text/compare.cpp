// Dictionary order. A collator of ICU, the Unicode library, knows how a language sorts. Most Latin texts are compared
// without the collator, which is much faster: by a table that was made by asking the collator once.
#include <unicode/ucol.h>
#include <unicode/uset.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <numeric>
#include <stdexcept>

#include "platform/text/icu.h"
#include "platform/text/locale.h"
#include "platform/text/sort_key.h"
#include "platform/text/text.h"
#include "platform/text/weight.h"

namespace kx {
namespace {

struct CloseCollator {
  void operator()(UCollator* collator) const { KX_ICU(ucol_close)(collator); }
};
struct CloseSet {
  void operator()(USet* set) const { KX_ICU(uset_close)(set); }
};
using Collator = std::unique_ptr<UCollator, CloseCollator>;

UCollationResult compare(const UCollator* collator, std::u16string_view a, std::u16string_view b) {
  return KX_ICU(ucol_strcoll)(collator, a.data(), int32_t(a.size()), b.data(), int32_t(b.size()));
}

Collator open_collator(const std::string& language, UCollationStrength strength) {
  UErrorCode status = U_ZERO_ERROR;
  Collator collator(KX_ICU(ucol_open)(language.c_str(), &status));
  // Some languages pass over punctuation, but texts that differ in it must not be equal.
  KX_ICU(ucol_setAttribute)(collator.get(), UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, &status);
  if (U_FAILURE(status)) throw std::runtime_error("no collation data: " + std::string(KX_ICU(u_errorName)(status)));
  KX_ICU(ucol_setStrength)(collator.get(), strength);
  return collator;
}

// The table has the characters below this one: ASCII, and Latin letters with accents.
constexpr char16_t latin_end = 0x180;

struct Language {
  explicit Language(const std::string& name)
      : full(open_collator(name, UCOL_TERTIARY)), nocase(open_collator(name, UCOL_SECONDARY)) {
    rank_letters(open_collator(name, UCOL_PRIMARY).get());
    lower_first = compare(full.get(), u"a", u"A") == UCOL_LESS ? -1 : 1;
  }

  Collator full;
  Collator nocase;
  // The table has the place of each character in the order. It is the same place for all cases and accents of a letter,
  // and 0 for a character that can't be judged alone: it has no weight, counts as two letters, or the language sorts it
  // together with the character before it, as Danish does with "aa".
  uint8_t rank[latin_end] = {};
  int lower_first;  // -1 when "a" comes before "A", else 1

 private:
  void rank_letters(const UCollator* primary);
  void drop_joined(const UCollator* collator);
};

void Language::rank_letters(const UCollator* primary) {
  char16_t order[128];
  std::iota(order, std::end(order), u'\0');
  auto ask = [&](const char16_t& a, const char16_t& b) { return compare(primary, {&a, 1}, {&b, 1}); };
  auto less = [&](const char16_t& a, const char16_t& b) { return ask(a, b) == UCOL_LESS; };

  // Characters that the language doesn't tell apart get one place, and characters that it passes over keep 0.
  std::stable_sort(order, std::end(order), less);
  uint8_t place = 1;
  for (int i = 0; i < 128; ++i) {
    char16_t c = order[i];
    if (i > 0 && less(order[i - 1], c)) ++place;
    const bool counts = compare(primary, {&c, 1}, u"") != UCOL_EQUAL;
    if (counts) rank[c] = place;
  }

  // If two ASCII characters have one place, but aren't the two cases of a letter, only the collator knows how they
  // differ.
  for (char16_t a = 0; a < 128; ++a) {
    for (char16_t b = 0; b < a; ++b) {
      const bool is_one_letter = to_lower(a) == to_lower(b);
      if (rank[a] == 0 || rank[a] != rank[b] || is_one_letter) continue;
      rank[a] = 0;
      rank[b] = 0;
    }
  }

  // Letters with accents have the place of the plain letter.
  for (char16_t c = 128; c < latin_end; ++c) {
    const char16_t* plain = std::lower_bound(order, std::end(order), c, less);
    if (plain != std::end(order) && ask(*plain, c) == UCOL_EQUAL) rank[c] = rank[*plain];
  }
  drop_joined(primary);
}

// Takes away the rank of characters that this language sorts together with the character before them.
void Language::drop_joined(const UCollator* collator) {
  UErrorCode status = U_ZERO_ERROR;
  // The set has what the language adds to the common order. In the common order, no Latin character is sorted together
  // with the one before it.
  std::unique_ptr<USet, CloseSet> own(KX_ICU(ucol_getTailoredSet)(collator, &status));
  if (U_FAILURE(status)) throw std::runtime_error("no collation data: " + std::string(KX_ICU(u_errorName)(status)));
  const int32_t count = KX_ICU(uset_getItemCount)(own.get());
  for (int32_t i = 0; i < count; ++i) {
    char16_t text[256];
    UChar32 first;
    UChar32 last;
    const int32_t size = KX_ICU(uset_getItem)(own.get(), i, &first, &last, text, std::size(text), &status);
    const int32_t end = std::min<int32_t>(size, std::size(text));
    // An item is a text that sorts as a whole, or a range of single characters, for which `size` is 0.
    for (int32_t at = 1; at < end; ++at) {
      if (text[at] < latin_end) rank[text[at]] = 0;
    }
  }
}

// ---- The language in use. A language that was replaced stays alive, since another thread may be comparing with it.

std::atomic<const Language*> current{nullptr};

std::string user_language() {
  const std::string language = user_country("LC_COLLATE");
  if (language.empty()) return "root";
  return language;
}

// Makes a language the one in use; "" is the user's language. Without `replace`, this is done only if no other thread
// has been quicker.
const Language& load_language(std::string name, bool replace) {
  static std::mutex mutex;
  static auto& all = *new std::vector<std::unique_ptr<Language>>;  // threads may still compare while the process ends
  std::lock_guard lock(mutex);
  if (!replace && current) return *current;
  if (name.empty()) name = user_language();
  all.push_back(std::make_unique<Language>(name));
  current.store(all.back().get(), std::memory_order_release);
  return *all.back();
}

const Language& language() {
  const Language* known = current.load(std::memory_order_acquire);
  if (known) return *known;
  return load_language("", /*replace=*/false);
}

// ---- The way past the collator

constexpr int undecided = 2;  // the answer when only the collator knows; other answers are -1, 0 and 1

// Compares by the ranks of characters, from `at` on, where the texts begin to differ. `lower_first` is the language's,
// or 0 when case doesn't count.
int compare_latin(const Language& language, std::u16string_view a, std::u16string_view b, size_t at, int lower_first) {
  auto rank = [&](char16_t c) { return c < latin_end ? language.rank[c] : 0; };
  // What follows a character may change its place: a combining accent, the second half of a "ch". Such characters have
  // no rank.
  auto stands_alone = [&](std::u16string_view text) { return at + 1 >= text.size() || rank(text[at + 1]); };
  int by_case = 0;  // above 0 when `a` has the small letter where the texts first differ in case
  const size_t common = std::min(a.size(), b.size());
  for (; at < common; ++at) {
    const char16_t c = a[at];
    const char16_t d = b[at];
    const int rank_a = rank(c);
    const int rank_b = rank(d);
    if (!rank_a || !rank_b) return undecided;
    if (rank_a != rank_b) {
      if (!stands_alone(a) || !stands_alone(b)) return undecided;
      return rank_a < rank_b ? -1 : 1;
    }
    if (c != d && (c | d) >= 128) return undecided;  // one of them has an accent, and accents count before case
    if (by_case == 0) by_case = c - d;               // small letters have the higher codes
  }

  // The longer text begins with the other one, and comes later unless its rest has no weight.
  if (a.size() != b.size()) {
    const char16_t next = a.size() > at ? a[at] : b[at];
    if (!rank(next)) return undecided;
    if (a.size() < b.size()) return -1;
    return 1;
  }

  if (by_case == 0) return 0;
  if (by_case > 0) return lower_first;
  return -lower_first;
}

}  // namespace

// The part of compare_text for texts whose first difference, at `at`, doesn't decide the order at once. It stays a
// function of its own, so that the quick part is small enough for sorting.
[[gnu::noinline]] static int compare_rest(std::u16string_view a, std::u16string_view b, size_t at) {
  if (at == a.size() && at == b.size()) return 0;
  const Language& known = language();
  const int result = compare_latin(known, a, b, at, known.lower_first);
  if (result != undecided) return result;
  return compare(known.full.get(), a, b);
}

// Mostly the first characters that differ have different ranks, and these decide the order. When lists are sorted, this
// case takes most of the time, so it is written out here.
int compare_text(std::u16string_view a, std::u16string_view b) {
  const size_t at = common_prefix(a, b);
  const Language* known = current.load(std::memory_order_acquire);
  if (!known || at == a.size() || at == b.size()) return compare_rest(a, b, at);
  const auto rank = [known](char16_t c) { return c < latin_end ? known->rank[c] : 0; };
  const int rank_a = rank(a[at]);
  const int rank_b = rank(b[at]);
  if (!rank_a || !rank_b || rank_a == rank_b) return compare_rest(a, b, at);

  // The characters after these two may change their places, as in compare_latin.
  const size_t next = at + 1;
  if (next < a.size() && !rank(a[next])) return compare_rest(a, b, at);
  if (next < b.size() && !rank(b[next])) return compare_rest(a, b, at);
  return rank_a < rank_b ? -1 : 1;
}

int compare_text_nocase(std::u16string_view a, std::u16string_view b) {
  size_t at = common_prefix(a, b);
  if (at == a.size() && at == b.size()) return 0;
  const Language& known = language();
  const int result = compare_latin(known, a, b, at, /*lower_first=*/0);
  if (result != undecided) return result;
  return compare(known.nocase.get(), a, b);
}

bool equal_text(std::u16string_view a, std::u16string_view b) {
  const Equality known = equality(a, b);
  if (known != Equality::undecided) return known == Equality::equal;
  return compare(language().full.get(), a, b) == UCOL_EQUAL;
}

void append_sort_key(std::u16string_view text, std::string& keys) {
  const char16_t* const units = text.empty() ? u"" : text.data();  // an empty view may have a null pointer
  // Answers the size of the key, even when there is less room.
  const auto write = [&](uint8_t* to, size_t room) {
    const UCollator* const collator = language().full.get();
    return size_t(KX_ICU(ucol_getSortKey)(collator, units, int32_t(text.size()), to, int32_t(room)));
  };

  // Most keys fit here. A longer one is made again, right at the end of `keys`.
  uint8_t usual[256];
  const size_t size = write(usual, sizeof usual);
  if (size <= sizeof usual) {
    keys.append(reinterpret_cast<const char*>(usual), size);
    return;
  }
  keys.resize(keys.size() + size);
  write(reinterpret_cast<uint8_t*>(keys.data() + keys.size() - size), size);
}

int compare_char(char16_t a, char16_t b) { return compare_text({&a, 1}, {&b, 1}); }

void set_text_language(std::string_view name) { load_language(std::string(name), /*replace=*/true); }

}  // namespace kx
