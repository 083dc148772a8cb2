// The text of a pipeline. What can be read and written must come out the same the second time.
#include "features/pipeline/tables.h"
#include "platform/text/text.h"

using namespace kx::pipeline;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::optional<std::u16string> written;
  try {
    const Definition read = read_definition(kx::to_utf16({reinterpret_cast<const char*>(data), size}));
    split_name(read.destination.name, 3);
    for (const Column& column : read.destination.columns) {
      match_type({{u"varchar", 2, kx::db::Type::text, true}, {u"decimal", 4, kx::db::Type::decimal, true, true}},
                 column);
      initial_value(column.initial_value, column.type);
    }
    written = write_definition(read);
  } catch (const SyntaxError&) {
    return 0;
  }
  if (written && write_definition(read_definition(*written)) != written) __builtin_trap();
  return 0;
}
