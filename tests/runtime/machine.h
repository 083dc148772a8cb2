// A session with a group of classes made from lists of p-code words, for tests and benchmarks of the interpreter.
#pragma once
#include <initializer_list>
#include <string>
#include <vector>

#include "runtime/engine/opcodes.h"
#include "tests/runtime/test_session.h"

namespace kx {

// P-code, with jumps by name: code(SM_JUMP, label("end")) ... here("end").
class Code {
 public:
  Code& operator()(std::initializer_list<int> words);
  Code& jump(uint16_t opcode, std::initializer_list<std::string_view> labels);
  Code& here(std::string_view label);
  std::vector<uint16_t> words() const;

 private:
  std::vector<uint16_t> words_;
  std::vector<std::pair<std::string, uint16_t>> labels_, uses_;
};

// Variables that have no value of their own to begin with.
OBDATA reference_to(uint16_t type);  // a parameter passed by reference
OBDATA object_of(uint16_t class_id);

// A session with scripts.
class Machine : public TestSession {
 public:
  uint16_t add_class(std::u16string_view name, std::vector<OBDATA> fields, uint16_t slots);
  // Puts a script into a slot of the class; 0 is the constructor's, 1 the destructor's. Parameters come first among the
  // variables.
  void script(uint16_t class_id, uint16_t slot, std::u16string_view name, uint16_t return_type, int parameters,
              std::vector<OBDATA> variables, const Code&);

  // Constants of the group, as operands need them.
  uint32_t text(std::u16string_view);
  uint32_t number(double);
  uint32_t number(int64_t);
  uint32_t field(uint16_t index);
  uint32_t call(uint16_t slot, uint16_t class_id = no_class);
  uint32_t class_ref(uint16_t class_id);

  OB_OBJECT_BASE* create(uint16_t class_id);
  // The result of a slot's routine on an object, which is held meanwhile.
  OBDATA run(OB_OBJECT_BASE*, uint16_t slot, std::vector<OBDATA> arguments = {});
  int32_t status = 0;                // of the last run
  uint32_t live(uint16_t class_id);  // instances
  OB_CLASS_ENTRY& entry(uint16_t class_id) { return *group().types.classes[class_id & 0x3FFF]; }
  void forget_code(uint16_t class_id);  // its scripts have been changed

 private:
  OB_GROUP_DATA& group() { return *(*this)->current_group; }
};

}  // namespace kx
