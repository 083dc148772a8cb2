// Blobs, decimals, dates and times: small objects around the machine's own records. In the record of a date, years
// count from 1900, and months from 0. Native code gets and gives years and months in the same way.
#include <cstring>
#include <functional>

#include "features/extension/model/model.h"

namespace kx::model {
namespace {

// Bytes as the machine stores them: the length in front, and a zero behind.
class Blob final : public Counted<KXIBlob, KXIBlobRuntime> {
 public:
  Blob() = default;  // null
  Blob(uint32_t length, const void* bytes) : block_(head + size_t(length) + 1) {
    std::memcpy(block_.data(), &length, head);
    if (bytes) std::memcpy(data(), bytes, length);
  }

  KXRESULT GetLength(uint32_t* out) override { return null() ? fail : answer(out, length()); }
  KXRESULT GetData(void** out) override { return null() ? fail : answer(out, data()); }
  KXRESULT SetRange(uint32_t offset, KXIBlob* other) override {
    uint32_t count = 0;
    void* bytes = nullptr;
    if (!other || other->GetLength(&count) < 0 || other->GetData(&bytes) < 0) return fail;
    if (!has(offset, count)) return fail;
    std::memmove(data() + offset, bytes, count);
    return 0;
  }
  KXRESULT GetRange(uint32_t offset, uint32_t count, KXIBlob** out) override {
    if (!has(offset, count)) return fail;
    return create<Blob>(out, count, data() + offset);
  }
  KXRESULT Clone(KXIBlob** out) override {
    if (null()) return create<Blob>(out);
    return GetRange(0, length(), out);
  }
  KXRESULT IsNull(int32_t* out) override { return answer(out, null()); }
  KXRESULT GetRecord(const void** out) override { return answer(out, null() ? nullptr : block_.data()); }

 private:
  static constexpr size_t head = sizeof(uint32_t);  // the length
  bool null() const { return block_.empty(); }
  uint32_t length() const { return uint32_t(block_.size() - head - 1); }
  uint8_t* data() { return block_.data() + head; }
  bool has(uint32_t offset, uint32_t count) const { return !null() && uint64_t(offset) + count <= length(); }
  std::vector<uint8_t> block_;  // empty: the blob is null
};

// A copy of the record that a caller has at that address, which needn't be aligned; nothing for null.
template <class Record>
std::optional<Record> record_at(const void* address) {
  if (!address) return {};
  Record record;
  std::memcpy(static_cast<void*>(&record), address, sizeof record);
  return record;
}

bool is_valid(const DateTime&) { return true; }  // an impossible date is put right when it becomes a script's value
bool is_valid(const Decimal& number) { return dec_valid(number); }

// What decimals, dates and times have in common: a record or null, which can be copied, compared and turned into a
// blob. `Self` is the class that is built on this, `Main` is its interface, and `Access` is the interface that hands
// out the record.
template <class Self, class Record, class Main, class Access, class... More>
class OfRecord : public Counted<Main, More..., Access> {
 public:
  explicit OfRecord(std::optional<Record> record = {}) : record_(record) {}

  KXRESULT Clone(Main** out) override { return create<Self>(out, record_); }
  KXRESULT IsNull(int32_t* out) override { return answer(out, !record_); }
  KXRESULT GetRecord(const void** out) override { return answer(out, record_ ? &*record_ : nullptr); }
  KXRESULT ToBlob(KXIBlob** out) override {
    if (!record_) return create<Blob>(out, /*length=*/0, /*bytes=*/nullptr);
    return create<Blob>(out, sizeof(Record), &*record_);
  }
  KXRESULT FromBlob(KXIBlob* blob) override {
    if (!record_ || !blob) return fail;
    uint32_t length = 0;
    if (blob->GetLength(&length) < 0 || length < sizeof(Record)) return fail;
    void* bytes = nullptr;
    if (blob->GetData(&bytes) < 0) return fail;
    const std::optional<Record> given = record_at<Record>(bytes);
    if (!is_valid(*given)) return fail;
    record_ = given;
    return 0;
  }
  // Both functions fail, unless a class below replaces them.
  KXRESULT ToText(KXIString** out) override { return nothing(out); }
  KXRESULT FromText(KXIString*) override { return fail; }

  // A copy of another object's record. That object needn't be of a class of ours. Nothing when the object is null.
  static std::optional<Record> record_of(Main* other) {
    const void* address = nullptr;
    const Held<Access> access = query<Access>(other);
    if (access) access->GetRecord(&address);
    return record_at<Record>(address);
  }

