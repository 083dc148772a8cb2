// A trace has only numbers. To find their names, the libraries of the traced application are opened in a session of
// their own, the private one.
#include "features/inspect/profile/names.h"

#include "platform/trace/levels.h"
#include "runtime/engine/opcodes.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx::inspect {

// Turns the class and slot numbers of a trace into names, and its ticks into seconds. The
// constructor makes the private session and notes just the groups' names; a group is searched for
// when something in it is first asked for. Questions about classes and routines go through
// find_class(), which leads from the trace's group number to the group's name, from there through
// GetGroupId() to an id in the private session, and then to the class. The ids stay in groups_ for
// later questions. Statement names and the conversion of ticks need no session.
TraceGroupMap::TraceGroupMap(ObThis* caller, const TraceFile& file)
    : caller_(caller), session_(caller, file.libraries()) {
  // The id in the private session stays unset here. If a group number occurs twice, the later name
  // replaces the earlier.
  for (const TraceGroup& group : file.groups()) groups_[group.id] = {group.name};
}

// Needs a private session, which find_class() checks first. A failed search is kept as no_group,
// so it isn't repeated and its message is written once per group.
uint16_t TraceGroupMap::GetGroupId(Group& group) {
  if (group.id) return *group.id;
  ObThis* const s = session_.get();
  if (same_name(group.entry, builtin_group)) {
    group.id = s->typedef_group_id;
    return *group.id;
  }
  const std::u16string library = ob_find_lib_of_group(s, group.entry);
  const OB_GROUP_DATA* data = nullptr;
  if (!library.empty()) data = ob_loader_open_group(s, library, group.entry);
  // "find" means that no library was found for the group, "load" that there is a library but the
  // group couldn't be opened from it.
  if (!data)
    caller_->debug_trace.write(debug_faults, u"TraceGroupMapGroup::GetGroupId, Could not %s group '%s'\n",
                               library.empty() ? u"find" : u"load", group.entry);
  group.id = data ? data->id : no_group;
  return *group.id;
}

// The trace's numbers of groups mean nothing in the private session, so the group is found there by its name.
ClassPlace TraceGroupMap::find_class(OB_CLASS_HNDL type) {
  if (!session_.get() || handle_group(type) == no_group) return {};
  const auto group = groups_.find(handle_group(type));
  if (group == groups_.end()) return {};
  OB_GROUP_DATA* const data = ob_group_data_srch(session_.get(), GetGroupId(group->second));
  if (!data) return {};
  const ClassPlace found = class_place(session_.get(), data, handle_class(type));
  // A type that isn't an object counts as not found.
  return found.is_object() ? found : ClassPlace();
}

PrototypePlace TraceGroupMap::find_routine(OB_CLASS_HNDL type, uint32_t slot) {
  return ob_type_vtable_module_srch(session_.get(), find_class(type), uint16_t(slot));
}

std::u16string TraceGroupMap::library_name(OB_CLASS_HNDL type) {
  const ClassPlace found = find_class(type);
  if (!found || found.is_system()) return {};
  return ob_get_group_lib(session_.get(), found.group->id);
}

std::u16string TraceGroupMap::class_name(OB_CLASS_HNDL type) {
  const ClassPlace found = find_class(type);
  if (!found) return {};
  // A class is an inner one if its name differs from its group's. The built-in classes are left
  // out first, so they never get an outer name.
  const bool is_inner = !found.is_system() && !same_name(found.name(), found.group->group_name());
  if (!is_inner) return std::u16string(found.name());
  return ob_build_qual_sec_class_name(found.group->group_name(), found.name());
}

// False also for a routine that can't be found, so kind_of() in profile_natives.cpp then leaves it
// a function.
bool TraceGroupMap::is_event(OB_CLASS_HNDL type, uint32_t slot) {
  const PrototypePlace found = find_routine(type, slot);
  return found && found.prototype->is_event();
}

