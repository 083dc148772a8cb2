// An application can run within a window of another program, as a plug-in or a control. The functions below make the
// objects that tell its scripts about that program. So far only tests play such a host.
#pragma once
#include <span>
#include <string_view>

#include "runtime/model/object.h"

namespace kx {

enum class HostKind { plug_in, control };

struct ContextKeyword {
  std::u16string_view name;  // several keywords can have the same name
  std::u16string_view value;
};

// ---- objects.cpp

// New objects, held by nobody yet; null after an error. `secure`: the program is in its secure mode,
// which scripts can tell from the objects.
OB_OBJECT_BASE* create_context_information(ObThis*, HostKind, bool secure);
OB_OBJECT_BASE* create_context_keywords(ObThis*, std::span<const ContextKeyword>, bool secure);

}  // namespace kx
