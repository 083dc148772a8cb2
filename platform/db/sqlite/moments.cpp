#include "platform/db/sqlite/moments.h"

#include <algorithm>
#include <climits>
#include <iterator>

#include "platform/date/marks.h"
#include "platform/db/driver.h"

namespace kx::db::sqlite {
namespace {

enum class Seconds { none, three_places, needed_places, usual };

// How other programs write moments, by their marks from `spelling_marks` on.
struct Spelling {
  char16_t between;  // the date and the time
  Seconds seconds;
};
constexpr Spelling spellings[] = {
    {u'T', Seconds::usual},        {u' ', Seconds::three_places},  {u' ', Seconds::none},         {u'T', Seconds::none},
    {u'T', Seconds::three_places}, {u' ', Seconds::needed_places}, {u'T', Seconds::needed_places}};
static_assert(spelling_marks + std::size(spellings) == end_of_marks);

// Our own spelling: 2004-03-05 09:05:03, or with .250000 behind it.
std::u16string usual_text(const DateTime& moment) {
  char16_t text[32];
  return {text, write_datetime(moment, text)};
}

// Who has changed the moment since may need more places than the spelling has. Then it gets them.
std::u16string spelt(const DateTime& moment, const Spelling& spelling) {
  std::u16string text = usual_text(moment);
  const size_t time = moment.has_date() ? 11 : 0;  // where it begins
  const size_t minutes_end = time + 5, seconds_end = time + 8;
  const uint32_t fraction = moment.microseconds;
  if (time) text[time - 1] = spelling.between;
  if (spelling.seconds == Seconds::none && !moment.second && !fraction) text.resize(minutes_end);
  if (spelling.seconds == Seconds::three_places && !fraction) text += u".000";
  if (spelling.seconds == Seconds::three_places && fraction % 1000 == 0) text.resize(seconds_end + 4);
  if (spelling.seconds == Seconds::needed_places && fraction) text.resize(text.find_last_not_of(u'0') + 1);
  return text;
}

// Whether the marker's value is compared, and not stored by an INSERT or UPDATE.
bool is_compared(std::u16string_view statement, int marker) {
  constexpr int none = INT_MAX;
  int condition = none;  // the depth of the parentheses where it stands
  bool stores = false;
  Tokens tokens(statement);
  for (Token token; tokens.next(token);) {
    const auto is_any = [&](std::initializer_list<std::u16string_view> words) {
      return std::ranges::any_of(words, [&](std::u16string_view word) { return token.is(word); });
    };
    stores |= is_any({u"insert", u"replace", u"update"});
    if (token.depth < condition) condition = none;
    if (condition == none && is_any({u"where", u"on", u"having", u"when"})) condition = token.depth;
    else if (token.depth == condition && is_any({u"select", u"set", u"values", u"then"})) condition = none;
    if (token.is(u"?") && !marker--) return !stores || condition != none;
  }
  return true;
}

}  // namespace

uint8_t spelling_mark(const DateTime& moment, std::u16string_view text) {
  if (text.size() == 10 && text[4] == u'-') return date_only_mark;
  if (text == usual_text(moment)) return 0;
  const auto suits = [&](const Spelling& each) { return text == spelt(moment, each); };
  const auto found = std::ranges::find_if(spellings, suits);
  return found == std::end(spellings) ? 0 : uint8_t(spelling_marks + (found - spellings));
}

std::u16string moment_text(const DateTime& moment, std::u16string_view statement, int marker) {
  if (!has_spelling(moment) || !moment.has_time() || !is_compared(statement, marker)) return usual_text(moment);
  if (moment.reserved != date_only_mark) return spelt(moment, spellings[moment.reserved - spelling_marks]);
  DateTime date = moment;
  if (is_date_only(moment)) date.hour = DateTime::no_time;
  return usual_text(date);
}

}  // namespace kx::db::sqlite
