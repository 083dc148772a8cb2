// `kx build` makes a program out of a copy of this one, and adds a library with the application's compiled objects at
// the end. When the new program is started, it runs the application.
//
// It may find a runtime of any later version, or of an earlier one. So it needs nothing of that but one function, whose
// name never changes.
#include <stdio.h>

extern "C" [[gnu::weak]] int kx_run_program(int count, char** words);

int main(int count, char** words) {
  if (kx_run_program) return kx_run_program(count, words);
  fprintf(stderr, "%s was made by a newer version of kx than the one that is installed here\n", words[0]);
  return 1;
}
