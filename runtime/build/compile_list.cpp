#include "runtime/build/compile_list.h"

#include <algorithm>
#include <deque>

#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "platform/trace/levels.h"
#include "runtime/build/compile.h"
#include "runtime/build/dependents.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/faces.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

// What the debug trace calls each CompileReason.
constexpr std::u16string_view reason_names[] = {u"OB_CMP_DONTCOMPILE", u"OB_CMP_INHERITED", u"OB_CMP_REFERENCE",
                                                u"OB_CMP_VERSION", u"OB_CMP_PARTIALLY_BUILT"};

// Finds out which objects are no longer up to date. The heads of all compiled entries tell what each object uses and
// when it was compiled.
class CompilePlanner {
 public:
  // `with_lacking`: objects that mention something which no library of the session has are out of date, too.
  CompilePlanner(ObThis* s, const Dependents& dependents, CompileExtent extent, bool with_lacking);
  void edited(const LibraryObject&);
  CompileList run();

 private:
  struct Node {
    std::u16string library;
    std::u16string entry;        // the compiled one: "w_main.win"
    const OB_GROUP_DATA* group;  // the head of that entry; null: it has never been compiled
    bool has_source = true;
    CompileReason reason = CompileReason::up_to_date;
    uint32_t stamp = 0;   // when the object or one of its ancestors was last changed, in seconds since 1970
    bool seen = false;    // its ancestors have been looked at
    bool listed = false;  // it stands in order_
  };

  Node* find(std::u16string_view name);
  bool is_built_in(std::u16string_view name) const { return ob_is_a_system_class(s_, name); }
  // Whether `user` has to be compiled because of `used`, which it mentions or descends from.
  static bool calls_for(const Node& used, const Node& user) {
    // An object that is compiled only because something that it mentions has changed still declares the same as before.
    const bool declares_same = used.reason == CompileReason::up_to_date || used.reason == CompileReason::reference;
    if (!declares_same) return true;
    if (!used.group) return false;  // its entry can't be read
    const bool have_faces = used.group->face && user.group->face;
    if (!have_faces && used.stamp > user.group->compile_time) return true;
    return has_changed_for(*used.group, *user.group);
  }
  void look_at_ancestors(Node&);
  void look_at_references(Node&);
  void list(Node&);

  ObThis* const s_;
  const Dependents& dependents_;
  const bool everything_;
  const bool with_lacking_;
  std::deque<Node> nodes_;  // in the order of the library list
  std::unordered_map<std::u16string, Node*, NameHash, NameEqual> by_name_;
  std::vector<Node*> order_;  // all objects, ancestors first
};

CompilePlanner::CompilePlanner(ObThis* s, const Dependents& dependents, CompileExtent extent, bool with_lacking)
    : s_(s), dependents_(dependents), everything_(extent == CompileExtent::everything), with_lacking_(with_lacking) {
  for (const Dependents::Object& object : dependents.objects()) {
    Node& node = nodes_.emplace_back(Node{object.library, object.entry, object.head.get(), object.has_source});
    by_name_.emplace(std::u16string(object_name(object.entry)), &node);
  }
}

CompilePlanner::Node* CompilePlanner::find(std::u16string_view name) {
  const auto found = by_name_.find(name.substr(0, name.find(u'`')));  // classes within an object belong to the object
  return found == by_name_.end() ? nullptr : found->second;
}

// The object's source is going to be compiled, so whatever uses it has to be looked at.
void CompilePlanner::edited(const LibraryObject& object) {
  const std::u16string entry = compiled_entry_name(object.source);
  const auto is_object = [&](const Node& node) {
    return same_path(node.library, object.library) && same_name(node.entry, entry);
  };
  const auto known = std::ranges::find_if(nodes_, is_object);
  if (known != nodes_.end()) {
    known->group = nullptr;  // as if it had never been compiled
  } else {
    Node& node = nodes_.emplace_back(Node{object.library, entry, nullptr});
    by_name_.emplace(std::u16string(object_name(entry)), &node);
  }
}

// Looks at the ancestors of the object, and at the ancestors of the classes within it.
void CompilePlanner::look_at_ancestors(Node& node) {
  if (node.seen) return;
  node.seen = true;
  if (!node.has_source) {  // it can't be compiled, and stays as it is
    if (node.group) node.stamp = node.group->edit_time;
    return;
  }
  s_->debug_trace.write(debug_entries, u"Processing: %s in %s\n", node.entry, node.library);
  if (!node.group || node.group->version < group_version) {
    node.reason = CompileReason::version;
    return;
  }
  node.stamp = node.group->edit_time;
  bool changed = false;
  bool missing = false;
  for (const GlobalSymbol& symbol : node.group->globals) {
    if (!symbol.refers_to_ancestor()) continue;
    const std::u16string_view name = node.group->constants.text(symbol.name);
    Node* const ancestor = find(name);
    if (!ancestor) {
      if (with_lacking_ && !is_built_in(name)) missing = true;
      continue;
    }
    look_at_ancestors(*ancestor);
    list(*ancestor);
    if (calls_for(*ancestor, node)) changed = true;
    node.stamp = std::max(node.stamp, ancestor->stamp);
  }
  if (missing || node.group->kind() == OB_GROUP_DATA::partially_built) node.reason = CompileReason::partially_built;
  else if (changed) node.reason = CompileReason::inherited;
  else if (everything_) node.reason = CompileReason::version;
}

