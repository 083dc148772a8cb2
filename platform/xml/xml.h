// Checks and reads XML documents. The parser is a library of its own, opened when a script first needs it.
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
  int32_t line = 0;
  int32_t column = 0;
};

// What libkxxml exports as kx_check_xml. `path` is the document's file, or empty for a text; grammars are looked for
// beside it and nowhere but on this machine.
using CheckXml = bool (*)(std::string_view document, const std::string& path, const XmlChecks&, XmlProblem&);

// The elements and texts of a document, in UTF-8 and in their order. False: no more is wanted.
class XmlContent {
 public:
  virtual bool begins(std::string_view name) = 0;
  virtual bool attribute(std::string_view name) = 0;  // of the element that has just begun; not those with a prefix
  virtual bool text(std::string_view piece) = 0;
  virtual bool ends() = 0;

 protected:
  ~XmlContent() = default;
};
// What it exports as kx_read_xml. It reads no document type and no entity. `decoded`: the document is UTF-8, whatever
// it says.
using ReadXml = bool (*)(std::string_view document, bool decoded, XmlContent&, XmlProblem&);

}  // namespace kx
