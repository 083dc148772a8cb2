// Dates and times by their parts, and as text.
#include <algorithm>
#include <cmath>

#include "features/extension/session/operations.h"
#include "runtime/typedef/ids/types.h"

namespace kx::extension {

int32_t set_date(Context& context, const void* handle, uint16_t type, int year, int month, int day, int hour,
                 int minute, double second) {
  const Place place = typed_place(context, handle, type);
  const bool is_second = second >= 0 && second < 60;
  if (!place || !is_second) return KXR_INVALID_ARGUMENT;
  // A double may be slightly less than the 15.000001 that was meant. Adding a thousandth of a microsecond keeps the
  // last digit right.
  const int microseconds = std::min(999'999, int((second - std::floor(second)) * 1e6 + 1e-3));
  DateTime record;
  if (!datetime_set(record, year, month, day, hour, minute, int(second), microseconds)) return KXR_INVALID_ARGUMENT;
  return store(context, place, node_date(context.s, record, place.node->type));
}

// The record has the year less 1900, and months from 0.
int32_t split_date(Context& context, const void* handle, const DateParts& parts) {
  const Place place = typed_place(context, handle, type_datetime);
  if (!place) return KXR_INVALID_ARGUMENT;
  const DateTime record = datetime_normal(date_of(*place.node));
  if (parts.year) *parts.year = int16_t(record.year + 1900);
  if (parts.month) *parts.month = int16_t(record.month + 1);
  if (parts.day) *parts.day = record.day;
  if (parts.hour) *parts.hour = record.hour;
  if (parts.minute) *parts.minute = record.minute;
  if (parts.second) *parts.second = record.second + record.microseconds / 1e6;
  return KXR_OK;
}

// The text that the script function string() makes of the date.
std::optional<std::u16string> date_text(Context& context, const void* handle, uint16_t type) {
  const ClassPlace functions = class_place(context.s, context.s->typedef_group, ids::type::systemfunctions);
  constexpr std::u16string_view signature = u"SA";  // answers a string, and takes a value of type any
  const KXId method =
      find_method(context, Context::handle(functions), u"string", /*event=*/false, signature, /*public_only=*/true);
  KXCallInfo info;
  if (!handle) return {};
  if (init_call(context, Context::handle(functions), method, &info) != KXR_OK) return {};
  ValueList& call = *context.list(&info);  // the arguments, and later the result

  // No script runs while an exception is pending, but the code that handles the exception may want the text of a date.
  // So the exception is set aside. set_exception() gives it to the extension's frame, which keeps it alive.
  OB_OBJECT_BASE* const waiting = context.s->engine.pending_exception;
  set_exception(context, /*exception=*/nullptr);
  const std::optional<OBDATA> date = given_handle(context, handle, type);
  int32_t status = store(context, call.values()[0]->place(), date);
  if (status == KXR_OK) status = invoke(context, functions, /*object=*/nullptr, method, &call);
  std::optional<std::u16string> text;
  if (status == KXR_OK) text = text_of(call.result.own);
  if (waiting) set_exception(context, waiting);
  free_call(context, &info);
  return text;
}

}  // namespace kx::extension
