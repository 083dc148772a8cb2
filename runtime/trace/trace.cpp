// Opening and closing a trace, and writing its records.
#include "runtime/trace/trace.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "platform/file/paths.h"
#include "platform/file/shared_file.h"
#include "runtime/classes/declare.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/light.h"

namespace kx {

// ---- The file

void TraceOutput::write_at(uint64_t offset, const void* bytes, size_t size) {
  size_t done = 0;
  while (done < size && !failed_) {
    const ssize_t count =
        pwrite(file_.get(), static_cast<const char*>(bytes) + done, size - done, off_t(offset + done));
    if (count > 0) {
      done += size_t(count);
      continue;
    }
    const bool is_interrupted = count < 0 && errno == EINTR;
    failed_ = !is_interrupted;
  }
}

void TraceOutput::flush() {
  write_at(written_, buffer_, used_);
  written_ += used_;
  used_ = 0;
}

void TraceOutput::put(const void* bytes, size_t size) {
  if (size > sizeof buffer_ - used_) flush();
  if (size > sizeof buffer_) {
    write_at(written_, bytes, size);
    written_ += size;
  } else if (size) {
    std::memcpy(buffer_ + used_, bytes, size);
    used_ += size;
  }
}

void TraceOutput::put_text(std::u16string_view text) {
  const uint32_t length = uint32_t(text.size());
  put(&length, sizeof length);
  put(text.data(), length * sizeof(char16_t));
}

void TraceOutput::put_header(const TraceHeader& header) {
  flush();
  write_at(0, &header, sizeof header);
}

bool TraceOutput::close() {
  if (!file_) return !failed_;
  flush();
  failed_ |= ::close(::dup(file_.get())) != 0;  // a disk of the network tells only here whether all has arrived
  file_ = FileDescriptor();
  return !failed_;
}

namespace {

// How many ticks a second has: of the clock, and of the processor time of a process or thread.
constexpr uint64_t clock_ticks = 1'000'000'000;
constexpr uint64_t processor_ticks = 10'000'000;

clockid_t clock_of(uint32_t timer) {
  switch (timer) {
    case OB_TIMER_CLOCK: return CLOCK_MONOTONIC;
    case OB_TIMER_PROCESS: return CLOCK_PROCESS_CPUTIME_ID;
    default: return CLOCK_THREAD_CPUTIME_ID;
  }
}

// The time of the trace's timer in ticks, without what tracing itself has taken.
int64_t ob_trace_read_timer(const TraceHeader& header) {
  if (!header.ticks_per_second) return 0;
  timespec now;
  clock_gettime(clock_of(header.timer), &now);
  int64_t ticks = now.tv_sec * int64_t(clock_ticks) + now.tv_nsec;
  if (header.timer != OB_TIMER_CLOCK) ticks /= int64_t(clock_ticks / processor_ticks);
  return ticks - header.skew;
}

void ob_trace_init_header(ObThis* s, TraceHeader& header, uint32_t timer) {
  const ClassPlace application = class_place(s, s->appl_class);
  const std::u16string_view name = application ? application.group->group_name() : u"";
  name.substr(0, name.find(u'.')).copy(header.application, std::size(header.application));
  header.timer = timer;
  if (timer == OB_TIMER_CLOCK) header.ticks_per_second = clock_ticks;
  if (timer == OB_TIMER_PROCESS || timer == OB_TIMER_THREAD) header.ticks_per_second = processor_ticks;
}

// Writes a record: kind and category, the time if there is a timer, up to three words, and a text where the kind has
// one.
void ob_trace_write_record(TraceState& trace, Activity kind, TraceCategory category,
                           std::initializer_list<uint32_t> words, std::u16string_view text) {
  TraceHeader& header = trace.header;
  const int64_t time = ob_trace_read_timer(header);
  uint8_t record[2 + sizeof time + 3 * sizeof(uint32_t)] = {uint8_t(kind), uint8_t(category)};
  size_t size = 2;  // bytes, so far
  if (header.timer != OB_TIMER_NONE) {
    std::memcpy(record + size, &time, sizeof time);
    size += sizeof time;
  }
  for (const uint32_t word : words) {
    if (size + sizeof word > sizeof record) break;
    std::memcpy(record + size, &word, sizeof word);
    size += sizeof word;
  }
  trace.output.put(record, size);
  const bool has_title = kind == Activity::begin && category == TraceCategory::entry;
  const bool is_message = kind == Activity::user || kind == Activity::error;
  if (has_title || is_message) trace.output.put_text(text);
  ++header.activities;
  header.skew += ob_trace_read_timer(header) - time;  // what writing has taken is left out of all later times
}

// Writes what follows the records: the names of the groups, which the records only have as numbers, and the libraries.
void ob_trace_write_trailer(ObThis* s, TraceState& trace) {
  TraceHeader& header = trace.header;
  TraceOutput& out = trace.output;
  header.group_table = uint32_t(out.position());
  header.group_slots = uint32_t(s->group_table.size());
  for (uint16_t id = 0; id < header.group_slots; ++id) {
    const GroupSlot& slot = s->group_table[id];
    if (slot.name.empty()) continue;
    const uint32_t edited = slot.data ? slot.data->edit_time : 0;
    out.put(&id, sizeof id);
    out.put(&edited, sizeof edited);
    out.put_text(slot.name);
    ++header.groups;
  }
  header.library_list = uint32_t(out.position());
  for (const std::u16string& library : ob_get_liblist(s)) {
    out.put_text(library);
    ++header.libraries;
  }
  out.put_header(header);
}

// Sets the kinds of activity that are written from now on. The interpreter's quick ways to call routines and to make
// objects write nothing, so it must not use them while routines or objects are traced.
void set_wanted(ObThis* s, uint32_t kinds) {
  const bool traced_objects = traces_objects(s);
  s->trace->wanted = kinds;
  s->trace->calls.clear();
  s->trace->must_report_lines =
      is_traced(s, Activity::line);  // the script that runs just now shall tell its lines, too
  if (is_traced(s, Activity::routine)) s->engine.request(attention_routines);
  else s->engine.attention &= ~uint32_t(attention_routines);
  if (traced_objects != traces_objects(s)) review_light_classes(s);  // objects of light classes are made quickly
}

TraceResult change_kinds(ObThis* s, uint32_t on, uint32_t off) {
  if (!s->trace) return TraceResult::not_open;
  if (s->trace->active) return TraceResult::started;
  s->trace->enabled = (s->trace->enabled | on) & ~off;
  return TraceResult::success;
}

// The bit of an Activity, if the number is one; `collect` is the last.
uint32_t bit_of(uint32_t kind) { return kind <= uint32_t(Activity::collect) ? 1u << kind : 0; }

}  // namespace

// ---- Opening, beginning, ending

TraceResult ob_open_trace(ObThis* s, std::u16string_view name, uint32_t timer) {
  if (s->trace) return TraceResult::already_open;
  if (s->trace_disabled) return TraceResult::open_error;
  // Nobody else may write into it, such as another session that traces, too.
  FileDescriptor file =
      open_shared(native_path(name), {.read = false, .write = true, .create = true, .others_write = false});
  const bool is_emptied = file && (::ftruncate(file.get(), 0) == 0 || errno == EINVAL);  // a device has no length
  if (!is_emptied) return TraceResult::open_error;
  auto trace = std::make_shared<TraceState>(std::move(file));
  ob_trace_init_header(s, trace->header, timer);
  trace->output.put_header(trace->header);
  if (trace->output.failed()) return TraceResult::open_error;
  s->trace = std::move(trace);
  return TraceResult::success;
}

TraceResult ob_close_trace(ObThis* s) {
  if (!s->trace) return TraceResult::not_open;
  if (ob_end_trace(s) == TraceResult::write_error) return TraceResult::close_error;
  const std::shared_ptr<TraceState> trace = std::move(s->trace);
  ob_trace_write_trailer(s, *trace);
  if (!trace->output.close()) return TraceResult::close_error;
  return TraceResult::success;
}

TraceResult ob_begin_trace(ObThis* s, std::u16string_view title) {
  static std::atomic<uint64_t> stretches;  // counts them; each stretch lasts from a tracebegin to its traceend
  if (!s->trace) return TraceResult::not_open;
  if (s->trace->active) return TraceResult::started;
  const TraceResult written = ob_trace_event(s, Activity::begin, TraceCategory::entry, {}, title);
  if (!s->trace) return written;  // an error has closed the trace
  s->trace->active = true;
  s->trace->stretch = ++stretches;
  set_wanted(s, s->trace->enabled);
  return TraceResult::success;
}

TraceResult ob_end_trace(ObThis* s) {
  if (!s->trace) return TraceResult::not_open;
  if (!s->trace->active) return TraceResult::not_started;
  s->trace->active = false;
  ob_trace_write_record(*s->trace, Activity::begin, TraceCategory::exit, {}, {});
  set_wanted(s, /*kinds=*/0);
  s->trace->output.flush();
  if (!s->trace->output.failed()) return TraceResult::success;
  s->trace.reset();
  return TraceResult::write_error;
}

// Lines mean nothing without the routines that they are in. So enabling lines enables routines, too, and disabling
// routines disables lines.
TraceResult ob_enable_event_trace(ObThis* s, uint32_t kind) {
  const uint32_t needed = kind == uint32_t(Activity::line) ? activity_bit(Activity::routine) : 0;
  return change_kinds(s, /*on=*/bit_of(kind) | needed, /*off=*/0);
}

TraceResult ob_disable_event_trace(ObThis* s, uint32_t kind) {
  const uint32_t dependent = kind == uint32_t(Activity::routine) ? activity_bit(Activity::line) : 0;
  return change_kinds(s, /*on=*/0, /*off=*/bit_of(kind) | dependent);
}

// ---- Events

TraceResult ob_trace_event(ObThis* s, Activity kind, TraceCategory category, std::initializer_list<uint32_t> words,
                           std::u16string_view text) {
  if (!s->trace) return TraceResult::not_open;
  TraceState& trace = *s->trace;
  // If there is no room for the record, the trace is closed, and its file is complete up to here. After a failure to
  // write, the file stays incomplete.
  const bool has_room = trace.output.position() + text.size() * sizeof(char16_t) < trace.largest;
  if (has_room) {
    ob_trace_write_record(trace, kind, category, words, text);
    if (!trace.output.failed()) return TraceResult::success;
  }
  ob_close_trace(s);
  return TraceResult::write_error;
}

void TraceSpan::enter(ObThis* s, Activity kind, uint32_t a, uint32_t b, uint32_t c) {
  session_ = s;
  stretch_ = s->trace->stretch;
  kind_ = kind;
  words_[0] = a;
  words_[1] = b;
  words_[2] = c;
  write(TraceCategory::entry);
}

void TraceSpan::leave() {
  if (is_traced(session_, kind_) && session_->trace->stretch == stretch_) write(TraceCategory::exit);
}

// Each kind has as many words as the comment on the constructor says.
void TraceSpan::write(TraceCategory category) {
  const auto [a, b, c] = words_;
  switch (kind_) {
    case Activity::collect: ob_trace_event(session_, kind_, category); break;
    case Activity::esql: ob_trace_event(session_, kind_, category, {a}); break;
    case Activity::routine: ob_trace_event(session_, kind_, category, {a, b, c}); break;
    default: ob_trace_event(session_, kind_, category, {a, b}); break;
  }
}

void trace_script_begins(ObThis* s, const CallTarget& target, const OB_OBJECT_BASE* object) {
  const uint32_t type = target.type->handle();
  const uint32_t slot = slot_number(target);
  s->trace->calls.push_back({.frame = s->engine.frame, .type = type, .slot = slot, .object = trace_identity(object)});
  ob_trace_event(s, Activity::routine, TraceCategory::entry, {type, slot, trace_identity(object)});
}

// Scripts that were running when the trace began have no entry, so they get no exit.
void trace_script_ends(ObThis* s) {
  std::vector<TraceState::Call>& calls = s->trace->calls;
  if (calls.empty() || calls.back().frame != s->engine.frame) return;
  const TraceState::Call call = calls.back();
  calls.pop_back();
  if (call.type != root_class)
    ob_trace_event(s, Activity::routine, TraceCategory::exit, {call.type, call.slot, call.object});
}

void trace_script_line(ObThis* s, uint16_t line) {
  if (!line || !is_traced(s, Activity::line)) return;
  std::vector<TraceState::Call>& calls = s->trace->calls;
  if (calls.empty() || calls.back().frame != s->engine.frame)
    calls.push_back({.frame = s->engine.frame, .type = root_class});
  if (calls.back().line == line) return;
  calls.back().line = line;
  ob_trace_event(s, Activity::line, TraceCategory::atomic, {line});
}

// ---- The debug trace, a text of its own, names the objects that are made and destroyed

void TraceSpan::name_object(Activity kind, const OB_OBJECT_BASE& object) {
  DebugTrace& trace = object.session->debug_trace;
  const bool begins = kind == Activity::create;
  const bool is_local = dynamic_cast<const OB_OBJECT_LOCAL*>(&object) != nullptr;
  trace.write(debug_objects, u"%s %s of class %s: %08X", begins ? u"Creating" : u"Destroying",
              is_local ? u"instance" : u"proxy", object.getClassName(), trace_identity(&object));
  if (!trace.on(debug_object_lists)) return;
  const uint16_t group = object.getClassInfo()->group->id;
  trace.write(debug_object_lists, u"%s object to group %d '%s' instlist: %08X", begins ? u"Adding" : u"Removing",
              int(group), object.session->group_table[group].name, trace_identity(&object));
}

}  // namespace kx
