// Promotion of numbers.
#include "compiler/check/types.h"

#include <algorithm>

namespace kx::compiler {

namespace {
// Two numbers are computed in the type with the higher rank. Types with rank 0 are no numbers. Integer and uint count
// as long and ulong.
int rank(uint16_t type) {
  switch (type) {
    case type_integer:
    case type_long: return 1;
    case type_uint:
    case type_ulong: return 2;
    case type_longlong: return 3;
    case type_decimal: return 4;
    case type_real: return 5;
    case type_double: return 6;
    default: return 0;
  }
}
}  // namespace

bool Type::is_numeric() const { return !is_array && rank(id) > 0; }

uint16_t promoted(uint16_t a, uint16_t b) {
  static constexpr uint16_t by_rank[] = {type_void,    type_long, type_ulong, type_longlong,
                                         type_decimal, type_real, type_double};
  return by_rank[std::max(rank(a), rank(b))];
}

}  // namespace kx::compiler
