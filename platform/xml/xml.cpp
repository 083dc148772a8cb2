// Checks texts and files with libxml2: whether they are XML, and whether they keep to their document type or schema.
#include <algorithm>
#include <climits>
#include <filesystem>
#include <memory>
#include <mutex>
#include <sstream>

#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "platform/xml/libxml.h"

namespace kx {
namespace {

struct Free {
  void operator()(xmlParserCtxt* p) const { xmlFreeParserCtxt(p); }
  void operator()(xmlDoc* p) const { xmlFreeDoc(p); }
  void operator()(xmlSchema* p) const { xmlSchemaFree(p); }
  void operator()(xmlSchemaParserCtxt* p) const { xmlSchemaFreeParserCtxt(p); }
  void operator()(xmlSchemaValidCtxt* p) const { xmlSchemaFreeValidCtxt(p); }
  void operator()(xmlValidCtxt* p) const { xmlFreeValidCtxt(p); }
  void operator()(xmlChar* p) const { free_xml_text(p); }
};
template <class T>
using Held = std::unique_ptr<T, Free>;

bool is_local(std::string_view name) { return name.find("://") == name.npos || name.starts_with("file:///"); }

// Documents may name a document type or a schema on this machine, but can't make the parser read anything else.
xmlParserInputPtr open_grammar(const char* url, const char*, xmlParserCtxtPtr parser) {
  const std::string_view name = url ? url : "";
  const std::u16string lower = to_lower(to_utf16(name));
  const bool is_grammar = lower.ends_with(u".dtd") || lower.ends_with(u".xsd");
  if (!is_local(name) || !is_grammar) return nullptr;
  if (name.starts_with("file:")) return xmlNewInputFromFile(parser, url);
  return xmlNewInputFromFile(parser, native_path(to_utf16(name)).c_str());
}

// Notes a problem, unless there was one before: users only see the first.
void note(XmlProblem& problem, const xmlError* error) {
  if (!error || problem.line) return;
  problem.kind = u"Warning";
  if (error->level == XML_ERR_ERROR) problem.kind = u"Error";
  if (error->level == XML_ERR_FATAL) problem.kind = u"Fatal error";
  std::string_view text = error->message ? error->message : "";
  while (text.ends_with('\n')) text.remove_suffix(1);
  problem.text = to_utf16(text);
  problem.line = std::max(error->line, 1);
  problem.column = error->int2;
}
void on_error(void* problem, xmlErrorPtr error) {
  if (error->level >= XML_ERR_ERROR) note(*static_cast<XmlProblem*>(problem), error);
}

// The schema that the root element names for itself, as a path or an address.
std::string schema_of(const xmlDoc* document, const std::string& path) {
  const auto* space = reinterpret_cast<const xmlChar*>("http://www.w3.org/2001/XMLSchema-instance");
  const xmlNode* root = xmlDocGetRootElement(document);
  const auto attribute = [&](const char* name) {
    const Held<xmlChar> value(xmlGetNsProp(root, reinterpret_cast<const xmlChar*>(name), space));
    return std::string(value ? reinterpret_cast<const char*>(value.get()) : "");
  };
  std::string location;
  std::string own;  // the root's namespace
  if (!root->ns) location = attribute("noNamespaceSchemaLocation");
  else if (root->ns->href) own = reinterpret_cast<const char*>(root->ns->href);
  // The attribute has pairs of a namespace and the place of its schema. The pair for the root's own namespace counts,
  // else the first one.
  std::istringstream pairs(attribute("schemaLocation"));
  std::string name;
  std::string place;
  while (pairs >> name >> place)
    if (location.empty() || name == own) location = place;
  if (location.empty() || location.find("://") != location.npos) return location;
  return std::filesystem::path(path).parent_path() / native_path(to_utf16(location));
}

// False also when the schema itself can't be read.
bool check_schema(xmlDoc* document, const std::string& file, XmlProblem& problem) {
  const Held<xmlSchemaParserCtxt> parser(xmlSchemaNewParserCtxt(file.c_str()));
  if (!parser) return false;
  xmlSchemaSetParserStructuredErrors(parser.get(), on_error, &problem);
  const Held<xmlSchema> schema(xmlSchemaParse(parser.get()));
  const Held<xmlSchemaValidCtxt> validator(schema ? xmlSchemaNewValidCtxt(schema.get()) : nullptr);
  if (!validator) return false;
  xmlSchemaSetValidStructuredErrors(validator.get(), on_error, &problem);
  return xmlSchemaValidateDoc(validator.get(), document) == 0;
}

// Checks whether the text is XML at all, then whether it keeps to its document type, then to its schema.
bool check(std::string_view text, const std::string& path, const XmlChecks& checks, XmlProblem& problem) {
  const Held<xmlParserCtxt> parser(xmlNewParserCtxt());
  if (!parser || text.size() > INT_MAX) return false;
  const bool validating = checks.validation != XmlChecks::never;
  const bool is_file = !path.empty();
  int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  if (validating) options |= XML_PARSE_DTDLOAD;
  if (!is_file) options |= XML_PARSE_IGNORE_ENC;  // a text has been decoded already, whatever encoding it names
  const char* const address = is_file ? path.c_str() : nullptr;
  const char* const encoding = is_file ? nullptr : "UTF-8";
  const Held<xmlDoc> document(
      xmlCtxtReadMemory(parser.get(), text.data(), int(text.size()), address, encoding, options));
  const bool has_names_right = parser->nsWellFormed || !checks.namespaces;
  const bool is_sound = document && parser->wellFormed && has_names_right;
  if (!is_sound) {
    note(problem, xmlCtxtGetLastError(parser.get()));
    return false;
  }
  if (!validating) return true;
  bool described = false;
  if (xmlGetIntSubset(document.get())) {
    described = true;
    const Held<xmlValidCtxt> validator(xmlNewValidCtxt());
    if (!validator || !xmlValidateDocument(validator.get(), document.get())) return false;
  }
  const std::string schema = checks.schema ? schema_of(document.get(), path) : "";
  if (!schema.empty()) return check_schema(document.get(), schema, problem);
  if (described || checks.validation == XmlChecks::when_described) return true;
  problem = {u"Error", u"The document names no grammar", 1, 0};
  return false;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] bool kx_check_xml(std::string_view text, const std::string& path,
                                                            const XmlChecks& checks, XmlProblem& problem) {
  if (!open_libxml(problem)) return false;
  static std::once_flag once;
  std::call_once(once, [] {
    xmlInitParser();
    xmlSetExternalEntityLoader(open_grammar);
  });
  xmlSetStructuredErrorFunc(&problem, on_error);  // holds for this thread
  const bool sound = check(text, path, checks, problem);
  xmlSetStructuredErrorFunc(nullptr, nullptr);
  return sound;
}

}  // namespace kx
