// The interpreter, by small hand-made programs.
#include <gtest/gtest.h>

#include "tests/runtime/machine.h"

namespace kx {
namespace {

const OBDATA a_long = node_long(0), a_double = node_double(0), a_longlong = node_longlong(0), a_string = node_empty(type_string);
int low(uint32_t v) { return int(v & 0xFFFF); }
int high(uint32_t v) { return int(v >> 16); }

// long fib(long n)
Code fib(Machine& m) {
  const uint32_t self = m.call(2);
  return Code()({SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_LONG, 2, 0, SM_LT_LONG}).jump(SM_JUMPFALSE, {"more"})
      ({SM_PUSH_LOCAL_VAR, 0, SM_RETURN, 1, 0}).here("more")
      ({SM_PUSH_THIS, SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_LONG, 1, 0, SM_SUB_LONG})
      ({SM_DOTFUNCCALL, low(self), high(self), 1, 0, SM_POP_N_TIMES, 2})
      ({SM_PUSH_THIS, SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_LONG, 2, 0, SM_SUB_LONG})
      ({SM_DOTFUNCCALL, low(self), high(self), 1, 0, SM_POP_N_TIMES, 2, SM_ADD_LONG, SM_RETURN, 1, 0});
}

TEST(Engine, Recursion) {
  Machine m;
  const uint16_t c = m.add_class(u"n_test", {node_long(0)}, 4);
  m.script(c, 2, u"fib", type_long, 1, {a_long}, fib(m));
  EXPECT_EQ(m.run(m.create(c), 2, {node_long(20)}).i, 6765);
}

}  // namespace
}  // namespace kx
