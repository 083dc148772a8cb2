// The value stack and the frames on it: their memory, where a run stands, and which objects and payloads it looks at.
#include <sys/mman.h>

#include <mutex>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/slow.h"
#include "runtime/typedef/binding.h"

namespace kx {
namespace {

// Address space only: memory comes as the stack grows. A frame takes at least one slot.
constexpr size_t stack_slots = 1 << 20;
constexpr size_t spare_slots = 256;  // for natives that are called with a full stack
constexpr size_t link_count = 1 << 20;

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

struct Retained {
  void* payload;
  void (*free)(ObThis*, void*);
};

}  // namespace

struct RetainedPayloads {
  std::vector<Retained> all;
};

void ot_init_expr_stack(ObThis* s) {
  EngineState& e = s->engine;
  e.expr_stack = e.expr_stack_top = reserve<Slot>(stack_slots);
  e.frames = e.frame = reserve<Frame>(stack_slots);
  e.links = reserve<void*>(link_count);
  e.real_limit = reinterpret_cast<std::byte*>(e.expr_stack + stack_slots - spare_slots);
  e.limit = e.real_limit;
  *e.frame = {nullptr, e.expr_stack, nullptr};
}

void ot_free_expr_stack(ObThis* s) {
  EngineState& e = s->engine;
  free_returned(s);
  release(e.expr_stack, stack_slots);
  release(e.frames, stack_slots);
  release(e.links, link_count);
  e.expr_stack_top = nullptr;
  e.frame = nullptr;
  e.limit = e.real_limit = nullptr;
}

// ---- Objects on the stack

// Whether the test holds for a slot that is in use.
template <class Test>
static bool any_slot(Slot* first, Slot* end, Test&& test) {
  for (Slot* slot = end; slot-- > first;) {
    if (slot->node.mark == mark_gap) [[unlikely]]
      slot -= slot->node.u;
    else if (test(slot->node)) return true;
  }
  return false;
}

template <class Test>
static bool any_slot(const EngineState& e, Test&& test) {
  return any_slot(e.expr_stack, e.expr_stack_top, test);
}

void visit_stack(ObThis* s, const std::function<void(OBDATA&)>& visit) {
  any_slot(s->engine, [&visit](OBDATA& value) { return visit(value), false; });
}

bool stack_holds(ObThis* s, const OB_OBJECT_BASE* object) {
  if (!object->stacked) return false;
  const EngineState& e = s->engine;
  return any_slot(e, [object](const OBDATA& value) { return value.object == object && value.is_object(); }) ||
         std::ranges::any_of(e.gosubs, [object](const Gosub& sub) { return sub.exception == object; });
}

void stack_forget(ObThis* s, const OB_OBJECT_BASE* object) {
  visit_stack(s, [object](OBDATA& value) {
    if (value.object == object && value.is_object()) value.object = nullptr;
  });
  EngineState& e = s->engine;
  for (Gosub& sub : e.gosubs)
    if (sub.exception == object) sub.exception = nullptr;
  if (e.last_exception == object) e.last_exception = nullptr;
}

// ---- Payloads on loan

// The same, but without the frames that have called a script and lent it nothing. Arguments count as the caller's.
template <class Test>
static bool any_lent_slot(const EngineState& e, Test&& test) {
  if (any_slot(e.frame->base, e.expr_stack_top, test)) return true;
  for (const Frame* called = e.frame; called != e.frames; --called) {
    const Frame& caller = called[-1];
    if (called->routine && caller.routine && caller.ip->label != ins_labels[ins_RETURN_LOAN]) continue;
    if (any_slot(caller.base, called->base + (called->routine ? 1 + called->routine->parameters : 0), test))
      return true;
  }
  return false;
}

static bool keep_if_seen(EngineState& e, const Retained& r, bool anywhere) {
  const auto sees = [&r](const OBDATA& value) { return value.p == r.payload && value.mark == mark_borrowed; };
  if (!(anywhere ? any_slot(e, sees) : any_lent_slot(e, sees))) return false;
  if (!e.retained) e.retained = std::make_shared<RetainedPayloads>();
  e.retained->all.push_back(r);
  return true;
}

// A debugger may have moved a caller away from the instruction behind its call.
bool stack_looks_at(ObThis* s, void* payload, void (*free)(ObThis*, void*)) {
  return keep_if_seen(s->engine, {payload, free}, s->debugger || s->engine.attention);
}

// What the stack still looks at, such as the left operand beside a call's result, waits for the next time.
void free_returned(ObThis* s) {
  if (!s->engine.retained) return;
  const auto retained = std::move(s->engine.retained);
  ++s->engine.lent;
  for (const Retained& r : retained->all)
    if (!keep_if_seen(s->engine, r, true)) r.free(s, r.payload);
  --s->engine.lent;
}

// ---- Where a run stands

const Frame* script_frame(ObThis* s, uint32_t depth) {
  if (s->debugger) depth += calls_taken_off(s);
  for (const Frame* f = s->engine.frame; f && f > s->engine.frames; --f)
    if (f->routine && !depth--) return f;
  return nullptr;
}

namespace {

// Of the instruction that runs. A frame that has called a script itself already stands behind the call; one that waits
// for native code, a constructor or a destructor doesn't.
uint32_t pc_of(const ObThis* s, const Frame* frame) {
  const bool behind = frame != s->engine.frame && frame[1].routine;
  return frame->routine->code_of(frame->ip).where(frame->ip - behind).pc;
}

uint16_t line_of(const ObThis* s, const Frame* frame) {
  const std::vector<OB_PCODE_BLK::Line>& lines = frame->routine->source->code.lines;
  const uint32_t pc = pc_of(s, frame) * 2u;
  auto after =
      std::upper_bound(lines.begin(), lines.end(), pc, [](uint32_t at, const auto& line) { return at < line.pc; });
  return after == lines.begin() ? 0 : std::prev(after)->line;
}

}  // namespace

std::u16string_view CodePlace::routine_name() const {
  return type && prototype < type->prototypes.size() ? prototype_name(*group, type->prototypes[prototype])
                                                     : std::u16string_view();
}

std::u16string_view CodePlace::class_name() const { return type ? type_name(*group, *type) : std::u16string_view(); }

std::optional<CodePlace> rt_code_place(ObThis* s, uint32_t depth) {
  if (s->native_error_ctx)
    if (const auto place = machine_code_place(s, depth)) return place;
  const Frame* frame = script_frame(s, depth);
  if (!frame) return {};
  const DecodedRoutine& r = *frame->routine;
  CodePlace place{r.group, r.type, r.class_id, r.index, r.prototype};
  place.is_event = r.type && r.prototype < r.type->prototypes.size() && r.type->prototypes[r.prototype].is_event();
  place.line = line_of(s, frame);
  return place;
}

uint16_t rt_get_current_line(ObThis* s) {
  const auto place = rt_code_place(s);
  return place ? place->line : 0;
}

OB_OBJECT_BASE* ob_current_instance(ObThis* s) {
  if (s->call.curr_rtinst && s->call.frame == s->engine.frame && !(s->debugger && calls_taken_off(s)))
    return s->call.curr_rtinst;
  const Frame* frame = script_frame(s, 0);
  return frame && frame->base->node.is_object() ? frame->base->node.object : nullptr;
}

OB_GROUP_DATA* ob_running_group(ObThis* s) {
  const Frame* frame = script_frame(s, 0);
  if (!frame) return nullptr;
  const DecodedRoutine& routine = *frame->routine;
  if (routine.embedded.empty()) return routine.group;
  return routine.group_at(pc_of(s, frame));
}

}  // namespace kx
