// The object notation, in which scripts reach what a store has by a path. `store.object.price.width` is an attribute,
// `.price[3]` the item of row 3, `.price.was[3]` its original, and `.price.items` an array of all items. Each step but
// the last gives a script object of class zqobject. What that object knows, the store and the path so far, is its Part.
#include <cfloat>
#include <cmath>

#include "features/ravelin/natives/call.h"
#include "platform/text/errors.h"
#include "runtime/classes/info.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/typedef/ids/datastore.h"
#include "runtime/typedef/ids/ravelin.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace ravelin;

namespace {

// What can be wrong, by the messages for functions. Those for properties are four further on.
enum Fault : uint32_t {
  unknown_name = err_ole_function_name,
  wrong_type = err_ole_function_type,
  wrong_count = err_ole_function_count,
  other_fault = err_ole_function
};
constexpr uint32_t for_functions = 0;
constexpr uint32_t for_properties = 4;

// Why a path can't be used, which becomes the message for the event `error`.
struct Failure {
  Fault fault;
  std::u16string reason = {};
};

// One use of a path, which consists of what a zqobject knows, `base`, and the next name. The functions throw a Failure.
class Access {
 public:
  Access(Store& store, Text base, Text name)
      : store_(store), s_(store.session), definition_(store.whole_definition()), path_(joined(base, name)),
        column_(store.column_number(Text(path_).substr(0, path_.find(u'.')))), target_(find()) {}
  Access(const Access&) = delete;
  OBDATA get();
  void set(const OBDATA&);
  OBDATA get_item(const ScriptArray* subscripts);
  void set_item(const ScriptArray* subscripts, const OBDATA&);

 private:
  static std::u16string joined(Text base, Text name) {
    if (base.empty()) return std::u16string(name);
    return format_text(u"%s.%s", base, name);
  }
  // Most paths are the name of a column alone, which needs no search.
  Target find() const {
    const bool is_column = column_ && path_.find(u'.') == Text::npos;
    if (is_column) return Target{definition_->field(column_ - 1).block};
    return find_target(*definition_, path_);
  }
  // Whether the path is a column with just this after it: "" for the column alone, "was" or "items".
  bool names(Text rest) const { return column_ && same_name(target_.rest, rest); }
  bool leads_on() const;
  OBDATA attribute();
  OBDATA all_items();
  int32_t row_of(const ScriptArray* subscripts) const;
  Value checked(const OBDATA&, std::u16string& buffer) const;  // a text may lie in `buffer`
  void set_all_items(const OBDATA&);

