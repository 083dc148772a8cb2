// The table of handlers, put together from the families.
#include "runtime/engine/handlers/handlers.h"

#include "runtime/h/error.h"

namespace kx {
namespace {

int32_t missing(ObThis* s, Slot*, const uint16_t*) {
  rt_error(s, err_damaged_code);
  return 0;
}

struct Table {
  Handler by_opcode[opcode_count];
  Table() {
    std::fill(std::begin(by_opcode), std::end(by_opcode), missing);
    for (auto family : {push_handlers(), control_handlers(), exception_handlers(), object_handlers(), call_handlers(),
                        copy_handlers(), arithmetic_handlers(), compare_handlers(), conversion_handlers(),
                        assignment_handlers(), array_handlers(), inline_function_handlers(), sql_handlers()})
      for (const HandlerEntry& entry : family) by_opcode[entry.opcode] = entry.handler;
  }
};
const Table table;

}  // namespace

const Handler* const handlers = table.by_opcode;

}  // namespace kx
