// What compiling needs of libkxpipeline, which is loaded for it when a source is a pipeline.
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

// False when the text can't be read.
extern "C" bool kx_check_pipeline(std::u16string_view text, kx::PipelineProblem&);