  Store& store_;
  ObThis* const s_;
  const DefinitionPtr definition_;
  const std::u16string path_;
  const int column_;  // that the path begins with; 0: it begins with something else
  const Target target_;
};

// Whether the path is the beginning of a path that names something. Such a beginning gives a zqobject.
bool Access::leads_on() const {
  if (!target_.block) return false;
  const Kind kind = target_.block->kind;
  const Text rest = target_.rest;
  // In front of an attribute, "formula" means the expression that computes it. Columns and elements have such
  // attributes, and `ink` is one that they all have.
  constexpr Text formula = u"formula.";
  if (same_name(rest, u"formula")) return find_attribute(kind, u"ink");
  if (rest.empty()) return true;
  const bool computed = same_name(rest.substr(0, formula.size()), formula);
  return begins_attribute(kind, computed ? rest.substr(formula.size()) : rest);
}

// The attribute's value in the type that suits it: a boolean, a number or a text. For a path such as
// "price.formula.ink", the answer is the text of that formula.
OBDATA Access::attribute() {
  const std::u16string text = store_.property(target_);
  const Attribute::Form form = target_.computed ? Attribute::text : target_.attribute->form;
  if (form == Attribute::yes_no) return node_boolean(text == u"yes");
  if (target_.computed || !target_.attribute->is_numeric() || !is_number(text)) return node_string(s_, text);
  const double number = parse_double(text);
  const bool is_whole = number == std::trunc(number) && std::fabs(number) <= INT32_MAX;
  return is_whole ? node_long(int32_t(number)) : node_double(number);
}

OBDATA Access::all_items() {
  const Moment moment;  // they are read together
  const uint16_t type = definition_->field(column_ - 1).type;
  const int32_t rows = store_.row_count();
  const OB_CLASS_HNDL item = class_handle(no_group, type);
  ScriptArray* const array = ot_array_create_unbounded(s_, item, ot_type_node_flags(s_, item), uint32_t(rows));
  if (array) {
    for (int32_t row = 1; row <= rows; ++row)
      ot_set_lvalue(s_, *array->at(uint32_t(row - 1)), node_of(s_, store_.item(row, column_), type));
  }
  return node_array(array, type);
}

OBDATA Access::get() {
  if (target_.attribute) return attribute();
  if (names(u"items")) return all_items();
  if (!leads_on()) throw Failure{names(u"was") ? wrong_count : unknown_name};  // `was` needs a subscript
  return node_object(make_part(store_, path_), ids::type::zqobject, s_->typedef_group_id);
}

void Access::set(const OBDATA& node) {
  if (names(u"items")) return set_all_items(node);
  if (!target_.attribute) {
    if (names(u"")) throw Failure{wrong_count};  // an item needs a subscript
    throw Failure{leads_on() ? other_fault : unknown_name};
  }
  const Attribute& attribute = *target_.attribute;
  std::u16string buffer;
  std::u16string text = plain_text(value_of(node, buffer), node.type);
  if (node.is_array() || node.is_object() || node.type == type_blob) throw Failure{wrong_type};

  // A text can stand for anything. Other values must be of the attribute's kind, unless it takes any.
  const bool is_text = node.type == type_string || node.type == type_character;
  const bool takes_any = !target_.computed && attribute.path == u"initial_value";
  const bool takes_numbers = !target_.computed && attribute.is_numeric();  // also if it is "yes" or "no", or a colour
  const bool needs_kind = !is_text && !takes_any;
  if (needs_kind && !node.is_null() && !takes_numbers) throw Failure{wrong_type};
  if (needs_kind && node.type == type_boolean && attribute.form != Attribute::yes_no) throw Failure{wrong_type};

  // The attribute itself says why it can't be this text. The reason that set_property() would give is less exact.
  // read() also gives the text the spelling that is kept.
  if (!target_.computed && !text.empty()) {
    double unused;
    if (const auto reason = attribute.read(text, unused)) throw Failure{wrong_type, *reason};
  }
  if (!store_.set_property(path_, text)) throw Failure{other_fault, store_.error()};
}

// ---- Items

// The row that the subscript names; -1 for null. Only items have subscripts.
int32_t Access::row_of(const ScriptArray* subscripts) const {
  const bool has_items = names(u"") || names(u"was") || names(u"items");
  if (!has_items) {
    const bool is_known = target_.attribute || leads_on();
    throw Failure{is_known ? wrong_count : unknown_name};
  }
  if (!subscripts || subscripts->count != 1) throw Failure{wrong_count};
  return subscripts->at(0)->is_null() ? -1 : ot_get_long_value(*subscripts->at(0));
}

OBDATA Access::get_item(const ScriptArray* subscripts) {
  const int32_t row = row_of(subscripts);
  const std::optional<Value> value = store_.item(row, column_, Buffer::primary, names(u"was"));
  if (!value) throw Failure{other_fault, format_text(u"there is no row %d", row)};
  return node_of(s_, *value, definition_->field(column_ - 1).type);
}

Value Access::checked(const OBDATA& node, std::u16string& buffer) const {
  const bool is_formula = !store_.has_column(column_);  // formulas are numbered after the columns
  if (is_formula || names(u"was")) throw Failure{other_fault, u"it can only be read"};
  const Field& field = definition_->field(column_ - 1);
  Value value = item_value(node, field.type, buffer);
  if (!is_of_kind(node, field.type) || !fit(value, field, buffer))
    throw Failure{wrong_type, u"it takes " + type_words(field)};
  return value;
}

void Access::set_item(const ScriptArray* subscripts, const OBDATA& node) {
  const int32_t row = row_of(subscripts);
  std::u16string buffer;
  if (!store_.set_item(row, column_, checked(node, buffer))) throw Failure{other_fault, store_.error()};
}

void Access::set_all_items(const OBDATA& node) {
  if (!node.is_array() || !node.array) throw Failure{wrong_type};
  if (node.array->count != uint32_t(store_.row_count())) throw Failure{other_fault, u"it takes an item for each row"};
  // All are checked before the first one is set.
  std::u16string buffer;
  for (uint32_t i = 0; i < node.array->count; ++i) checked(*node.array->at(i), buffer);
  for (uint32_t i = 0; i < node.array->count; ++i)
    store_.set_item(int32_t(i + 1), column_, checked(*node.array->at(i), buffer));
}

// ---- Failures

enum class Remedy { fail, ignore, retry, substitute };  // exceptionaction

// Runs the event `error` of the data store or control, which can set `substitute` and says what is to be done.
Remedy ask_for_remedy(Store& store, const ErrorStruct& error, NativeVariable& substitute) {
  ObThis* const s = store.session;
  OB_OBJECT_BASE* const object = store.object();
  if (!object || store.stopped()) return Remedy::fail;
  const bool control = ob_get_obinst_system_class(s, object) == ids::type::ravelin;
  CallArguments about(s, {node_uint(uint16_t(error.number))});
  about.add_readonly(node_string(s, error.text));
  about.add_readonly(node_string(s, error.group_name));
  about.add_readonly(node_string(s, error.class_name));
  about.add_readonly(node_string(s, error.routine_name));
  about.add(node_uint(error.line));
  const uint16_t slot = control ? ids::ravelin::event::error : ids::datastore::event::error;
  const std::optional<int16_t> answer = run_error_event(s, object, slot, std::move(about), substitute);
  return Remedy(answer.value_or(int16_t(Remedy::fail)));
}

// Runs `work` with the store and the path so far, and hands its result to the script. When `work` throws a Failure, the
// event `error` decides: `work` is tried again, its result is null or another value, or there is a runtime error.
// `messages` is for_functions or for_properties.
template <class Work>
int32_t attempt(ObThis* s, Text name, uint32_t messages, Work&& work) {
  const Part* const known = find_part(s, ot_get_curr_obinst_expr(s));
  const Part part = known ? *known : Part();
  for (;;) {
    const StorePtr store = part.store.lock();
    Failure failure{other_fault, u"its definition has gone"};
    try {
      if (store && store->attached()) {
        ot_set_return_val(s, work(*store, part.path));
        return 1;
      }
    } catch (Failure& thrown) {
      failure = std::move(thrown);
    }

    const uint32_t id = failure.fault + messages;
    std::u16string text = format_message(int(id), name);
    if (!failure.reason.empty()) text += u": " + failure.reason;
    const ErrorStruct error = rt_fill_error_struct(s, id, text);
    NativeVariable substitute(s, ot_init_node_for_type(s, class_handle(no_group, type_any)));
    substitute.value.flags |= flag_any;  // the event can put a value of any type there
    Remedy remedy = Remedy::fail;
    if (store) remedy = ask_for_remedy(*store, error, substitute);
    OBDATA result = remedy == Remedy::substitute ? node_borrowed(substitute.value) : node_null(type_any);
    result.flags &= uint16_t(~flag_any);  // which marks variables, not results
    ot_set_return_val(s, result);
    const bool script_ends = s->engine.pending_exception || s->engine.halt_flag();
    if (script_ends) return 1;
    if (remedy == Remedy::ignore || remedy == Remedy::substitute) return 1;
    if (remedy != Remedy::retry) return rt_error_using_struct(s, error, u"zqruntimeerror");
  }
}

// Scripts that set something expect no result.
int32_t without_result(ObThis* s, int32_t status) {
  ot_no_return_val(s);
  return status;
}

// A list comes as two arguments: its length, which nobody needs, and an array.
const ScriptArray* list_argument(Arguments& arguments) {
  arguments.integer();
  const OBDATA list = arguments.any();
  return list.is_array() ? list.array : nullptr;
}

// Nearly all that loops read and set are items like `store.object.price[3]`, where the path is the name of a column.
// For these there are quick forms of the natives (runtime/model/native.h). What isn't found here is left to the usual
// forms, which use Access.
struct PlainItem {
  explicit PlainItem(QuickCall call) {  // (name, number of subscripts, subscript, ...)
    const Part* const part = find_part(call.self()->session, call.self());
    if (!part || !part->path.empty()) return;  // only for `store.object` itself is the name all of the path
    if (!call.has(0, type_string) || !call.has(2, type_long)) return;
    store = part->store.lock();
    if (!store || !store->attached()) return;
    const KnownName& known = store->named(text_of(call[0]));
    row = int32_t(call[2].u);
    column = known.number;
    if (known.cells && store->rows().has(Buffer::primary, row)) cells = known.cells;
  }
  explicit operator bool() const { return cells; }
  const Field& field() const { return store->definition().field(column - 1); }
  RowSlot slot() const { return store->rows().slot(Buffer::primary, row); }

