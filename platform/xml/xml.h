// Checks XML documents. The parser is a library of its own, opened when a script first needs it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

struct XmlChecks {
  enum Validation { never, always, when_described };  // against the grammar that the document names
  Validation validation = when_described;
  bool namespaces = false;   // names must be right as to namespaces, too
  bool schema = false;       // a schema counts as a grammar, not only a document type
  bool full_schema = false;  // the schema itself is checked to the end
};
struct XmlProblem {
  std::u16string kind, text;  // "Fatal error", and what is wrong
  int32_t line = 0, column = 0;
};

// What libkxxml exports as kx_check_xml. `path` is the document's file, or empty for a text; grammars are looked for
// beside it and nowhere but on this machine.
using CheckXml = bool (*)(std::string_view document, const std::string& path, const XmlChecks&, XmlProblem&);

}  // namespace kx
