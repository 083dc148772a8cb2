// A trace summed up: for each routine how often it ran and how long, by its lines and by the lines that called it.
// Statements of SQL, creations, destructions and collections count as routines. Its size is that of the program,
// however long the trace.
#pragma once
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "features/inspect/profile/trace_file.h"

namespace kx::inspect {

// Sums are unsigned, so that the times of a damaged trace wrap around.
struct Times {
  uint64_t sum = 0;
  uint64_t least = 0;
  uint64_t most = 0;
};

struct Figures {
  uint64_t hits = 0;
  Times self;
  Times total;

  void add_hit(uint64_t total_time, uint64_t time_of_children);
  void add(const Figures&);
};

// The part in percent, with three places, cut; 0 of nothing.
double percent(uint64_t part, uint64_t whole);

struct ProfileRoutine;
struct ProfileLine;

struct ProfileClass {
  uint32_t handle = 0;  // as the trace has it; root_class: the statements of SQL
  std::map<uint32_t, ProfileRoutine*> routines = {};
};

struct ProfileCall : Figures {
  ProfileRoutine* called = nullptr;
  ProfileRoutine* calling = nullptr;
  ProfileLine* line = nullptr;   // null: the sum of the calls from several lines
  uint64_t outermost_total = 0;  // of the hits that weren't within another one of the called routine
};

struct ProfileLine : Figures {
  ProfileRoutine* routine = nullptr;
  uint32_t number = 0;  // 0: what no traced line covers
  std::vector<ProfileCall*> calls;
};

struct ProfileRoutine : Figures {
  // The values of profileroutinekind. Events are functions here: only their names tell them apart.
  enum Kind : uint16_t { function = 1, event, esql, root, collection, creation, destruction };
  Kind kind = function;
  uint32_t number = 0;  // its slot, or the statement's code
  ProfileClass* type = nullptr;
  std::map<uint32_t, ProfileLine> lines;
  std::vector<ProfileCall*> incoming;
  std::vector<ProfileCall*> outgoing;
  std::optional<std::vector<ProfileCall*>> outgoing_by_routine;
  uint32_t depth = 0;  // of its calls within each other, while the trace is read

  ProfileLine& line(uint32_t number);
};

class Profile {
 public:
  explicit Profile(std::span<const TraceGroup>);
  Profile(const Profile&) = delete;
  Profile& operator=(const Profile&) = delete;

  bool add(const TraceActivity&);  // false: it is the exit of something else than the last entry
  bool finish();                   // false: entries had no exits

  const std::vector<ProfileRoutine*>& routines() const { return listed_; }  // as they were met, the root first
  std::vector<ProfileClass*> classes();
  ProfileRoutine& system_routine() { return *listed_.front(); }
  uint64_t total() const { return total_; }
  // With the calls between two routines as one.
  const std::vector<ProfileCall*>& outgoing_by_routine(ProfileRoutine&);
  std::vector<ProfileCall*> incoming_by_routine(ProfileRoutine&);

 private:
  struct Running {
    uint64_t key;
    ProfileRoutine* routine;
    ProfileLine* line;
    uint64_t began;
    uint64_t line_began;
    uint64_t line_children = 0;
    uint64_t children = 0;
  };
  struct EdgeHash {
    size_t operator()(const std::pair<ProfileLine*, ProfileRoutine*>& edge) const {
      return uintptr_t(edge.first) * 31 + uintptr_t(edge.second);
    }
  };

  bool knows_group_of(const TraceActivity&) const;
  ProfileRoutine* routine_of(const TraceActivity&, uint64_t key);
  ProfileCall& call(ProfileLine& from, ProfileRoutine& called);
  void reach_line(uint32_t number, uint64_t time);
  void leave(uint64_t time);
  void abandon();

  std::unordered_set<uint16_t> groups_;
  std::deque<ProfileRoutine> routines_;
  std::deque<ProfileCall> calls_;
  std::map<uint32_t, ProfileClass> classes_;  // in the order of their groups
  std::vector<ProfileRoutine*> listed_;
  std::unordered_map<uint64_t, ProfileRoutine*> by_key_;
  std::unordered_map<std::pair<ProfileLine*, ProfileRoutine*>, ProfileCall*, EdgeHash> edges_;
  std::vector<Running> running_;
  uint64_t total_ = 0;
};

}  // namespace kx::inspect
