// Trace files: their listing, their profile and their tree.
#include <sys/mman.h>
#include <unistd.h>

#include "features/inspect/profile/profile.h"
#include "features/inspect/profile/tree.h"

using namespace kx;
using namespace kx::inspect;

namespace {

// Most inputs are taken for records, between a header and tables that are whole; the first byte tells.
std::string file_of(std::string_view input) {
  if (input.empty() || input[0] & 1) return std::string(input);
  TraceHeader header;
  header.timer = input[0] & 2 ? OB_TIMER_CLOCK : OB_TIMER_NONE;
  header.groups = 1;
  header.group_table = uint32_t(sizeof header + input.size() - 1);
  header.library_list = header.group_table + 10;
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(input.substr(1)).append(10, '\0');
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const int memory = memfd_create("trace", 0);
  static std::FILE* const nowhere = std::fopen("/dev/null", "w");
  const std::string bytes = file_of({reinterpret_cast<const char*>(data), size});
  if (ftruncate(memory, 0) != 0 || pwrite(memory, bytes.data(), bytes.size(), 0) != ssize_t(bytes.size())) return 0;
  TraceFile file;
  if (file.open_unchecked("/proc/self/fd/" + std::to_string(memory)) != TraceResult::success) return 0;
  dump_trace(file, nowhere);
  file.rewind();
  Profile profile(file.groups());
  TraceTree tree;
  for (TraceActivity a; file.next(a);) {
    profile.add(a);
    tree.add(a);
  }
  profile.finish();
  for (ProfileRoutine* routine : profile.routines()) {
    uint64_t hits = routine->kind == ProfileRoutine::root;
    for (const ProfileCall* call : profile.incoming_by_routine(*routine)) hits += call->hits;
    if (hits != routine->hits) __builtin_trap();
  }
  for (const TraceTreeNode* node : TraceTree::children(tree.root()))
    if (node->kind == Activity::user) tree.message(*node);
  return 0;
}