 protected:
  // Answers a member of the record, or what a function makes of the record.
  template <class T, class Read>
  KXRESULT read(T* out, Read part) {
    if (!record_) return fail;
    return answer(out, std::invoke(part, *record_));
  }
  // Answers what a function makes of this record and another one.
  KXRESULT relate(Main* other, int32_t* out, int (*relation)(const Record&, const Record&)) {
    const std::optional<Record> theirs = record_of(other);
    if (!record_ || !theirs) return fail;
    return answer(out, relation(*record_, *theirs));
  }
  std::optional<Record> record_;
};

class Number final : public OfRecord<Number, Decimal, KXIDecimal, KXIDecimalRuntime, KXIDecimalBlob, KXIDecimalText> {
 public:
  using OfRecord::OfRecord;
  KXRESULT Compare(KXIDecimal* other, int32_t* out) override { return relate(other, out, dec_compare); }
  KXRESULT ToDouble(double* out) override { return read(out, dec_to_double); }
  KXRESULT FromDouble(double number) override { return dec_from_double(record_.emplace(), number) ? 0 : fail; }
  // A text that is no number gives 0.
  KXRESULT FromText(KXIString* string) override {
    constexpr size_t too_long = 100;  // characters
    if (!string) return fail;
    const std::u16string_view text = text_of(string).value_or(u"");
    Decimal& number = record_.emplace();
    if (text.size() >= too_long || !dec_from_string(number, text)) record_ = Decimal{};
    return 0;
  }
};

// For comparing part by part: the first difference that isn't 0 decides.
int first_difference(std::initializer_list<int> differences) {
  for (const int difference : differences)
    if (difference != 0) return difference;
  return 0;
}
int compare_dates(const DateTime& a, const DateTime& b) {
  return first_difference({a.year - b.year, a.month - b.month, a.day - b.day});
}
int compare_times(const DateTime& a, const DateTime& b) {
  return first_difference(
      {a.hour - b.hour, a.minute - b.minute, a.second - b.second, int(a.microseconds - b.microseconds)});
}

KXRESULT parse(std::optional<DateTime>& record, KXIString* string, DateKind kind) {
  DateTime parsed;
  if (!datetime_parse(parsed, text_of(string).value_or(u""), kind)) return fail;
  record = parsed;
  return 0;
}

// A date. Its record may have a time as well, which is left alone.
class Date final : public OfRecord<Date, DateTime, KXIDate, KXIDateRuntime, KXIDateBlob, KXIDateText> {
 public:
  using OfRecord::OfRecord;
  KXRESULT GetYear(int16_t* out) override { return read(out, &DateTime::year); }
  KXRESULT GetMonth(int32_t* out) override { return read(out, &DateTime::month); }
  KXRESULT GetDay(int32_t* out) override { return read(out, &DateTime::day); }
  KXRESULT GetDayOfWeek(int32_t* out) override { return read(out, date_weekday); }
  KXRESULT DaysTo(KXIDate* other, int32_t* out) override {
    return relate(other, out, [](const DateTime& a, const DateTime& b) { return date_diff_days(b, a); });
  }
  KXRESULT AddDays(int32_t days, KXIDate** out) override {
    if (!record_) return fail;
    return create<Date>(out, date_add_days(*record_, days));
  }
  KXRESULT Compare(KXIDate* other, int32_t* out) override { return relate(other, out, compare_dates); }
  KXRESULT FromText(KXIString* text) override { return parse(record_, text, DateKind::date); }
  KXRESULT GetDayName(KXIString** out) override {
    constexpr const char16_t* names[] = {u"Sunday",   u"Monday", u"Tuesday", u"Wednesday",
                                         u"Thursday", u"Friday", u"Saturday"};
    if (!record_) return fail;
    return answer_text(out, names[date_weekday(*record_)]);
  }
};

// The time of a day. Its interface contains the conversions into blobs and texts, which the other classes have as
// further interfaces. Whoever asks for these further interfaces by their identifiers gets the main one.
class Time final : public OfRecord<Time, DateTime, KXITime, KXITimeRuntime> {
 public:
  using OfRecord::OfRecord;
  KXRESULT GetHour(int32_t* out) override { return read(out, &DateTime::hour); }
  KXRESULT GetMinute(int32_t* out) override { return read(out, &DateTime::minute); }
  KXRESULT GetSecond(int32_t* out) override { return read(out, &DateTime::second); }
  KXRESULT SecondsTo(KXITime* other, int32_t* out) override {
    return relate(other, out, [](const DateTime& a, const DateTime& b) { return time_diff_seconds(b, a); });
  }
  KXRESULT AddSeconds(int32_t seconds, KXITime** out) override {
    if (!record_) return fail;
    return create<Time>(out, time_add_seconds(*record_, seconds));
  }
  KXRESULT Compare(KXITime* other, int32_t* out) override { return relate(other, out, compare_times); }
  KXRESULT FromText(KXIString* text) override { return parse(record_, text, DateKind::time); }

