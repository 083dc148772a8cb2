// Completes groups that were just read: makes what their stored form leaves out, which are tables of slots, live first
// values and run-time classes. This needs the groups of the ancestors, which may need the first group again. So groups
// that are read meanwhile wait for their turn, and no class is ever completed on top of a half-made one.
#include <algorithm>
#include <list>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "runtime/classes/internal.h"
#include "runtime/engine/outgrown.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

constexpr int deepest_group = 1000;  // damaged libraries can make circles

// Whether the group has the class that it is named after, and that class is whole. All who use a group rely on this
// class.
bool has_main_class(ObThis* s, OB_GROUP_DATA& group) {
  const ClassPlace main = class_place(s, &group, ob_type_reference(group, group.group_name()));
  if (!main || main.group != &group) return false;
  if (!main.is_object()) return true;
  return main.entry->header.enclosing == no_class && ob_get_parent_class(s, main);
}

// Some classes that a group uses lie within classes of other groups. This finds them by their names, since their
// numbers may have changed. Such a class may be missing: it has gone, or an older library doesn't have it yet. That is
// an error if a class of this group descends from it; otherwise the error comes when a script uses the class.
bool ob_group_resolve_inherited(ObThis* s, OB_GROUP_DATA& group) {
  std::unordered_set<uint16_t> ancestors;
  for (const auto& entry : group.types.classes)
    if (entry->descriptor.kind() == OB_TYPE_DESCRIPT::a_class) ancestors.insert(entry->header.ancestor);
  bool has_all_ancestors = true;
  for (const auto& entry : group.types.classes) {
    const OB_TYPE_DESCRIPT& inherited = entry->descriptor;
    if (!inherited.in_use() || inherited.kind() != OB_TYPE_DESCRIPT::inherited) continue;
    const bool is_ancestor = ancestors.contains(inherited.id);
    std::optional<QuietErrors> quiet;
    if (!is_ancestor) quiet.emplace(s);
    const bool found = ob_resolve_inherited_slot(s, group, *entry);
    if (found || !is_ancestor) continue;
    has_all_ancestors = false;
    // A program loads its application before anything runs.
    const bool is_run = s->running || s->mode == SessionMode::deployed;
    if (is_run && !s->engine.pending_exception)
      rt_error(s, err_missing_ancestor_in, type_name(group, *entry), group.group_name());
  }
  // While a menu is edited, `image_rebuild` is off, and classes load without their ancestors, too.
  return has_all_ancestors || !s->image_rebuild;
}

// Makes the class's slots and first values. What it has stored of its ancestor is used if the ancestor is still the one
// with which it was compiled. This is never assumed for an `outgrown` group, which was compiled with other built-in
// classes than those of this machine. A class may have lost its ancestor, as long as no application wants to run it.
bool make_tables(ObThis* s, const ClassPlace& type, const ClassPlace& ancestor) {
  const bool changed = type.group->outgrown || ob_is_ancestor_group_newer(s, type);
  const StoredTables stored = changed ? StoredTables::of_other_ancestor : check_stored_tables(s, type, ancestor);
  if (stored == StoredTables::damaged) return false;
  if (stored == StoredTables::usable) {
    ob_build_class_vtab(s, *type.group, *type.entry);
    load_instance_image(s, *type.group, *type.entry);
    return true;
  }
  if (!ob_build_proto_vtable(s, *type.group, *type.entry) && s->running && s->image_rebuild) return false;
  type.entry->image.clear();  // stored values own nothing
  return ob_build_instance_image(s, *type.group, type.id());
}

// A group holds the groups of its classes' ancestors, so that they stay in memory even if this session removes them.
void keep_ancestors(ObThis* s, OB_GROUP_DATA& group) {
  for (const auto& entry : group.types.classes) {
    const OB_RUNTIME_CLASS* above = entry->runtime ? entry->runtime->parent : nullptr;
    if (!above || above->group == &group) continue;
    if (above->group == s->typedef_group) continue;
    const std::shared_ptr<OB_GROUP_DATA>& share = s->group_table[above->group->id].share;
    if (std::ranges::find(group.ancestors, share) == group.ancestors.end()) group.ancestors.push_back(share);
  }
}

}  // namespace

// The groups that are read in the course of one load.
class Completion {
 public:
  explicit Completion(ObThis* s) : s_(s) { s->liblist->completion = this; }
  ~Completion();
  bool add(OB_GROUP_DATA&);
  void run();