void CompilePlanner::look_at_references(Node& node) {
  if (node.reason != CompileReason::up_to_date || !node.has_source) return;
  if (!dependents_.changed_for(*node.group).empty()) {
    node.reason = CompileReason::reference;
    return;
  }
  for (const GlobalSymbol& symbol : node.group->globals) {
    if (!symbol.is_reference()) continue;
    const std::u16string_view name = node.group->constants.text(symbol.name);
    const bool variable = symbol.kind() == GlobalSymbol::variable;
    if (variable && is_global_of_every_application(name)) continue;
    Node* used = find(name);  // objects are variables, too
    // The application declares all other global variables.
    if (!used && variable) used = find(dependents_.application_of(object_name(node.entry)));
    if (used == &node) continue;
    if (!used && (!with_lacking_ || is_built_in(name))) continue;
    if (used) {
      look_at_ancestors(*used);
      list(*used);
      if (!calls_for(*used, node)) continue;
    }
    // Something that the object mentions has changed, or is gone.
    node.reason = CompileReason::reference;
    return;
  }
}

void CompilePlanner::list(Node& node) {
  if (node.listed) return;
  node.listed = true;
  order_.push_back(&node);
}

CompileList CompilePlanner::run() {
  // Other objects refer to the application's variables, so applications come first.
  for (const bool applications : {true, false}) {
    for (Node& node : nodes_) {
      if (same_name(entry_extension(node.entry), u".apl") != applications) continue;
      look_at_ancestors(node);
      look_at_references(node);
      list(node);
    }
  }
  CompileList result;
  for (const Node* node : order_) {
    const std::u16string source = ob_src_entry_name(node->entry);
    const std::u16string_view reason = reason_names[size_t(node->reason)];
    if (!node->has_source) continue;
    if (node->reason == CompileReason::up_to_date) {
      s_->debug_trace.write(debug_what_to_compile, u"Don't Compile: %s in %s type %s\n", node->entry, node->library,
                            reason);
      continue;
    }
    s_->debug_trace.write(debug_what_to_compile, u"Compile: %s in %s type %s\n", source, node->library, reason);
    result.entries.push_back({{node->library, source}, node->reason});
    if (node->reason == CompileReason::version) result.old_versions = true;
    if (node->reason == CompileReason::partially_built) result.partially_built = true;
  }
  if (result.partially_built) s_->debug_trace.write(debug_what_to_compile, u"Compile Inconsistencies.\n");
  if (result.old_versions) s_->debug_trace.write(debug_what_to_compile, u"Version Inconsistencies.\n");
  if (!result.partially_built && !result.old_versions)
    s_->debug_trace.write(debug_what_to_compile, u"No Inconsistencies.\n");
  return result;
}

}  // namespace

CompileList ob_build_ordered_compile_list(ObThis* s, CompileExtent extent, std::span<const LibraryObject> edited) {
  const Dependents dependents(s);
  CompilePlanner planner(s, dependents, extent, /*with_lacking=*/true);
  for (const LibraryObject& object : edited) planner.edited(object);
  CompileList list = planner.run();
  if (extent == CompileExtent::changed) return list;
  // The definitions of data stores go to the front of the list.
  std::vector<CompileList::Entry> definitions;
  for (const Dependents::Definition& one : dependents.definitions())
    definitions.push_back({one, CompileReason::version});
  list.entries.insert(list.entries.begin(), definitions.begin(), definitions.end());
  return list;
}

CompileList ob_outdated_objects(ObThis* s, const Dependents& dependents) {
  return CompilePlanner(s, dependents, CompileExtent::changed, /*with_lacking=*/false).run();
}

// ---- Which class descends from which

namespace {

// A list of classes, each after its ancestor.
class Hierarchy {
 public:
  explicit Hierarchy(ObThis* s) : s_(s) {}
  uint32_t add(const ClassPlace& type);
  std::vector<HierarchyEntry> result;

 private:
  ObThis* const s_;
  std::unordered_map<OB_CLASS_HNDL, uint32_t> places_;
};

// Answers the place of the class in the list.
uint32_t Hierarchy::add(const ClassPlace& type) {
  if (!type || type.is_system()) return HierarchyEntry::no_parent;
  const OB_CLASS_HNDL handle = type.handle();
  const auto known = places_.find(handle);
  if (known != places_.end()) return known->second;
  const std::u16string name(type.name());
  const uint32_t parent = add(ob_get_parent_class(s_, type));
  result.push_back({name, handle, parent});
  const uint32_t place = uint32_t(result.size() - 1);
  places_[handle] = place;
  return place;
}

}  // namespace

std::vector<HierarchyEntry> ob_build_hierarchy_list(ObThis* s, uint16_t kind) {
  Hierarchy hierarchy(s);
  for (const std::u16string& library : ob_get_liblist(s)) {
    for (const std::u16string& name : ob_get_objnames_of_class_in_lib(s, kind, library)) {
      const OB_GROUP_DATA* group = ob_loader_open_group(s, library, ob_get_qualified_name(name, kind));
      if (group) hierarchy.add(class_place(s, class_handle(group->id, ob_type_reference(*group, name))));
    }
  }
  return std::move(hierarchy.result);
}

}  // namespace kx
