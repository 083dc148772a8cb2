#include "platform/db/sqlite/moments.h"

#include <algorithm>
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
static_assert(spelling_marks + std::size(spellings) <= end_of_marks);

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

}  // namespace

uint8_t spelling_mark(const DateTime& moment, std::u16string_view text) {
  if (text.size() == 10 && text[4] == u'-') return date_only_mark;
  if (text == usual_text(moment)) return 0;
  const auto suits = [&](const Spelling& each) { return text == spelt(moment, each); };
  const auto found = std::ranges::find_if(spellings, suits);
  return found == std::end(spellings) ? 0 : uint8_t(spelling_marks + (found - spellings));
}

std::u16string moment_text(const DateTime& moment) {
  DateTime date = moment;
  date.hour = DateTime::no_time;
  if (is_date_only(moment)) return usual_text(date);
  const bool is_marked = moment.reserved >= spelling_marks && moment.reserved < spelling_marks + std::size(spellings);
  if (!is_marked || !moment.has_time()) return usual_text(moment);
  return spelt(moment, spellings[moment.reserved - spelling_marks]);
}

}  // namespace kx::db::sqlite
