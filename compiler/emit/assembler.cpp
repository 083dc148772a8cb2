#include "compiler/emit/assembler.h"

#include <algorithm>

#include "runtime/engine/decode/verify.h"

namespace kx::compiler {

// The flags hold a style, which says how the value is stored: in the node itself, on the heap or among the constants.
uint16_t node_flags(const Type& type) {
  uint16_t style = style_heap;
  uint16_t flags = type.is_array ? flag_array : 0;
  if (type.enumerated) {
    style = style_word;
    flags |= flag_enumerated;
  } else if (type.is_class()) {
    if (type.structure) flags |= flag_autoinstantiate;
  } else if (type.id == type_any) {
    style = style_word;
  } else if (type.id == type_cursor || type.id == type_dbproc) {
    style = style_constant;
  } else {
    style = (flags_of_type(type.id) & style_mask) >> style_shift;
  }
  if (type.id == type_decimal) flags |= uint16_t(type.places << places_shift);
  if (type.id == type_blob && type.size) {  // its node holds the size (see PCode::variable)
    constexpr uint16_t fixed_length = 1;    // in the bits where a decimal has its places
    style = style_long;
    flags |= fixed_length << places_shift;
  }
  return uint16_t(flags | style << style_shift);
}

PCode::PCode(Routine& routine) : routine_(routine), code_(routine.code.code) {
  code_.clear();
  routine.code.lines.clear();
}

void PCode::write(std::span<const uint16_t> words) {
  std::string takes;
  std::string leaves;
  expand_stack_use(words.data(), takes, leaves);  // a letter for each slot
  code_.insert(code_.end(), words.begin(), words.end());
  depth_ += int(leaves.size()) - int(takes.size());
  deepest_ = std::max(deepest_, depth_);
}

// The words after the opcode are the targets, which finish() fills in.
void PCode::jump(Opcode op, Label to, Label second) {
  jumps_.push_back({uint32_t(code_.size() + 1), to.id});
  if (second.id < 0) {
    add(op, 0);
  } else {
    jumps_.push_back({uint32_t(code_.size() + 2), second.id});
    add(op, 0, 0);
  }
}

void PCode::line(uint32_t line) {
  auto& lines = routine_.code.lines;
  const auto pc = uint16_t(std::min<size_t>(code_.size() * 2, UINT16_MAX));  // bytes, two for each word
  const auto number = uint16_t(std::min<uint32_t>(line, UINT16_MAX));
  // A line without instructions needs no entry.
  if (!lines.empty() && lines.back().pc == pc) lines.back().line = number;
  else lines.push_back({number, pc});
}

uint32_t PCode::text(std::u16string_view text) { return add_text(routine_.constants, text); }

uint32_t PCode::constant(const void* data, PoolKind kind, size_t size, uint16_t count) {
  auto [known, added] = constants_.try_emplace({kind, std::string(static_cast<const char*>(data), size)}, 0);
  if (added) known->second = ob_add_const_data(routine_.constants, data, kind, count, size);
  return known->second;
}

// For an array, the bounds are stored beside the variable. For a single blob of fixed length, the variable's first
// value is the length.
uint16_t PCode::variable(std::u16string_view name, const Type& type, uint16_t local_class, uint16_t mode) {
  if (ob_looksym_reference(routine_.locals, name) != no_entry) return hidden(type, local_class);
  const auto flags = uint16_t(node_flags(type) | mode);
  if (type.is_array) {
    const ArrayBounds bounds{
        .unbounded = type.bounds.empty(), .bounds = {type.bounds.begin(), type.bounds.end()}, .item_length = type.size};
    return ob_array_declare(routine_.locals, name, flags, /*attributes=*/0, local_class, bounds);
  }
  const uint16_t index = ob_var_declare(routine_.locals, name, flags, /*attributes=*/0, local_class);
  if (index != no_entry && type.id == type_blob && type.size) routine_.locals.entries[index].node.u = type.size;
  return index;
}

// The variable's first value tells where the record of its SQL statement is.
uint16_t PCode::cursor(std::u16string_view name, bool procedure, uint32_t record) {
  const Type type = procedure ? type_dbproc : type_cursor;
  // A type that is no class has the same number in every group.
  const uint16_t index = variable(name, type, /*local_class=*/type.id);
  if (index != no_entry) routine_.locals.entries[index].node.u = record;
  return index;
}

uint16_t PCode::hidden(const Type& type, uint16_t local_class) {
  ++hidden_;
  return variable(format_text(u"\1%d", hidden_), type, local_class);
}

bool PCode::finish() {
  routine_.code.depth = uint16_t(std::min<int>(deepest_, UINT16_MAX));
  if (code_.size() * 2 > UINT16_MAX) return false;  // a target is a 16-bit number of bytes
  for (auto& [word, label] : jumps_) code_[word] = uint16_t(places_[label]);
  return true;
}

}  // namespace kx::compiler
