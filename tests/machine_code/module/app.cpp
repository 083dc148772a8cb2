// The library "app.dll" as machine code: its one object is declared in orders.sru.
#include <string_view>

#include "runtime/typedef/machine_code.h"
#include "runtime/typedef/ids/nonvisualobject.h"
#include "runtime/typedef/ids/systemfunctions.h"
#include "runtime/typedef/ids/types.h"

using namespace kx;

namespace {

GroupIndex orders_index;
constexpr uint16_t orders_class = 0x8000;
enum Slot : uint16_t { add_number = 21, add_text, total, label, twin };
constexpr uint32_t amounts_field = 1, made_variable = 1, count_field = 2, sum_field = 3;

int32_t orders_create(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index);
  return f.invoke(f.self(), ids::nonvisualobject::event::constructor) ? f.finish() : f.error_tail();
}

// made++
int32_t orders_constructor(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index);
  const int32_t made = int32_t(ot_get_shared_var(s, f.group(), made_variable)->i);
  ot_set_shared_var(s, f.group(), made_variable, node_long(made + 1));
  return f.finish(node_long(0));
}

int32_t field(ObThis* s, RoutineFrame& f, uint32_t index) { return int32_t(ot_get_field_lv(s, f.self(), index)->i); }

// if amount < 0 then (error); count++; amounts[count] = amount; sum += amount; return total()
int32_t orders_add(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index);
  bool null;
  const int32_t amount = ot_get_longarg(s, null);
  f.line = 2;
  if (amount < 0) rt_error(s, err_negative);
  if (!f.check() || !f.self()) return f.error_tail();
  const int32_t count = field(s, f, count_field) + 1;
  ot_set_obinst_var(s, f.self(), count_field, node_long(count));
  ot_set_obinst_array_item(s, f.self(), amounts_field, uint32_t(count), node_long(amount));
  ot_set_obinst_var(s, f.self(), sum_field, node_long(field(s, f, sum_field) + amount));
  return f.invoke(f.self(), total) ? f.finish(f.result()) : f.error_tail();
}

// return sum
int32_t orders_total(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index);
  return f.self() ? f.finish(node_long(field(s, f, sum_field))) : f.error_tail();
}

// all = made; return before + classname()
int32_t orders_label(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index);
  ot_set_local_var(s, 1, node_borrowed(*ot_get_shared_var(s, f.group(), made_variable)));
  if (!f.invoke(f.self(), ids::fluxobject::function::classname)) return f.error_tail();
  const OBDATA& before = *f.variable(0);
  return f.check(otcg_string_cat(s, text_of(before), before.is_null(), text_of(f.result()), false)) ? 1
                                                                                                    : f.error_tail();
}

// orders other; other = create orders; other.add(7); garbagecollect(); return other
int32_t orders_twin(ObThis* s, uint32_t) {
  RoutineFrame f(s, orders_index, {node_object(nullptr, ids::type::fluxobject, no_group)});
  const OBDATA& other = *f.variable(0);
  OBDATA amount[] = {node_long(7)};
  const bool done = f.create(orders_class) && f.check(ot_set_local_var(s, 0, f.result())) &&
                    f.invoke(other.object, add_number, amount) &&
                    f.call(ids::type::systemfunctions, ids::systemfunctions::function::garbagecollect);
  return done ? f.finish(other) : f.error_tail();
}

// clang-format off
constexpr NativeMethodRecord methods[] = {
    {}, {ids::fluxobject::event::create, orders_create}, {ids::nonvisualobject::event::constructor, orders_constructor},
    {total, orders_total}, {add_number, orders_add}, {label, orders_label}, {twin, orders_twin}};
// clang-format on
constexpr NativeClassRecord classes[] = {{orders_class, 6, 1}};

void getVtableInfo_orders(ObThis* s, uint16_t group, const TypedefGroupDescriptor** answer) {
  static constexpr TypedefGroupDescriptor descriptor{.methods = methods, .classes = classes};
  *answer = &descriptor;
  register_machine_code_group(s, orders_index, group);
}

}  // namespace

void* kx_module_lookup(const char* entry_name) {
  return entry_name == std::string_view("_getVtableInfo_orders@12") ? reinterpret_cast<void*>(getVtableInfo_orders)
                                                                    : nullptr;
}
