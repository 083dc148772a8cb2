#include "runtime/values/foreign.h"

#include <csetjmp>
#include <csignal>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include <ucontext.h>

// Bounds of this library's code, from the linker.
extern "C" [[gnu::visibility("hidden")]] const char __ehdr_start[];
extern "C" [[gnu::visibility("hidden")]] const char etext[];

namespace kx {
namespace {

constexpr int faults[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE};
struct sigaction previous[NSIG];

struct Guard {
  sigjmp_buf back;
  bool reading;                          // our own code follows a foreign address
};
thread_local Guard* volatile guard = nullptr;

bool in_own_code(const void* context) {
#if defined(__x86_64__)
  const auto at = uintptr_t(static_cast<const ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP]);
#else
  const auto at = uintptr_t(static_cast<const ucontext_t*>(context)->uc_mcontext.pc);
#endif
  return at >= uintptr_t(__ehdr_start) && at < uintptr_t(etext);
}

void on_fault(int signal, siginfo_t* info, void* context) {
  Guard* const active = guard;
  if (active && info->si_code > 0 && (active->reading || !in_own_code(context))) siglongjmp(active->back, 1);
  const struct sigaction& old = previous[signal];
  if (old.sa_flags & SA_SIGINFO) return old.sa_sigaction(signal, info, context);
  if (old.sa_handler != SIG_DFL && old.sa_handler != SIG_IGN) return old.sa_handler(signal);
  ::signal(signal, SIG_DFL);             // a fault happens again, and ends the program as ever
  if (info->si_code <= 0) ::raise(signal);
}

void install_handlers() {
  static std::once_flag once;
  std::call_once(once, [] {
    struct sigaction ours = {};
    ours.sa_sigaction = on_fault;
    ours.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const int signal : faults) {
      ::sigaction(signal, nullptr, &previous[signal]);
      ::sigaction(signal, &ours, nullptr);
    }
  });
}

// `run` must hold nothing that a jump out of it would lose.
template <class Run>
[[gnu::noinline]] bool guarded(bool reading, const Run& run) {
  install_handlers();
  Guard* const outer = guard;
  Guard here;
  here.reading = reading;
  if (sigsetjmp(here.back, 0)) {
    guard = outer;
    return false;
  }
  guard = &here;
  try {
    run();
  } catch (...) {
    guard = outer;
    throw;
  }
  guard = outer;
  return true;
}

template <class Char>
std::optional<std::basic_string_view<Char>> text_at(const Char* text) {
  volatile size_t length = 0;
  const auto measure = [&] {
    const volatile Char* end = text;
    while (*end) ++end;
    length = size_t(end - text);
  };
  if (!guarded(true, measure)) return std::nullopt;
  return std::basic_string_view<Char>(text, length);
}

}  // namespace

bool run_foreign(void* function, std::span<ForeignValue> arguments, ForeignValue& result) {
  std::vector<ffi_type*> types;
  std::vector<void*> values;
  for (ForeignValue& argument : arguments) {
    types.push_back(argument.type);
    values.push_back(&argument.word);
  }
  ffi_cif cif;
  if (ffi_prep_cif(&cif, FFI_DEFAULT_ABI, unsigned(types.size()), result.type, types.data()) != FFI_OK) return false;
  return guarded(false, [&] { ffi_call(&cif, FFI_FN(function), &result.word, values.data()); });
}

std::optional<std::string_view> foreign_text(const char* text) { return text_at(text); }
std::optional<std::u16string_view> foreign_text(const char16_t* text) { return text_at(text); }

bool read_foreign(const void* from, void* to, size_t size) {
  return guarded(true, [=] { std::memcpy(to, from, size); });
}

}  // namespace kx
