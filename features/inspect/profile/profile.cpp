#include "features/inspect/profile/profile.h"

#include <algorithm>

namespace kx::inspect {
namespace {

// Adds times. With `first`, there are no earlier times yet with which the least one could be compared.
void add_times(Times& to, const Times& more, bool first) {
  to.sum += more.sum;
  to.least = first ? more.least : std::min(to.least, more.least);
  to.most = std::max(to.most, more.most);
}

// `to` minus `from`; 0 if the result is negative, since a clock can go backwards.
uint64_t between(uint64_t from, uint64_t to) {
  const uint64_t time = to - from;
  return int64_t(time) < 0 ? 0 : time;
}

// The key of the root. The root isn't a real routine, but traces have its entry and exit around all other routines (see
// key_of() and add()).
constexpr uint64_t root_key = ~uint64_t(0);

// Whether the first word of an activity is a class. For a statement of SQL it is the statement's code.
bool has_class(Activity kind) { return kind != Activity::esql && kind != Activity::collect; }

// A number for each routine, by which the exit of a call is matched with its entry. The lower half is the class, or the
// code of a statement; the upper half is the slot of a routine, or tells the kind of another activity.
uint64_t key_of(const TraceActivity& a) {
  if (a.kind != Activity::routine) return uint64_t(a.kind) << 48 | a.words[0];
  if (uint16_t(a.words[0]) == uint16_t(root_class)) return root_key;  // the lower half of a class is its group
  return uint64_t(uint16_t(a.words[1])) << 32 | a.words[0];
}

}  // namespace

void Figures::add_hit(uint64_t total_time, uint64_t time_of_children) {
  const uint64_t own = between(time_of_children, total_time);
  add({.hits = 1, .self = {own, own, own}, .total = {total_time, total_time, total_time}});
}

void Figures::add(const Figures& more) {
  const bool first = hits == 0;
  add_times(self, more.self, first);
  add_times(total, more.total, first);
  hits += more.hits;
}

double percent(uint64_t part, uint64_t whole) {
  __extension__ using Wide = unsigned __int128;  // the product can have more than 64 bits
  if (!whole) return 0;
  return double(Wide(part) * 100'000 / whole) * 0.001;  // in thousandths of a percent, then in percent
}

ProfileLine& ProfileRoutine::line(uint32_t line_number) {
  ProfileLine& found = lines[line_number];
  found.routine = this;
  found.number = line_number;
  return found;
}

// ---- Reading. The first routine, system_routine(), stands for the root.

Profile::Profile(std::span<const TraceGroup> groups) {
  for (const TraceGroup& group : groups) groups_.insert(group.id);
  listed_.push_back(&routines_.emplace_back());
  system_routine().kind = ProfileRoutine::root;
  system_routine().line(0);
}

static ProfileRoutine::Kind kind_of_routine(Activity a) {
  switch (a) {
    case Activity::routine: return ProfileRoutine::function;
    case Activity::esql: return ProfileRoutine::esql;
    case Activity::create: return ProfileRoutine::creation;
    case Activity::destroy: return ProfileRoutine::destruction;
    default: return ProfileRoutine::collection;
  }
}

// False for an activity of a class whose group isn't in the trace's table.
bool Profile::knows_group_of(const TraceActivity& a) const {
  return !has_class(a.kind) || groups_.contains(uint16_t(a.words[0]));
}

// Null when the routine's group isn't in the trace's table.
ProfileRoutine* Profile::routine_of(const TraceActivity& a, uint64_t key) {
  const auto known = by_key_.find(key);
  if (known != by_key_.end()) return known->second;
  if (key != root_key && !knows_group_of(a)) return nullptr;

  ProfileRoutine& routine = routines_.emplace_back();
  by_key_[key] = &routine;
  routine.line(0);                       // for the time before its first traced line
  if (key == root_key) return &routine;  // the root isn't listed here, since system_routine() stands for it in the list
  listed_.push_back(&routine);
  routine.kind = kind_of_routine(a.kind);
  if (a.kind == Activity::collect) return &routine;

  // The classes are to be in the order of their groups. A handle has its group in the lower half, so both halves are
  // swapped. The statements of SQL come first: their handle is root_class, and with 1 added it becomes 0.
  const uint32_t handle = a.kind == Activity::esql ? root_class : a.words[0];
  routine.type = &classes_[std::rotl(handle, 16) + 1];
  routine.type->handle = handle;
  if (a.kind == Activity::create || a.kind == Activity::destroy) return &routine;
  routine.number = a.kind == Activity::esql ? a.words[0] : uint16_t(a.words[1]);
  routine.type->routines[routine.number] = &routine;
  return &routine;
}

// The calls from this line to this routine, as one edge of the graph of all calls. A new edge goes into the lists of
// the line, of the routine around the line, and of the called routine.
ProfileCall& Profile::call(ProfileLine& from, ProfileRoutine& called) {
  ProfileCall*& edge = edges_[{&from, &called}];
  if (edge) return *edge;
  edge = &calls_.emplace_back();
  edge->called = &called;
  edge->calling = from.routine;
  edge->line = &from;
  for (auto* list : {&from.calls, &from.routine->outgoing, &called.incoming}) list->push_back(edge);
  return *edge;
}

// The innermost routine comes to a line, so the time of its last line ends. If it is the same line, nothing changes.
void Profile::reach_line(uint32_t number, uint64_t time) {
  if (running_.empty() || running_.back().line->number == number) return;
  Running& now = running_.back();
  now.line->add_hit(between(now.line_began, time), now.line_children);
  now.line = &now.routine->line(number);
  now.line_began = time;
  now.line_children = 0;
}

void Profile::leave(uint64_t time) {
  const Running ended = running_.back();
  running_.pop_back();
  ended.line->add_hit(between(ended.line_began, time), ended.line_children);
  // The total is never less than the time of the children, even when the clock went backwards.
  const uint64_t total = std::max(between(ended.began, time), ended.children);
  --ended.routine->depth;
  if (ended.key != root_key) {
    ProfileLine* caller = nullptr;
    if (running_.empty()) caller = &system_routine().line(0);
    else caller = running_.back().line;
    ProfileCall& edge = call(*caller, *ended.routine);
    edge.add_hit(total, ended.children);
    if (!ended.routine->depth) edge.outermost_total += total;
  }
  if (running_.empty()) {
    total_ += total;
  } else {
    running_.back().children += total;
    running_.back().line_children += total;
  }
}

// The running calls aren't counted, but calls within them that have ended are.
void Profile::abandon() {
  for (const Running& one : running_) one.routine->depth = 0;
  running_.clear();
}

bool Profile::add(const TraceActivity& a) {
  const uint64_t time = uint64_t(a.time);
  if (a.kind == Activity::line) {
    reach_line(a.words[0], time);
    return true;
  }
  if (a.kind == Activity::begin) {  // a call of `tracebegin` or `traceend`: tracing begins or ends
    abandon();
    return true;
  }
  const bool is_message = a.kind == Activity::user || a.kind == Activity::error;
  if (is_message || a.kind == Activity::pcode) return true;

  const uint64_t key = key_of(a);
  if (a.category == TraceCategory::entry) {
    ProfileRoutine* const routine = routine_of(a, key);
    if (!routine) return true;
    ++routine->depth;
    running_.push_back({key, routine, &routine->lines.begin()->second, time, time});
    return true;
  }

  // An exit ends the innermost call, which must be a call of the same routine. Only two exits end a call of another
  // routine. A trace begins with the entry of the root and the exit of `tracebegin`, which ends the root. The trace
  // finishes with the entry of `traceend` and the exit of the root, which ends the call of `traceend`.
  if (running_.empty()) return true;
  const uint64_t innermost = running_.back().key;
  const bool concerns_root = key == root_key || innermost == root_key;
  if (concerns_root || key == innermost) {
    leave(time);
    return true;
  }
  if (!knows_group_of(a)) return true;  // the entry that belongs to this exit was left out, too
  abandon();
  return false;
}

// A routine's figures are the sum of all calls that lead to it. In the total time of a recursive routine, only its
// outermost calls count, since their time already includes the inner calls.
bool Profile::finish() {
  const bool whole = running_.empty();
  abandon();
  running_.shrink_to_fit();
  for (ProfileRoutine* routine : listed_) {
    uint64_t outermost = 0;
    for (const ProfileCall* edge : routine->incoming) {
      routine->add(*edge);
      outermost += edge->outermost_total;
    }
    routine->total.sum = outermost;
  }
  system_routine().add_hit(total_, total_);
  return whole;
}

// ---- Questions

std::vector<ProfileClass*> Profile::classes() {
  std::vector<ProfileClass*> list;
  for (auto& [order, type] : classes_) list.push_back(&type);
  return list;
}

// A routine that is called from one line only has its edge in the list. When the edge of a second line is met, both are
// replaced by their sum: a new edge, which has no line.
const std::vector<ProfileCall*>& Profile::outgoing_by_routine(ProfileRoutine& routine) {
  if (routine.outgoing_by_routine) return *routine.outgoing_by_routine;
  std::vector<ProfileCall*>& list = routine.outgoing_by_routine.emplace();
  std::unordered_map<ProfileRoutine*, size_t> places;
  for (ProfileCall* edge : routine.outgoing) {
    const auto [place, first] = places.try_emplace(edge->called, list.size());
    if (first) {
      list.push_back(edge);
      continue;
    }
    ProfileCall*& sum = list[place->second];
    if (sum->line) {
      sum = &calls_.emplace_back(*sum);
      sum->line = nullptr;
    }
    sum->add(*edge);
    sum->outermost_total += edge->outermost_total;
  }
  return list;
}

// The answer has the sums from the callers' own lists.
std::vector<ProfileCall*> Profile::incoming_by_routine(ProfileRoutine& routine) {
  std::vector<ProfileCall*> list;
  std::unordered_set<ProfileRoutine*> callers;
  for (const ProfileCall* edge : routine.incoming) {
    if (!callers.insert(edge->calling).second) continue;
    const std::vector<ProfileCall*>& calls = outgoing_by_routine(*edge->calling);
    list.push_back(*std::ranges::find(calls, &routine, &ProfileCall::called));
  }
  return list;
}

}  // namespace kx::inspect
