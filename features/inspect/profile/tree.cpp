#include "features/inspect/profile/tree.h"

#include <algorithm>
#include <utility>

namespace kx::inspect {
namespace {

// The root isn't a real routine: a trace begins with the root's entry and ends with its exit. The root's class has the
// group 0xFFFF, which is the lower half of the word.
bool is_root(const uint32_t (&words)[3]) { return uint16_t(words[0]) == uint16_t(root_class); }

// Whether an exit belongs to that entry. A trace begins while the function `tracebegin` runs, and ends while `traceend`
// runs. So it has only the exit of `tracebegin`, which is paired with the root's entry, and only the entry of
// `traceend`, which is paired with the root's exit.
bool matches(const TraceTreeNode& node, const TraceActivity& exit) {
  if (node.kind != exit.kind) return false;
  if (node.kind != Activity::routine) return true;
  if (is_root(node.words) || is_root(exit.words)) return true;
  return node.words[0] == exit.words[0] && uint16_t(node.words[1]) == uint16_t(exit.words[1]);
}

}  // namespace

bool TraceTree::leave(const TraceActivity& exit) {
  if (open_.empty()) return true;  // the entry was dropped after a fault
  TraceTreeNode& node = *open_.back();
  if (!matches(node, exit)) {
    open_.clear();
    return false;
  }
  // The pair of the root's entry and the exit of `tracebegin` shows as a call of `tracebegin`.
  if (node.kind == Activity::routine && is_root(node.words)) std::ranges::copy(exit.words, node.words);
  node.exit_time = exit.time;
  open_.pop_back();
  return true;
}

bool TraceTree::add(const TraceActivity& a) {
  if (a.category == TraceCategory::exit) return leave(a);
  // `begin` is about the trace as a whole, for which the tree has its root. The traces of this system have no `pcode`.
  if (a.kind == Activity::begin || a.kind == Activity::pcode) return true;
  TraceTreeNode& node = nodes_.emplace_back();
  node.kind = a.kind;
  std::ranges::copy(a.words, node.words);
  node.enter_time = a.time;
  // A statement has no children: what happens meanwhile, such as an error, follows it.
  node.parent = open_.empty() ? &root_ : open_.back();
  if (node.parent->kind == Activity::esql) node.parent = node.parent->parent;
  node.previous = node.parent->last_child;
  node.parent->last_child = &node;
  if (has_text(a)) {  // a message of a script or an error
    node.words[2] = uint32_t(texts_.size());
    texts_.push_back(a.text);
  } else if (a.category == TraceCategory::entry && a.kind != Activity::line) {
    open_.push_back(&node);
  }
  return true;
}

bool TraceTree::finish() {
  const bool whole = open_.empty();
  open_.clear();
  return whole;
}

std::vector<TraceTreeNode*> TraceTree::children(const TraceTreeNode& node) {
  std::vector<TraceTreeNode*> list;
  for (TraceTreeNode* child = node.last_child; child; child = child->previous) list.push_back(child);
  std::ranges::reverse(list);
  return list;
}

}  // namespace kx::inspect
