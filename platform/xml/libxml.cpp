#include "platform/xml/libxml.h"

#include <dlfcn.h>

#include "platform/library/versions.h"

namespace kx {
namespace {

// From 2.14 on the number in the file's name is 16.
constexpr VersionRange versions{.file = "libxml2.so.", .oldest = 2, .latest = 40};

xmlFreeFunc* free_text;  // a variable of the library

// Finds all functions in a version of the library; false when it lacks one.
bool bind(void* library, int) {
  const auto find = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(::dlsym(library, name));
    return function != nullptr;
  };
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
  static const bool opened = open_newest(versions, bind);
  if (!opened) problem = {u"Fatal error", u"libxml2 is missing: there is no libxml2.so of any version", 1, 0};
  return opened;
}

}  // namespace kx
