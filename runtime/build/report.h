// What uses what: the objects of an application, for those who want to see how it hangs together.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

struct ReportEntry {
  std::u16string library;
  std::u16string name;
  uint16_t kind = 0;                  // an ObjectKind; no_class, and no library, when it is missing
  std::vector<ReportEntry> children;  // the objects that it mentions
};
// Every object that the session's default application leads to. Each has its children only where it is first mentioned.
std::optional<ReportEntry> ob_create_appl_report(ObThis*);
// What one object mentions itself.
std::optional<ReportEntry> ob_create_object_report(ObThis*, std::u16string_view library, std::u16string_view name,
                                                   uint16_t kind);

}  // namespace kx
