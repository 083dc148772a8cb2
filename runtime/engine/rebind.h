// What the numbers in p-code refer to when they can't be taken as they stand: fields and functions of classes that were
// compiled after their callers, and embedded code, which goes by the tables of another group.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

// References in a pool of constants.
struct FieldRef {
  uint32_t name;
  uint16_t index;
};
struct CallRef {
  uint16_t slot, type;
  uint32_t name;
};
constexpr uint16_t call_posted = 1, call_by_name = 2, call_event = 4;  // how a call is made

// ---- Classes that are newer than code that uses them

// Whether the class or an ancestor was edited after that group was compiled.
bool changed_since(const OB_RUNTIME_CLASS&, const OB_GROUP_DATA& user);

// Such a class shows the loop no fields and no slots, so every use takes the slow path, where its members are found by
// name. Only sessions with `image_rebuild` look for them: when a class is first used, and when a group arrives.
void check_binding(ObThis*, SessionClass&);
void check_binding(ObThis*, const OB_GROUP_DATA& user);
inline bool is_rebound(const SessionClass& type) { return type.shared && type.slots < type.shared->targets.size(); }

// The number that the field has in this object; one that no field has when it is gone.
uint32_t referenced_field(ObThis*, const ConstPool&, uint32_t reference, const OB_OBJECT_BASE*);
uint32_t field_of(ObThis*, const Ins*, const OB_OBJECT_BASE*);
// For a call instruction of the running routine. Null after an error, and for an event that is gone.
CallTarget* target_by_name(ObThis*, SessionClass&, const uint16_t* op, const Slot* arguments);

// ---- Embedded code

// Follows SM_ENTER_EMBEDDED and SM_EXIT_EMBEDDED in the order of the code. Throws BadCode.
std::vector<DecodedRoutine::Embedded> find_embedded(ObThis*, OB_GROUP_DATA*, const OB_PCODE_BLK&);

}  // namespace kx
