// The applications of tests/scripts with damaged p-code. Whatever an instruction has become, the run may only end in an
// error. The input is the number of the application, whether the code with hooks runs, and a list of changes.
#include <algorithm>
#include <cstring>
#include <thread>

#include "hosts/application/application.h"
#include "platform/library/library.h"
#include "runtime/engine/opcodes.h"
#include "runtime/events/dialogs.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/typedef/ids/systemfunctions.h"
#include "tests/places.h"

using namespace kx;

namespace {

// Those that are quick and need nothing outside.
// clang-format off
constexpr const char* scripts[] = {
    "array_properties", "arrays", "borrowed", "edges", "events", "exceptions", "failed_assignments", "functions_dates",
    "functions_numbers", "functions_text", "functions_values", "null", "numbers", "objects", "overloads", "statements",
    "structures", "text", "variables", "appending", "builtin_scripts", "connections", "cursors", "database", "finally",
    "functions_all", "functions_services", "host_variables", "lifetimes", "shared_values", "triggers", "relations",
    "dynamic_calls", "lent_arguments", "null_any"};
// clang-format on

struct Application {
  LibraryNames libraries;
  std::u16string name;
};

std::vector<Application> compile_all() {
  // Static, because the libraries in it are opened again for each input.
  static const TemporaryFolder folder;
  std::vector<Application> all;
  for (const std::string script : scripts) {
    const LibraryNames libraries{folder.file(script + ".kxl")};
    SourceFiles files;
    files.add(KX_SOURCE "/tests/scripts/" + script + ".kxs", libraries[0]);
    files.add(KX_SOURCE "/tests/scripts/f_choose_database.srf", libraries[0]);  // some use it
    if (!files.compile(libraries)) throw CommandError(files.errors().at(0).message());
    all.push_back({libraries, files.application()});
  }
  return all;
}

struct Instruction {
  uint16_t *words, *end;   // of its routine
  const OpcodeInfo* info;  // as it was compiled
  // Counts on the info kept from loading, not on the current opcode word. The records therefore
  // still line up with each other after words[0] has been overwritten.
  size_t length() const { return 1 + info->operands; }
};

// Loads the groups, which other sessions share from then on.
std::vector<Instruction> load(ObThis* s, const std::u16string& library) {
  std::vector<Instruction> all;
  const Library file(to_utf8(library));
  for (const LibraryEntry& entry : file.entries()) {
    // Entries with .sr in their names are passed over; of the others, those that open as groups
    // are used.
    OB_GROUP_DATA* group =
        entry.name.find(u".sr") == entry.name.npos ? ob_loader_open_group(s, library, entry.name) : nullptr;
    if (!group) continue;
    for (const ClassSlot& type : group->types.classes)
      for (Routine& routine : type->routines)
        for (uint16_t *at = routine.code.code.data(), *end = at + routine.code.code.size(); at < end;
             at += all.back().length())
          all.push_back({at, end, opcode_info(*at)});
  }
  return all;
}

// Swapping opcodes for which this holds changes neither the length of the code nor the depth of
// the stack.
bool same_shape(const OpcodeInfo& a, const OpcodeInfo& b) {
  return a.operands == b.operands && a.takes == b.takes && a.leaves == b.leaves;
}

// Copied straight from the input, eight bytes each, so the order and size of the fields are the
// input format.
struct Mutation {
  uint16_t instruction, kind, a, b;
};

// Most changes keep the stack in order, to get past the verifier.
void apply(const Mutation& change, const std::vector<Instruction>& all) {
  // The list must not be empty, as the index is a remainder by its size.
  const Instruction& it = all[change.instruction % all.size()];
  const auto opcode_like = [&](auto&& fits) {
    // Searches upwards from the wanted opcode and wraps around. It ends at the latest at the
    // opcode this instruction was compiled with, which passes both tests used here.
    uint16_t opcode = change.a % opcode_count;
    while (!fits(*opcode_info(opcode))) opcode = (opcode + 1) % opcode_count;
    return opcode;
  };
  const auto other_like = [&](auto&& fits) {
    // The same search over instructions, ending at the latest at this one. It returns the words as
    // they are now, with earlier changes in them.
    size_t at = change.a % all.size();
    while (!fits(*all[at].info)) at = (at + 1) % all.size();
    return all[at].words;
  };
  const auto as_long = [&](const OpcodeInfo& other) { return other.operands == it.info->operands; };
  const auto alike = [&](const OpcodeInfo& other) { return same_shape(other, *it.info); };
  // Gives the end of the count-th instruction, counting this one as the first, but never goes past
  // the routine. up_to(1) is the end of this instruction; up_to(3) with only two left is the end
  // of the routine.
  const auto up_to = [&](size_t count) {
    const Instruction* last = &it;
    while (--count && last->words + last->length() != it.end) ++last;
    return last->words + last->length();
  };
  switch (change.kind % 11) {
    // Can hit the opcode itself as well as an operand, with an arbitrary value.
    case 0: it.words[change.a % it.length()] = change.b; break;
    case 1:
    case 2: it.words[0] = opcode_like(alike); break;
    case 3: it.words[0] = opcode_like(as_long); break;
    case 4:
      // Small values are likelier to be valid indexes. Without operands there is nothing to
      // change, and the remainder would divide by zero.
      if (it.length() > 1) it.words[1 + change.a % it.info->operands] = change.b % 12;
      break;
    // The instruction found may be this very one, so source and target can overlap. Words are two
    // bytes, hence the doubling.
    case 5: std::memmove(it.words, other_like(alike), it.length() * 2); break;
    case 6: std::memmove(it.words, other_like(as_long), it.length() * 2); break;
    // Moves the first one to three instructions behind those that follow. The middle is never past
    // the end, since it counts at most three and the end at least three. With a = 4 and b = 7, the
    // first two of four instructions go behind the other two.
    case 7: std::rotate(it.words, up_to(1 + change.a % 3), up_to(3 + change.b % 6)); break;
    case 8: std::fill(it.words, up_to(1 + change.a % 3), uint16_t(SM_BREAKPOINT)); break;
    case 9: {  // another built-in function gets these arguments
      // The search runs on into later routines. The last record only marks that nothing was found,
      // so a call there is left alone.
      const Instruction* call = &it;
      while (call != &all.back() && !call->info->name.starts_with("SM_CLASS_CALL")) ++call;
      if (call != &all.back()) call->words[1] = change.b % 440;
      break;
    }
    case 10: {
      // Lays a run of instructions from elsewhere over one to four of these, taking only whole
      // ones that fit.
      uint16_t *to = it.words, *const end = up_to(1 + change.b % 4);
      for (size_t from = change.a % all.size(); from < all.size() && to + all[from].length() <= end;
           to += all[from++].length())
        std::memmove(to, all[from].words, all[from].length() * 2);
      // Fills what is left over, so that no tail of an overwritten instruction remains.
      std::fill(to, end, uint16_t(SM_BREAKPOINT));
    }
  }
}

// Looks at each word and not just the first, because changes can shift where instructions begin.
// The next word is read too, so the search stops one short of the end of the routine.
bool may_sleep(const Instruction& it) {
  for (const uint16_t* at = it.words; at < it.words + it.length() && at + 1 < it.end; ++at)
    if (rt_pcode_name_index(at[0]).starts_with("SM_CLASS_CALL") && at[1] == ids::systemfunctions::function::sleep)
      return true;
  return false;
}

ObThis* new_session(const LibraryNames& libraries) {
  ObThis* const s = ob_mgr_init();
  ob_set_mode(s, SessionMode::deployed);
  s->restrictions = ~0u;  // no files, no programs
  FN_Init(s, false);
  ob_set_liblist(s, libraries);
  ob_open_typedef_group(s);
  return s;
}

void end_session(ObThis* s) {
  FN_Uninit(s);
  ob_mgr_terminate(s);
}

// Ends loops without end.
class Watchdog {
 public:
  // The thread is detached and runs for good, so a Watchdog must never be destroyed. The count
  // passes 10 at the eleventh tick, which stops a session after roughly 110 ms; the request is
  // then repeated at each tick until another session or none is watched.
  Watchdog() {
    std::thread([this] {
      for (;; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
        const std::lock_guard lock(mutex_);
        if (session_ && ++ticks_ > 10) session_->engine.request(attention_stop);
      }
    }).detach();
  }
  // Must be called with nullptr before the session ends. Once that call returns, the lock
  // guarantees that the thread no longer touches the session.
  void watch(ObThis* s) {
    const std::lock_guard lock(mutex_);
    session_ = s;
    ticks_ = 0;
  }