 private:
  enum State { waiting, in_work, done, failed };
  struct Member {
    std::shared_ptr<OB_GROUP_DATA> group;
    State state = waiting;
  };
  Member* find(const OB_GROUP_DATA*);
  bool finish(Member&, int depth);
  bool finish(const ClassPlace&, int depth);
  bool is_sound(const OB_GROUP_DATA*);

  ObThis* const s_;
  std::list<Member> members_;
  std::unordered_map<const OB_GROUP_DATA*, Member*> by_group_;
  bool over_ = false;
};

Completion::Member* Completion::find(const OB_GROUP_DATA* group) {
  const auto at = by_group_.find(group);
  return at == by_group_.end() ? nullptr : at->second;
}

// Adds a group that was just read. False, and the group is gone, if something is wrong with it that can be told before
// any class is complete.
bool Completion::add(OB_GROUP_DATA& group) {
  Member& member = members_.emplace_back(Member{s_->group_table[group.id].share});
  by_group_.emplace(&group, &member);
  const bool built_in = &group == s_->typedef_group;
  const bool fits = check_group(group, built_in);
  if (fits && built_in) return true;
  if (fits && ob_group_resolve_inherited(s_, group) && has_main_class(s_, group)) {
    follow_built_in(s_, group);  // built-in classes may have got more members since the group was compiled
    return true;
  }
  member.state = failed;
  ob_remove_group(s_, group.id);
  return false;
}

// Completes all classes of a group. A group that is in work already counts as sound, since the classes of groups can
// refer to each other.
bool Completion::finish(Member& member, int depth) {
  if (member.state != waiting) return member.state != failed;
  member.state = in_work;
  OB_GROUP_DATA& group = *member.group;
  bool usable = true;
  // No iterator: completing a class can declare further ones.
  for (size_t i = 0; usable && i < group.types.classes.size(); ++i) {
    OB_CLASS_ENTRY* const entry = group.types.classes[i].get();
    if (entry->descriptor.in_use()) usable = finish({&group, entry}, depth);
  }
  member.state = usable ? done : failed;
  if (usable) keep_ancestors(s_, group);
  return usable;
}

// Completes a class. Before it comes the whole group of its ancestor, since the class also inherits the objects within
// the ancestor.
bool Completion::finish(const ClassPlace& type, int depth) {
  Member* member = find(type.group);
  if (!member) return true;
  // If `type` is the ancestor of the class that is being completed (see the call below), this completes the ancestor's
  // whole group. Otherwise the group of `type` is in work already, and this does nothing.
  if (depth == deepest_group || !finish(*member, depth)) return false;
  if (!type.is_object() || type.entry->runtime) return true;
  const ClassPlace ancestor = ob_get_parent_class(s_, type);
  if (ancestor) {
    if (!ancestor.is_object() || !finish(ancestor, depth + 1)) return false;
  }
  if (type.entry->runtime) return true;  // completed meanwhile, since a class in the ancestor's group descends from it
  const bool declared_meanwhile = !type.entry->vtable.empty();
  if (!declared_meanwhile && !make_tables(s_, type, ancestor)) return false;
  return ob_get_runtime_class(s_, type.group, type.id());
}

// The script has asked for the first group, so only the errors of this group are raised.
void Completion::run() {
  finish(members_.front(), 0);
  const QuietErrors quiet(s_);
  for (Member& member : members_) finish(member, 0);
  over_ = true;
}

bool Completion::is_sound(const OB_GROUP_DATA* group) {
  const Member* member = find(group);
  return over_ && (!member || member->state == done);
}

// Groups that have failed are removed from the session, with all that descend from them. This also happens when the
// memory has run out in the middle of the work.
Completion::~Completion() {
  s_->liblist->completion = nullptr;
  std::vector<OB_GROUP_DATA*> unusable;
  const auto is_sound_one = [this](const auto& group) { return is_sound(group.get()); };
  for (const Member& member : members_)
    if (!std::ranges::all_of(with_ancestors(member.group), is_sound_one)) unusable.push_back(member.group.get());
  for (OB_GROUP_DATA* group : unusable) {
    if (s_->group_table[group->id].data == group) ob_remove_group(s_, group->id);
    group->ancestors.clear();
  }
}

bool ob_group_complete(ObThis* s, OB_GROUP_DATA& group) {
  if (group.types.stored) return true;  // its classes are read and completed one by one
  if (Completion* outer = s->liblist->completion) return outer->add(group);
  const uint16_t id = group.id;
  {
    Completion completion(s);
    completion.add(group);
    completion.run();
  }
  return s->group_table[id].data;
}

}  // namespace kx
