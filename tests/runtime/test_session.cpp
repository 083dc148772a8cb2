#include "tests/runtime/test_session.h"

#include <gtest/gtest.h>

#include "runtime/classes/declare.h"
#include "runtime/classes/groups.h"
#include "runtime/engine/engine.h"

namespace kx {
namespace {

uint32_t last_error;

class PlainObject final : public OB_OBJECT_BASE {
 public:
  PlainObject(ObThis* s, OB_RUNTIME_CLASS* type, std::vector<OBDATA> values)
      : OB_OBJECT_BASE(s), type_(type), fields_(std::move(values)) {
    for (OBDATA& field : fields_) ot_copy_data_node(session, field);
  }
  ~PlainObject() override {
    for (OBDATA& field : fields_) ot_free_out_node(session, field);
  }
  int32_t destroy(bool) override { return delete this, 0; }
  OB_RUNTIME_CLASS* getClassInfo() const override { return type_; }
  std::u16string_view getClassName() const override { return type_->name; }
  uint32_t getNumFields() const override { return uint32_t(fields_.size()); }
  int32_t getField(uint32_t i, OBDATA& value) override {
    if (i >= fields_.size()) return -1;
    value = fields_[i];
    return 0;
  }
  int32_t setField(uint32_t i, const OBDATA& value) override {
    if (type_->image()[i].type == type_any) return ot_assign_lvalue_any(session, fields_[i], value), 0;
    return ot_set_lvalue(session, fields_[i], value) - 1;
  }
  OBDATA* getFieldRef(uint32_t i) override { return i < fields_.size() ? &fields_[i] : nullptr; }
  int32_t invokeStatic(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*, OBDATA&) override { return -1; }
  int32_t invokeDynamic(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*, OBDATA&) override { return -1; }
  int32_t invokeStaticAsync(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*) override { return -1; }
  int32_t invokeDynamicAsync(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*) override { return -1; }
  OB_OBJECT_BASE* copy() override { return new PlainObject(session, type_, fields_); }

 private:
  OB_RUNTIME_CLASS* type_;
  std::vector<OBDATA> fields_;
};

}  // namespace

// What the object manager and the interpreter do for values, as far as these tests need it.
int32_t rt_error_text(ObThis*, uint32_t id, std::u16string_view) { return last_error = id - 20500, 1; }
bool stack_keeps(ObThis*, void*, void (*)(ObThis*, void*)) { return false; }

int32_t OB_OBJECT_BASE::addHolder(OBDATA* place, bool counted, bool inside) {
  if (!holders) holders = std::make_unique<std::vector<Holder>>();
  holders->push_back({place, counted, inside});
  return ++holder_count, 0;
}
int32_t OB_OBJECT_BASE::removeHolder(OBDATA* place) {
  place->object = nullptr;
  if (!holders || !std::erase_if(*holders, [&](const Holder& h) { return h.place == place; })) return -1;
  return --holder_count, 0;
}
void ob_clear_instance_ref(ObThis*, OBDATA* place) {
  OB_OBJECT_BASE* object = place->object;
  object->removeHolder(place);
  if (!object->holder_count) object->destroy(true);
}
OB_OBJECT_BASE* ob_copy_rtinst(ObThis*, OB_OBJECT_BASE* object) {
  return object && object->holder_count ? object->copy() : object;
}
OB_OBJECT_BASE* ob_create_object(ObThis* s, OB_CLASS_HNDL type) {
  OB_RUNTIME_CLASS* info = ob_get_runtime_class(s, s->current_group, handle_class(type));
  return new PlainObject(s, info, info->entry->image);
}

TestSession::TestSession() : session_(reinterpret_cast<ObThis*>(memory_)) {
  new (&session_->pool) std::unique_ptr<Pool>(new Pool("test"));
  session_->lvalue_subpool = &session_->pool->create_subpool("values");
  new (&session_->random) std::minstd_rand;
  session_->gc_interval = 500;
  last_error = 0;
}

TestSession::~TestSession() {
  if (session_->call.return_set) ot_no_return_val(session_);
  delete session_->current_group;
  EXPECT_EQ(session_->lvalue_subpool->stats().blocks, 0u) << "leaked values";
  EXPECT_EQ(last_error, 0u) << "unexpected runtime error";
  session_->pool.reset();
}

uint32_t TestSession::error() { return std::exchange(last_error, 0); }

OB_CLASS_HNDL TestSession::add_class(std::u16string_view name, std::vector<OBDATA> fields, bool structure) {
  if (!session_->current_group) session_->current_group = new OB_GROUP_DATA;
  OB_GROUP_DATA& group = *session_->current_group;
  const uint16_t index = ob_looksym_declare(group.types.types, name);
  group.types.types.entries[index].node.u = group.types.classes.size();
  OB_CLASS_ENTRY& entry = add_class_slot(group.types, OB_TYPE_DESCRIPT::a_class);
  entry.descriptor.id = index | 0x8000;
  if (structure) entry.descriptor.flags |= 0x100;
  entry.image = std::move(fields);
  entry.runtime = std::make_unique<OB_RUNTIME_CLASS>();
  entry.runtime->group = &group;
  entry.runtime->entry = &entry;
  entry.runtime->id = entry.descriptor.id;
  entry.runtime->name = name;
  return class_handle(no_group, entry.descriptor.id);
}

std::string show(const ScriptArray& array) {
  std::string text;
  for (uint32_t i = 0; i < array.count; ++i) text += (i ? ", " : "") + show(*array.at(i));
  return "{" + text + "}";
}

std::string show(const OBDATA& n) {
  if (n.is_class() && !n.is_array()) return n.is_null() || !n.u ? "no object" : "object";
  const std::string type = to_utf8(ot_get_class_name(nullptr, n.type));
  if (n.is_null()) return "null " + type;
  if (n.is_array()) return n.array ? show(*n.array) : "{}";
  switch (n.type) {
    case type_real: return type + " " + to_utf8(double_text(n.real(), 7));
    case type_double: return type + " " + to_utf8(double_text(n.d));
    case type_decimal: return type + " " + dec_to_ascii(decimal_of(n));
    case type_string: case type_character: return type + " " + to_utf8(ot_get_string_value(n));
    case type_boolean: return n.u ? "true" : "false";
    case type_blob: return type + " " + std::string(reinterpret_cast<const char*>(bytes_of(n).data()), bytes_of(n).size());
    default: return is_numeric(n.type) ? type + " " + std::to_string(ot_get_longlong_value(n)) : type;
  }
}

}  // namespace kx
