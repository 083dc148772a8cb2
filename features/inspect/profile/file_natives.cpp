// The class tracefile, which hands out the activities of a trace one by one (a function began, a line ran, an object
// was created ...), and the function tracedump, which lists them as text.
#include <sys/stat.h>

#include "features/inspect/profile/model.h"
#include "platform/file/paths.h"
#include "runtime/typedef/ids/tracebeginend.h"
#include "runtime/typedef/ids/traceesql.h"
#include "runtime/typedef/ids/traceline.h"
#include "runtime/typedef/ids/traceobject.h"
#include "runtime/typedef/ids/traceroutine.h"
#include "runtime/typedef/ids/traceuser.h"

namespace kx {

using namespace inspect;

namespace {

struct Reader : TraceSource {
  TraceResult last_error = TraceResult::success;
};

// Creations and destructions share traceobject.
uint16_t class_of(Activity kind) {
  switch (kind) {
    case Activity::routine: return ids::type::traceroutine;
    case Activity::line: return ids::type::traceline;
    case Activity::esql: return ids::type::traceesql;
    case Activity::user: return ids::type::traceuser;
    case Activity::error: return ids::type::traceerror;
    case Activity::begin: return ids::type::tracebeginend;
    case Activity::collect: return ids::type::tracegarbagecollect;
    default: return ids::type::traceobject;
  }
}

// TraceActivity says what the words of each kind mean.
void fill_own_fields(OB_OBJECT_BASE* object, const TraceActivity& activity, TraceGroupMap& names) {
  const auto [first, second, third] = activity.words;
  switch (activity.kind) {
    case Activity::routine:
      set_string_field(object, ids::traceroutine::libraryname, names.library_name(first));
      set_string_field(object, ids::traceroutine::classname,
                       is_global_functions(first) ? u"" : names.class_name(first));
      set_string_field(object, ids::traceroutine::name, names.routine_signature(first, second));
      ob_set_field(object, ids::traceroutine::isevent, node_boolean(names.is_event(first, second)));
      ob_set_ulong_field(object, ids::traceroutine::objectid, third);
      break;
    case Activity::create:
    case Activity::destroy:
      set_string_field(object, ids::traceobject::libraryname, names.library_name(first));
      set_string_field(object, ids::traceobject::classname, names.class_name(first));
      ob_set_ulong_field(object, ids::traceobject::objectid, second);
      ob_set_field(object, ids::traceobject::iscreate, node_boolean(activity.kind == Activity::create));
      break;
    case Activity::user:
    case Activity::error:  // the fields of traceerror have the same numbers
      set_string_field(object, ids::traceuser::message, activity.text);
      ob_set_long_field(object, ids::traceuser::argument, int32_t(first));
      break;
    case Activity::line: ob_set_ulong_field(object, ids::traceline::linenumber, first); break;
    case Activity::esql: set_string_field(object, ids::traceesql::name, statement_name(first)); break;
    case Activity::begin: set_string_field(object, ids::tracebeginend::message, activity.text); break;
    default: break;
  }
}

OB_OBJECT_BASE* next_activity(ObThis* s, Reader& reader) {
  namespace fields = ids::traceactivitynode;
  TraceActivity activity;
  bool found = reader.names && reader.file.next(activity);

  // Scripts have no class for activities of p-code. The traces of this system have no such activities, but the format
  // allows them.
  while (found && activity.kind == Activity::pcode) found = reader.file.next(activity);
  if (!found) {
    reader.last_error = reader.file.damaged() ? TraceResult::invalid_format : TraceResult::no_more_nodes;
    return nullptr;
  }
  OB_OBJECT_BASE* const object = ob_instantiate_system_object(s, class_of(activity.kind));
  if (!object) return nullptr;
  ob_set_field(object, fields::activitytype, enumerated(s, ids::type::traceactivity, uint16_t(activity.kind)));
  ob_set_field(object, fields::category, enumerated(s, ids::type::tracecategory, uint16_t(activity.category)));
  ob_set_field(object, fields::timervalue, reader.seconds(s, activity.time));
  fill_own_fields(object, activity, *reader.names);
  return object;
}

// Two paths may lead to one file. False when one of the files doesn't exist.
bool is_same_file(const std::string& a, const std::string& b) {
  struct stat a_status;
  struct stat b_status;
  if (stat(a.c_str(), &a_status) != 0 || stat(b.c_str(), &b_status) != 0) return false;
  return a_status.st_dev == b_status.st_dev && a_status.st_ino == b_status.st_ino;
}

// Lists a trace as text. Refuses while the session is being traced. When both reading and writing fail, the answer is
// the error of the reading.
TraceResult ob_dump_trace(ObThis* s, std::u16string_view from, std::u16string_view to) {
  if (s->trace) return TraceResult::already_open;
  const std::string input = native_path(from);
  const std::string output = native_path(to);
  if (is_same_file(input, output)) return TraceResult::open_error;  // writing would destroy what is to be read
  TraceFile file;
  const TraceResult opened = file.open_unchecked(input);  // a damaged trace is listed as far as it goes
  if (opened == TraceResult::open_error) return opened;
  if (opened != TraceResult::success) return TraceResult::read_error;
  // "e": programs that this process starts don't inherit the file.
  std::FILE* const text = std::fopen(output.c_str(), "we");
  if (!text) return TraceResult::open_error;
  const TraceResult result = dump_trace(file, text);
  const bool written = std::fclose(text) == 0;
  if (!written && result == TraceResult::success) return TraceResult::write_error;
  return result;
}

}  // namespace

int32_t FN_DumpTrace(ObThis* s, uint32_t count) {
  if (count != 2) return answer_result(s, TraceResult::general_error);
  Arguments in(s);
  const std::u16string_view from = in.text();
  const std::u16string_view to = in.text();
  if (in.null) return answer_no_result(s);
  return answer_result(s, ob_dump_trace(s, from, to));
}

int32_t traceFile_GetNumberOfActivities(ObThis* s, uint32_t) { return source_activities(s); }
int32_t traceFile_GetFileName(ObThis* s, uint32_t) {
  return source_text(s, TraceText::file_name, WithoutTrace::empty_text);
}
int32_t traceFile_GetApplicationName(ObThis* s, uint32_t) {
  return source_text(s, TraceText::application_name, WithoutTrace::empty_text);
}
int32_t traceFile_GetCollectionTime(ObThis* s, uint32_t) { return source_collection_time(s); }

int32_t traceFile_GetLastError(ObThis* s, uint32_t) {
  const auto reader = native_of_this<Reader>(s);
  return answer_result(s, reader ? reader->last_error : TraceResult::not_open);
}

// A reader that has failed stays until the script closes it, so that `lasterror` can tell why.
int32_t traceFile_Open(ObThis* s, uint32_t) {
  Arguments in(s);
  const std::u16string_view name = in.text();
  if (in.null) return answer_no_result(s);
  if (native_of_this<Reader>(s)) return answer_result(s, TraceResult::already_open);
  const auto reader = std::make_shared<Reader>();
  NativeObject_Set(s, ot_get_curr_obinst_expr(s), reader);
  reader->last_error = reader->open(name);
  if (reader->last_error == TraceResult::success) reader->last_error = reader->find_names(s);
  return answer_result(s, reader->last_error);
}

int32_t traceFile_Close(ObThis* s, uint32_t) {
  const bool was_open = native_of_this<Reader>(s) != nullptr;
  NativeObject_Set(s, ot_get_curr_obinst_expr(s), nullptr);
  return answer_result(s, was_open ? TraceResult::success : TraceResult::not_open);
}

int32_t traceFile_NextActivity(ObThis* s, uint32_t) {
  const auto reader = native_of_this<Reader>(s);
  OB_OBJECT_BASE* activity = nullptr;
  if (reader) activity = next_activity(s, *reader);
  return answer(s, object_value(s, ids::type::traceactivitynode, activity));
}

int32_t traceFile_Reset(ObThis* s, uint32_t) {
  const auto reader = native_of_this<Reader>(s);
  if (!reader || !reader->file.is_open()) return answer_result(s, TraceResult::not_open);
  reader->file.rewind();
  reader->last_error = TraceResult::success;
  return answer_result(s, TraceResult::success);
}

}  // namespace kx
