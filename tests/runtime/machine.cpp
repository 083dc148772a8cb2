#include "tests/runtime/machine.h"

#include "runtime/classes/classes.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx {

// ---- Code

Code& Code::operator()(std::initializer_list<int> words) {
  for (int word : words) words_.push_back(uint16_t(word));
  return *this;
}

Code& Code::jump(uint16_t opcode, std::initializer_list<std::string_view> labels) {
  words_.push_back(opcode);
  for (std::string_view label : labels) {
    uses_.emplace_back(label, words_.size());
    words_.push_back(0);
  }
  return *this;
}

Code& Code::here(std::string_view label) {
  labels_.emplace_back(label, words_.size());
  return *this;
}

std::vector<uint16_t> Code::words() const {
  std::vector<uint16_t> result = words_;
  for (const auto& [name, at] : uses_)
    for (const auto& [label, target] : labels_)
      if (label == name) result[at] = uint16_t(target * 2);
  return result;
}

OBDATA reference_to(uint16_t type) { return make_node(0, uint16_t(flags_of_type(type) | mode_reference), type); }
OBDATA object_of(uint16_t class_id) { return make_node(0, flags_heap, class_id, 0); }

// ---- The session

uint16_t Machine::add_class(std::u16string_view name, std::vector<OBDATA> fields, uint16_t slots) {
  const uint16_t id = handle_class(TestSession::add_class(name, std::move(fields), false));
  group().types.classes[id & 0x3FFF]->vtable.resize(slots);
  return id;
}

void Machine::script(uint16_t class_id, uint16_t slot, std::u16string_view name, uint16_t return_type, int parameters,
                     std::vector<OBDATA> variables, const Code& code) {
  OB_CLASS_ENTRY& entry = this->entry(class_id);
  OB_PROTOTYPE prototype;
  prototype.name = add_text(group().types.names, name);
  prototype.return_type = return_type;
  prototype.bits = uint16_t(parameters);
  prototype.routine = uint16_t(entry.routines.size());
  entry.vtable[slot] = {prototype.routine, uint16_t(entry.prototypes.size()), 0, class_id};
  entry.prototypes.push_back(prototype);
  Routine& routine = entry.routines.emplace_back();
  routine.kind = 1;
  routine.code.code = code.words();
  for (const OBDATA& variable : variables) {
    LookupEntry& local = routine.locals.entries.emplace_back();
    local.node = variable;
    if (variable.is_array()) local.extra = add_array_bounds(routine.locals.names, {});
  }
}

namespace {

template <class T>
uint32_t add_record(ConstPool& pool, PoolKind kind, const T& record) {
  return ob_add_const_data(pool, &record, kind, 1, sizeof record) | pool_of_group;
}

}  // namespace

uint32_t Machine::text(std::u16string_view text) { return add_text(group().constants, text) | pool_of_group; }
uint32_t Machine::number(double v) { return add_record(group().constants, pool_double, v); }
uint32_t Machine::number(int64_t v) { return add_record(group().constants, pool_longlong, v); }
uint32_t Machine::field(uint16_t index) {
  return add_record(group().constants, pool_field_ref, std::array<uint16_t, 4>{0xFFFF, 0, index, 0});
}
uint32_t Machine::call(uint16_t slot, uint16_t class_id) {
  return add_record(group().constants, pool_call_ref, std::array<uint16_t, 4>{slot, class_id, 0, 0});
}
uint32_t Machine::class_ref(uint16_t class_id) {
  return add_record(group().constants, pool_class_ref, std::array<uint16_t, 4>{0, 0, class_id, 0});
}

OB_OBJECT_BASE* Machine::create(uint16_t class_id) { return ob_create_object(*this, class_handle(0, class_id)); }

OBDATA Machine::run(OB_OBJECT_BASE* object, uint16_t slot, std::vector<OBDATA> arguments) {
  OBDATA result;
  ++object->holder_count;
  status = object->invokeStatic(nullptr, slot, uint32_t(arguments.size()), arguments.data(), result);
  --object->holder_count;
  return result;
}

void Machine::forget_code(uint16_t class_id) {
  for (Routine& r : entry(class_id).routines) r.decoded.clear();
  for (CallTarget& t : entry(class_id).runtime->targets) {
    t.sig = 0;
    t.routine = nullptr;
  }
}

uint32_t Machine::live(uint16_t class_id) { return session_class(*this, &group(), class_id)->live; }

}  // namespace kx
