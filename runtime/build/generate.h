// The machine can write the source of two kinds of classes for a given class: interfaces and proxies. Both have all
// that everybody may use of that class.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "runtime/build/compile.h"

namespace kx {

// A value as sources have it: 12, "a~tb", Date("2004-3-5"); empty for those that have no literal.
std::u16string source_literal(const OBDATA& value);

// The source of a class with the fields, events and functions that everybody may use of that one. An interface has its
// name and ancestor; a proxy passes the calls on to an object elsewhere, which it knows by `proxy_name`.
std::u16string ob_src_interface_text(ObThis*, OB_CLASS_HNDL type);
std::u16string ob_src_proxy_text(ObThis*, OB_CLASS_HNDL type, std::u16string_view name,
                                 std::u16string_view proxy_name = {});

// Writes such a class into a library and compiles it there; the compiler's list has the errors.
bool ob_create_interface_class(ObThis*, OB_CLASS_HNDL type, std::u16string_view name, const std::u16string& library,
                               std::u16string_view proxy_name = {});
// Writes the interfaces of several classes into a library, with other sources that go with them. With `renew` all else
// in the library is removed.
bool ob_create_interface_in_library(ObThis*, std::span<const OB_CLASS_HNDL> types, const std::u16string& library,
                                    bool renew, std::vector<ObjectSource> sources = {});

// After a compile: an object with a value for `proxyname` gets its proxy, and a remote object is written anew.
bool ob_create_nvo_proxy(ObThis*, uint16_t group, const std::u16string& library);
bool ob_refresh_remote_proxy(ObThis*, uint16_t group, const std::u16string& library);

}  // namespace kx