// The answer has a form such as "of_find(Ref string, long) boolean".
std::u16string TraceGroupMap::routine_signature(OB_CLASS_HNDL type, uint32_t slot) {
  const PrototypePlace found = find_routine(type, slot);
  if (!found) return std::u16string(unknown_routine);
  const OB_GROUP_DATA& group = *found.owner.group;
  const auto type_name = [&](uint16_t id) { return ot_get_class_name(session_.get(), id, group.id); };
  std::u16string text(prototype_name(group, *found.prototype));
  text += u'(';
  for (int i = 0; i < found.prototype->parameter_count(); ++i) {
    constexpr std::u16string_view modes[] = {u"", u"Ref ", u"...", u"ReadOnly "};  // as Parameter::mode() numbers them
    const Parameter p = get_parameter(group, *found.prototype, i);
    if (i > 0) text += u", ";
    text += modes[p.mode()];
    // The separator is already written, so a string and an open list give "(string, ...)".
    if (p.mode() == Parameter::open_list) continue;  // "..." stands for any further arguments
    text += type_name(p.type);
    // If the bounds can't be read, default ones are formatted, and the signature is still
    // completed.
    if (p.is_array())
      text += ob_format_array_bounds(get_array_bounds(group.types.names, p.bounds).value_or(ArrayBounds()));
  }
  text += u')';
  if (found.prototype->return_type == type_void) return text;
  text += u' ';
  text += type_name(found.prototype->return_type);
  return text;
}

std::u16string_view statement_name(uint32_t code) {
  switch (code) {
    case SM_DBSTART: return u"DB Connect";
    case SM_DBCOMMIT: return u"DB Commit";
    case SM_DBROLLBACK: return u"DB Rollback";
    case SM_DBSTOP: return u"DB Disconnect";
    case SM_DBCLOSE: return u"DB Close";
    case SM_DBOPEN: return u"DB Open";
    case SM_DBDELETE: return u"DB Delete";
    case SM_DBUPDATE: return u"DB Update";
    case SM_DBEXECUTE: return u"DB Execute";
    case SM_DBFETCH: return u"DB Fetch";
    case SM_DBINSERT: return u"DB Insert";
    case SM_DBSELECT: return u"DB Select";
    case SM_DBEXECUTEDYN: return u"DB Execute Dynamic";
    case SM_DBPREPARE: return u"DB Prepare";
    case SM_DBOPENDYN: return u"DB Open Dynamic";
    case SM_DBEXECDYNPROC: return u"DB Execute Dynamic Procedure";
    case SM_DBDESCRIBE: return u"DB Describe";
    case SM_DBSELECTBLOB: return u"DB Select Blob";
    case SM_DBUPDATEBLOB: return u"DB Update Blob";
    case SM_DBDELETEWITHCURS: return u"DB Delete with cursor";
    case SM_DBEXECUTEIMMED: return u"DB Execute Immediate";
    case SM_DBEXECDYNWITHDESC: return u"DB Execute Dynamic with Description";
    case SM_DBFETCHWITHDESC: return u"DB Fetch with Description";
    case SM_DBOPENDYNWITHDESC: return u"DB Open Dynamic with Description";
    case SM_DBUPDATEWITHCURS: return u"DB Update with Cursor";
    default: return u"DM <unknown>";
  }
}

// The group half of the handle isn't compared. For this class, profRoutine_GetClass answers null.
bool is_global_functions(OB_CLASS_HNDL type) { return handle_class(type) == ids::type::systemfunctions; }

Decimal ob_trace_ticks_to_seconds(int64_t ticks, uint64_t ticks_per_second) {
  if (!ticks_per_second) return Decimal::make(false, 0, 0);
  const bool is_negative = ticks < 0;
  const uint64_t size = is_negative ? 0 - uint64_t(ticks) : uint64_t(ticks);  // -ticks could overflow
  // Multiplying first keeps the fraction, and needs 128 bits from about 18 trillion ticks on. With
  // 10,000,000 ticks per second, 12,345,678 ticks give 1,234,567 microseconds, so 1.234567
  // seconds. As the sign is kept apart, negative times are cut towards zero, too.
  const uint128 microseconds = uint128(size) * 1'000'000 / ticks_per_second;
  return Decimal::make(is_negative, 6, microseconds);
}

}  // namespace kx::inspect
