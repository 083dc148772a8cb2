// Any bytes as a compiled group: refused, or read, printed and written without harm.
#include "runtime/classes/groups.h"
#include "runtime/model/session.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace kx;
  read_group_header({data, size});
  ob_group_glbsym_read({data, size});
  const GroupResult read = ob_group_read({data, size}, SessionMode::deployed);
  if (!read.group) return 0;
  dump_group(*read.group, DumpLevel::code, nullptr, true);
  const std::vector<uint8_t> written = ob_group_write(*read.group);
  if (!ob_group_read(written, SessionMode::deployed).group) __builtin_trap();
  return 0;
}
