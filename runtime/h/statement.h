// An embedded SQL statement as the compiler leaves it in its group's constant pool. References are offsets there with
// pool_of_group set; 0xFFFF is none.
#pragma once
#include <cstdint>

namespace kx {

enum SqlDirection : uint16_t { sql_forward = 0, sql_first = 2, sql_last = 3, sql_prior = 4 };

struct SqlRecord {
  uint32_t reserved = 0;
  uint32_t outputs = 0xFFFF;  // a flag word for each INTO variable, see below
  uint32_t inner = 0xFFFF;    // select, selectblob: a record of its own for the text; this one has the variables
  uint32_t name = 0xFFFF;     // of the cursor or procedure
  uint32_t markers = 0xFFFF;  // for each input, where its ? begins and ends in the text, u16
  uint32_t reserved2 = 0;
  uint32_t text = 0xFFFF;
  uint32_t staged = 0;            // 0, or staged_text
  uint32_t declaration = 0xFFFF;  // source of a `declare`, for the compiler: whoever opens it computes its inputs
  uint16_t direction = sql_forward, reserved3 = 0;  // of a fetch
  uint16_t inputs = 0;
  uint16_t reserved4 = 0;
  uint16_t columns = 0, reserved5 = 0;  // INTO variables; the runtime counts a cursor's
  uint32_t identity = 0;                // tells two declarations of one name apart
  uint32_t reserved6 = 0;
};
static_assert(sizeof(SqlRecord) == 56);
constexpr uint32_t staged_text = 0xFFFF;  // the text comes from a dynamic staging area

enum SqlOutputFlag : uint16_t {
  sql_has_indicator = 1,  // the next host variable is this one's indicator
  sql_release = 2         // free the reference after the statement
};

}  // namespace kx
