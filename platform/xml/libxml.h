// libxml2 is opened when the first document comes, in the version that the machine has. For each of its functions, this
// header declares a pointer of the same name. So within this namespace, a call goes through that pointer.
#pragma once
#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/xmlschemas.h>

#include "platform/xml/xml.h"

namespace kx {

#define KX_XML_FUNCTIONS(EACH)             \
  EACH(xmlCreatePushParserCtxt)            \
  EACH(xmlCtxtGetLastError)                \
  EACH(xmlCtxtReadMemory)                  \
  EACH(xmlCtxtUseOptions)                  \
  EACH(xmlDocGetRootElement)               \
  EACH(xmlFreeDoc)                         \
  EACH(xmlFreeParserCtxt)                  \
  EACH(xmlFreeValidCtxt)                   \
  EACH(xmlGetDocEntity)                    \
  EACH(xmlGetIntSubset)                    \
  EACH(xmlGetNsProp)                       \
  EACH(xmlInitParser)                      \
  EACH(xmlNewInputFromFile)                \
  EACH(xmlNewParserCtxt)                   \
  EACH(xmlNewValidCtxt)                    \
  EACH(xmlParseChunk)                      \
  EACH(xmlSchemaFree)                      \
  EACH(xmlSchemaFreeParserCtxt)            \
  EACH(xmlSchemaFreeValidCtxt)             \
  EACH(xmlSchemaNewParserCtxt)             \
  EACH(xmlSchemaNewValidCtxt)              \
  EACH(xmlSchemaParse)                     \
  EACH(xmlSchemaSetParserStructuredErrors) \
  EACH(xmlSchemaSetValidStructuredErrors)  \
  EACH(xmlSchemaValidateDoc)               \
  EACH(xmlSetExternalEntityLoader)         \
  EACH(xmlSetStructuredErrorFunc)          \
  EACH(xmlValidateDocument)

#define KX_XML_POINTER(name) extern decltype(&::name) name;
KX_XML_FUNCTIONS(KX_XML_POINTER)
#undef KX_XML_POINTER
void free_xml_text(xmlChar*);  // xmlFree, which is a variable in the library

// Must be called before any of these functions. False, with the problem, when the machine has no libxml2.
bool open_libxml(XmlProblem&);

}  // namespace kx
