// The functions that expressions can call: some of the built-in ones, and the application's global functions.
#include <algorithm>
#include <cmath>

#include "features/ravelin/expression/expression.h"
#include "platform/date/order.h"
#include "platform/trace/levels.h"
#include "runtime/classes/declare.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx::ravelin {
namespace {

// A function that a native computes.
struct BuiltIn {
  enum Care : uint8_t {
    none,
    reads_date,  // reads a date in a text, which must mean the same to everybody
    // Runs for each row, even if all its arguments are constants: the result of string() depends on the user's
    // settings, and fill() may make a long text that nobody asks for. Functions without arguments run for each row
    // anyway.
    runs_each_time
  };

  Text name;
  // A letter for each parameter: n number, s string, d date, t time, b blob, a anything but a blob, N number or string.
  // For i and l, the native takes the whole part of a number, with 16 bits (i) or 32 bits (l).
  Text parameters;
  uint16_t result;
  Text native;
  Care care = none;  // what a call must pay attention to
};
constexpr BuiltIn built_ins[] = {{u"ceiling", u"n", type_double, u"fnCeiling"},
                                 {u"date", u"a", type_date, u"fnDate", BuiltIn::reads_date},
                                 {u"date", u"iii", type_date, u"fnDate"},
                                 {u"datetime", u"a", type_datetime, u"fnDateTime", BuiltIn::reads_date},
                                 {u"datetime", u"dt", type_datetime, u"fnDateTime"},
                                 {u"day", u"d", type_long, u"fnDay"},
                                 {u"daynumber", u"d", type_long, u"fnDayNumber"},
                                 {u"daysafter", u"dd", type_long, u"fnDaysAfter"},
                                 {u"dec", u"N", type_decimal, u"fnDec"},
                                 {u"double", u"N", type_double, u"fnDouble"},
                                 {u"exp", u"n", type_double, u"fnExp"},
                                 {u"fill", u"sl", type_string, u"fnFill", BuiltIn::runs_each_time},
                                 {u"hour", u"t", type_long, u"fnHour"},
                                 {u"isdate", u"s", type_boolean, u"fnIsDate", BuiltIn::reads_date},
                                 {u"isnumber", u"s", type_boolean, u"fnIsNumber"},
                                 {u"left", u"sl", type_string, u"fnLeft"},
                                 {u"len", u"s", type_long, u"fnLen"},
                                 {u"len", u"b", type_long, u"fnLen"},
                                 {u"long", u"ii", type_long, u"fnLong2"},
                                 {u"lower", u"s", type_string, u"fnLower"},
                                 {u"match", u"ss", type_boolean, u"fnMatch"},
                                 {u"mid", u"sl", type_string, u"fnMid"},
                                 {u"mid", u"sll", type_string, u"fnMid"},
                                 {u"minute", u"t", type_long, u"fnMinute"},
                                 {u"month", u"d", type_long, u"fnMonth"},
                                 {u"now", u"", type_time, u"fnNow"},
                                 {u"pos", u"ss", type_long, u"fnPos"},
                                 {u"pos", u"ssl", type_long, u"fnPos"},
                                 {u"relativedate", u"dl", type_date, u"fnRelativeDate"},
                                 {u"rgb", u"iii", type_long, u"fnRgb"},
                                 {u"right", u"sl", type_string, u"fnRight"},
                                 {u"second", u"t", type_long, u"fnSecond"},
                                 {u"secondsafter", u"tt", type_long, u"fnSecondsAfter"},
                                 {u"sign", u"n", type_long, u"fnSign"},
                                 {u"string", u"a", type_string, u"fnString", BuiltIn::runs_each_time},
                                 {u"string", u"as", type_string, u"fnString", BuiltIn::runs_each_time},
                                 {u"time", u"a", type_time, u"fnTime"},
                                 {u"time", u"iii", type_time, u"fnTime"},
                                 {u"time", u"iiil", type_time, u"fnTime"},
                                 {u"today", u"", type_date, u"fnToday"},
                                 {u"trim", u"s", type_string, u"fnTrim"},
                                 {u"upper", u"s", type_string, u"fnUpper"},
                                 {u"wordcap", u"s", type_string, u"fnWordCap"},
                                 {u"year", u"d", type_long, u"fnYear"}};
constexpr size_t most_parameters = 4;
static_assert(std::ranges::all_of(built_ins, [](const BuiltIn& function) {
  return function.parameters.size() <= most_parameters;
}));

// `parameter` is a letter as in BuiltIn.
bool goes_with(char16_t parameter, uint16_t type) {
  switch (parameter) {
    case u'n':
    case u'i':
    case u'l': return is_numeric(type);
    case u'N': return is_numeric(type) || type == type_string;
    case u's': return type == type_string;
    case u'd': return type == type_date;
    case u't': return type == type_time;
    case u'b': return type == type_blob;
    default: return type != type_blob;
  }
}

bool takes(Text parameters, std::span<const Expression> arguments) {
  return std::ranges::equal(parameters, arguments, goes_with, {}, &Expression::type);
}

// A number that doesn't fit into the parameter of the native would lose its high bits: 40,000 would become -25,536.
bool has_room(const BuiltIn& function, size_t parameter, const Value& argument) {
  if (is_null(argument)) return true;
  bool too_large = false;
  const auto is_within = [&](int32_t lowest, int32_t highest) {
    const double whole = std::trunc(to_double(argument));
    return whole >= lowest && whole <= highest;
  };
  switch (function.parameters[parameter]) {
    case u'i': return is_within(INT16_MIN, INT16_MAX);
    case u'l': return is_within(INT32_MIN, INT32_MAX);
    // A text can be refused by the native itself; a number must fit into the type of the result.
    case u'N':
      if (!std::holds_alternative<Text>(argument)) convert_number(argument, function.result, too_large);
      return !too_large;
    default: return true;
  }
}

[[noreturn]] void wrong_arguments(Text name, size_t at) { mistake(at, u"%s() doesn't take these arguments", name); }

// A call of a function that isn't computed by a native, but by an operator of expressions (Op). Its result has the type
// of the arguments, or is null where a script would get an error. Nothing if the name isn't one of these.
std::optional<Expression> make_own(Text name, std::vector<Expression>& arguments, size_t at) {
  // With type_void, the result has the one type to which unify() converts all arguments.
  const auto made = [&](Text parameters, Op op, uint16_t type) {
    if (!takes(parameters, arguments)) wrong_arguments(name, at);
    if (type == type_void) type = unify(arguments, at);
    else arguments[0] = converted(std::move(arguments[0]), type);
    const bool has_places = op == Op::round || op == Op::truncate;
    if (has_places) arguments[1] = converted(std::move(arguments[1]), type_long);
    return make_node(op, type, std::move(arguments), at);
  };
  if (same_name(name, u"abs")) return made(u"n", Op::abs, type_void);
  if (same_name(name, u"mod")) return made(u"nn", Op::mod, type_void);
  if (same_name(name, u"sqrt")) return made(u"n", Op::sqrt, type_double);
  if (same_name(name, u"log")) return made(u"n", Op::log, type_double);
  if (same_name(name, u"round")) return made(u"nn", Op::round, type_decimal);
  if (same_name(name, u"truncate")) return made(u"nn", Op::truncate, type_decimal);
  const bool rounds_down = same_name(name, u"int");
  const bool cuts_off = same_name(name, u"long") && arguments.size() == 1;
  if (rounds_down || cuts_off) {
    if (!takes(u"n", arguments)) wrong_arguments(name, at);
    if (is_whole(arguments[0].type)) return std::move(arguments[0]);
    return make_node(rounds_down ? Op::round_down : Op::cut_off, type_longlong, std::move(arguments), at);
  }
  if (same_name(name, u"coalesce")) {
    if (arguments.empty()) wrong_arguments(name, at);
    const uint16_t type = unify(arguments, at);
    return make_node(Op::coalesce, type, std::move(arguments), at);
  }
  if (same_name(name, u"isnull")) {
    if (arguments.size() != 1) wrong_arguments(name, at);
    return make_node(Op::is_null, type_boolean, std::move(arguments), at);
  }
  if (!same_name(name, u"shown")) return {};
  const auto is_field = [](const Expression& e) { return e.op == Op::column || e.op == Op::formula; };
  if (arguments.size() != 1 || !is_field(arguments[0])) mistake(at, u"shown() takes a column or a formula");
  return make_node(Op::shown, type_string, std::move(arguments), at);
}

// The type that expressions, which know fewer types, use for a result of that return type; type_void if they can't use
// it.
uint16_t result_type(uint16_t declared) {
  switch (declared) {
    case type_integer:
    case type_uint: return type_long;
    case type_character: return type_string;
    case type_string:
    case type_boolean:
    case type_blob: return declared;
    default: break;
  }
  const bool simple = is_numeric(declared) || is_moment(declared);
  return simple ? declared : uint16_t(type_void);
}

// The argument of a global function, for a parameter of that type. A whole number without room there would lose its
// high bits or its sign, so it becomes null.
Expression narrowed(Expression argument, uint16_t wanted, size_t at) {
  const bool is_narrow = wanted == type_integer || wanted == type_uint || wanted == type_long || wanted == type_ulong;
  if (!is_narrow || !is_whole(argument.type) || argument.type == wanted) return argument;
  // Conversions to a uint let negative numbers pass, since that is how some databases store them.
  if (wanted == type_uint) argument = make_node(Op::convert, type_ulong, list_of(argument), at);
  return make_node(Op::convert, wanted, list_of(argument), at);
}

// The function is searched for in the same way as for a script.
Expression make_global(const Scope& scope, Text name, std::vector<Expression> arguments, size_t at) {
  ObThis* const s = scope.session;
  const std::u16string lower = to_lower(name);
  const GlobalDeclaration declared = ob_global_func_decl_search(s, lower);
  const OB_CLASS_HNDL handle = class_handle(declared.group, declared.class_id);
  const ClassPlace type = declared.group == no_group ? ClassPlace() : class_place(s, handle);
  // Expressions can only call the natives in the table above.
  const bool is_native = declared.group == s->typedef_group_id;
  if (!type || is_native) mistake(at, u"there is no function '%s' for expressions", name);
  std::vector<CallArgument> given;
  for (const Expression& argument : arguments) given.push_back({argument.type});
  CallMatch match;
  const PrototypePlace found = ob_type_proto_search(s, type, lower, /*event=*/false, MemberAccess::open, given, match);
  if (!found) wrong_arguments(name, at);
  const uint16_t result = result_type(found.prototype->return_type);
  if (result == type_void) mistake(at, u"%s() returns nothing that an expression can use", name);
  for (int i = 0; Expression & argument : arguments) {
    const Parameter parameter = get_parameter(*found.owner.group, *found.prototype, i);
    argument = narrowed(std::move(argument), parameter.type, at);
    ++i;
  }
  Expression call = make_node(Op::global, result, std::move(arguments), at);
  call.function_class = handle;
  call.index = found.slot;
  call.uses |= Expression::uses_order;  // the function may count on being called row after row
  if (scope.functions) scope.functions->push_back(lower);
  return call;
}

// Texts and blobs are copied into `text`, since the node will be freed.
Value take_result(const OBDATA& node, uint16_t type, std::u16string& text, bool& too_large) {
  std::u16string buffer;
  Value value = value_of(node, buffer);
  const auto* const number = std::get_if<double>(&value);
  if (number && std::isnan(*number)) return {};
  if (!fit(value, {type}, buffer) || (number && std::isinf(*number))) {
    too_large = true;
    return {};
  }
  if (const auto* characters = std::get_if<Text>(&value)) {
    text = *characters;
    return Text(text);
  }
  const auto* bytes = std::get_if<db::Bytes>(&value);
  if (!bytes) return value;

  // `text` also lends its memory to the bytes of a blob, two to a character.
  text.assign(bytes->size() / 2 + 1, u'\0');
  auto* const copy = reinterpret_cast<uint8_t*>(text.data());
  return db::Bytes(copy, std::ranges::copy(*bytes, copy).out);
}

// Another native may be running at this time, such as one of a store that needs the expression. That native gets its
// own arguments and result back afterwards.
Value call_native(ObThis* s, const Expression& call, std::span<OBDATA> nodes, std::u16string& text, bool& too_large) {
  struct Outer {
    ObThis* s;
    std::span<OBDATA> nodes;
    ArgumentList arguments = s->call.arguments;
    OT_EXPR_STACK_SLOT result = s->call.result;
    bool return_set = s->call.return_set;
    ~Outer() {
      for (OBDATA& node : nodes) ot_free_out_node(s, node);
      ot_no_return_val(s);  // frees the result of this call
      s->call.arguments = arguments;
      s->call.result = result;
      s->call.return_set = return_set;
    }
  } const outer{s, nodes};
  s->call.return_set = false;
  s->call.arguments = {.nodes = nodes.data(), .count = uint32_t(nodes.size())};
  const bool done = call.native(s, uint32_t(nodes.size())) && s->call.return_set;
  if (!done) return {};
  return take_result(s->call.result.node, call.type, text, too_large);
}

// Rewrites a date in a text, so that a native reads it correctly whatever the user's settings are. In a script,
// 1/2/2020 depends on who runs it; but a formula belongs to a definition, which must mean the same to everybody.
std::u16string alike_for_everybody(Text text) {
  DateTime moment;
  if (!datetime_parse(moment, text, DateKind::datetime, DateOrder::anybody)) return {};
  return plain_text(moment, type_datetime);
}

Value call_global(ObThis* s, const Expression& call, std::span<const Value> values, std::u16string& text,
                  bool& too_large) {
  if (s->debug_trace.on(debug_calls)) {
    const ClassPlace type = class_place(s, call.function_class);
    if (type) s->debug_trace.write(debug_calls, u"Executing ZQ function %s\n", to_upper(type.name()));
  }
  CallArguments arguments(s);
  for (size_t i = 0; i < values.size(); ++i) arguments.add(node_of(s, values[i], call.operands[i].type));
  const CallReceiver function{.instance = nullptr, .type = call.function_class};  // a global function has no object
  const CallOutcome called = rtRoutineExec(s, function, uint16_t(call.index), arguments, {.check_arguments = true});
  if (!called.succeeded()) {
    too_large = true;  // the value isn't known, and neither is a total of it
    return {};
  }
  return take_result(called.value(), call.type, text, too_large);
}

// Whether the call can be computed once for all rows.
bool is_settled(const BuiltIn& function, std::span<const Expression> arguments) {
  return !arguments.empty() && are_constant(arguments) && function.care != BuiltIn::runs_each_time;
}

Expression call_once(ObThis* s, const Expression& call) {
  if (s->engine.pending_exception || s->engine.halt_flag()) return call;
  std::vector<Value> values(call.operands.size());
  std::ranges::transform(call.operands, values.begin(), [](const Expression& e) -> Value { return e.constant; });
  std::u16string text;
  bool too_large = false;
  const Value value = call_function(s, call, values, text, too_large);
  return too_large ? call : make_constant(value, call.type);
}

}  // namespace

