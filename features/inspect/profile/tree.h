// A trace as a tree: every activity is a node, and everything that happened between an entry and its exit lies below
// the node of the entry. All nodes are in one list and only point at each other, so that neither building nor freeing
// depends on the depth.
#pragma once
#include <deque>

#include "features/inspect/profile/trace_file.h"

namespace kx::inspect {

struct TraceTreeNode {
  Activity kind = Activity::begin;  // only the root is of this kind
  uint32_t words[3] = {};           // as in the entry; for a message, the last word is the number of its text
  int64_t enter_time = 0;           // both times in ticks
  int64_t exit_time = 0;
  TraceTreeNode* parent = nullptr;
  TraceTreeNode* last_child = nullptr;
  TraceTreeNode* previous = nullptr;  // the child of the same parent before this one
};

class TraceTree {
 public:
  TraceTree() = default;
  TraceTree(const TraceTree&) = delete;
  TraceTree& operator=(const TraceTree&) = delete;

  bool add(const TraceActivity&);  // false: the activity is an exit that doesn't match the last entry
  bool finish();                   // false: some entries had no exits

  TraceTreeNode& root() { return root_; }
  static std::vector<TraceTreeNode*> children(const TraceTreeNode&);  // in the order of the trace
  const std::u16string& message(const TraceTreeNode& node) const { return texts_[node.words[2]]; }

 private:
  bool leave(const TraceActivity&);

  TraceTreeNode root_;
  std::deque<TraceTreeNode> nodes_;
  std::vector<std::u16string> texts_;
  std::vector<TraceTreeNode*> open_;  // entries that have no exit yet, the innermost last
};

}  // namespace kx::inspect
