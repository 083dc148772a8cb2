// The table of handlers, put together from all files.
#include "runtime/engine/handlers/handlers.h"

#include "runtime/model/error.h"

namespace kx {
namespace {

// For instructions without a handler: only damaged code gets here.
int32_t missing(ObThis* s, Slot*, const uint16_t*) {
  rt_error(s, err_damaged_code);
  return 0;
}

struct Table {
  Handler by_opcode[opcode_count];
  Table() {
    std::fill(std::begin(by_opcode), std::end(by_opcode), missing);
    add_arithmetic_handlers(by_opcode);
    add_array_handlers(by_opcode);
    add_assign_handlers(by_opcode);
    add_compare_handlers(by_opcode);
    add_control_handlers(by_opcode);
    add_convert_handlers(by_opcode);
    add_inline_handlers(by_opcode);
    add_object_handlers(by_opcode);
    add_push_handlers(by_opcode);
    add_sql_handlers(by_opcode);
  }
};
const Table table;

}  // namespace

const Handler* const handlers = table.by_opcode;

}  // namespace kx
