// What the files of this folder share.
#pragma once
#include "runtime/classes/groups.h"
#include "runtime/values/values.h"

namespace kx {

// Puts the object into an empty place and counts the place as its holder.
void hold_object(ObThis*, OBDATA& place, OB_OBJECT_BASE* object);
// Lets go of a value that nobody wants. Unlike a place it holds no object, but the last one to see an object ends it.
void free_value(ObThis*, OBDATA value);

// What the operand or source of an operation owned is freed when the operation is left.
class Operand {
 public:
  Operand(ObThis* s, OBDATA value) : value(value), session_(s) {}
  ~Operand() { free_value(session_, value); }
  Operand(const Operand&) = delete;
  Operand& operator=(const Operand&) = delete;
  const OBDATA* operator->() const { return &value; }
  const OBDATA& operator*() const { return value; }
  OBDATA take() { return std::exchange(value, {}); }
  OBDATA value;

 private:
  ObThis* session_;
};

// The group that a class id is to be read in, and what stands there; null when it can't be had.
OB_GROUP_DATA* group_of_type(ObThis*, uint16_t type, uint16_t group);
const OB_CLASS_ENTRY* class_entry(ObThis*, uint16_t type, uint16_t group);

}  // namespace kx