Expression make_call(const Scope& scope, Text name, std::vector<Expression> arguments, size_t at) {
  // For long(), a text first becomes a decimal.
  if (same_name(name, u"long") && takes(u"s", arguments))
    arguments = list_of(make_call(scope, u"dec", std::move(arguments), at));
  if (auto own = make_own(name, arguments, at)) return std::move(*own);
  bool known = false;  // there are built-in functions of this name, which may take other arguments
  for (const BuiltIn& function : built_ins) {
    if (!same_name(function.name, name)) continue;
    known = true;
    if (!takes(function.parameters, arguments)) continue;
    Expression call = make_node(Op::built_in, function.result, std::move(arguments), at);
    call.native = find_native(builtin_library, function.native);
    call.index = int(&function - built_ins);
    return is_settled(function, call.operands) ? call_once(scope.session, call) : call;
  }
  if (known) wrong_arguments(name, at);
  return make_global(scope, name, std::move(arguments), at);
}

Value call_function(ObThis* s, const Expression& call, std::span<const Value> arguments, std::u16string& text,
                    bool& too_large) {
  if (s->engine.pending_exception || s->engine.halt_flag()) return {};  // the scripts that need the result are ending
  if (call.op != Op::built_in) return call_global(s, call, arguments, text, too_large);
  const BuiltIn& function = built_ins[call.index];
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (has_room(function, i, arguments[i])) continue;
    too_large = true;
    return {};
  }

  OBDATA nodes[most_parameters];
  for (size_t i = 0; i < arguments.size(); ++i) {
    const auto* const date = function.care == BuiltIn::reads_date ? std::get_if<Text>(&arguments[i]) : nullptr;
    if (date) nodes[i] = node_of(s, Text(alike_for_everybody(*date)), type_string);
    else nodes[i] = node_of(s, arguments[i], call.operands[i].type);
  }
  return call_native(s, call, std::span(nodes, arguments.size()), text, too_large);
}

}  // namespace kx::ravelin
