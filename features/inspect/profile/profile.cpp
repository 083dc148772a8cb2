#include "features/inspect/profile/profile.h"

#include <algorithm>

namespace kx::inspect {
namespace {

// The least time of the first hit counts as it is, since there is none to compare it with.
void add_times(Times& to, const Times& more, bool first) {
  to.sum += more.sum;
  to.least = first ? more.least : std::min(to.least, more.least);
  to.most = std::max(to.most, more.most);
}

// 0 when the clock went backwards.
uint64_t between(uint64_t from, uint64_t to) {
  const uint64_t time = to - from;
  return int64_t(time) < 0 ? 0 : time;
}

// The key of the routine around all others, which the trace calls by different numbers.
constexpr uint64_t root_key = ~uint64_t(0);
// Whether the first word of an activity is a class. For a statement of SQL it is the statement's code.
bool has_class(Activity kind) { return kind != Activity::esql && kind != Activity::collect; }

// What an entry and its exit have in common, and all calls of one routine.
uint64_t key_of(const TraceActivity& a) {
  if (a.kind != Activity::routine) return uint64_t(a.kind) << 48 | a.words[0];
  if (uint16_t(a.words[0]) == uint16_t(root_class)) return root_key;
  return uint64_t(uint16_t(a.words[1])) << 32 | a.words[0];
}

}  // namespace

// A hit's own time is what its children have left of it.
void Figures::add_hit(uint64_t time, uint64_t children) {
  const uint64_t own = between(children, time);
  add({1, {own, own, own}, {time, time, time}});
}

void Figures::add(const Figures& more) {
  add_times(self, more.self, !hits);
  add_times(total, more.total, !hits);
  hits += more.hits;
}

double percent(uint64_t part, uint64_t whole) {
  __extension__ using Wide = unsigned __int128;
  if (!whole) return 0;
  return double(Wide(part) * 100'000 / whole) * 0.001;
}

ProfileLine& ProfileRoutine::line(uint32_t line_number) {
  ProfileLine& found = lines[line_number];
  found.routine = this;
  found.number = line_number;
  return found;
}

// ---- Reading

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

// Null when the trace doesn't tell the routine's group.
ProfileRoutine* Profile::routine_of(const TraceActivity& a, uint64_t key) {
  const auto known = by_key_.find(key);
  if (known != by_key_.end()) return known->second;
  if (key != root_key && !knows_group_of(a)) return nullptr;

  ProfileRoutine& routine = routines_.emplace_back();
  by_key_[key] = &routine;
  routine.line(0);
  if (key == root_key) return &routine;
  listed_.push_back(&routine);
  routine.kind = kind_of_routine(a.kind);
  if (a.kind == Activity::collect) return &routine;

  // A handle has its group in the lower half; in the upper one it gives the classes their order. The statements come
  // first: their place is root_class + 1, which is 0.
  const uint32_t handle = a.kind == Activity::esql ? root_class : a.words[0];
  routine.type = &classes_[std::rotl(handle, 16) + 1];
  routine.type->handle = handle;
  if (a.kind == Activity::create || a.kind == Activity::destroy) return &routine;
  routine.number = a.kind == Activity::esql ? a.words[0] : uint16_t(a.words[1]);
  routine.type->routines[routine.number] = &routine;
  return &routine;
}

// The edge between a line and a routine. Both ends, and the routine around the line, have it in their lists.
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

// Ends the time of the line that ran until now. A line that is told again goes on.
void Profile::reach_line(uint32_t number, uint64_t time) {
  if (running_.empty() || running_.back().line->number == number) return;
  Running& now = running_.back();
  now.line->add_hit(between(now.line_began, time), now.line_children);
  now.line = &now.routine->line(number);
  now.line_began = time;
  now.line_children = 0;
}

// Counts what has run up to now, and its caller goes on.
void Profile::leave(uint64_t time) {
  const Running ended = running_.back();
  running_.pop_back();
  ended.line->add_hit(between(ended.line_began, time), ended.line_children);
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

// What is running counts for nothing; what it has called does.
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
  if (a.kind == Activity::begin) {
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

  // The exit of the root ends whatever is innermost, and any exit ends the root.
  if (running_.empty()) return true;
  const uint64_t innermost = running_.back().key;
  const bool is_root = key == root_key || innermost == root_key;
  if (is_root || key == innermost) {
    leave(time);
    return true;
  }
  if (!knows_group_of(a)) return true;  // like its entry
  abandon();
  return false;
}

// A routine's figures are the sum of the calls of it. Its total time leaves out calls within its own ones, which would
// count the same time twice.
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

// The first call of a routine stands in the list itself. A second one from another line puts a sum in its place, which
// is an edge without a line.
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

// These are the sums that the callers have in their own lists.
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
