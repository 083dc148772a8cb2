// Memory that is put by for the time when there is no more: telling that it is used up needs some, too.
#pragma once
#include <cstddef>

namespace kx {

// As long as such an object exists, whatever its thread allocates may use the reserve; with `is_one` false it mayn't,
// though it could before. What is used is put by again when there is enough memory.
class MemoryEmergency {
 public:
  explicit MemoryEmergency(bool is_one = true);
  ~MemoryEmergency();
  MemoryEmergency(const MemoryEmergency&) = delete;
  MemoryEmergency& operator=(const MemoryEmergency&) = delete;

 private:
  const bool before_;
};

size_t resident_memory();  // bytes of this process that are in real memory

void put_memory_by();  // once for the process, before scripts run

bool memory_is_short();  // something of the reserve is used, or may be

// For programs that do little else than run scripts: large blocks that were freed stay with the process, up to 128 MB
// for a thread. Scripts copy long texts and arrays again and again, and to get fresh pages costs more than the copy.
void keep_freed_memory();

// For servers, before they start threads. Where the address space is limited (`ulimit -v`), what threads and sessions
// only reserve counts, too. Then they reserve less, and what one thread has freed serves the others.
void fit_into_limit();
bool addresses_are_short();  // so it has been done

// For something new that needs little and shouldn't fail because others have taken all: so much comes from the reserve,
// if need be. False when that is nearly used up; then the new thing has to fail.
bool make_room(size_t bytes);

// For servers, every few seconds: what calls have needed goes back to the system, if it is much.
void give_back_memory();
// At the end of a call: the thread keeps the last large block that it has freed for the next one.
void free_spare_block();

// Like malloc, for what scripts want to keep: it leaves them no memory while the reserve is nearly used up. `taken` is
// how much they have of it. Both throw a std::bad_alloc.
void* allocate_for_scripts(size_t bytes, size_t taken);
void* resize_for_scripts(void* block, size_t bytes, size_t taken);

}  // namespace kx
