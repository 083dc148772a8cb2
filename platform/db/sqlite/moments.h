// SQLite keeps dates and times as texts, and other programs spell them as they like: 2024-02-29T10:15, or with .250 for
// a fraction. A moment that was read keeps its spelling as a mark (platform/date/marks.h), by which a condition finds
// it again. Whatever is stored gets our own spelling.
#pragma once
#include <string>
#include <string_view>

#include "platform/date/date.h"

namespace kx::db::sqlite {

// The mark for a text that was read as this moment; 0 for our own spelling, and for those that no mark stands for.
uint8_t spelling_mark(const DateTime&, std::u16string_view text);
// The text for a marker of the statement, which counts from 0.
std::u16string moment_text(const DateTime&, std::u16string_view statement, int marker);

}  // namespace kx::db::sqlite
