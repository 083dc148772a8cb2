// Short forms for the tables of a type library, whose structures are in include/kx/com.h.
#pragma once
#include <span>

#include "include/kx/com.h"

namespace kx::ole {

// A parameter that the caller gives, and one that the member fills in
constexpr ELEMDESC in(const OLECHAR* name, VARTYPE type) { return {name, {type}, PARAMFLAG_FIN}; }
constexpr ELEMDESC out(const OLECHAR* name, VARTYPE type) { return {name, {VT_PTR, type}, PARAMFLAG_FOUT}; }
// `kind`: a function, or what reads or sets a property
constexpr FUNCDESC member(const OLECHAR* name, DISPID id, std::span<const ELEMDESC> parameters, VARTYPE result,
                          uint16_t kind = INVOKE_FUNC) {
  return {name, id, kind, uint32_t(parameters.size()), parameters.data(), {u"", {result}}};
}
// For an interface whose members are called by number, through IDispatch
constexpr IMPLDESC on_dispatch[] = {{HREF_IDISPATCH, 0}};

}  // namespace kx::ole
