// SQLite's own `like` takes "Ö" and "ö" for different letters, so that a search for "özdemir" would pass over Özdemir.
#include "platform/db/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

using View = std::u16string_view;

View text_of(sqlite3_value* value) {
  const void* text = sqlite3_value_text16(value);  // first: it makes the number of bytes
  return {static_cast<const char16_t*>(text), size_t(sqlite3_value_bytes16(value)) / 2};
}

size_t length_of_character(View text) { return text.size() > 1 && (text[0] & 0xFC00) == 0xD800 ? 2 : 1; }

// What doesn't fit lets the last % take one character more.
bool is_like(View text, View pattern, View escape) {
  std::optional<View> behind_any;
  View left;
  while (!pattern.empty() || !text.empty()) {
    const bool is_escaped = !escape.empty() && pattern.starts_with(escape);
    if (is_escaped) pattern.remove_prefix(escape.size());
    if (is_escaped && pattern.empty()) return false;
    if (!is_escaped && pattern.starts_with(u'%')) {
      pattern.remove_prefix(1);
      behind_any = pattern;
      left = text;
      continue;
    }
    const bool any = !is_escaped && pattern.starts_with(u'_');
    if (!text.empty() && !pattern.empty() && (any || to_lower(text[0]) == to_lower(pattern[0]))) {
      text.remove_prefix(any ? length_of_character(text) : 1);
      pattern.remove_prefix(1);
      continue;
    }
    if (!behind_any || left.empty()) return false;
    left.remove_prefix(length_of_character(left));
    text = left;
    pattern = *behind_any;
  }
  return true;
}

// like(PATTERN, TEXT[, ESCAPE])
void like(sqlite3_context* context, int count, sqlite3_value** values) {
  for (int i = 0; i < count; ++i)
    if (sqlite3_value_type(values[i]) == SQLITE_NULL) return;
  const View escape = count > 2 ? text_of(values[2]) : View();
  if (count > 2 && (escape.empty() || escape.size() != length_of_character(escape)))
    return sqlite3_result_error(context, "ESCAPE expression must be a single character", -1);
  sqlite3_result_int(context, is_like(text_of(values[1]), text_of(values[0]), escape));
}

}  // namespace

void know_all_letters(sqlite3* database) {
  for (const int count : {2, 3})
    sqlite3_create_function(database, "like", count, SQLITE_UTF16 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, nullptr,
                            like, nullptr, nullptr);
}

}  // namespace kx::db
