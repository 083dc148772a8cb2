// Reads a document from its beginning to its end, without making a tree of it.
#include <algorithm>
#include <exception>
#include <memory>
#include <mutex>

#include "platform/text/text.h"
#include "platform/xml/libxml.h"

namespace kx {
namespace {

// One document that is being read. libxml2 hands it to the handlers below as their `context`.
struct Reading {
  XmlContent& content;  // whoever wants to know what is in the document
  XmlProblem& problem;
  bool stopped = false;                 // after an error, an exception, or when `content` wants no more
  std::exception_ptr thrown = nullptr;  // thrown by `content`; mustn't pass through the parser, which is in C

  // `step` tells `content` the next thing in the document, and answers whether more is wanted. Of attributes, only the
  // names are told.
  template <class Step>
  static void tell(void* context, Step&& step) {
    Reading& reading = *static_cast<Reading*>(context);
    try {
      if (reading.stopped) return;
      const bool wants_more = step(reading.content);
      if (wants_more) return;
    } catch (...) {
      reading.thrown = std::current_exception();
    }
    reading.stopped = true;
  }
};

const char* chars(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

// The functions that libxml2 calls for each piece of the document. Parameters that aren't needed are an `auto` without
// a name. There are no handlers for document types and entities, so none is declared and no other file is read.
xmlSAXHandler handlers() {
  xmlSAXHandler sax{};
  sax.initialized = XML_SAX2_MAGIC;
  sax.startElementNs = [](void* context, const xmlChar* name, auto, auto, auto, auto, int count, auto,
                          const xmlChar** attributes) {
    // An attribute is five pointers: its name, prefix, namespace, and where its value begins and ends.
    constexpr int parts = 5;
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
    reading.problem = {.kind = u"Error",
                       .text = to_utf16(text.substr(0, text.find('\n'))),
                       .line = std::max(error->line, 1),
                       .column = error->int2};  // libxml2 has no better name for the column
    reading.stopped = true;
  };
  return sax;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] bool kx_read_xml(std::string_view document, bool already_utf8,
                                                           XmlContent& content, XmlProblem& problem) {
  if (!open_libxml(problem)) return false;
  static std::once_flag started;
  std::call_once(started, xmlInitParser);
  xmlSAXHandler sax = handlers();
  Reading reading{content, problem};
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(
      xmlCreatePushParserCtxt(&sax, &reading, nullptr, 0, nullptr), xmlFreeParserCtxt);
  if (!parser) throw std::bad_alloc();
  int options = XML_PARSE_NONET;
  if (already_utf8) options |= XML_PARSE_IGNORE_ENC;  // whatever encoding the document names
  xmlCtxtUseOptions(parser.get(), options);
  xmlSetStructuredErrorFunc(&reading, sax.serror);  // for errors in decoding; it holds for this thread
  problem = {};
  // The document is parsed piece by piece, so that little more is parsed than `content` wants.
  constexpr size_t longest_piece = 65536;  // bytes
  bool last = false;
  while (!last && !reading.stopped) {
    const std::string_view piece = document.substr(0, longest_piece);
    document.remove_prefix(piece.size());
    last = document.empty();
    xmlParseChunk(parser.get(), piece.data(), int(piece.size()), last);
  }
  xmlSetStructuredErrorFunc(nullptr, nullptr);
  xmlFreeDoc(parser->myDoc);  // the parser keeps declared entities in a document
  if (reading.thrown) std::rethrow_exception(reading.thrown);
  if (!reading.stopped && !parser->wellFormed)
    problem = {.kind = u"Error", .text = u"This is no XML", .line = 1, .column = 1};
  return problem.line == 0;
}

}  // namespace kx
