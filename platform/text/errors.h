// The numbers of runtime errors by name, from the rows of errors.def. message_text has their texts.
#pragma once
#include <cstdint>

namespace kx {

enum ErrorNumber : uint32_t {
#define ERROR(number, name, type, text) name = number,
#include "platform/text/errors.def"
#undef ERROR
};

// The number that scripts see: 20501 becomes 1 and so on, and 25000 becomes 1 again, 25001 becomes 2 and so on.
constexpr uint32_t first_error = 20500;
constexpr uint32_t first_internal_error = 25000;
constexpr uint32_t rt_normalize_error_id(uint32_t id) {
  if (id < first_internal_error) return id - first_error;
  return id - first_internal_error + 1;
}

}  // namespace kx