  StorePtr store;
  const Column* cells = nullptr;  // null: there is no such item
  int column = 0;
  int32_t row = 0;
};

}  // namespace

int32_t zqGetProperty(ObThis* s, uint32_t count) {
  const Text name = Arguments(s, count).text();
  return attempt(s, name, for_properties, [&](Store& store, Text path) { return Access(store, path, name).get(); });
}

int32_t zqSetProperty(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Text name = arguments.text();
  const OBDATA value = arguments.any();
  const auto set = [&](Store& store, Text path) {
    Access(store, path, name).set(value);
    return node_null(type_any);
  };
  return without_result(s, attempt(s, name, for_properties, set));
}

int32_t zqGetPropertyItem(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Text name = arguments.text();
  const ScriptArray* const subscripts = list_argument(arguments);
  return attempt(s, name, for_properties,
                 [&](Store& store, Text path) { return Access(store, path, name).get_item(subscripts); });
}

int32_t zqSetPropertyItem(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Text name = arguments.text();
  const ScriptArray* const subscripts = list_argument(arguments);
  const OBDATA value = arguments.any();
  const auto set = [&](Store& store, Text path) {
    Access(store, path, name).set_item(subscripts, value);
    return node_null(type_any);
  };
  return without_result(s, attempt(s, name, for_properties, set));
}

