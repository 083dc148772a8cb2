// The reserve is memory that is put by for the time when all other memory is used up. Even telling people about this
// needs some memory.
#pragma once
#include <cstddef>

namespace kx {

// As long as such an object exists, whatever its thread allocates may use up the reserve. An object with `is_one` false
// forbids this, within the life of another object that allows it. The reserve is filled up again when there is enough
// memory.
class MemoryEmergency {
 public:
  explicit MemoryEmergency(bool is_one = true);
  ~MemoryEmergency();
  MemoryEmergency(const MemoryEmergency&) = delete;
  MemoryEmergency& operator=(const MemoryEmergency&) = delete;

 private:
  const bool before_;  // whether the thread was allowed to use the reserve before
};

size_t resident_memory();  // bytes of this process that are in real memory

void put_memory_by();  // makes the reserve; called once for the process, before scripts run

bool memory_is_short();  // a part of the reserve is used, or this thread may use it

// For programs that do little else than run scripts: large blocks that were freed stay with the process, up to 128 MB
// for a thread. Scripts copy long texts and arrays again and again, and getting fresh pages from the system takes
// longer than copying.
void keep_freed_memory();

// For servers, before they start threads. Each client's thread would keep what its calls have freed, also while the
// client is quiet for hours. So the threads share a few heaps from now on. Where the address space is limited
// (`ulimit -v`), what threads and sessions only reserve counts, too: there they share one heap, and reserve less.
void use_memory_sparingly();
bool addresses_are_short();  // whether use_memory_sparingly() has found a limit

// Makes so much memory free, from the reserve if need be. It is called before something is started that needs little
// memory, such as a thread, and that shouldn't fail because others have taken all the memory. False when half of the
// reserve is used up; then the start has to fail.
bool make_room(size_t bytes);

// Gives memory that calls have needed and freed back to the system, if it is much. Servers call this every few seconds.
void give_back_memory();
// A thread keeps the last large block that it has freed, for the next time. At the end of a call, this gives the block
// back. Defined in pool.cpp.
void free_spare_block();

// malloc and realloc for the values of scripts. They refuse while too much of the reserve is used up, even if the
// system still has memory. `taken` is how many bytes the caller has already: callers who have little may wait until
// others free some memory. Both throw a std::bad_alloc.
void* allocate_for_scripts(size_t bytes, size_t taken);
void* resize_for_scripts(void* block, size_t bytes, size_t taken);

}  // namespace kx
