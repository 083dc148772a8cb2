// The machine can write the source of two classes that stand in for a given one, with all its public members. An
// interface has the same name and ancestor, but no scripts. A proxy has a name of its own, and passes each call on to
// an object of the given class in another session or machine.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "runtime/build/compile.h"

namespace kx {

// A value as sources have it: 12, "a~tb", Date("2004-3-5"); empty for a value that has no literal.
std::u16string source_literal(const OBDATA& value);

// The source of the interface or proxy for the class `type`. `name` is the name of the proxy. `proxy_name` is the name
// by which the proxy asks the other side for an object, if this isn't the name of `type`.
std::u16string ob_src_interface_text(ObThis*, OB_CLASS_HNDL type);
std::u16string ob_src_proxy_text(ObThis*, OB_CLASS_HNDL type, std::u16string_view name,
                                 std::u16string_view proxy_name = {});

// Writes a proxy into a library (in spite of the function's name) and compiles it there; the compiler's list has the
// errors.
bool ob_create_interface_class(ObThis*, OB_CLASS_HNDL type, std::u16string_view name, const std::u16string& library,
                               std::u16string_view proxy_name = {});
// Writes the interfaces of several classes into a library, together with the other `sources`. With `renew`, everything
// else in the library is removed.
bool ob_create_interface_in_library(ObThis*, std::span<const OB_CLASS_HNDL> types, const std::u16string& library,
                                    bool renew, std::vector<ObjectSource> sources = {});

// Each compilation ends with these functions, for groups whose class has a value for the field `proxyname`. For a
// `nonvisualobject`, this value is the name of its proxy, which is written now. For a `remoteobject`, it is the name by
// which the other side knows the object, and the class is replaced by a proxy with the name of the class.
bool ob_create_nvo_proxy(ObThis*, uint16_t group, const std::u16string& library);
bool ob_refresh_remote_proxy(ObThis*, uint16_t group, const std::u16string& library);

}  // namespace kx
