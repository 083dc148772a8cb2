// A host can run scripts of somebody whom it doesn't trust, such as plug-ins. Here is what the sessions of such scripts
// may not do. The declaration of each native (runtime/typedef/builtin/) says who can call it, and
// runtime/typedef/natives.cpp enforces this, whatever the way in which the call comes.
#pragma once
#include "platform/text/errors.h"
#include "runtime/model/error.h"
#include "runtime/model/session.h"

namespace kx {

// Bits of ObThis::restrictions. Whatever the bit, such a session reaches no files, settings, programs or libraries.
constexpr uint32_t no_databases = 4;  // data stores can't retrieve, update or print; embedded SQL still works
constexpr uint32_t no_internet = 8;   // except through services that the host offers
constexpr uint32_t no_printing = 0x40;
constexpr uint32_t any_restriction = ~0u;

// Whether the session has one of these restrictions. If so, the error has been raised, and a native returns 0. This is
// for natives that everybody can call, but not with all arguments, and for what isn't a native.
inline bool refused_when_secured(ObThis* s, std::u16string_view function, uint32_t restrictions = any_restriction) {
  if (!(s->restrictions & restrictions)) return false;
  rt_error(s, err_secured_function, function);
  return true;
}

}  // namespace kx
