// Reports which objects of an application use which.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/model/session.h"

namespace kx {

struct ReportEntry {
  std::u16string library;
  std::u16string name;
  uint16_t kind = 0;                  // an ObjectKind; a missing object has no_class here, and no library
  std::vector<ReportEntry> children;  // the objects that it mentions
};
// Reports every object that the session's default application refers to, directly or not. An object has its children
// only where it is first mentioned.
std::optional<ReportEntry> ob_create_appl_report(ObThis*);
// Reports only the objects that one object mentions itself.
std::optional<ReportEntry> ob_create_object_report(ObThis*, std::u16string_view library, std::u16string_view name,
                                                   uint16_t kind);

}  // namespace kx
