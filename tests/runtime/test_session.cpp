#include "tests/runtime/test_session.h"

#include <gtest/gtest.h>

#include "runtime/classes/declare.h"
#include "runtime/classes/groups.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/links.h"
#include "runtime/objmgr/objects.h"

namespace kx {
namespace {

uint32_t last_error;
constexpr uint32_t number_field = 1;

}  // namespace

// What other parts of the runtime do, as far as these tests need it. A session with a class "runtimeerror" gets objects
// of it; in the others an error is only noted.
int32_t rt_error_text(ObThis* s, uint32_t id, std::u16string_view) {
  if (s->engine.halt_flag()) return 0;
  const ClassPlace type = ob_find_class(s, s->current_group, ob_type_reference(*s->current_group, u"runtimeerror"));
  last_error = id - 20500;
  if (!type) return 1;
  OB_OBJECT_BASE* error = ob_create_object(s, type.handle());
  error->getFieldRef(number_field)->u = last_error;
  s->engine.pending_exception = error;
  last_error = 0;
  return 1;
}
int32_t rt_error_using_struct(ObThis* s, const ErrorStruct& e, std::u16string_view) {
  return rt_error_text(s, uint32_t(e.number) + 20500, e.text);
}
void rt_handle_uncaught_exception(ObThis* s) {
  last_error = uint32_t(s->engine.pending_exception->getFieldRef(number_field)->u);
  ob_let_go(s, std::exchange(s->engine.pending_exception, nullptr));
}
int32_t ob_run_garbage_collection(ObThis*, bool) { return 0; }

TestSession::TestSession() : session_(reinterpret_cast<ObThis*>(memory_)) {
  new (&session_->pool) std::unique_ptr<Pool>(new Pool("test"));
  session_->lvalue_subpool = &session_->pool->create_subpool("values");
  new (&session_->random) std::minstd_rand;
  new (&session_->engine) EngineState;
  new (&session_->call) CallState;
  new (&session_->group_table) std::vector<GroupSlot>(1);
  session_->gc_interval = 500;
  session_->current_group = session_->group_table[0].data = new OB_GROUP_DATA;
  session_->current_group->id = 0;
  ot_init_expr_stack(session_);
  last_error = 0;
}

TestSession::~TestSession() {
  if (session_->call.return_set) ot_no_return_val(session_);
  forget_links(session_, session_->current_group);
  ot_free_expr_stack(session_);
  session_->group_table.~vector();
  session_->engine.~EngineState();
  delete session_->current_group;
  EXPECT_EQ(session_->lvalue_subpool->stats().blocks, 0u) << "leaked values";
  EXPECT_EQ(last_error, 0u) << "unexpected runtime error";
  session_->pool.reset();
}

uint32_t TestSession::error() { return std::exchange(last_error, 0); }

OB_CLASS_HNDL TestSession::add_class(std::u16string_view name, std::vector<OBDATA> fields, bool structure) {
  OB_GROUP_DATA& group = *session_->current_group;
  const uint16_t index = ob_looksym_declare(group.types.types, name);
  group.types.types.entries[index].node.u = group.types.classes.size();
  OB_CLASS_ENTRY& entry = add_class_slot(group.types, OB_TYPE_DESCRIPT::a_class);
  entry.descriptor.id = index | 0x8000;
  if (structure) entry.descriptor.flags |= 0x100;
  entry.image = std::move(fields);
  return class_handle(group.id, entry.descriptor.id);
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
