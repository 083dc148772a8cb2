// Writes instructions, constants and variables into a routine.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "compiler/check/types.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/classes/groups.h"
#include "runtime/engine/opcodes.h"

namespace kx::compiler {

// How many variables, fields or functions a source may declare. A stored table has room for one more name. So a full
// table shows that there may have been too many.
constexpr size_t most_names = most_entries - 1;

// The flag word of a variable, field or item of that type.
uint16_t node_flags(const Type&);

// Collects the code of one routine. It counts how deep the stack gets, and fills in the targets of jumps at the end.
class PCode {
 public:
  explicit PCode(Routine& routine);

  // A target of jumps. Jumps may be written before place() says that the label is here.
  struct Label {
    int id = -1;  // -1: none
  };
  Label label() {
    places_.push_back(-1);
    return {int(places_.size()) - 1};
  }
  void place(Label l) { places_[l.id] = int32_t(code_.size() * 2); }  // jumps count bytes, two for each word

  template <class... Words>
  void add(Opcode op, Words... words) {
    const uint16_t all[] = {op, uint16_t(words)...};
    write(all);
  }
  // Operands of 32 bits stand low word first.
  template <class... Words>
  void add32(Opcode op, uint32_t value, Words... words) {
    add(op, uint16_t(value), uint16_t(value >> 16), words...);
  }
  void jump(Opcode op, Label to) { jump(op, to, /*second=*/{}); }
  void jump(Opcode op, Label to, Label second);  // some instructions have two targets
  void line(uint32_t line);                      // the source line of the instructions that follow

  // These functions add something to the routine's constants, and answer where it is. `size` is in bytes; `count` says
  // how many items a list has.
  uint32_t text(std::u16string_view);
  uint32_t constant(const void* data, PoolKind kind, size_t size, uint16_t count = 1);
  template <class Record>
  uint32_t record(const Record& r, PoolKind kind) {
    return constant(&r, kind, sizeof r);
  }

  // These functions make a variable of the routine and answer its number, or no_entry when there are too many
  // variables. `local_class`: the type's number in the group being compiled. `mode`: how a parameter is passed, as
  // flags of its node. The variable is hidden if the routine already has one of that name, which is another one.
  uint16_t variable(std::u16string_view name, const Type& type, uint16_t local_class, uint16_t mode = 0);
  uint16_t hidden(const Type& type, uint16_t local_class);  // for the compiler's own use; its name begins with U+0001
  uint16_t cursor(std::u16string_view name, bool procedure, uint32_t record);  // `record`: where its declaration is

  int depth() const { return depth_; }
  bool has_too_many_variables() const { return routine_.locals.entries.size() > most_names; }
  // Fills in the targets of jumps; false when the code is too long for them.
  bool finish();

 private:
  void write(std::span<const uint16_t> words);

  Routine& routine_;
  std::vector<uint16_t>& code_;
  std::vector<int32_t> places_;  // of labels, in bytes; -1: not placed yet
  // Each pair has the place of the word that holds a target, and the number of the label.
  std::vector<std::pair<uint32_t, int>> jumps_;
  std::map<std::pair<uint16_t, std::string>, uint32_t> constants_;  // by kind and bytes, so that none is stored twice
  int depth_ = 0;                                                   // slots on the stack after the last instruction
  int deepest_ = 0;
  int hidden_ = 0;  // how many variables hidden() has made
};

}  // namespace kx::compiler