 private:
  using TimeBlob = KXIBlobConversion<0x5D>;
  using TimeText = KXITextConversion<0x61>;
  bool has_further_id(const KXIID& id) const override {
    return KXUtil_IsEqualKXIID(id, TimeBlob::iid) || KXUtil_IsEqualKXIID(id, TimeText::iid);
  }
};

class Moment final
    : public OfRecord<Moment, DateTime, KXIDateTime, KXIDateTimeRuntime, KXIDateTimeBlob, KXIDateTimeText> {
 public:
  using OfRecord::OfRecord;
  KXRESULT GetDate(KXIDate** out) override { return create<Date>(out, record_); }
  KXRESULT GetTime(KXITime** out) override { return create<Time>(out, record_); }
  KXRESULT Compare(KXIDateTime* other, int32_t* out) override {
    return relate(other, out, [](const DateTime& a, const DateTime& b) {
      return first_difference({compare_dates(a, b), compare_times(a, b)});
    });
  }
  KXRESULT ToText(KXIString** out) override {
    if (!record_) return answer_text(out, u"(Null)");
    const DateTime& d = *record_;
    return answer_text(out, format_text(u"%hd/%d/%d %d:%d:%d", d.year, d.month, d.day, d.hour, d.minute, d.second));
  }
};

}  // namespace
}  // namespace kx::model

using namespace kx;
using namespace kx::model;

KXRESULT CreateKXIBlob(uint32_t length, const void* bytes, KXIBlob** out) { return create<Blob>(out, length, bytes); }
KXRESULT CreateKXIBlobRuntime(const void* block, KXIBlobRuntime** out) {
  if (!block) return create<Blob>(out);
  return create<Blob>(out, *record_at<uint32_t>(block), static_cast<const uint8_t*>(block) + sizeof(uint32_t));
}

KXRESULT CreateKXIDecimal(KXIDecimal** out) { return create<Number>(out); }
KXRESULT CreateKXIDecimalRuntime(const void* decimal, KXIDecimalRuntime** out) {
  const std::optional<Decimal> number = record_at<Decimal>(decimal);
  if (number && !dec_valid(*number)) return nothing(out);
  return create<Number>(out, number);
}

KXRESULT CreateKXIDate(int16_t year, uint8_t month, uint8_t day, KXIDate** out) {
  return create<Date>(out, DateTime{.year = year, .month = month, .day = day});
}
KXRESULT CreateKXIDateToday(KXIDate** out) { return create<Date>(out, datetime_now()); }
KXRESULT CreateKXIDateRuntime(const KXIDateRecord* record, KXIDateRuntime** out) {
  return create<Date>(out, record_at<DateTime>(record));
}

KXRESULT CreateKXITime(uint8_t hour, uint8_t minute, uint8_t second, KXITime** out) {
  return create<Time>(out, DateTime{.hour = hour, .minute = minute, .second = second});
}
KXRESULT CreateKXITimeNow(KXITime** out) { return create<Time>(out, datetime_now()); }
KXRESULT CreateKXITimeRuntime(const KXIDateRecord* record, KXITimeRuntime** out) {
  return create<Time>(out, record_at<DateTime>(record));
}

KXRESULT CreateKXIDateTime(KXIDate* date, KXITime* time, KXIDateTime** out) {
  if (!date || !time) return nothing(out);
  const DateTime day = Date::record_of(date).value_or(DateTime());
  DateTime both = Time::record_of(time).value_or(DateTime());  // the time, to which the day is added
  both.year = day.year;
  both.month = day.month;
  both.day = day.day;
  return create<Moment>(out, both);
}
KXRESULT CreateKXIDateTimeRuntime(const KXIDateRecord* record, KXIDateTimeRuntime** out) {
  return create<Moment>(out, record_at<DateTime>(record));
}