 private:
  std::mutex mutex_;
  ObThis* session_ = nullptr;
  int ticks_ = 0;
};

}  // namespace

// Arrays of any size are a runtime error then. The rest is for speed: fresh pages cost more than the scripts.
extern "C" const char* __asan_default_options() {
  return "allocator_may_return_null=1:max_allocation_size_mb=64:"
         "quarantine_size_mb=16:allocator_release_to_os_interval_ms=-1:malloc_context_size=4";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const ApplicationSession& keeps_the_built_in_classes [[maybe_unused]] = *new ApplicationSession({});
  static const std::vector<Application> applications = compile_all();
  static Watchdog& watchdog = *new Watchdog;
  if (size < 2) return 0;
  set_dialog_responder([](ObThis*, std::u16string_view, std::u16string_view, uint32_t) { return default_button; });
  const Application& application = applications[data[0] % applications.size()];
  // Keeps the groups open for the whole input, so that the session that runs shares the changed
  // code. It must therefore be ended last.
  ObThis* const keeper = new_session(application.libraries);
  const std::vector<Instruction> code = load(keeper, application.libraries[0]);
  Mutation changes[6];
  // Only whole changes count, and at most six. An input of 27 bytes has 25 after the first two,
  // which makes three changes and one unused byte.
  const size_t count = std::min(std::size(changes), (size - 2) / sizeof(Mutation));
  std::memcpy(changes, data + 2, count * sizeof(Mutation));
  for (const Mutation& change : std::span(changes, count)) apply(change, code);
  // Asked after the changes, since they can turn another call into a sleep, which would hold up
  // the run.
  if (std::ranges::none_of(code, may_sleep)) {
    ObThis* const s = new_session(application.libraries);
    // One in four values of the second byte, such as 3 or 7, runs the code with hooks.
    if (data[1] % 4 == 3) s->engine.request(attention_debugger);
    watchdog.watch(s);
    FN_RunApplication(s, {.application = application.name});
    watchdog.watch(nullptr);
    end_session(s);
  }
  end_session(keeper);
  return 0;
}
