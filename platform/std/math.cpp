// The mathematical library is opened when it is first needed: merely loading it brings a third of a megabyte into memory.
// Each function here passes its call on. <cmath> stays out, since it declares the same names.
#include <dlfcn.h>
#include <gnu/lib-names.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "platform/file/shortage.h"

namespace {

void* find(const char* name) {
  const int error = errno;
  void* const library = kx::open_needed_library(LIBM_SO);    // stays open for good
  void* const function = library ? dlsym(library, name) : nullptr;
  if (!function) std::fprintf(stderr, "%s\n", dlerror()), std::abort();
  errno = error;
  return function;
}

}  // namespace

#define PASS_ON(Result, name, parameters, arguments)                                      \
  extern "C" Result name parameters {                                                     \
    static const auto function = reinterpret_cast<Result(*) parameters>(find(#name));     \
    return function arguments;                                                            \
  }
#define OF_ONE(name) PASS_ON(double, name, (double x), (x))
#define OF_TWO(Real, name) PASS_ON(Real, name, (Real x, Real y), (x, y))

OF_ONE(sin) OF_ONE(cos) OF_ONE(tan) OF_ONE(asin) OF_ONE(acos) OF_ONE(atan)
OF_ONE(exp) OF_ONE(log) OF_ONE(log10) OF_ONE(sqrt) OF_ONE(nearbyint)
OF_TWO(double, fmod) OF_TWO(double, pow) OF_TWO(long double, powl)
PASS_ON(long long, llround, (double x), (x))
PASS_ON(int, fegetround, (), ())
PASS_ON(int, fesetround, (int mode), (mode))
