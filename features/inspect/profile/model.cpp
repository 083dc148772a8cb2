// Reads a trace file into a model: nodes, such as a routine with its times, that scripts get as objects.
#include "features/inspect/profile/model.h"

#include <algorithm>

#include "platform/file/paths.h"
#include "platform/trace/levels.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx::inspect {

namespace {

// The level of the debug trace (not the trace file) that lists the activities as they are read. It is the highest one.
constexpr int activities_level = 127;

// Runs an event of a script's object, the listener, now and then while a model is built, to tell how far it has come.
class Progress {
 public:
  // The event runs each time another `percent` of the `total` activities are done. With 0 it runs after each
  // activity, above 100 never.
  Progress(ObThis* s, OB_OBJECT_BASE* listener, uint32_t total, int32_t percent)
      : session_(s), total_(total), percent_(std::clamp(percent, 0, 101)),
        step_(uint32_t(uint64_t(total) * uint32_t(percent_) / 100)) {
    refer_from_outside(s, &listener_, listener);
  }
  ~Progress() { ob_clear_instance_ref(session_, &listener_); }

  // The event takes two longs, how many activities are done and how many there are, and answers whether to go on.
  TraceResult find_event(std::u16string_view name) {
    const PrototypePlace event = ob_find_first_event(session_, ob_get_obinst_class_hndl(listener_.object), name);
    if (!event) return TraceResult::no_event;
    slot_ = event.slot;
    const OB_PROTOTYPE& p = *event.prototype;
    if (p.return_type != type_boolean || p.parameter_count() != 2) return TraceResult::wrong_prototype;
    for (int i = 0; i < 2; ++i)
      if (!takes_long(get_parameter(*event.owner.group, p, i))) return TraceResult::wrong_prototype;
    return TraceResult::success;
  }

  // Is called after each activity. False when the event has answered that the script wants no more.
  bool reach(uint32_t done) {
    if (!listener_.object || !is_due(done)) return true;
    CallArguments arguments(session_, {node_long(int32_t(done)), node_long(int32_t(total_))});
    const CallOutcome told = rtRoutineExec(session_, {listener_.object, {}}, slot_, arguments, {.is_event = true});
    if (told.status != call_done) return told.status == call_no_script;  // an event without a script counts as a yes
    return told.value().is_null() || uint16_t(told.value().u);           // a null counts as yes
  }

 private:
  // The event must get a copy of the number, not a variable that it could change.
  static bool takes_long(const Parameter& p) {
    if (p.type != type_long || p.is_array()) return false;
    return p.mode() != Parameter::by_reference;
  }

  bool is_due(uint32_t done) const {
    if (done > total_ || percent_ > 100) return false;  // a damaged trace can have more activities than it says
    if (percent_ == 0 || done == total_) return true;
    return step_ && done % step_ == 0;
  }

  ObThis* const session_;
  OBDATA listener_;  // keeps the object alive
  const uint32_t total_;
  const int32_t percent_;
  const uint32_t step_;  // how many activities `percent_` percent are; 0 in a very short trace
  uint16_t slot_ = no_entry;
};

}  // namespace

TraceResult TraceSource::open(std::u16string_view file_name) {
  const TraceResult result = file.open(native_path(file_name));
  if (result == TraceResult::success) name = std::u16string(file_name);
  return result;
}

TraceResult TraceSource::find_names(ObThis* s) {
  names = std::make_unique<TraceGroupMap>(s, file);
  return *names ? TraceResult::success : TraceResult::no_libraries;
}

OBDATA TraceSource::seconds(ObThis* s, int64_t ticks) const {
  return node_decimal(s, ob_trace_ticks_to_seconds(ticks, file.header().ticks_per_second));
}

// ---- Models

// If an exit doesn't match its entry, the building goes on with the next activity, and the debug trace tells of the
// mistake. Only a record that can't be read leaves the model empty.
TraceResult TraceModel::build(ObThis* s, const std::function<bool(uint32_t)>& go_on) {
  TraceResult result = open(name);
  if (result == TraceResult::success) result = find_names(s);
  if (result != TraceResult::success) {
    file.close();
    return result;
  }
  state = building;
  begin();
  uint32_t done = 0;
  for (TraceActivity a; file.next(a);) {
    ++done;
    if (s->debug_trace.on(activities_level)) s->debug_trace.write(activities_level, u"%s\n", activity_text(a));
    if (go_on && !go_on(done)) break;
    if (!add(a)) s->debug_trace.write(debug_faults, u"Consistency error in trace file\n");
  }
  if (!finish()) s->debug_trace.write(debug_faults, u"Fell off end of trace file\n");
  state = file.damaged() ? empty : built;
  file.close();
  return state == built ? TraceResult::success : TraceResult::invalid_format;
}

