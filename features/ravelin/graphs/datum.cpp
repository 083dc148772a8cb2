// Converting and ordering the values of graphs.
#include "features/ravelin/graphs/datum.h"

#include "platform/text/text.h"

namespace kx::ravelin {

uint16_t item_type(AxisType axis) {
  constexpr uint16_t types[] = {type_void, type_double, type_date, type_datetime, type_string, type_time};
  return size_t(axis) < std::size(types) ? types[size_t(axis)] : uint16_t(type_void);
}

Datum::Datum(const Value& value, uint16_t given) {
  if (const auto* words = std::get_if<Text>(&value)) {
    *this = Datum(*words);
  } else if (const auto* when = std::get_if<DateTime>(&value)) {
    type = is_moment(given) ? given : uint16_t(type_datetime);
    moment = unpack(pack(datetime_normal(*when)), type);
    double day = 0;
    double fraction = 0;
    datetime_to_daynum(datetime_normal(moment), day, fraction);
    number = type == type_time ? 0 : day;
    if (type != type_date) number += fraction;
  } else if (!is_null(value) && given != type_blob) {
    *this = Datum(to_double(value));
  }
}

Datum Datum::on_scale(double number, uint16_t type) {
  if (!is_moment(type)) return number;
  // A tick that should be at a full second lies a hair beside it.
  const double seconds = std::round(number * 86400 * 1000) / 1000;
  const double day = std::floor(seconds / 86400);
  const int64_t milli = std::llround((seconds - day * 86400) * 1000);
  DateTime moment;
  if (!datetime_from_daynum(moment, type == type_time ? 20000 : day)) return {};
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
  const bool converts = is_moment(wanted) && (type == type_datetime || (type == type_date && wanted == type_datetime));
  if (!converts) return {};
  return Datum(moment, wanted);
}

bool Datum::shares_scale_with(const Datum& other) const {
  const auto scale = [](uint16_t type) { return type == type_date ? uint16_t(type_datetime) : type; };
  return null() || other.null() || scale(type) == scale(other.type);
}

bool precedes(const Datum& a, const Datum& b) {
  if ((a.type == type_string) != (b.type == type_string)) return b.type == type_string;
  if (a.null() || b.null()) return a.null() && !b.null();
  return a.type == type_string ? compare_text(a.text, b.text) < 0 : a.number < b.number;
}

}  // namespace kx::ravelin
