// `kx build` makes a program out of a copy of this one, and adds a library with the application's compiled objects at
// the end. When the new program is started, it runs the application.
#include <cstdio>

#include "platform/file/program.h"
#include "platform/library/library.h"
#include "platform/memory/reserve.h"
#include "runtime/objmgr/sessions/run.h"

// Whether there is a library at the program's end, with the entry that says how its application starts.
static bool carries_application() {
  try {
    return kx::Library(kx::program_path()).find(u"ob.exe") != nullptr;
  } catch (const kx::LibraryError&) {
    return false;
  }
}

int main(int count, char** words) {
  kx::occupy_standard_files();
  kx::keep_freed_memory();  // scripts need large blocks again and again
  if (!carries_application()) {
    std::fprintf(stderr, "%s: this program carries no application; `kx build` makes one that does\n", words[0]);
    return 1;
  }
  return kx::FN_RunExecutable({words + 1, words + count});
}
