// Comparison of values of one type, and of whole arrays and structures.
#include <algorithm>

#include "runtime/values/internal.h"

namespace kx {
namespace {

// How far a comparison of two arrays or two structures has come. Scripts can nest them so deep that a function which
// calls itself would run out of stack. So a list of levels is kept, with the innermost pair last.
struct Level {
  const ScriptArray* arrays[2] = {};
  OB_OBJECT_BASE* objects[2] = {};
  uint32_t next = 0;
  uint32_t count = 0;

  OBDATA item(int side, uint32_t i) const {
    if (objects[side]) return ob_get_field(objects[side], i);
    return node_borrowed(*arrays[side]->at(i));
  }
};

enum class Outcome { equal, different, null };

Outcome outcome_of(bool equal) { return equal ? Outcome::equal : Outcome::different; }

// Compares two values. Arrays and structures get a level in the list, and count as equal until that level is compared.
Outcome compare(const OBDATA& a, const OBDATA& b, std::vector<Level>& levels);

Outcome enter(const ScriptArray* a, const ScriptArray* b, std::vector<Level>& levels) {
  if (!a || !b) return outcome_of(a == b);
  if (a->count != b->count) return Outcome::different;
  levels.push_back({{a, b}, {}, 0, a->count});
  return Outcome::equal;
}

Outcome enter(OB_OBJECT_BASE* a, OB_OBJECT_BASE* b, std::vector<Level>& levels) {
  if (!a || !b) return outcome_of(a == b);
  if (a->getNumFields() != b->getNumFields()) return Outcome::different;
  levels.push_back({{}, {a, b}, 0, a->getNumFields()});
  return Outcome::equal;
}

Outcome compare(const OBDATA& a, const OBDATA& b, std::vector<Level>& levels) {
  if (a.is_null() || b.is_null()) return Outcome::null;
  if (a.is_array() != b.is_array()) return Outcome::different;
  if (a.is_array()) return enter(a.array, b.array, levels);
  if (a.is_object() && b.is_object()) {
    if (is_structure(a) || is_structure(b)) return enter(a.object, b.object, levels);
    return outcome_of(a.object == b.object);
  }
  // Values of enumerations are equal when their numbers are.
  const bool same_kind = a.is_class() && b.is_class() && a.is_enumerated() == b.is_enumerated();
  if (same_kind) return outcome_of(a.u == b.u);
  if (a.type != b.type) return Outcome::different;
  if (a.type == type_string) return outcome_of(equal_text(text_of(a), text_of(b)));
  return outcome_of(compare_values(a, b) == 0);
}

// Compares what the levels still hold, until something differs, or a null sets `null`.
bool finish(Outcome outcome, std::vector<Level>& levels, bool& null) {
  while (outcome == Outcome::equal && !levels.empty()) {
    Level& level = levels.back();
    if (level.next == level.count) {
      levels.pop_back();
      continue;
    }
    const uint32_t i = level.next;
    ++level.next;
    outcome = compare(level.item(0, i), level.item(1, i), levels);
  }
  if (outcome == Outcome::null) null = true;
  return outcome == Outcome::equal;
}

// Negative when `a` is the earlier day. For that each day gets a number, 32 for each month, which is quicker to find
// than the number of days between the two. An empty date has day 0, and counts as the first of the month.
int compare_days(const DateTime& a, const DateTime& b) {
  const auto number = [](const DateTime& value) {
    constexpr int first_of_1900 = 1;  // stands in for a missing date
    if (!value.has_date()) return first_of_1900;
    const int month = value.year * 12 + std::min<int>(value.month, 11);
    return month * 32 + std::max<int>(value.day, 1);
  };
  return number(a) - number(b);
}

}  // namespace

int compare_values(const OBDATA& a, const OBDATA& b) {
  switch (a.type) {
    case type_real: return sign_of(a.real(), b.real());
    case type_double: return sign_of(a.d, b.d);
    case type_decimal: return dec_compare(decimal_of(a), decimal_of(b));
    case type_string: return compare_text(text_of(a), text_of(b));
    case type_character: return compare_char(char16_t(a.u), char16_t(b.u));
    case type_blob: {
      const auto x = bytes_of(a);
      const auto y = bytes_of(b);
      return sign_of(std::string_view(reinterpret_cast<const char*>(x.data()), x.size()),
                     std::string_view(reinterpret_cast<const char*>(y.data()), y.size()));
    }
    case type_date: return compare_days(date_of(a), date_of(b));
    case type_time: return time_diff_seconds(date_of(a), date_of(b));
    case type_datetime: {
      const int days = compare_days(date_of(a), date_of(b));
      if (days) return days;
      return time_diff_seconds(date_of(a), date_of(b));
    }
    case type_integer:
    case type_long:
    case type_longlong:
    case type_uint:
    case type_ulong: return sign_of(ot_get_longlong_value(a), ot_get_longlong_value(b));
    default: return sign_of(a.u, b.u);
  }
}

bool ot_is_value_eq(ObThis*, const OBDATA& a, const OBDATA& b, bool& null) {
  std::vector<Level> levels;
  return finish(compare(a, b, levels), levels, null);
}
bool ot_is_array_eq(ObThis*, const ScriptArray* a, const ScriptArray* b, bool& null) {
  std::vector<Level> levels;
  return finish(enter(a, b, levels), levels, null);
}
bool ot_is_struct_eq(ObThis*, OB_OBJECT_BASE* a, OB_OBJECT_BASE* b, bool& null) {
  std::vector<Level> levels;
  return finish(enter(a, b, levels), levels, null);
}

}  // namespace kx
