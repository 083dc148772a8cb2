// Sums up a trace. For each routine, a profile has how often it ran and how long, also for each of its lines, and for
// each line that called it. Statements of SQL, creations and destructions of objects, and runs of the collector count
// as routines. A profile grows with the size of the program, not with the length of the trace.
#pragma once
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "features/inspect/profile/trace_file.h"

namespace kx::inspect {

// In ticks of the trace's timer. Sums are unsigned, so that the sums of a damaged trace may wrap around.
struct Times {
  uint64_t sum = 0;
  uint64_t least = 0;
  uint64_t most = 0;
};

// How often a routine, line or call ran, and how long.
struct Figures {
  uint64_t hits = 0;
  Times self;   // without the time of the routines that were called meanwhile, the children
  Times total;  // with the time of the children

  void add_hit(uint64_t total_time, uint64_t time_of_children);
  void add(const Figures&);
};

// How many percent of the whole the part is, cut to three decimal places. 0 if the whole is 0.
double percent(uint64_t part, uint64_t whole);

struct ProfileRoutine;
struct ProfileLine;

struct ProfileClass {
  // The class's number in the trace; root_class stands for the statements of SQL.
  uint32_t handle = 0;
  std::map<uint32_t, ProfileRoutine*> routines = {};  // the routines by their numbers
};

// All calls of one routine from one line.
struct ProfileCall : Figures {
  ProfileRoutine* called = nullptr;
  ProfileRoutine* calling = nullptr;
  ProfileLine* line = nullptr;   // null: the sum of the calls from several lines
  uint64_t outermost_total = 0;  // the total time of calls that weren't made within another call of the same routine
};

struct ProfileLine : Figures {
  ProfileRoutine* routine = nullptr;
  uint32_t number = 0;  // 0 stands for time outside of all traced lines
  std::vector<ProfileCall*> calls;
};

struct ProfileRoutine : Figures {
  // The values of profileroutinekind. Here, events count as functions, since only the names tell events from functions.
  enum Kind : uint16_t { function = 1, event, esql, root, collection, creation, destruction };
  Kind kind = function;
  uint32_t number = 0;  // the routine's slot, or the code of an SQL statement
  ProfileClass* type = nullptr;
  std::map<uint32_t, ProfileLine> lines;
  std::vector<ProfileCall*> incoming;
  std::vector<ProfileCall*> outgoing;
  std::optional<std::vector<ProfileCall*>> outgoing_by_routine;  // made when somebody first asks the profile for it
  uint32_t depth = 0;  // how many of its calls are running, within each other, while the trace is read

  ProfileLine& line(uint32_t number);  // makes the line when there is none
};

class Profile {
 public:
  explicit Profile(std::span<const TraceGroup>);
  Profile(const Profile&) = delete;
  Profile& operator=(const Profile&) = delete;

  bool add(const TraceActivity&);  // adds the next activity; false: it is an exit that doesn't match the last entry
  bool finish();                   // is called after the last activity; false: some entries had no exits

  // The root, which stands for the system, comes first, and then all routines in the order in which they first ran.
  const std::vector<ProfileRoutine*>& routines() const { return listed_; }
  std::vector<ProfileClass*> classes();
  ProfileRoutine& system_routine() { return *listed_.front(); }
  uint64_t total() const { return total_; }
  // The calls that a routine makes, and the calls of the routine. All calls from one routine to another are summed up,
  // whatever lines they come from.
  const std::vector<ProfileCall*>& outgoing_by_routine(ProfileRoutine&);
  std::vector<ProfileCall*> incoming_by_routine(ProfileRoutine&);

 private:
  // A call that has an entry and no exit yet.
  struct Running {
    uint64_t key;  // of the routine: see key_of()
    ProfileRoutine* routine;
    ProfileLine* line;           // the line that runs now
    uint64_t began;              // the time of the entry
    uint64_t line_began;         // when that line was reached
    uint64_t line_children = 0;  // the time of all that the line has called
    uint64_t children = 0;       // the time of all that the routine has called
  };
  // Calls are found by the line that calls and the routine that is called.
  struct EdgeHash {
    size_t operator()(const std::pair<ProfileLine*, ProfileRoutine*>& edge) const {
      return uintptr_t(edge.first) * 31 + uintptr_t(edge.second);
    }
  };

  bool knows_group_of(const TraceActivity&) const;
  ProfileRoutine* routine_of(const TraceActivity&, uint64_t key);
  ProfileCall& call(ProfileLine& from, ProfileRoutine& called);
  void reach_line(uint32_t number, uint64_t time);
  void leave(uint64_t time);  // ends the innermost call
  void abandon();             // drops all running calls, since their exits won't come

  std::unordered_set<uint16_t> groups_;  // the groups whose names the trace has
  // Deques, since everything here points at routines and calls, which therefore must never move.
  std::deque<ProfileRoutine> routines_;
  std::deque<ProfileCall> calls_;
  std::map<uint32_t, ProfileClass> classes_;  // in the order of their groups
  std::vector<ProfileRoutine*> listed_;
  std::unordered_map<uint64_t, ProfileRoutine*> by_key_;
  std::unordered_map<std::pair<ProfileLine*, ProfileRoutine*>, ProfileCall*, EdgeHash> edges_;
  std::vector<Running> running_;  // the innermost last
  uint64_t total_ = 0;            // the time of all calls that weren't made within another call
};

}  // namespace kx::inspect
