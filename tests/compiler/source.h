// Reading sources as the compiler does, for tests.
#pragma once
#include <algorithm>
#include <fstream>
#include <sstream>

#include "compiler/compiler.h"
#include "compiler/parse/parser.h"
#include "tests/places.h"

namespace kx::compiler {

inline std::u16string read_sample() {
  std::ifstream in(KX_SOURCE "/tests/compiler/sample.kxs");
  std::stringstream text;
  text << in.rdbuf();
  return to_utf16(text.str());
}

// Reads one source text; the answer is its errors, "LINE: TEXT" each, in the order of the lines.
inline std::vector<std::string> parse_errors(std::u16string_view text) {
  NameTable names;
  Errors errors;
  for (const SourceBlock& b : scn_source(text)) {
    Arena arena;
    Parser parser(names, errors, arena, text.substr(b.start, b.length), b.first_line);
    switch (b.kind) {
      case SourceKind::type:
      case SourceKind::continuation: parser.type_declaration(); break;
      case SourceKind::variables:
      case SourceKind::instance_variables: parser.variables(); break;
      case SourceKind::external_prototypes: parser.prototypes(true); break;
      case SourceKind::forward_prototypes: parser.prototypes(false); break;
      case SourceKind::script: parser.script(); break;
      case SourceKind::forward: break;
    }
  }
  std::ranges::stable_sort(errors.items, {}, &Errors::Item::line);
  std::vector<std::string> lines;
  for (const Errors::Item& e : errors.items) lines.push_back(std::to_string(e.line) + ": " + to_utf8(e.text));
  return lines;
}

}  // namespace kx::compiler
