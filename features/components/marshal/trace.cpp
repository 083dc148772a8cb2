// Simple values as lines of a connection's trace. Some lines are worded differently for reading and for writing, as
// they are in features/network/marshal/.
#include "features/components/marshal/items.h"
#include "runtime/values/values.h"

namespace kx {

void trace_simple(SMI_TRACE* trace, bool written, const OBDATA& value) {
  if (!trace || !trace->isOn(SMI_TRACE::dump_args)) return;
  const auto line = [&](const char16_t* format, const auto&... values) {
    trace->traceFormat(SMI_TRACE::dump_args, u"%s %s\r\n", written ? u"Write" : u"Read",
                       format_text(format, values...));
  };
  switch (value.type) {
    case type_void: return line(written ? u"NO TYPE:" : u"NO_TYPE:");
    case type_integer: return line(u"INT: value(%d)", int16_t(value.u));
    case type_uint: return line(u"UINT: value(%u)", uint16_t(value.u));
    case type_long: return line(u"LONG: value(%d)", int32_t(value.u));
    case type_ulong:
    case type_objhandle: return line(u"ULONG: value(%u)", uint32_t(value.u));
    case type_longlong: return line(u"LONGLONG:");
    case type_real: return line(u"FLOAT:");
    case type_double: return line(u"DOUBLE:");
    case type_string: return line(u"STRING: value(%.30s)", text_of(value));
    case type_boolean: return line(u"BOOL: value(%s)", uint16_t(value.u) ? u"TRUE" : u"FALSE");
    case type_blob: return line(u"BLOB: length(%u)", uint32_t(bytes_of(value).size()));
    case type_character:
      if (written) return line(u"CHAR: value(%c), ordinal(%d)", char16_t(value.u), int32_t(value.u));
      return line(u"CHAR: value(%d)", int32_t(value.u));
  }
  // Of decimals, dates and times, only those that arrive have a line.
  if (written) return;
  if (value.type == type_decimal) return line(u"DECIMAL: value(%s)", to_utf16(dec_to_ascii(decimal_of(value))));
  const DateTime t = datetime_normal(date_of(value));  // its months count from 0, its years from 1900
  line(u"DATETIME: value(%d/%d/%04d %d:%d:%d.%04d)", t.month + 1, int32_t(t.day), t.year + 1900, int32_t(t.hour),
       int32_t(t.minute), int32_t(t.second), t.microseconds);
}

}  // namespace kx
