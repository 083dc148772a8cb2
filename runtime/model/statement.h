// An embedded SQL statement as the compiler leaves it in its group's constant pool. Texts and lists lie elsewhere in
// that pool: the record has their offsets, with the bit pool_of_group set, or 0xFFFF where there is none.
#pragma once
#include <cstdint>

namespace kx {

enum SqlDirection : uint16_t { sql_forward = 0, sql_first = 2, sql_last = 3, sql_prior = 4 };

struct SqlRecord {
  uint32_t reserved = 0;
  uint32_t outputs = 0xFFFF;  // a word of SqlOutputFlag for each INTO variable
  uint32_t inner = 0xFFFF;    // of select and selectblob: the record with the text and inputs; this one has the rest
  uint32_t name = 0xFFFF;     // of the cursor or procedure
  uint32_t markers = 0xFFFF;  // for each input, where its ? begins and ends in the text, u16
  uint32_t reserved2 = 0;
  uint32_t text = 0xFFFF;
  uint32_t staged = 0;  // 0, or staged_text
  // Source of a `declare`, for the compiler: the statement that opens it computes its inputs.
  uint32_t declaration = 0xFFFF;
  uint16_t direction = sql_forward, reserved3 = 0;  // of a fetch
  uint16_t inputs = 0;
  uint16_t reserved4 = 0;
  uint16_t columns = 0, reserved5 = 0;  // how many INTO variables there are, without indicators
  uint32_t identity = 0;                // tells two declarations of one name apart
  uint32_t reserved6 = 0;
};
static_assert(sizeof(SqlRecord) == 56);
constexpr uint32_t staged_text = 0xFFFF;  // the text comes from a dynamic staging area

enum SqlOutputFlag : uint16_t {
  sql_has_indicator = 1,  // the next host variable is this one's indicator
  sql_release = 2         // its reference was made for the statement; the runtime releases all of them
};

}  // namespace kx
