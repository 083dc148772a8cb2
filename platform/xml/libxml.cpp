// Opens libxml2 and finds its functions.
#include "platform/xml/libxml.h"

#include <dlfcn.h>

#include "platform/library/versions.h"

namespace kx {
namespace {

// The file is libxml2.so.2, and from release 2.14 on libxml2.so.16. Later releases may have other numbers.
constexpr VersionRange versions{.file = "libxml2.so.", .oldest = 2, .latest = 40};

xmlFreeFunc* free_text;  // leads to the library's variable `xmlFree`, which has the function

// False when the library lacks a function.
bool bind(void* library, int /*version*/) {
  const auto find = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(::dlsym(library, name));
    return function != nullptr;
  };
// find(xmlFreeDoc, "xmlFreeDoc") && ... for the whole list
#define KX_XML_FIND(name) find(name, #name)&&
  return KX_XML_FUNCTIONS(KX_XML_FIND) find(free_text, "xmlFree");
#undef KX_XML_FIND
}

}  // namespace

#define KX_XML_POINTER(name) decltype(&::name) name;
KX_XML_FUNCTIONS(KX_XML_POINTER)
#undef KX_XML_POINTER

void free_xml_text(xmlChar* text) { (*free_text)(text); }

bool open_libxml(XmlProblem& problem) {
  static const bool opened = open_newest(versions, bind);  // tried once
  if (!opened) {
    problem = {.kind = u"Fatal error", .text = u"libxml2 is missing: there is no libxml2.so of any version", .line = 1};
  }
  return opened;
}

}  // namespace kx
