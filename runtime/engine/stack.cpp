// The value stack and the frames on it: their memory, where a run stands, and which objects and payloads it looks at.
#include <sys/mman.h>

#include <algorithm>

#include "platform/memory/reserve.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/links.h"
#include "runtime/engine/slow.h"
#include "runtime/typedef/binding.h"

namespace kx {
namespace {

// How many slots a session's value stack has. There is room for as many frames, since each takes at least one slot.
// Only address space is reserved for them: memory comes as the stack grows.
size_t stack_slots() {
  static const size_t count = addresses_are_short() ? 1 << 15 : 1 << 20;
  return count;
}
constexpr size_t spare_slots = 256;  // for natives that are called with a full stack

template <class T>
T* reserve(size_t count) {
  void* memory =
      mmap(nullptr, count * sizeof(T), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  return static_cast<T*>(memory);
}

template <class T>
void release(T*& memory, size_t count) {
  if (memory) munmap(memory, count * sizeof(T));
  memory = nullptr;
}

}  // namespace

// Addresses are short in a process whose address space has a limit.
size_t usual_link_places() {
  static const size_t count = addresses_are_short() ? 1 << 16 : 1 << 20;
  return count;
}

void make_link_table(EngineState& e, size_t places) {
  void** const table = reserve<void*>(places);
  free_link_table(e);
  e.links = table;
  e.calls->link_places = places;
  e.calls->links_end = 0;
}

void free_link_table(EngineState& e) { release(e.links, e.calls->link_places); }

void ot_init_expr_stack(ObThis* s) {
  EngineState& e = s->engine;
  e.expr_stack = e.expr_stack_top = reserve<Slot>(stack_slots());
  e.frames = e.frame = reserve<Frame>(stack_slots());
  e.real_limit = reinterpret_cast<std::byte*>(e.expr_stack + stack_slots() - spare_slots);
  e.limit = e.real_limit;  // `limit` is null while something asks the interpreter for attention, `real_limit` never
  *e.frame = {.ip = nullptr, .base = e.expr_stack, .routine = nullptr};  // the host's frame: no script runs yet
  e.calls = std::make_shared<CallRecords>();
  make_link_table(e, usual_link_places());
}

void ot_free_expr_stack(ObThis* s) {
  EngineState& e = s->engine;
  release(e.expr_stack, stack_slots());
  release(e.frames, stack_slots());
  free_link_table(e);
  e.expr_stack_top = nullptr;
  e.frame = nullptr;
  e.limit = e.real_limit = nullptr;
}

OT_EXPR_STACK_SLOT* stack_top(const EngineState& e) {
  if (e.expr_stack_top) return e.expr_stack_top;
  const Frame& frame = *e.frame;
  if (!frame.routine) return frame.base;
  return frame.base + frame.routine->code_of(frame.ip).where(frame.ip).live;
}

// ---- Objects on the stack

// Whether the test holds for the value of any slot that is in use, from the last one down.
template <class Test>
static bool any_slot(Slot* first, Slot* end, Test&& test) {
  for (Slot* slot = end; slot-- > first;) {
    if (slot->node.mark == mark_gap) [[unlikely]]
      slot -= slot->node.u;  // so many slots below the gap aren't in use
    else if (test(slot->node)) return true;
  }
  return false;
}

template <class Test>
static bool any_slot(const EngineState& e, Test&& test) {
  return any_slot(e.expr_stack, stack_top(e), test);
}

void visit_stack(ObThis* s, const std::function<void(OBDATA&)>& visit) {
  any_slot(s->engine, [&visit](OBDATA& value) {
    visit(value);
    return false;  // goes on to the next slot
  });
}

// A field's object lists the packages that can leave the value stack; the others (`in_slot`) are found only here. Whole
// frames are searched, since a package whose call is over may lie beyond the slots in use. Of all that lies there, only
// such packages are marked as owned.
void visit_field_packages(ObThis* s, const std::function<void(RefPackage&)>& visit) {
  const EngineState& e = s->engine;
  for (const Frame* f = e.frames; f <= e.frame; ++f) {
    if (!f->routine) continue;
    Slot* const own_end = f->base + f->routine->frame.bytes / sizeof(Slot);
    const Slot* const end = f == e.frame ? own_end : std::min(own_end, f[1].base);  // frames overlap by the arguments
    for (Slot* slot = f->base; slot < end; ++slot) {
      const OBDATA& n = slot->node;
      const bool owns_package = n.is_reference() && n.mark == mark_owned && n.ref;
      if (owns_package && n.ref->in_slot) visit(*n.ref);
    }
  }
}

// A frame that waits for a script which it has called itself counts as a holder of what it still needs. So only the
// running frame has to be searched, and those that wait for code outside the interpreter.
bool stack_holds(ObThis* s, const OB_OBJECT_BASE* object) {
  if (!object->stacked) return false;  // no temporary slot can have it
  const EngineState& e = s->engine;
  const auto refers = [object](const OBDATA& value) { return value.object == object && value.is_object(); };
  const auto any_refers = [&refers](std::span<Slot> frame) {
    return any_slot(frame.data(), frame.data() + frame.size(), refers);
  };
  if (any_slot(e.frame->base, stack_top(e), refers)) return true;
  if (std::ranges::any_of(e.calls->interrupted, any_refers)) return true;
  // While a `finally` part runs, its Gosub keeps the exception that was on its way.
  return std::ranges::any_of(e.gosubs, [object](const Gosub& sub) { return sub.exception == object; });
}

// Either the running script has called a native, or a script waits for code that has made a run of its own.
bool native_code_waits(const ObThis* s) {
  return s->call.frame == s->engine.frame || !s->engine.calls->interrupted.empty();
}

void stack_forget(ObThis* s, const OB_OBJECT_BASE* object) {
  any_slot(s->engine, [object](OBDATA& value) {
    if (value.object == object && value.is_object()) value.object = nullptr;
    return false;  // goes on to the next slot
  });
  visit_field_packages(s, [object](RefPackage& ref) {
    if (ref.target.object == object) ref.target.object = nullptr;
  });
  EngineState& e = s->engine;
  for (Gosub& sub : e.gosubs) {
    if (sub.exception == object) sub.exception = nullptr;
  }
  if (e.last_exception == object) e.last_exception = nullptr;
}

// ---- Where a run stands

const Frame* script_frame(ObThis* s, uint32_t depth) {
  if (s->debugger) depth += calls_taken_off(s);  // a debugger can look at a caller as if that were running
  for (const Frame* frame = s->engine.frame; frame && frame > s->engine.frames; --frame) {
    if (!frame->routine) continue;
    if (depth == 0) return frame;
    --depth;
  }
  return nullptr;
}

namespace {

// The place in the p-code of the instruction that runs. A frame that has called a script itself already stands behind
// the call; one that waits for native code, a constructor or a destructor doesn't.
uint32_t pc_of(const ObThis* s, const Frame* frame) {
  const bool is_behind_call = frame != s->engine.frame && frame[1].routine;
  const Ins* const at = is_behind_call ? frame->ip - 1 : frame->ip;
  return frame->routine->code_of(frame->ip).where(at).pc;
}

uint16_t line_of(const ObThis* s, const Frame* frame) {
  const std::vector<OB_PCODE_BLK::Line>& lines = frame->routine->source->code.lines;
  const uint32_t pc = pc_of(s, frame) * 2u;  // lines are noted by bytes of the p-code, not words
  const auto next =
      std::ranges::upper_bound(lines, pc, {}, [](const OB_PCODE_BLK::Line& line) { return uint32_t(line.pc); });
  if (next == lines.begin()) return 0;
  return std::prev(next)->line;
}

}  // namespace

std::u16string_view CodePlace::routine_name() const {
  if (!type || prototype >= type->prototypes.size()) return {};
  return prototype_name(*group, type->prototypes[prototype]);
}

std::u16string_view CodePlace::class_name() const { return type ? type_name(*group, *type) : std::u16string_view(); }

std::u16string full_name(ObThis* s, const ClassPlace& type, uint16_t slot) {
  const PrototypePlace found = ob_type_vtable_module_srch(s, type, slot);
  if (!found) return std::u16string(type.name());
  return std::u16string(type.name()) + u"." + std::u16string(prototype_name(*found.owner.group, *found.prototype));
}

static CodePlace place_of(const ObThis* s, const Frame* frame) {
  const DecodedRoutine& routine = *frame->routine;
  CodePlace place{.group = routine.group,
                  .type = routine.type,
                  .class_id = routine.class_id,
                  .routine = routine.index,
                  .prototype = routine.prototype};
  const bool has_prototype = routine.type && routine.prototype < routine.type->prototypes.size();
  place.is_event = has_prototype && routine.type->prototypes[routine.prototype].is_event();
  place.line = line_of(s, frame);
  return place;
}

std::optional<CodePlace> code_place(ObThis* s, uint32_t depth) {
  if (s->native_error_ctx) {  // a routine in machine code runs
    if (const auto place = machine_code_place(s, depth)) return place;
  }
  const Frame* frame = script_frame(s, depth);
  if (!frame) return {};
  return place_of(s, frame);
}

// An endless recursion has a million calls, so the frames are passed only once.
std::vector<CodePlace> code_places(ObThis* s) {
  std::vector<CodePlace> places;
  if (s->native_error_ctx) {
    while (const auto place = code_place(s, uint32_t(places.size()))) places.push_back(*place);
    return places;
  }
  for (const Frame* frame = script_frame(s, 0); frame && frame > s->engine.frames; --frame)
    if (frame->routine) places.push_back(place_of(s, frame));
  return places;
}

uint32_t running_scripts(ObThis* s) {
  if (s->native_error_ctx) return uint32_t(code_places(s).size());
  const Frame* const innermost = script_frame(s, 0);
  if (!innermost) return 0;
  return uint32_t(std::ranges::count_if(std::span<const Frame>(s->engine.frames + 1, innermost + 1),
                                        [](const Frame& frame) { return frame.routine; }));
}

uint16_t rt_get_current_line(ObThis* s) {
  const auto place = code_place(s);
  return place ? place->line : 0;
}

OB_OBJECT_BASE* current_instance(ObThis* s) {
  const bool in_native = s->call.curr_rtinst && s->call.frame == s->engine.frame;
  const bool looks_at_caller = s->debugger && calls_taken_off(s);
  if (in_native && !looks_at_caller) return s->call.curr_rtinst;
  const Frame* frame = script_frame(s, 0);
  if (!frame || !frame->base->node.is_object()) return nullptr;
  return frame->base->node.object;
}

bool runs_script_of(ObThis* s, const OB_OBJECT_BASE* object) {
  return std::ranges::any_of(std::span<const Frame>(s->engine.frames, s->engine.frame + 1), [object](const Frame& f) {
    return f.routine && f.base->node.is_object() && f.base->node.object == object;
  });
}

OB_GROUP_DATA* running_group(ObThis* s) {
  const Frame* frame = script_frame(s, 0);
  if (!frame) return nullptr;
  const DecodedRoutine& routine = *frame->routine;
  if (routine.embedded.empty()) return routine.group;  // otherwise a part of its code may belong to another group
  return routine.group_at(pc_of(s, frame));
}

}  // namespace kx
