// Any bytes as a compiled group: refused, or read, printed and written without harm.
#include "runtime/classes/groups.h"
#include "runtime/h/session.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace kx;
  read_group_header({data, size});
  read_group_globals({data, size});
  const GroupResult read = read_group({data, size}, SessionMode::deployed);
  if (!read.group) return 0;
  dump_group(*read.group, DumpLevel::code, nullptr, true);
  const std::vector<uint8_t> written = write_group(*read.group);
  if (!read_group(written, SessionMode::deployed).group) __builtin_trap();
  return 0;
}
