// The instruction table: effects that depend on operands, and that what the machine takes and leaves agrees with what
// tools are told.
#include "runtime/engine/opcodes.h"

using namespace kx;

TEST(Opcodes, EffectsDependOnOperands) {
  const struct {
    std::vector<uint16_t> code;
    int32_t effect;
  } cases[] = {{{SM_RETURN, 0, 0}, 0},
               {{SM_RETURN, 1, 0}, -1},
               {{SM_DBOPEN, 3}, -5},
               {{SM_DBSELECT, 0, 0, 2, 3}, -6},
               {{SM_POP_N_TIMES, 0}, 1},
               {{SM_POP_N_TIMES, 3}, -2},
               {{SM_TRANSFORM_BOUNDED_TO_BOUNDED, 2, 3, 0, 0, 0}, -6},
               {{SM_CALC_COMPLEX_ARRAY_BOUND, 1, 0, 0}, -2},
               {{SM_CALC_COMPLEX_ARRAY_BOUND, 1, 0, 1}, -3},
               {{SM_BUILD_BOUNDED_ARRAYLIST, 2, 0, 4, 5, 0}, -3},
               {{SM_LOWERBOUND, 2, 0}, -1},
               {{SM_UPPERBOUND, 1, 0}, 0},
               {{SM_DIV_LONG}, -1},
               {{SM_DBSELECTCLOB, 0, 0, 0, 0, 0}, varies}};
  for (auto& c : cases) EXPECT_EQ(ob_get_pcode_stack_effect(c.code.data()), c.effect) << rt_pcode_name_index(c.code[0]);
}

TEST(Opcodes, UnknownNumbersAreHarmless) {
  EXPECT_EQ(rt_pcode_name_index(548), "SM_INDEX_ERR_CHK_LONGLONG");
  EXPECT_EQ(opcode_info(550), nullptr);
  EXPECT_EQ(rt_semfun_args_index(0xFFFF), 0u);
}
