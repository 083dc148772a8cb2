// An operator `like` for the embedded database. SQLite's own `like` takes "Ö" and "ö" for different letters, so that a
// search for "özdemir" would pass over Özdemir.
#include "platform/db/sqlite/sqlite.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

using View = std::u16string_view;

View text_of(sqlite3_value* value) {
  const void* text = sqlite3_value_text16(value);  // must come first: the number of bytes is that of the converted text
  return {static_cast<const char16_t*>(text), size_t(sqlite3_value_bytes16(value)) / 2};
}

size_t length_of_character(View text) { return text.size() > 1 && begins_pair(text[0]) ? 2 : 1; }

// Whether the text fits the pattern, in which % stands for any characters and _ for one. At first a % takes no
// characters. Where text and pattern differ after it, the last % takes one character more, and the comparison begins
// again after this %.
bool is_like(View text, View pattern, View escape) {
  std::optional<View> pattern_behind_percent;  // none before the first %
  View text_behind_percent;                    // the text that the last % hasn't taken
  while (!pattern.empty() || !text.empty()) {
    const bool is_escaped = !escape.empty() && pattern.starts_with(escape);
    if (is_escaped) pattern.remove_prefix(escape.size());
    if (is_escaped && pattern.empty()) return false;
    if (!is_escaped && pattern.starts_with(u'%')) {
      pattern.remove_prefix(1);
      pattern_behind_percent = pattern;
      text_behind_percent = text;
      continue;
    }
    const bool is_any_character = !is_escaped && pattern.starts_with(u'_');
    const bool both_go_on = !text.empty() && !pattern.empty();
    const bool fits = both_go_on && (is_any_character || to_lower(text[0]) == to_lower(pattern[0]));
    if (fits) {
      text.remove_prefix(is_any_character ? length_of_character(text) : 1);
      pattern.remove_prefix(1);
      continue;
    }
    if (!pattern_behind_percent || text_behind_percent.empty()) return false;
    text_behind_percent.remove_prefix(length_of_character(text_behind_percent));
    text = text_behind_percent;
    pattern = *pattern_behind_percent;
  }
  return true;
}

// The database calls TEXT like PATTERN [escape ESCAPE] as like(PATTERN, TEXT[, ESCAPE]).
void like(sqlite3_context* context, int count, sqlite3_value** values) {
  for (int i = 0; i < count; ++i) {
    if (sqlite3_value_type(values[i]) == SQLITE_NULL) return;  // the result stays null
  }
  const bool has_escape = count > 2;
  const View escape = has_escape ? text_of(values[2]) : View();
  const bool is_one_character = !escape.empty() && escape.size() == length_of_character(escape);
  if (has_escape && !is_one_character)
    return sqlite3_result_error(context, "ESCAPE expression must be a single character", -1);
  sqlite3_result_int(context, is_like(text_of(values[1]), text_of(values[0]), escape));
}

}  // namespace

void make_like_ignore_case(sqlite3* database) {
  constexpr int flags = SQLITE_UTF16 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  for (const int count : {2, 3})  // without and with ESCAPE
    sqlite3_create_function(database, "like", count, flags, /*data=*/nullptr, like, /*step=*/nullptr, /*end=*/nullptr);
}

}  // namespace kx::db
