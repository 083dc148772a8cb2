#include "tests/runtime/test_session.h"

#include <gtest/gtest.h>

#include "runtime/classes/declare.h"
#include "runtime/classes/groups.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/objmgr.h"

namespace kx {
namespace {

constexpr uint32_t number_field = 6;
constexpr uint16_t last_built_in = 0x4125;

// What nobody caught.
thread_local uint32_t uncaught;
int32_t note_error(ObThis*, const ErrorStruct* e, int32_t& show, int32_t& action) {
  uncaught = uint32_t(e->number);
  show = 0;
  action = 1;
  return 0;
}

void add_built_in(OB_GROUP_DATA& group, uint16_t id, std::u16string_view name, uint16_t ancestor,
                  std::vector<OBDATA> fields) {
  ob_looksym_rename(group.types.types, to_utf16("type" + std::to_string(id)), name);
  group.types.types.entries[id & 0x3FFF].node.u = group.types.classes.size();
  OB_CLASS_ENTRY& entry = ob_type_descript_add_slot(group.types, OB_TYPE_DESCRIPT::a_class);
  entry.descriptor.id = id;
  entry.header.ancestor = ancestor;
  entry.image = std::move(fields);
}

OB_GROUP_DATA* built_in_classes() {
  static const std::unique_ptr<OB_GROUP_DATA> all = [] {
    auto group = std::make_unique<OB_GROUP_DATA>();
    group->id = 1;
    for (int id = 0x4000; id <= last_built_in; ++id)
      ob_looksym_declare(group->types.types, to_utf16("type" + std::to_string(id)));
    const OBDATA text = node_empty(type_string), number = node_integer(0);
    const std::vector<OBDATA> fields = {text, text, text, text, text, number, number};
    add_built_in(*group, 0x4100, u"throwable", no_class, {text, text});
    add_built_in(*group, 0x4102, u"runtimeerror", 0x4100, fields);
    add_built_in(*group, 0x4103, u"nullobjecterror", 0x4102, fields);
    add_built_in(*group, 0x4104, u"dividebyzeroerror", 0x4102, fields);
    add_built_in(*group, 0x4125, u"zqruntimeerror", 0x4102, fields);
    return group;
  }();
  return all.get();
}

}  // namespace

TestSession::TestSession() : group_(std::make_unique<OB_GROUP_DATA>()), session_(std::make_unique<ObThis>()) {
  group_->id = 0;
  session_->group_table.resize(2);
  session_->current_group = session_->group_table[0].data = group_.get();
  session_->typedef_group = session_->group_table[1].data = built_in_classes();
  session_->typedef_group_id = 1;
  // Code has numbers from the loader for what it refers to.
  session_->liblist = std::make_shared<LibraryList>();
  session_->group_loader = std::make_shared<GroupLoader>(GroupLoader::Names{u""}, /*common=*/false);
  session_->host_error_callback = note_error;
  session_->gc_interval = UINT32_MAX;  // tests keep objects that no variable holds
  uncaught = 0;
}

TestSession::~TestSession() {
  if (session_->call.return_set) ot_no_return_val(session_.get());
  EXPECT_EQ(error(), 0u) << "unexpected runtime error";
  empty_group_slot(session_.get(), 0);
  empty_group_slot(session_.get(), 1);
  EXPECT_EQ(session_->lvalue_subpool->stats().blocks, 0u) << "leaked values";
}

uint32_t TestSession::error() {
  ObThis* const s = session_.get();
  uint32_t number = std::exchange(uncaught, 0);
  if (OB_OBJECT_BASE* pending = std::exchange(s->engine.pending_exception, nullptr)) {
    number = uint32_t(ob_get_long_field(pending, number_field));
    release_object(s, pending);
  }
  s->engine.set_halt_flag(false);
  return number;
}

OB_CLASS_HNDL TestSession::add_class(std::u16string_view name, std::vector<OBDATA> fields, bool structure) {
  OB_GROUP_DATA& group = *group_;
  const uint16_t index = ob_looksym_declare(group.types.types, name);
  group.types.types.entries[index].node.u = group.types.classes.size();
  OB_CLASS_ENTRY& entry = ob_type_descript_add_slot(group.types, OB_TYPE_DESCRIPT::a_class);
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
    case type_string:
    case type_character: return type + " " + to_utf8(ot_get_string_value(n));
    case type_boolean: return n.u ? "true" : "false";
    case type_blob:
      return type + " " + std::string(reinterpret_cast<const char*>(bytes_of(n).data()), bytes_of(n).size());
    default: return is_numeric(n.type) ? type + " " + std::to_string(ot_get_longlong_value(n)) : type;
  }
}

}  // namespace kx
