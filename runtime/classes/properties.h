// Named texts that tools attach to classes, to their fields and functions, and to the arguments of those. They lie
// beside the group in its library, in an entry NAME.prp, and are read when somebody asks.
#pragma once
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/model/group.h"

namespace kx {

class DebugTrace;

// Names with their texts, in the order in which they were added. A name may come twice, and letter case counts.
struct PropertySet {
  std::vector<std::pair<std::u16string, std::u16string>> items;

  void Add(std::u16string_view name, std::u16string_view value) { items.emplace_back(name, value); }
  const std::u16string* Find(std::u16string_view name) const;  // the first; null when there is none
};

struct RoutineArgPropertySet {
  uint32_t id = 0;
  PropertySet properties;
};
struct RoutinePropertySet {
  uint16_t id = 0;  // its slot
  PropertySet properties;
  std::deque<RoutineArgPropertySet> arguments;
};
struct FieldPropertySet {
  uint32_t id = 0;
  PropertySet properties;
};
struct ClassPropertySet {
  uint16_t id = 0;
  PropertySet properties;
  std::deque<RoutinePropertySet> routines;
  std::deque<FieldPropertySet> fields;
};
struct PropertyTable {
  std::deque<ClassPropertySet> classes;

  std::vector<uint8_t> Write(DebugTrace&, std::u16string_view group) const;
  // Nothing when the bytes are damaged.
  static std::optional<PropertyTable> Read(std::span<const uint8_t>, DebugTrace&, std::u16string_view group);
};

// The group's table. The first who asks has it read from the library; it is empty when there is none.
PropertyTable& ob_get_property_table(ObThis*, OB_GROUP_DATA&);

// These make the properties when they are missing, in a group that the session has for itself. They stay where they are
// while others are added.
ClassPropertySet& ob_create_class_properties(ObThis*, OB_GROUP_DATA&, uint16_t class_id);
FieldPropertySet& ob_create_field_properties(ObThis*, OB_GROUP_DATA&, uint16_t class_id, uint32_t field);
RoutinePropertySet& ob_create_routine_properties(ObThis*, OB_GROUP_DATA&, uint16_t class_id, uint16_t slot);
RoutineArgPropertySet& ob_create_routine_arg_properties(ObThis*, OB_GROUP_DATA&, uint16_t class_id, uint16_t slot,
                                                        uint32_t argument);

// Whose properties are meant: those of a class itself, of a field, of a routine, or of an argument of a routine.
struct PropertyOwner {
  enum Kind : uint8_t { type, field, routine, argument } kind = type;
  uint32_t id = 0;  // of the field; the slot of the routine
  uint32_t argument_id = 0;
};

// Null when the group has no properties for that owner.
const PropertySet* find_property_set(ObThis*, OB_GROUP_DATA&, uint16_t class_id, PropertyOwner = {});
// The properties of a class and its ancestors, those of the topmost first. A name that several classes have comes
// several times.
PropertySet ob_get_property_set(ObThis*, OB_CLASS_HNDL type, PropertyOwner = {});

}  // namespace kx
