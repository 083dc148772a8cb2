// Built-in functions that tell a script about its run, its objects, and values; and errors that scripts raise.
#include "platform/text/errors.h"
#include "platform/thread/thread.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/events/desktop_services.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/environment.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/version.h"

namespace kx {
namespace {

int32_t answer_object(ObThis* s, OB_OBJECT_BASE* object, uint16_t type) {
  OBDATA value = node_object(object, type, no_group);
  value.flags &= ~flag_null;  // a reference to no object isn't a null value
  ot_set_return_val(s, value);
  return 1;
}

}  // namespace

// ---- The run

int32_t fnCommandParm(ObThis* s, uint32_t) {
  Arguments arguments(s);
  if (!s->app_info) return arguments.answer_text({});
  return arguments.answer_text(s->app_info->commandLine);
}
// The milliseconds since the application has started.
int32_t fnCPU(ObThis* s, uint32_t) {
  const uint32_t start = s->app_info ? s->app_info->startTicks : 0;
  return Arguments(s).answer(node_long(int32_t(tick_count() - start)));
}
int32_t fnGetApplication(ObThis* s, uint32_t) {
  return answer_object(s, s->appl_object.object, ids::type::application);
}
int32_t fnGetParent(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);  // the object whose function this is
  return answer_object(s, ob_get_parent_obinst(self), ids::type::fluxobject);
}

// Fills an object of class `environment`. Old scripts expect a system of the NT kind and its processor, so the object
// always names these.
int32_t fnGetEnvironment(ObThis* s, uint32_t) {
  namespace field = ids::environment;
  constexpr uint32_t built_program = 2;  // the bit of AppInfo::runFlags for programs that `kx build` has made
  // Values of the enumerations that the fields have.
  constexpr int16_t enterprise = 0;
  constexpr int16_t desktop = 1;
  constexpr int16_t windowsnt = 1;
  constexpr int16_t pentium = 3;
  constexpr int16_t english = 9;
  constexpr int16_t ansicharacters = 1;
  Arguments arguments(s);
  const OBDATA environment = arguments.any();
  if (!environment.is_object() || !environment.object) {
    if (environment.is_object()) arguments.null = false;  // a variable without an object gives -1, not null
    return arguments.answer_done(false);
  }
  const bool is_built = s->app_info && s->app_info->runFlags & built_program;
  // clang-format off
  const std::pair<uint16_t, int16_t> values[] = {
      // This runtime: its edition and version
      {field::kxtype, is_built ? enterprise : desktop},
      {field::kxmajorrevision, version_major}, {field::kxminorrevision, version_minor},
      {field::kxfixesrevision, version_fixes}, {field::kxbuildnumber, version_build},
      // The system on which it runs
      {field::ostype, windowsnt},        {field::osmajorrevision, 10},
      {field::osminorrevision, 0},       {field::osfixesrevision, 0},
      {field::cputype, pentium},         {field::win16, 0},
      {field::machinecode, s->native_mode},
      {field::language, english},        {field::charset, ansicharacters}};
  // clang-format on
  for (const auto& [number, value] : values) {
    OBDATA node = ob_get_field(environment.object, number);  // of its own type: integer or enumerated
    node.u = uint16_t(value);
    ob_set_field(environment.object, number, node);
  }
  DesktopServices* const services = desktop_in_use(s);
  const ScreenSize screen = services ? services->screen() : ScreenSize();
  ob_set_long_field(environment.object, field::screenwidth, screen.width);
  ob_set_long_field(environment.object, field::screenheight, screen.height);
  ob_set_long_field(environment.object, field::numberofcolors, 1 << 24);  // as many as 24 bits can name
  return arguments.answer_done(true);
}

// ---- Values

int32_t fnIsNull(ObThis* s, uint32_t) {
  const bool null = Arguments(s).any().is_null();
  ot_set_return_val(s, node_boolean(null));
  return 1;
}
// Always answers 0: the function is only kept for old sources.
int32_t fnSizeOf(ObThis* s, uint32_t) {
  Arguments arguments(s);
  arguments.any();
  return arguments.answer(node_long(0));
}
int32_t fnIsValid(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  return arguments.answer(value.is_null() ? node_null(type_boolean) : node_boolean(is_valid_object(value)));
}
int32_t fnIsNumber(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_boolean(is_number(arguments.text())));
}
int32_t fnRgb(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint8_t red = uint8_t(arguments.integer());
  const uint8_t green = uint8_t(arguments.integer());
  const uint8_t blue = uint8_t(arguments.integer());
  return arguments.answer(node_long(red | green << 8 | blue << 16));
}

