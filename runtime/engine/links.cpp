// The numbers under which code refers to variables, classes and functions, and what each session finds behind them.
#include "runtime/engine/links.h"

#include <deque>
#include <mutex>
#include <shared_mutex>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/external.h"
#include "runtime/engine/decode.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/objects.h"
#include "runtime/typedef/typedef.h"

namespace kx {
namespace {

constexpr size_t most_links = 1 << 20;           // as many as a session's table holds

struct Table {
  std::shared_mutex mutex;
  std::deque<Link> links;                        // addresses stay
  std::unordered_multimap<size_t, uint32_t> numbers;
};
Table& table() {
  static Table* const all = new Table;
  return *all;
}

size_t hash(const Link& link) {
  return std::hash<const void*>()(link.group) * 31 + link.number * 8191u + link.slot * 131u + link.kind;
}

OBDATA* shared_variable(ObThis* s, const OB_GROUP_DATA& group, uint16_t index) {
  if (group.id >= s->group_table.size()) return nullptr;
  std::vector<LookupEntry>& variables = s->group_table[group.id].shared;
  return index < variables.size() ? &variables[index].node : nullptr;
}

CallTarget* global_function(ObThis* s, const Link& link) {
  OB_GROUP_DATA* group = link.group;
  OB_CLASS_ENTRY* type = link.type;
  uint16_t symbol = link.number;
  if (!type || !ob_func_indirect(s, group, type, symbol)) return nullptr;
  SessionClass* found = ob_session_class(s, group, type->descriptor.id);
  return found && link.slot < found->shared->targets.size() ? &found->targets[link.slot] : nullptr;
}

}  // namespace

uint32_t link_number(const Link& link) {
  Table& t = table();
  std::lock_guard lock(t.mutex);
  const auto [first, last] = t.numbers.equal_range(hash(link));
  for (auto i = first; i != last; ++i)
    if (t.links[i->second] == link) return i->second;
  if (t.links.size() >= most_links) throw BadCode("too many references to variables and classes");
  t.links.push_back(link);
  t.numbers.emplace(hash(link), uint32_t(t.links.size() - 1));
  return uint32_t(t.links.size() - 1);
}

const Link& link_of(uint32_t number) {
  std::shared_lock lock(table().mutex);
  return table().links[number];
}

void* resolve_link(ObThis* s, uint32_t number) {
  const Link& link = link_of(number);
  void* found = nullptr;
  switch (link.kind) {
    case Link::shared_variable: found = shared_variable(s, *link.group, link.number); break;
    case Link::global_variable: {
      OB_GROUP_DATA* group = link.group;
      uint16_t index = link.number;
      found = ob_global_indirect(s, group, index);
      break;
    }
    case Link::object_class: found = ob_session_class(s, link.group, link.number); break;
    case Link::function: found = global_function(s, link); break;
  }
  if (!found && !s->engine.pending_exception) rt_error(s, err_bad_routine);
  return s->engine.links[number] = found;
}

void forget_links(ObThis* s, const OB_GROUP_DATA*) {
  // Rebuilding is rare and links may lead through other groups: all are looked up again.
  std::shared_lock lock(table().mutex);
  std::fill_n(s->engine.links, table().links.size(), nullptr);
}

// ---- Natives

static std::u16string_view native_name(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return prototype.alias == no_offset ? prototype_name(group, prototype) : group.types.names.text(prototype.alias);
}

NativeFunction native_address(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return find_native(group.types.names.text(prototype.library), native_name(group, prototype));
}

int32_t native_missing(ObThis* s, const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  ot_get_dll_funcptr_by_name(s, group.types.names.text(prototype.library), native_name(group, prototype));
  return s->engine.pending_exception || s->engine.error_quiet;
}

static const OB_PROTOTYPE* built_in_prototype(ObThis* s, uint16_t class_id, uint16_t slot) {
  OB_GROUP_DATA* group = s->typedef_group;
  const OB_CLASS_ENTRY* type = group ? ob_get_class_entry(s, group, class_id) : nullptr;
  if (!type || slot >= type->vtable.size() || type->vtable[slot].prototype >= type->prototypes.size()) return nullptr;
  return &type->prototypes[type->vtable[slot].prototype];
}

BuiltIn find_built_in(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  if (!prototype) return {};
  const uint16_t result = prototype->return_type;
  return {native_address(*s->typedef_group, *prototype), result,
          result && result < type_code_count && result != type_any ? result : unknown_type};
}

int32_t built_in_missing(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  return prototype ? native_missing(s, *s->typedef_group, *prototype) : rt_error(s, err_bad_routine);
}

}  // namespace kx