bool zqGetPropertyItem(QuickCall call) {
  const PlainItem item(call);
  if (!item) return false;
  const uint16_t type = item.cells->type();
  const Value value = item.cells->get(item.slot());
  if (const auto* decimal = std::get_if<Decimal>(&value)) return call.answer(*decimal);
  const double* const real = std::get_if<double>(&value);
  const double largest = type == type_real ? double(FLT_MAX) : DBL_MAX;
  if (real && *real >= largest) return false;  // the usual form raises an overflow for it
  return call.answer(node_of(call.self()->session, value, type));
}

bool zqSetPropertyItem(QuickCall call) {
  const OBDATA& given = call[3];
  const PlainItem item(call);
  if (!item) return false;
  if (given.is_array() || given.is_reference() || given.is_class()) return false;
  if (!is_of_kind(given, item.field().type)) return false;
  std::u16string buffer;
  Value value = item_value(given, item.field().type, buffer);
  if (!fit(value, item.field(), buffer)) return false;
  item.store->rows().set(item.slot(), item.column - 1, value, item.row);
  return call.answer(make_node(0, flag_in_use, type_void));  // no result
}

// The functions of a zqobject, get(path) and set(path, value). Their arguments come as a list.
int32_t zqInvokeMethod(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Text name = arguments.text();
  const ScriptArray* const list = list_argument(arguments);
  return attempt(s, name, for_functions, [&](Store& store, Text path) {
    const bool sets = same_name(name, u"set");
    if (!sets && !same_name(name, u"get")) throw Failure{unknown_name};
    const uint32_t wanted = sets ? 2 : 1;
    if (!list || list->count != wanted) throw Failure{wrong_count};
    if (list->at(0)->type != type_string || list->at(0)->is_array()) throw Failure{wrong_type};
    Access access(store, path, text_of(*list->at(0)));
    try {
      if (!sets) return access.get();
      access.set(*list->at(1));
      return node_integer(1);
    } catch (Failure& failure) {
      // The function is right, so what is wrong lies in the path.
      if (failure.reason.empty()) failure.reason = text_of(*list->at(0));
      if (failure.fault != wrong_type) failure.fault = other_fault;
      throw;
    }
  });
}

// A zqobject has ended.
int32_t zqDestroyObjectStorage(ObThis* s, uint32_t) {
  forget_part(s, ot_get_curr_obinst_expr(s));
  return without_result(s, 1);
}

}  // namespace kx
