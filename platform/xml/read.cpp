// Reads a document from its beginning to its end, without a tree.
#include <algorithm>
#include <exception>
#include <memory>
#include <mutex>

#include "platform/text/text.h"
#include "platform/xml/libxml.h"

namespace kx {
namespace {

// A document on its way to its reader, who may have had enough, or thrown.
struct Reading {
  XmlContent& content;
  XmlProblem& problem;
  bool stopped = false;
  std::exception_ptr thrown = nullptr;  // mustn't pass through the parser

  template <class Step>
  static void tell(void* context, Step&& step) {
    Reading& reading = *static_cast<Reading*>(context);
    try {
      if (reading.stopped || step(reading.content)) return;
    } catch (...) {
      reading.thrown = std::current_exception();
    }
    reading.stopped = true;
  }
};

const char* chars(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

// Without handlers for document types and entities, nothing is declared and nothing else is read.
xmlSAXHandler handlers() {
  xmlSAXHandler sax{};
  sax.initialized = XML_SAX2_MAGIC;
  sax.startElementNs = [](void* context, const xmlChar* name, auto, auto, auto, auto, int count, auto,
                          const xmlChar** attributes) {
    constexpr int parts = 5;  // of an attribute: its name, prefix, namespace, and where its value begins and ends
    Reading::tell(context, [&](XmlContent& content) { return content.begins(chars(name)); });
    for (int i = 0; i < count; ++i) {
      const xmlChar* const attribute_name = attributes[i * parts];
      const bool has_prefix = attributes[i * parts + 1];
      if (has_prefix) continue;
      Reading::tell(context, [&](XmlContent& content) { return content.attribute(chars(attribute_name)); });
    }
  };
  sax.endElementNs = [](void* context, auto...) {
    Reading::tell(context, [](XmlContent& content) { return content.ends(); });
  };
  sax.characters = [](void* context, const xmlChar* text, int length) {
    Reading::tell(context, [&](XmlContent& content) { return content.text({chars(text), size_t(length)}); });
  };
  sax.cdataBlock = sax.characters;
  sax.ignorableWhitespace = sax.characters;
  sax.serror = [](void* context, auto error) {
    Reading& reading = *static_cast<Reading*>(context);
    if (reading.stopped || error->level < XML_ERR_ERROR) return;
    const std::string_view text = error->message ? error->message : "";
    reading.problem = {u"Error", to_utf16(text.substr(0, text.find('\n'))), std::max(error->line, 1), error->int2};
    reading.stopped = true;
  };
  return sax;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] bool kx_read_xml(std::string_view document, bool decoded, XmlContent& content,
                                                           XmlProblem& problem) {
  if (!open_libxml(problem)) return false;
  static std::once_flag started;
  std::call_once(started, xmlInitParser);
  xmlSAXHandler sax = handlers();
  Reading reading{content, problem};
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(
      xmlCreatePushParserCtxt(&sax, &reading, nullptr, 0, nullptr), xmlFreeParserCtxt);
  if (!parser) throw std::bad_alloc();
  int options = XML_PARSE_NONET;
  if (decoded) options |= XML_PARSE_IGNORE_ENC;
  xmlCtxtUseOptions(parser.get(), options);
  xmlSetStructuredErrorFunc(&reading, sax.serror);  // of this thread, for errors in decoding
  problem = {};
  bool last = false;
  while (!last && !reading.stopped) {
    const std::string_view piece = document.substr(0, 1 << 16);
    document.remove_prefix(piece.size());
    last = document.empty();
    xmlParseChunk(parser.get(), piece.data(), int(piece.size()), last);
  }
  xmlSetStructuredErrorFunc(nullptr, nullptr);
  xmlFreeDoc(parser->myDoc);  // the parser keeps declared entities in one
  if (reading.thrown) std::rethrow_exception(reading.thrown);
  if (!reading.stopped && !parser->wellFormed) problem = {u"Error", u"This is no XML", 1, 1};
  return !problem.line;
}

}  // namespace kx
