// Converts and orders the values of graphs.
#include "features/ravelin/graphs/datum.h"

#include "platform/text/text.h"

namespace kx::ravelin {

uint16_t item_type(AxisType axis) {
  constexpr uint16_t types[] = {type_void, type_double, type_date, type_datetime, type_string, type_time};
  if (size_t(axis) >= std::size(types)) return type_void;  // scripts can give any number
  return types[size_t(axis)];
}

// A value of a store or a script, and its type code, which tells a date from a time. Blobs and nulls leave the datum
// null.
Datum::Datum(const Value& value, uint16_t value_type) {
  if (const auto* words = std::get_if<Text>(&value)) {
    *this = Datum(*words);
  } else if (const auto* when = std::get_if<DateTime>(&value)) {
    type = is_moment(value_type) ? value_type : uint16_t(type_datetime);
    // datetime_normal() adds a part that is missing: 1900-01-01 to a time, and midnight to a date.
    moment = unpack(pack(datetime_normal(*when)), type);  // without the parts that the type doesn't have
    double day = 0;
    double fraction = 0;  // of the day
    datetime_to_daynum(datetime_normal(moment), day, fraction);
    number = type == type_time ? 0 : day;  // the day that was added to a time doesn't count
    if (type != type_date) number += fraction;
  } else if (!is_null(value) && value_type != type_blob) {
    *this = Datum(to_double(value));
  }
}

Datum Datum::on_scale(double number, uint16_t type) {
  if (!is_moment(type)) return number;
  // In days, `number` is rounded to milliseconds, since a tick that should be at a full second can lie a tiny bit
  // beside it.
  const double seconds = std::round(number * 86400 * 1000) / 1000;
  const double day = std::floor(seconds / 86400);
  const int64_t milli = std::llround((seconds - day * 86400) * 1000);
  DateTime moment;
  constexpr double any_day = 20000;  // a time gets this day, and loses it again below
  if (!datetime_from_daynum(moment, type == type_time ? any_day : day)) return {};
  moment.hour = uint8_t(milli / 3'600'000);
  moment.minute = uint8_t(milli / 60'000 % 60);
  moment.second = uint8_t(milli / 1000 % 60);
  moment.microseconds = uint32_t(milli % 1000 * 1000);
  return {moment, type};
}

Value Datum::value() const {
  if (null()) return {};
  if (type == type_string) return Text(text);
  if (type == type_double) return number;
  return moment;
}

std::optional<Datum> Datum::as(uint16_t wanted) const {
  if (null() || wanted == type_void || wanted == type) return *this;
  if (wanted == type_string) return Datum(Text(name()));
  if (type == type_string) {
    Value read;
    if (!parse(text, {wanted}, read)) return {};
    return Datum(read, wanted);
  }
  // A datetime has all that other moments have, and a date begins at midnight.
  const bool from_datetime = type == type_datetime && is_moment(wanted);
  const bool from_date = type == type_date && wanted == type_datetime;
  if (!from_datetime && !from_date) return {};
  return Datum(moment, wanted);
}

bool Datum::shares_scale_with(const Datum& other) const {
  if (null() || other.null()) return true;
  const auto scale = [](uint16_t type) { return type == type_date ? uint16_t(type_datetime) : type; };
  return scale(type) == scale(other.type);
}

bool precedes(const Datum& a, const Datum& b) {
  const bool a_is_text = a.type == type_string;
  const bool b_is_text = b.type == type_string;
  if (a_is_text && b_is_text) return compare_text(a.text, b.text) < 0;
  if (a_is_text || b_is_text) return b_is_text;
  if (a.null() || b.null()) return a.null() && !b.null();
  return a.number < b.number;
}

}  // namespace kx::ravelin
