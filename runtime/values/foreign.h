// Calls functions of external libraries, whose parameters are only known at run time, and reads what they point to. A
// processor fault or stack overflow ends the call or the reading, not the program.
#pragma once
#include <ffi.h>

#include <optional>
#include <span>
#include <string_view>

namespace kx {

struct ObThis;

// An argument or result as the processor passes it.
struct ForeignValue {
  ffi_type* type = &ffi_type_void;
  union {
    uint64_t word = 0;
    float real;
    double number;
    void* pointer;
  };
};

// Calls the function. False after a fault; exceptions come through.
bool run_foreign(const ObThis*, void* function, std::span<ForeignValue> arguments, ForeignValue& result);

// What stands at an address that a foreign function gave; nothing when it can't be read.
std::optional<std::string_view> foreign_text(const char* text);
std::optional<std::u16string_view> foreign_text(const char16_t* text);
bool read_foreign(const void* from, void* to, size_t size);  // false when it can't be read

}  // namespace kx
