// Arrays of the script language and their bounds, as objects for native code (kx/object_model.h).
#include "features/extension/model/model.h"
#include "runtime/classes/declare.h"
#include "runtime/engine/arguments.h"

namespace kx::model {
namespace {

class Bounds final : public Counted<KXIArrayBounds> {
 public:
  explicit Bounds(ArrayBound bound) : bound_(bound) {}
  KXRESULT GetLowerBound(int32_t* out) override { return answer(out, bound_.lower); }
  KXRESULT SetLowerBound(int32_t lower) override {
    bound_.lower = lower;
    return 0;
  }
  KXRESULT GetUpperBound(int32_t* out) override { return answer(out, bound_.upper); }
  KXRESULT SetUpperBound(int32_t upper) override {
    bound_.upper = upper;
    return 0;
  }

 private:
  ArrayBound bound_;
};

class Array final : public NodeObject<KXIArray, KXIArrayRuntime> {
 public:
  Array(const OBDATA& given, KXISession* session) : NodeObject(given, session) {
    if (!node.is_array() || !node.array) throw std::invalid_argument("no array");
  }

  KXRESULT GetItem(const int32_t* subscripts, int32_t count, KXIValue** out) override {
    const Turn turn(home);
    const OBDATA* const found = turn ? item(subscripts, count) : nullptr;
    if (!found) return nothing(out);
    return new_value(*found, session, out);
  }
  KXRESULT SetItem(const int32_t* subscripts, int32_t count, KXIValue* value) override {
    const Turn turn(home);
    if (!turn) return fail;
    OBDATA* const found = item(subscripts, count);
    const OBDATA* const given = node_of(value, s);
    if (!found || !given) return fail;
    if (!assign(s, *found, *given)) return fail;
    return 0;
  }
  KXRESULT GetBoundsCount(int32_t* out) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    return answer(out, node.array->dimensions);
  }
  KXRESULT GetBoundsList(KXIArrayBoundsList** out) override {
    const Turn turn(home);
    if (!turn || !s || CreateKXIArrayBoundsList(out) < 0) return nothing(out);
    for (const ArrayBound& bound : ob_get_array_info(*node.array)) (*out)->Append(new Bounds(bound));
    return 0;
  }
  KXRESULT Clone(KXIArray** out) override {
    const Turn turn(home);
    if (!turn || !s) return nothing(out);
    return new_array(node, session, out);
  }

 private:
  OBDATA* item(const int32_t* subscripts, int32_t count) {
    if (!s || !subscripts || count != node.array->dimensions) return nullptr;
    const int64_t number = ob_array_get_index_from_subs(*node.array, {subscripts, size_t(count)});
    if (number < 0) return nullptr;
    return node.array->at(uint32_t(number));
  }
};

// An unbounded array begins at 1 and has as many items as the bounds would give it.
enum Form : uint8_t { bounded, unbounded };

KXRESULT make_array(KXIArrayBoundsList* list, OB_CLASS_HNDL item_class, Form form, KXISession* session,
                    KXIArray** out) {
  const Turn turn(home_of(session));
  ObThis* const s = turn ? runtime_of(session) : nullptr;
  const uint16_t type = handle_class(item_class);
  if (!s || !list || type == type_void || type == no_class) return nothing(out);

  std::vector<ArrayBound> bounds;
  uint64_t count = 1;
  for (KXIArrayBounds* given : items_of(*list)) {
    ArrayBound& bound = bounds.emplace_back();
    if (given->GetLowerBound(&bound.lower) < 0 || given->GetUpperBound(&bound.upper) < 0) return nothing(out);
    count *= bound.extent();
    if (count > ScriptArray::max_items) return nothing(out);
    if (form == bounded && count == 0) return nothing(out);
  }
  if (bounds.empty() || bounds.size() > UINT16_MAX) return nothing(out);

  ScriptArray* array;
  if (form == bounded) array = ot_array_create_bounded(s, item_class, /*item_flags=*/0, bounds);
  else array = ot_array_create_unbounded(s, item_class, /*item_flags=*/0, uint32_t(count));
  NativeVariable made(s, node_array(array, type, handle_group(item_class)));
  if (type == type_decimal) made.value.flags |= places_mask;  // any number of decimal places
  return new_array(made.value, session, out);
}

// The class as a type for items. Without a class of that name it is no_class, which make_array refuses.
OB_CLASS_HNDL class_named(KXIString* name, KXISession* session) {
  const Turn turn(home_of(session));
  ObThis* const s = turn ? runtime_of(session) : nullptr;
  const std::optional<std::u16string_view> text = text_of(name);
  if (!s || !text) return ClassPlace().handle();
  return class_place(s, to_lower(*text)).handle();
}

}  // namespace

KXRESULT new_bounds(ArrayBound bound, KXIArrayBounds** out) { return create<Bounds>(out, bound); }
KXRESULT new_array(const OBDATA& node, KXISession* session, KXIArray** out) {
  return create_in<Array>(session, out, node, session);
}

OBDATA* node_of(KXIArray* given, ObThis* s) {
  auto* const array = dynamic_cast<Array*>(given);
  if (!s || !array || array->s != s) return nullptr;
  return &array->node;
}

}  // namespace kx::model

using namespace kx;
using namespace kx::model;

KXRESULT CreateKXIArrayBoundsList(KXIArrayBoundsList** out) { return create<KXIPtrList<KXIArrayBoundsList>>(out); }
KXRESULT CreateKXIArrayBounds(int32_t lower, int32_t upper, KXISession*, KXIArrayBounds** out) {
  return new_bounds({lower, upper}, out);
}

KXRESULT CreateKXIArray(KXIArrayBoundsList* bounds, int32_t kind, KXISession* session, KXIArray** out) {
  return make_array(bounds, class_handle(no_group, type_of_kind(kind)), bounded, session, out);
}
KXRESULT CreateKXIUnboundedArray(KXIArrayBoundsList* bounds, int32_t kind, KXISession* session, KXIArray** out) {
  return make_array(bounds, class_handle(no_group, type_of_kind(kind)), unbounded, session, out);
}
KXRESULT CreateKXIArrayOfObject(KXIArrayBoundsList* bounds, KXIString* name, KXISession* session, KXIArray** out) {
  return make_array(bounds, class_named(name, session), bounded, session, out);
}
KXRESULT CreateKXIUnboundedArrayOfObject(KXIArrayBoundsList* bounds, KXIString* name, KXISession* session,
                                         KXIArray** out) {
  return make_array(bounds, class_named(name, session), unbounded, session, out);
}
KXRESULT CreateKXIArrayRuntime(KXINode* node, KXISession* session, KXIArrayRuntime** out) {
  if (!node) return nothing(out);
  const OBDATA& value = *own_type(node);
  return create_in<Array>(session, out, value, session);
}
