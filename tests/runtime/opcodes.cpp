// The instruction table.
#include <gtest/gtest.h>

#include "runtime/engine/opcodes.h"

using namespace kx;

TEST(Opcodes, UnknownNumbersAreHarmless) {
  EXPECT_EQ(rt_pcode_name_index(548), "SM_INDEX_ERR_CHK_LONGLONG");
  EXPECT_EQ(opcode_info(550), nullptr);
  EXPECT_EQ(rt_semfun_args_index(0xFFFF), 0u);
}
