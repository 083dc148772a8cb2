// What the parts of a dump share: its lines, and the texts of types and values. A dump is a compiled group as text, for
// developers of the virtual machine.
#pragma once
#include <string>
#include <vector>

#include "platform/text/text.h"
#include "runtime/model/group.h"

namespace kx {

// A line belongs to a level of the debug trace.
enum DumpTrace { dump_groups = 43, dump_classes = 44, dump_routines = 45 };

struct DumpLine {
  DumpTrace level;
  int depth;  // steps by which it is indented
  std::u16string text;
};

// Collects the lines, and knows how types and values read. Texts and other long values lie in pools of constants, and
// are referred to by their place there. The group has such a pool, and each table and routine has one of its own, which
// is given as `local`.
class DumpWriter {
 public:
  DumpWriter(const OB_GROUP_DATA& group, const OB_GROUP_DATA* builtin) : group(group), builtin(builtin) {}

  template <class... Values>
  void line(DumpTrace level, std::u16string_view format, const Values&... values) {
    lines.push_back({level, depth, format_text(format, values...)});
  }
  // Says after the last line what its numbers mean.
  void note(std::u16string_view text) {
    if (!text.empty()) lines.back().text.append(u"  ; ").append(text);
  }

  std::u16string type_text(uint16_t type) const;  // "long", "w_main", or a class id that nothing names
  std::u16string value_text(const OBDATA& value, const ConstPool& local) const;
  std::u16string constant_text(uint32_t reference, uint16_t type, const ConstPool& local) const;
  // Bit 31 of a reference chooses the group's pool.
  const ConstPool& pool(uint32_t reference, const ConstPool& local) const {
    return reference & pool_of_group ? group.constants : local;
  }

  void constants(const ConstPool&, std::u16string_view title, DumpTrace level);  // first the items, then all bytes
  void code(const OB_CLASS_ENTRY&, const Routine&, DumpTrace level);

  const OB_GROUP_DATA& group;
  const OB_GROUP_DATA* const builtin;  // names the built-in classes
  int depth = 0;
  std::vector<DumpLine> lines;
};

}  // namespace kx
