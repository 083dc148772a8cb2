// A value or a category of a graph: a number, a moment or a text.
#pragma once
#include <cmath>

#include "features/ravelin/rows/item.h"

namespace kx::ravelin {

// What an axis shows, by the values of the scripts' enumeration graxisdatatype.
enum class AxisType : uint8_t { any, number, date, datetime, text, time };
uint16_t item_type(AxisType);  // the type code for it; type_void for `any`

struct Datum {
  uint16_t type = type_void;  // void: the datum is null; else double, string, date, time or datetime
  double number = NAN;        // where the datum lies on a scale, for a moment in days; a text lies nowhere
  DateTime moment;
  std::u16string text;

  Datum() = default;
  Datum(double number) {  // null if the number isn't finite
    if (!std::isfinite(number)) return;
    type = type_double;
    this->number = number;
  }
  explicit Datum(Text text) : type(type_string), text(text) {}
  Datum(const Value&, uint16_t type);
  static Datum on_scale(double number, uint16_t type);  // the number or moment at this place of an axis

  bool null() const { return type == type_void; }
  Value value() const;
  std::u16string name() const { return plain_text(value(), type); }
  // The same datum on an axis of another type; nothing when it doesn't fit there.
  std::optional<Datum> as(uint16_t wanted) const;
  bool shares_scale_with(const Datum&) const;  // whether one axis can show both; a null goes with any other datum
};

bool precedes(const Datum&, const Datum&);  // when sorted: null, then numbers and moments, then texts

}  // namespace kx::ravelin
