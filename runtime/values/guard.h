// Runs code that isn't ours, such as that of extensions: a processor fault or stack overflow in it ends the call, not
// the program. foreign.h does the same for functions that scripts declare.
#pragma once

namespace kx {

struct ObThis;

enum class GuardedEnd { returned, fault, stack_overflow };

// A fault skips all destructors on the way. Exceptions come through. Scripts that the code calls back aren't guarded.
// Defined in foreign.cpp.
GuardedEnd run_guarded(const ObThis*, void (*run)(void*), void* argument);

// While this lives, foreign code has called our own. A fault there ends the process: the guard of the foreign code
// would jump over our destructors, and leave locks closed.
class CalledBack {
 public:
  CalledBack();
  ~CalledBack();
  CalledBack(const CalledBack&) = delete;
  CalledBack& operator=(const CalledBack&) = delete;

 private:
  void* const guard_;  // of the foreign code
};

}  // namespace kx
