// The reserve: memory that is put by for the time when there is no more. Even to tell people so needs some.
#pragma once
#include <cstddef>

namespace kx {

// As long as such an object exists, whatever its thread allocates may use up the reserve. An object with `is_one` false
// forbids it, within another one that allows it. The reserve is filled up again when there is enough memory.
class MemoryEmergency {
 public:
  explicit MemoryEmergency(bool is_one = true);
  ~MemoryEmergency();
  MemoryEmergency(const MemoryEmergency&) = delete;
  MemoryEmergency& operator=(const MemoryEmergency&) = delete;

 private:
  const bool before_;  // whether the thread was allowed to before
};

size_t resident_memory();  // bytes of this process that are in real memory

void put_memory_by();  // makes the reserve: once for the process, before scripts run

bool memory_is_short();  // a part of the reserve is used, or this thread may use it

// For programs that do little else than run scripts: large blocks that were freed stay with the process, up to 128 MB
// for a thread. Scripts copy long texts and arrays again and again, and to get fresh pages costs more than the copy.
void keep_freed_memory();

// For servers, before they start threads. Where the address space is limited (`ulimit -v`), what threads and sessions
// only reserve counts, too. Then they reserve less, and what one thread has freed serves the others.
void fit_into_limit();
bool addresses_are_short();  // there is such a limit, and fit_into_limit() has seen it

// For starting something that needs little, such as a thread, and shouldn't fail because others have taken all the
// memory: makes so much free, from the reserve if need be. False when half of the reserve is used up; then the new
// thing has to fail.
bool make_room(size_t bytes);

// For servers, every few seconds: memory that calls have needed and freed goes back to the system, if it is much.
void give_back_memory();
// At the end of a call: the thread keeps the last large block that it has freed for the next one.
void free_spare_block();

// malloc and realloc for the values of scripts. They refuse while too much of the reserve is used up, even if the
// system still has memory. `taken` is how many bytes the caller has already: those who have little may wait for others
// to free some. Both throw a std::bad_alloc.
void* allocate_for_scripts(size_t bytes, size_t taken);
void* resize_for_scripts(void* block, size_t bytes, size_t taken);

}  // namespace kx
