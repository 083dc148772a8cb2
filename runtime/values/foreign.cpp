// Guarded calls: when foreign code faults, or what it points to can't be read, a signal handler jumps back to where the
// call began, and the program goes on.
#include "runtime/values/foreign.h"

#include <csetjmp>
#include <csignal>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include <sys/mman.h>
#include <ucontext.h>

#include "runtime/model/session.h"
#include "runtime/values/guard.h"

// Bounds of this library's code, from the linker.
extern "C" [[gnu::visibility("hidden")]] const char __ehdr_start[];
extern "C" [[gnu::visibility("hidden")]] const char etext[];

namespace kx {
namespace {

constexpr int faults[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP};
struct sigaction previous[NSIG];  // how each signal was handled before

// Where a guarded call began, and where its thread goes on after a fault.
struct Guard {
  sigjmp_buf back;
  const ObThis* caller;  // null: our own code reads at a foreign address
  const Frame* frame;    // while the caller has another frame, the function has called a script back
};
struct ThreadGuards {
  Guard* volatile innermost = nullptr;  // volatile, since a signal handler reads it
  bool prepared = false;
};
thread_local ThreadGuards guards;

// Where the fault has happened.
struct Registers {
  uintptr_t code;
  uintptr_t stack;
};
Registers registers_of(const void* context) {
  const mcontext_t& all = static_cast<const ucontext_t*>(context)->uc_mcontext;
#if defined(__x86_64__)
  return {uintptr_t(all.gregs[REG_RIP]), uintptr_t(all.gregs[REG_RSP])};
#else
  return {uintptr_t(all.pc), uintptr_t(all.sp)};
#endif
}

// Whether the fault has happened in the guarded code itself, and not in this library or in a script that the code has
// called.
bool in_guarded_code(const Guard& guard, const Registers& at) {
  if (!guard.caller) return true;
  const bool in_script = guard.caller->engine.frame != guard.frame;
  const bool in_this_library = at.code >= uintptr_t(__ehdr_start) && at.code < uintptr_t(etext);
  return !in_script && !in_this_library;
}

// The stack grows downwards. The guard lies on the stack. From there to a little below the last frame, all addresses
// belong to the stack. A fault at one of them means that the stack is used up.
GuardedEnd kind_of_fault(const Guard& guard, const siginfo_t& info, const Registers& at) {
  constexpr uintptr_t below_last_frame = 64 << 10;
  const auto address = uintptr_t(info.si_addr);
  const bool on_stack = address < uintptr_t(&guard) && address + below_last_frame >= at.stack;
  return on_stack ? GuardedEnd::stack_overflow : GuardedEnd::fault;
}

// Ends the guarded call, or leaves the signal to whoever handled it before.
void on_fault(int signal, siginfo_t* info, void* context) {
  Guard* const active = guards.innermost;
  const bool by_processor = info->si_code > 0;  // else another program has sent the signal
  const Registers at = registers_of(context);
  if (active && by_processor && in_guarded_code(*active, at))
    siglongjmp(active->back, int(kind_of_fault(*active, *info, at)));
  const struct sigaction& old = previous[signal];
  if (old.sa_flags & SA_SIGINFO) return old.sa_sigaction(signal, info, context);
  if (old.sa_handler != SIG_DFL && old.sa_handler != SIG_IGN) return old.sa_handler(signal);
  ::signal(signal, SIG_DFL);  // the fault happens again, and ends the program as usual
  // A signal that was sent has to be sent again, and so has a trap, after which some processors go on.
  if (!by_processor || signal == SIGTRAP) ::raise(signal);
}

// Installs on_fault for the whole process. The process may already have handlers, which are called for all other
// faults.
void install_handlers() {
  static std::once_flag once;
  std::call_once(once, [] {
    struct sigaction ours = {};
    ours.sa_sigaction = on_fault;
    // SA_NODEFER: the jump out of the handler would leave the signal blocked.
    ours.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const int signal : faults) {
      ::sigaction(signal, nullptr, &previous[signal]);
      ::sigaction(signal, &ours, nullptr);
    }
  });
}

// A second stack for the thread, where the handler runs when a function has used up the first stack. None is made if
// the host program has already given the thread a second stack.
class SpareStack {
 public:
  SpareStack() {
    stack_t stack = {};
    const bool is_known = ::sigaltstack(nullptr, &stack) == 0;
    const bool has_none = stack.ss_flags & SS_DISABLE;
    if (!is_known || !has_none) return;
    memory_ = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    stack = {.ss_sp = memory_, .ss_flags = 0, .ss_size = size};
    if (memory_ != MAP_FAILED) ::sigaltstack(&stack, nullptr);
  }
  ~SpareStack() {
    if (memory_ == MAP_FAILED) return;
    const stack_t none = {.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    ::sigaltstack(&none, nullptr);
    ::munmap(memory_, size);
  }

 private:
  static constexpr size_t size = 256 << 10;
  void* memory_ = MAP_FAILED;
};

[[gnu::noinline]] void prepare_thread() {
  install_handlers();
  static thread_local const SpareStack spare;  // until the thread ends
}

// Runs a function, and says how it has ended. A fault jumps out of it without any destructors, so `run` must hold
// nothing that would be lost then.
template <class Run>
[[gnu::noinline]] GuardedEnd guarded(const ObThis* caller, const Run& run) {
  ThreadGuards* const volatile thread = &guards;  // looked up only once, since this takes most of a guard's time
  if (!thread->prepared) {
    thread->prepared = true;
    prepare_thread();
  }
  Guard* const outer = thread->innermost;
  Guard here;
  here.caller = caller;
  here.frame = caller ? caller->engine.frame : nullptr;
  if (const int fault = sigsetjmp(here.back, /*savemask=*/0)) {  // 0 at first; a GuardedEnd after a fault
    thread->innermost = outer;
    return GuardedEnd(fault);
  }
  thread->innermost = &here;
  try {
    run();
  } catch (...) {
    thread->innermost = outer;
    throw;
  }
  thread->innermost = outer;
  return GuardedEnd::returned;
}

// The text at this address, up to its zero, if all of it can be read.
template <class Char>
std::optional<std::basic_string_view<Char>> text_at(const Char* text) {
  size_t length = 0;
  const auto measure = [&] {
    const volatile Char* end = text;  // volatile, so that each character is really read here
    while (*end) ++end;
    length = size_t(end - text);
  };
  if (guarded(/*caller=*/nullptr, measure) != GuardedEnd::returned) return std::nullopt;
  return std::basic_string_view<Char>(text, length);
}

}  // namespace

GuardedEnd run_guarded(const ObThis* s, void (*run)(void*), void* argument) {
  return guarded(s, [=] { run(argument); });
}

CalledBack::CalledBack() : guard_(guards.innermost) { guards.innermost = nullptr; }
CalledBack::~CalledBack() { guards.innermost = static_cast<Guard*>(guard_); }

bool run_foreign(const ObThis* s, void* function, std::span<ForeignValue> arguments, ForeignValue& result) {
  std::vector<ffi_type*> types;
  std::vector<void*> values;
  for (ForeignValue& argument : arguments) {
    types.push_back(argument.type);
    values.push_back(&argument.word);
  }
  ffi_cif cif;
  if (ffi_prep_cif(&cif, FFI_DEFAULT_ABI, unsigned(types.size()), result.type, types.data()) != FFI_OK) return false;
  const auto call = [&] { ffi_call(&cif, FFI_FN(function), &result.word, values.data()); };
  return guarded(s, call) == GuardedEnd::returned;
}

std::optional<std::string_view> foreign_text(const char* text) { return text_at(text); }
std::optional<std::u16string_view> foreign_text(const char16_t* text) { return text_at(text); }

bool read_foreign(const void* from, void* to, size_t size) {
  return guarded(/*caller=*/nullptr, [=] { std::memcpy(to, from, size); }) == GuardedEnd::returned;
}

}  // namespace kx
