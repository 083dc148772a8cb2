// A pipeline copies rows from one database to another, as a text says. To compile such a text, the library
// libkxpipeline is loaded.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

struct PipelineProblem {
  uint32_t line = 1;
  uint32_t column = 1;
  std::u16string reason;
};

}  // namespace kx

// False when the text is no valid pipeline; then the problem says where and why.
extern "C" bool kx_check_pipeline(std::u16string_view text, kx::PipelineProblem&);
