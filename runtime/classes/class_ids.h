// The id of a class consists of two parts. The low 14 bits are its index in the directory of types of its group; the
// two bits above them are its ClassKind.
#pragma once
#include "runtime/model/group.h"

namespace kx {

constexpr uint16_t class_index(uint16_t id) { return id & 0x3FFF; }
// The id of a class that isn't built in.
constexpr uint16_t group_class(uint16_t index) { return uint16_t(uint16_t(ClassKind::group) << 14 | index); }

}  // namespace kx
