// Checks and reads XML documents. The parser is a library of its own, opened when a script first needs it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

struct XmlChecks {
  // Whether the document is held against the grammar that it names. `always`: a document without a grammar is wrong.
  enum Validation { never, always, when_described };
  Validation validation = when_described;
  bool namespaces = false;  // names must be right as to namespaces, too
  bool schema = false;      // a schema counts as a grammar, not only a document type
};
struct XmlProblem {
  std::u16string kind, text;  // "Fatal error", and what is wrong
  int32_t line = 0;           // from 1; 0: no problem was found
  int32_t column = 0;
};

// The function that libkxxml exports as kx_check_xml. `path` is the document's file, or empty for a text. Grammars are
// looked for beside that file, and only on this machine. Answers whether the document has passed the checks.
using CheckXml = bool (*)(std::string_view document, const std::string& path, const XmlChecks&, XmlProblem&);

// Whoever reads a document derives a class from this one. Its functions are told the elements and texts in their order,
// in UTF-8. Each function answers whether more is wanted.
class XmlContent {
 public:
  virtual bool begins(std::string_view name) = 0;     // an element
  virtual bool attribute(std::string_view name) = 0;  // of the element that has just begun, without its value
  virtual bool text(std::string_view piece) = 0;      // a long text can come in several pieces
  virtual bool ends() = 0;                            // the element that has begun last and hasn't ended yet

 protected:
  ~XmlContent() = default;
};
// The function that libkxxml exports as kx_read_xml. Of entities it knows those whose text the document itself has; no
// other file is read. Attributes with a prefix aren't told. `already_utf8`: the document is UTF-8, whatever it says of
// itself. False: there is a problem.
using ReadXml = bool (*)(std::string_view document, bool already_utf8, XmlContent&, XmlProblem&);

}  // namespace kx
