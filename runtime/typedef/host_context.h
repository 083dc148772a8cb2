// For programs that run an application within a window of their own: the services that tell scripts about them.
#pragma once
#include <span>
#include <string_view>

#include "runtime/h/object.h"

namespace kx {

enum class HostKind { plug_in, control };

struct ContextKeyword {
  std::u16string_view name;  // it may come several times
  std::u16string_view value;
};

// New objects, held by nobody yet; null after an error.
OB_OBJECT_BASE* ob_create_context_information(ObThis*, HostKind, bool secure);
OB_OBJECT_BASE* ob_create_context_keywords(ObThis*, std::span<const ContextKeyword>, bool secure);

}  // namespace kx
