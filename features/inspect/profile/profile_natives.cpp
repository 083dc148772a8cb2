// The class profiling and the classes of its nodes: classes, routines, lines and calls. The statements of SQL belong to
// a class of their own, root_class.
#include "features/inspect/profile/model.h"
#include "features/inspect/profile/profile.h"

namespace kx {

using namespace inspect;

namespace {

// A listener can end the building early.
struct Profiling : TraceModel {
  std::optional<Profile> profile;

  bool can_be_cancelled() const override { return true; }
  void begin() override { profile.emplace(file.groups()); }
  bool add(const TraceActivity& a) override { return profile->add(a); }
  bool finish() override { return profile->finish(); }
};

constexpr uint16_t class_of(const ProfileClass*) { return ids::type::profileclass; }
constexpr uint16_t class_of(const ProfileRoutine*) { return ids::type::profileroutine; }
constexpr uint16_t class_of(const ProfileLine*) { return ids::type::profileline; }
constexpr uint16_t class_of(const ProfileCall*) { return ids::type::profilecall; }

// ---- These functions turn the facts of a node into a script's values. Without a model, only the type of the value
// matters, since the value becomes null.

struct Ticks {  // a time, which scripts get in seconds; a plain number is a count
  uint64_t count = 0;
};
OBDATA value_of(ObThis*, Profiling*, uint64_t count) { return node_long(int32_t(count)); }
OBDATA value_of(ObThis*, Profiling*, double share) { return node_double(share); }
OBDATA value_of(ObThis* s, Profiling*, const std::u16string& text) { return node_string(s, text); }
OBDATA value_of(ObThis* s, Profiling* model, Ticks time) {
  if (!model) return node_null(type_decimal);
  return model->seconds(s, int64_t(time.count));
}
OBDATA value_of(ObThis* s, Profiling*, ProfileRoutine::Kind kind) {
  return enumerated(s, ids::type::profileroutinekind, kind);
}
template <class Node>
OBDATA value_of(ObThis* s, Profiling* model, Node* node) {
  OB_OBJECT_BASE* object = nullptr;
  if (model) object = model->instance_of(s, node, class_of(node));
  return object_value(s, class_of(node), object);
}

// Gives the script the value that `get` finds in the script object's node. Without a node, the value is a null of the
// same type.
template <class Node, class Get>
int32_t tell(ObThis* s, Get get) {
  const NodeOfThis<Profiling, Node> self(s);
  using Found = decltype(get(*self.model, *self.node));
  if (!self.node) return answer(s, as_null(value_of(s, nullptr, Found{})));
  return answer(s, value_of(s, self.model.get(), get(*self.model, *self.node)));
}

// Gives the script a list of nodes, which all have the same script class.
template <class Item>
int32_t give_list(ObThis* s, RefPackage* variable, Profiling& model, const std::vector<Item*>& items) {
  const uint16_t type = class_of(static_cast<Item*>(nullptr));
  return answer_list(s, variable, model, type, items, [type](const Item&) { return type; });
}

// Gives the script the nodes that `get` finds, in the array that is the native's first argument. `get` may read further
// arguments.
template <class Node, class Get>
int32_t tell_list(ObThis* s, Get get) {
  Arguments in(s);
  RefPackage* const variable = in.place();
  const NodeOfThis<Profiling, Node> self(s);
  if (!self.node) return answer_result(s, TraceResult::no_model);
  const auto items = get(*self.model->profile, *self.node, in);
  if (in.null) return answer_no_result(s);
  return give_list(s, variable, *self.model, items);
}

// Null until BuildModel has succeeded.
std::shared_ptr<Profiling> built_model(ObThis* s) {
  const auto self = native_of_this<Profiling>(s);
  if (!self || self->state != TraceModel::built) return nullptr;
  return self;
}

std::u16string name_of(Profiling& model, const ProfileRoutine& routine) {
  switch (routine.kind) {
    case ProfileRoutine::esql: return std::u16string(statement_name(routine.number));
    case ProfileRoutine::root: return u"<System>";
    case ProfileRoutine::collection: return u"<Garbage Collect>";
    case ProfileRoutine::creation: return u"<Object Create>";
    case ProfileRoutine::destruction: return u"<Object Destroy>";
    default: return model.names->routine_signature(routine.type ? routine.type->handle : root_class, routine.number);
  }
}

// Only the names of a trace tell an event from a function.
ProfileRoutine::Kind kind_of(Profiling& model, const ProfileRoutine& routine) {
  if (routine.kind != ProfileRoutine::function || !routine.type) return routine.kind;
  if (model.names->is_event(routine.type->handle, routine.number)) return ProfileRoutine::event;
  return routine.kind;
}

double share_of_all(Profiling& model, const ProfileRoutine& routine) {
  if (routine.kind == ProfileRoutine::root) return 100;
  return percent(routine.total.sum, model.profile->total());
}

}  // namespace

// ---- profiling. The class tracetree has the same natives: source_* tell of the trace file, and model_* make and end
// the model.

int32_t prof_GetCollectionTime(ObThis* s, uint32_t) { return source_collection_time(s); }
int32_t prof_GetNumberOfActivities(ObThis* s, uint32_t) { return source_activities(s); }
int32_t prof_GetTraceFileName(ObThis* s, uint32_t) { return source_text(s, TraceText::file_name, WithoutTrace::null); }
int32_t prof_GetTraceApplicationName(ObThis* s, uint32_t) {
  return source_text(s, TraceText::application_name, WithoutTrace::null);
}
int32_t prof_BuildModel(ObThis* s, uint32_t count) { return model_build(s, count); }
// Without a finished model, DestroyModel answers an error, but DeleteModel doesn't.
int32_t prof_DestroyModel(ObThis* s, uint32_t) { return model_destroy(s, WhichModel::only_built); }
int32_t prof_DeleteModel(ObThis* s, uint32_t) { return model_destroy(s, WhichModel::any); }

int32_t prof_SetTraceFileName(ObThis* s, uint32_t) {
  return model_set_file(s, []() -> std::shared_ptr<TraceModel> { return std::make_shared<Profiling>(); });
}

int32_t prof_RoutineList(ObThis* s, uint32_t) {
  const auto self = built_model(s);
  if (!self) return answer_result(s, TraceResult::no_model);
  return give_list(s, Arguments(s).place(), *self, self->profile->routines());
}

int32_t prof_ClassList(ObThis* s, uint32_t) {
  const auto self = built_model(s);
  if (!self) return answer_result(s, TraceResult::no_model);
  return give_list(s, Arguments(s).place(), *self, self->profile->classes());
}

int32_t prof_SystemRoutine(ObThis* s, uint32_t) {
  const auto self = built_model(s);
  RefPackage* const variable = Arguments(s).place();
  if (!self || !variable) return answer_result(s, TraceResult::no_model);
  ot_assign_ref_obinst(s, variable, value_of(s, self.get(), &self->profile->system_routine()).object);
  return answer_result(s, TraceResult::success);
}

// ---- Nodes. Each row is a native: its name, the type of its nodes, and what it answers. There `n` is the node, and
// `model` its model.

// clang-format off
#define TELLS_OF(native, Node, value)      \
  int32_t native(ObThis* s, uint32_t) { \
    return tell<Node>(s, []([[maybe_unused]] Profiling& model, Node& n) { return value; }); \
  }
#define SUMS(prefix, Node)                                       \
  TELLS_OF(prefix##_GetHitCount,          Node, n.hits)             \
  TELLS_OF(prefix##_GetAbsoluteSelfTime,  Node, Ticks{n.self.sum})  \
  TELLS_OF(prefix##_GetAbsoluteTotalTime, Node, Ticks{n.total.sum})
#define EXTREMES(prefix, Node)                                   \
  TELLS_OF(prefix##_GetMinSelfTime,  Node, Ticks{n.self.least})     \
  TELLS_OF(prefix##_GetMaxSelfTime,  Node, Ticks{n.self.most})      \
  TELLS_OF(prefix##_GetMinTotalTime, Node, Ticks{n.total.least})    \
  TELLS_OF(prefix##_GetMaxTotalTime, Node, Ticks{n.total.most})

TELLS_OF(profClass_GetLibraryName, ProfileClass, model.names->library_name(n.handle))
TELLS_OF(profClass_GetName,        ProfileClass, n.handle == root_class ? u"<ESQL>" : model.names->class_name(n.handle))

SUMS(profRoutine, ProfileRoutine)
EXTREMES(profRoutine, ProfileRoutine)
TELLS_OF(profRoutine_GetName,             ProfileRoutine, name_of(model, n))
TELLS_OF(profRoutine_GetKind,             ProfileRoutine, kind_of(model, n))
TELLS_OF(profRoutine_GetClass,            ProfileRoutine, n.type && !is_global_functions(n.type->handle) ? n.type : nullptr)
TELLS_OF(profRoutine_GetPercentSelfTime,  ProfileRoutine, percent(n.self.sum, model.profile->total()))
TELLS_OF(profRoutine_GetPercentTotalTime, ProfileRoutine, share_of_all(model, n))

SUMS(profLine, ProfileLine)
EXTREMES(profLine, ProfileLine)
TELLS_OF(profLine_GetLineNumber,       ProfileLine, uint64_t(n.number))
TELLS_OF(profLine_GetRoutine,          ProfileLine, n.routine)
TELLS_OF(profLine_GetPercentSelfTime,  ProfileLine, percent(n.self.sum, n.routine->self.sum))
TELLS_OF(profLine_GetPercentTotalTime, ProfileLine, percent(n.total.sum, n.routine->total.sum))

SUMS(profCall, ProfileCall)
TELLS_OF(profCall_GetCallingRoutine,         ProfileCall, n.calling)
TELLS_OF(profCall_GetCallingLine,            ProfileCall, n.line)
TELLS_OF(profCall_GetCalledRoutine,          ProfileCall, n.called)
TELLS_OF(profCall_GetPercentCallerTotalTime, ProfileCall, percent(n.total.sum, n.calling->total.sum))
TELLS_OF(profCall_GetPercentCalleeSelfTime,  ProfileCall, percent(n.self.sum, n.called->self.sum))
TELLS_OF(profCall_GetPercentCalleeTotalTime, ProfileCall, percent(n.total.sum, n.called->total.sum))
// clang-format on

int32_t profClass_RoutineList(ObThis* s, uint32_t) {
  return tell_list<ProfileClass>(s, [](Profile&, ProfileClass& type, Arguments&) {
    std::vector<ProfileRoutine*> list;
    for (const auto& [number, routine] : type.routines) list.push_back(routine);
    return list;
  });
}

int32_t profRoutine_IncomingCallList(ObThis* s, uint32_t) {
  return tell_list<ProfileRoutine>(s, [](Profile& profile, ProfileRoutine& routine, Arguments& in) {
    const bool by_routine = in.boolean();
    if (by_routine) return profile.incoming_by_routine(routine);
    return routine.incoming;
  });
}

int32_t profRoutine_OutgoingCallList(ObThis* s, uint32_t) {
  return tell_list<ProfileRoutine>(s, [](Profile& profile, ProfileRoutine& routine, Arguments& in) {
    const bool by_routine = in.boolean();
    if (by_routine) return profile.outgoing_by_routine(routine);
    return routine.outgoing;
  });
}

int32_t profRoutine_LineList(ObThis* s, uint32_t) {
  return tell_list<ProfileRoutine>(s, [](Profile&, ProfileRoutine& routine, Arguments&) {
    std::vector<ProfileLine*> list;
    for (auto& [number, line] : routine.lines) list.push_back(&line);
    return list;
  });
}

int32_t profLine_OutgoingCallList(ObThis* s, uint32_t) {
  return tell_list<ProfileLine>(s, [](Profile&, ProfileLine& line, Arguments&) { return line.calls; });
}

}  // namespace kx