OB_OBJECT_BASE* TraceModel::instance_of(ObThis* s, void* node, uint16_t script_class) {
  if (!node) return nullptr;
  OBDATA& holder = instances_[node];
  if (holder.object) return holder.object;
  refer_from_outside(s, &holder, ob_instantiate_system_object(s, script_class));
  const auto bound = std::make_shared<ModelNode>();
  bound->model = weak_from_this();
  bound->node = node;
  NativeObject_Set(s, holder.object, bound);
  return holder.object;
}

// The model's own script object has gone, so the objects of its nodes end, too. Scripts may still hold such an object:
// it first loses its link to the node, so that its functions find no model any more.
void TraceModel::unbound(ObThis* s) {
  for (auto& [node, holder] : instances_) {
    NativeObject_Set(s, holder.object, nullptr);
    if (holder.object) holder.object->destroy();  // the argument only matters to proxies
  }
  instances_.clear();
}

// ---- Natives

// The time that tracing itself has taken, which the header calls skew.
int32_t source_collection_time(ObThis* s) {
  const auto self = native_of_this<TraceSource>(s);
  if (!self) return answer(s, node_null(type_decimal));
  return answer(s, self->seconds(s, self->file.header().skew));
}

int32_t source_activities(ObThis* s) {
  const auto self = native_of_this<TraceSource>(s);
  return answer(s, node_long(self ? int32_t(self->file.header().activities) : 0));
}

int32_t source_text(ObThis* s, TraceText wanted, WithoutTrace otherwise) {
  const auto self = native_of_this<TraceSource>(s);
  if (!self && otherwise == WithoutTrace::null) return answer(s, node_null(type_string));
  if (!self) return answer(s, node_string(s, u""));
  if (wanted == TraceText::file_name) return answer(s, node_string(s, self->name));
  return answer(s, node_string(s, header_text(self->file.header().application)));
}

// The file is opened only to read its header and tables, which stay in memory. Building the model opens it again.
int32_t model_set_file(ObThis* s, std::shared_ptr<TraceModel> (*make)()) {
  Arguments in(s);
  const std::u16string_view name = in.text();
  if (in.null) return answer_no_result(s);
  auto self = native_of_this<TraceModel>(s);
  if (!self) {
    self = make();
    NativeObject_Set(s, ot_get_curr_obinst_expr(s), self);
  }
  if (self->state != TraceModel::empty) return answer_result(s, TraceResult::model_exists);
  const TraceResult result = self->open(name);
  self->file.close();
  return answer_result(s, result);
}

// Without arguments nobody is told of the progress. Otherwise the arguments are an object, the name of its event, and
// how many percent of the trace lie between two runs of the event.
int32_t model_build(ObThis* s, uint32_t count) {
  Arguments in(s, count);
  OBDATA listener;
  std::u16string event;
  int32_t percent = 0;
  if (count) {
    listener = in.any();
    event = in.text();
    percent = in.whole();
  }
  if (in.null) return answer_no_result(s);
  const bool has_listener = listener.is_object() && listener.object;
  if (count && !has_listener) return answer_result(s, TraceResult::no_event);
  const auto self = native_of_this<TraceModel>(s);
  if (!self) return answer_result(s, TraceResult::file_not_set);
  if (self->state != TraceModel::empty) return answer_result(s, TraceResult::model_exists);
  if (!count) return answer_result(s, self->build(s, nullptr));
  Progress progress(s, listener.object, self->file.header().activities, percent);
  const TraceResult found = progress.find_event(event);
  if (found != TraceResult::success) return answer_result(s, found);
  return answer_result(s, self->build(s, [&](uint32_t done) {
    // The event runs in any case, but only some models ask for its answer.
    const bool wanted = progress.reach(done) || !self->can_be_cancelled();
    return wanted && !s->engine.pending_exception && !s->engine.halt_flag();
  }));
}

int32_t model_destroy(ObThis* s, WhichModel which) {
  const auto self = native_of_this<TraceModel>(s);
  const bool is_built = self && self->state == TraceModel::built;
  if (which == WhichModel::only_built && !is_built) return answer_result(s, TraceResult::no_model);
  NativeObject_Set(s, ot_get_curr_obinst_expr(s), nullptr);
  return answer_result(s, TraceResult::success);
}

}  // namespace kx::inspect
