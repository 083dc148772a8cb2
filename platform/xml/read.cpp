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
  size_t entities_left;  // how many bytes all mentions of entities may still bring in
  xmlParserCtxt* parser = nullptr;
  bool stopped = false;                 // after an error, an exception, or when `content` wants no more
  std::exception_ptr thrown = nullptr;  // thrown by `content`; mustn't pass through the parser, which is in C

  // `step` tells `content` the next thing in the document, and answers whether more is wanted.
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
  xmlEntity* entity(const xmlChar* name);
  void fail(std::u16string text, int line, int column) {
    problem = {.kind = u"Error", .text = std::move(text), .line = std::max(line, 1), .column = column};
    stopped = true;
  }
};

// The entity that the document mentions. The parser has noted all that are declared, also those that stand for other
// files. The latter count as unknown, which is an error: a stranger's document mustn't bring files of this machine into
// the rows. Nor may a short document with many mentions of a long entity fill the memory.
xmlEntity* Reading::entity(const xmlChar* name) {
  xmlEntity* const found = xmlGetDocEntity(parser->myDoc, name);
  if (!found || stopped) return nullptr;
  if (found->etype == XML_INTERNAL_PREDEFINED_ENTITY) return found;
  if (found->etype != XML_INTERNAL_GENERAL_ENTITY) return nullptr;
  const size_t length = size_t(found->length);
  if (length > entities_left) {
    fail(u"The entities make the document too long", parser->input ? parser->input->line : 1, 0);
    return nullptr;
  }
  entities_left -= length;
  return found;
}

const char* chars(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

// The functions that libxml2 calls for each piece of the document. Parameters that aren't needed are an `auto` without
// a name.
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
  sax.getEntity = [](void* context, const xmlChar* name) { return static_cast<Reading*>(context)->entity(name); };
  sax.serror = [](void* context, auto error) {
    Reading& reading = *static_cast<Reading*>(context);
    if (reading.stopped || error->level < XML_ERR_ERROR) return;
    const std::string_view text = error->message ? error->message : "";
    const int column = error->int2;  // libxml2 has no better name for it
    reading.fail(to_utf16(text.substr(0, text.find('\n'))), error->line, column);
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
  constexpr size_t always_allowed = 10'000'000;
  Reading reading{content, problem, always_allowed + 20 * document.size()};
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(
      xmlCreatePushParserCtxt(&sax, &reading, nullptr, 0, nullptr), xmlFreeParserCtxt);
  if (!parser) throw std::bad_alloc();
  reading.parser = parser.get();
  int options = XML_PARSE_NONET | XML_PARSE_NOENT;    // the second one puts the texts of entities in their place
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
    problem = {.kind = u"Error", .text = u"This isn't XML", .line = 1, .column = 1};
  return problem.line == 0;
}

}  // namespace kx
