// `kx build` makes a program out of a copy of this one, with a library of the application's compiled objects at its
// end. When started, it runs that application.
#include <cstdio>

#include "platform/file/program.h"
#include "platform/library/library.h"
#include "platform/memory/reserve.h"
#include "runtime/objmgr/sessions/run.h"

int main(int count, char** words) {
  kx::keep_freed_memory();  // scripts need large blocks again and again
  // The entry "ob.exe" says how the application starts. Without an application there is no library at the end, which
  // throws by itself, or one without this entry.
  try {
    if (!kx::Library(kx::program_path()).find(u"ob.exe")) throw kx::LibraryError(kx::LibraryStatus::missing, "");
  } catch (const kx::LibraryError&) {
    std::fprintf(stderr, "%s: this program carries no application; `kx build` makes one that does\n", words[0]);
    return 1;
  }
  return kx::FN_RunExecutable({words + 1, words + count});
}
