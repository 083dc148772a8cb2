// Memory that is put by for the time when there is no more: telling that it is used up needs some, too.
#pragma once
#include <cstddef>

namespace kx {

// As long as one exists, whatever its thread allocates may use the reserve; with `is_one` false it mayn't, though it
// could before. What is used is put by again when there is enough memory.
class MemoryEmergency {
 public:
  explicit MemoryEmergency(bool is_one = true);
  ~MemoryEmergency();
  MemoryEmergency(const MemoryEmergency&) = delete;
  MemoryEmergency& operator=(const MemoryEmergency&) = delete;

 private:
  const bool before_;
};

void put_memory_by();  // once for the process, before scripts run

bool memory_is_short();  // something of it is used, or may be

// For programs that do little else than run scripts: large blocks that were freed stay with the process, up to 128 MB
// for a thread. Scripts copy long texts and arrays again and again, and to get fresh pages costs more than the copy.
void keep_freed_memory();

// Like malloc, for what scripts want to keep: it leaves them no memory while the reserve is nearly used up. Both throw
// a std::bad_alloc.
void* allocate_for_scripts(size_t bytes);
void* resize_for_scripts(void* block, size_t bytes);

}  // namespace kx