namespace {

// (array [, dimension]): answers the first or last index of that dimension, whichever `side` says; -1 when the array
// has no such dimension.
int32_t answer_bound(ObThis* s, uint32_t count, int32_t ArrayBound::*side) {
  Arguments arguments(s, count);
  const OBDATA array = arguments.any();
  int dimension = 1;
  if (arguments.more()) dimension = arguments.integer();
  if (arguments.null || !array.is_array() || dimension < 1) return arguments.answer(node_long(-1));
  std::vector<ArrayBound> bounds{{.lower = 1, .upper = 0}};  // the bounds of an array that has never had an item
  if (array.array) bounds = ob_get_array_info(*array.array);
  if (size_t(dimension) > bounds.size()) return arguments.answer(node_long(-1));
  return arguments.answer(node_long(bounds[dimension - 1].*side));
}

}  // namespace

int32_t fnLowerBound(ObThis* s, uint32_t count) { return answer_bound(s, count, &ArrayBound::lower); }
int32_t fnUpperBound(ObThis* s, uint32_t count) { return answer_bound(s, count, &ArrayBound::upper); }

namespace {

// The value of the enumerated type `object` that has the name of a built-in class; nothing for the few classes without
// such a value.
std::optional<uint16_t> FN_ObjectEnumFromClassId(ObThis* s, const OB_RUNTIME_CLASS& type) {
  const bool has_none =
      type.id == ids::type::resultset || type.id == ids::type::resultsets || type.id == ids::type::adoresultset;
  if (has_none) return {};
  std::u16string_view name = type.name;
  if (type.id == ids::type::function_object) name = u"functionobject";
  // Scripts ask for the value of every control in turn, and the built-in classes are the same in every session. So each
  // thread remembers the values that it has found. Classes whose ids have the same remainder share a place, which keeps
  // the last one.
  struct Found {
    uint16_t id;
    uint16_t value;
  };
  thread_local Found found[128];
  Found& known = found[type.id % std::size(found)];
  if (known.id == type.id) return known.value;
  for (const EnumValueInfo& value : ob_get_enum_info(s, class_handle(s->typedef_group_id, ids::type::object))) {
    if (!same_name(value.name, name)) continue;
    known = {type.id, uint16_t(value.value)};
    return known.value;
  }
  return {};
}

}  // namespace

// The built-in class that the object descends from.
int32_t fnTypeOf(ObThis* s, uint32_t) {
  const OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);
  const OB_RUNTIME_CLASS* type = object ? object->getClassInfo() : nullptr;
  while (type && class_kind(type->id) != ClassKind::system) type = type->parent;
  std::optional<uint16_t> value;
  if (type) value = FN_ObjectEnumFromClassId(s, *type);
  OBDATA result = node_enumerated(value.value_or(0), ids::type::object, no_group);
  if (!value) result.flags |= flag_null;
  ot_set_return_val(s, result);
  return 1;
}

// ---- Errors

// Runs the application's event systemerror, as the runtime does for its own errors. The event reads the global error
// object, which the script has filled before.
int32_t fnSignalError(ObThis* s, uint32_t) {
  // The host hears that there is an error, but not which one: the second argument only names the session.
  rt_call_error_handler(s, {.session = s}, /*may_halt=*/false);
  const ErrorStruct error = _rt_get_current_error_struct(s).value_or(ErrorStruct());
  trace_error(s, error.number, error.text);
  // Writes the error to standard error if there is neither a host to hear it nor a script for the event.
  report_unheard_signal(s, error);
  if (OB_OBJECT_BASE* const application = s->appl_object.object)
    rtRoutineExec(s, {.instance = application, .type = {}}, ids::application::event::systemerror, /*arguments=*/{},
                  {.is_event = true});
  return Arguments(s).answer(node_integer(1));
}

namespace {

// (number, text)
int32_t make_error(ObThis* s, bool run_event) {
  Arguments arguments(s);
  const int16_t number = arguments.integer();
  const std::u16string text(arguments.text());
  rt_user_error(s, number, text, run_event);
  ot_set_return_val(s, node_integer(1));
  return 1;
}

}  // namespace

int32_t fnSignalErrorMsg(ObThis* s, uint32_t) { return make_error(s, /*run_event=*/true); }
int32_t fnPopulateError(ObThis* s, uint32_t) { return make_error(s, /*run_event=*/false); }

// Runs when a script makes a corbaobject with `create`: such objects only exist on servers.
int32_t fnLocalCorbaObjectError(ObThis* s, uint32_t) {
  ot_set_return_val(s, node_integer(-1));
  rt_error(s, err_not_local);
  return 1;
}

}  // namespace kx
