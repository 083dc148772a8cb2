// What the number of a class is made of: its place in the tables of its group, and two bits above that for its kind.
#pragma once
#include "runtime/h/group.h"

namespace kx {

constexpr uint16_t class_index(uint16_t id) { return id & 0x3FFF; }
constexpr uint16_t group_class(uint16_t index) { return uint16_t(uint16_t(ClassKind::group) << 14 | index); }

}  // namespace kx
