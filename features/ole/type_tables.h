// Writing the tables of a type library down.
#pragma once
#include <span>

#include "include/kx/com.h"

namespace kx::ole {

constexpr ELEMDESC in(const OLECHAR* name, VARTYPE type) { return {name, {type}, PARAMFLAG_FIN}; }
constexpr ELEMDESC out(const OLECHAR* name, VARTYPE type) { return {name, {VT_PTR, type}, PARAMFLAG_FOUT}; }
constexpr FUNCDESC member(const OLECHAR* name, DISPID id, std::span<const ELEMDESC> parameters, VARTYPE result,
                          uint16_t kind = INVOKE_FUNC) {
  return {name, id, kind, uint32_t(parameters.size()), parameters.data(), {u"", {result}}};
}
constexpr IMPLDESC on_dispatch[] = {{HREF_IDISPATCH, 0}};

}  // namespace kx::ole
