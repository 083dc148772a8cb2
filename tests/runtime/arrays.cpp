// Arrays, structures, and places passed by reference.
#include <gtest/gtest.h>

#include "runtime/classes/groups.h"
#include "tests/runtime/test_session.h"

namespace kx {
namespace {

constexpr OB_CLASS_HNDL of(uint16_t type) { return class_handle(no_group, type); }

// {1, 2, 3} as a value of its own.
OBDATA list(ObThis* s, std::vector<OBDATA> items, uint16_t type = type_any) {
  ScriptArray* array = ot_array_create_unbounded(s, of(type), 0, uint32_t(items.size()));
  for (uint32_t i = 0; i < items.size(); ++i) {
    if (type == type_any) ot_assign_lvalue_any(s, *array->at(i), items[i]);
    else ot_set_lvalue(s, *array->at(i), items[i]);
  }
  return node_array(array, type);
}

TEST(Arrays, GrowWithoutMovingTheirItems) {
  TestSession s;
  ScriptArray* a = ot_array_create_unbounded(s, of(type_long), 0);
  std::vector<OBDATA*> places;
  for (uint32_t i = 0; i < 100000; ++i) {
    places.push_back(ot_array_index(s, *a, i));
    *places.back() = node_long(int32_t(i));
  }
  for (uint32_t i = 0; i < 100000; ++i) ASSERT_TRUE(a->at(i) == places[i] && a->at(i)->i == i) << i;
  EXPECT_EQ(show(*ot_array_index(s, *a, 150000)), "long 0");
  EXPECT_EQ(a->count, 150001u);
  EXPECT_EQ(ot_array_index(s, *a, UINT32_MAX), nullptr);
  EXPECT_EQ(s.error(), 108u);
  EXPECT_EQ(ot_array_index(s, *a, ScriptArray::max_items), nullptr);
  EXPECT_EQ(s.error(), 108u);
  ob_array_free(s, a);

  const ArrayBound bounds[] = {{1, 2}, {0, 2}};
  a = ot_array_create_bounded(s, of(type_string), 0, bounds);
  EXPECT_EQ(a->count, 6u);
  EXPECT_EQ(ob_array_get_index_from_subs(*a, std::vector{2, 2}), 5);
  EXPECT_EQ(ob_array_get_index_from_subs(*a, std::vector{2, 3}), -1);
  EXPECT_EQ(ot_array_index(s, *a, 6), nullptr);
  EXPECT_EQ(s.error(), 3u);
  ob_array_free(s, a);
  EXPECT_EQ(ob_format_array_bounds({false, 0, {{1, 3}, {-5, 6}}}), u"[3, -5 TO 6]");
  const ArrayBound huge[] = {{INT32_MIN, INT32_MAX}, {INT32_MIN, INT32_MAX}};
  EXPECT_EQ(ot_array_create_bounded(s, of(type_long), 0, huge), nullptr);
  EXPECT_EQ(s.error(), 108u);
}

TEST(Arrays, NestAsDeepAsScriptsLike) {
  TestSession s;
  OBDATA inner = node_long(1);
  for (int depth = 0; depth < 100000; ++depth) inner = list(s, {inner, node_string(s, u"x")});
  OBDATA copy = own_value(s, node_borrowed(inner));
  bool null = false;
  EXPECT_TRUE(ot_is_array_eq(s, inner.array, copy.array, null));
  ot_assign_lvalue_any(s, *copy.array->at(1), node_string(s, u"y"));
  EXPECT_FALSE(ot_is_array_eq(s, inner.array, copy.array, null));
  EXPECT_FALSE(null);
  ot_free_out_node(s, inner);
  ot_free_out_node(s, copy);
}

TEST(Arrays, CompareWithThreeOutcomes) {
  TestSession s;
  const auto text = [&](std::u16string_view t) { return node_string(s, t); };
  const struct {
    OBDATA a, b;
    const char* result;
  } cases[] = {
      {list(s, {node_long(1), text(u"a")}), list(s, {node_long(1), text(u"a")}), "equal"},
      {list(s, {text(u"a")}), list(s, {text(u"A")}), "different"},
      {list(s, {node_long(1)}), list(s, {node_long(1), node_null(type_long)}), "different"},
      {list(s, {node_null(type_long)}), list(s, {node_long(1)}), "null"},
      {list(s, {node_long(1), node_null(type_long)}), list(s, {node_long(2), node_null(type_long)}), "different"},
      {list(s, {node_long(1)}), list(s, {node_integer(1)}), "different"},
      {node_array(nullptr, type_long), node_array(nullptr, type_long), "equal"},
      {node_array(nullptr, type_long), list(s, {}, type_long), "different"},
  };
  for (const auto& c : cases) {
    bool null = false;
    const bool equal = ot_is_array_eq(s, c.a.array, c.b.array, null);
    EXPECT_STREQ(null ? "null" : equal ? "equal" : "different", c.result) << &c - cases;
    for (OBDATA n : {c.a, c.b}) ot_free_out_node(s, n);
  }
}

TEST(Arrays, ConvertToOtherShapesAndItemTypes) {
  TestSession s;
  const std::vector<ArrayBound> none, two{{1, 2}}, five{{1, 5}};
  const auto longs = [&] { return list(s, {node_long(1), node_null(type_long), node_long(3)}, type_long); };
  const struct {
    OBDATA source;
    uint16_t type;
    std::vector<ArrayBound> bounds;
    const char* result;
    uint32_t error = 0;
  } cases[] = {
      {longs(), type_long, none, "{long 1, null long, long 3}"},
      {longs(), type_long, two, "{long 1, null long}"},
      {longs(), type_double, five, "{double 1, null double, double 3, double 0, double 0}"},
      {longs(), type_decimal, none, "{decimal 1, null decimal, decimal 3}"},
      {longs(), type_any, none, "{long 1, null long, long 3}"},
      {ot_create_chararray_from_string(s, u"ab"), type_string, none, "{string a, string b}"},
      {node_string(s, u"abc"), type_character, none, "{character a, character b, character c}"},
      {node_string(s, u"abc"), type_character, two, "{character a, character b}"},
      {list(s, {node_long(1), node_double(2.5)}), type_long, none, "{long 1, long 2}"},
      {list(s, {node_long(1), node_string(s, u"a")}), type_integer, none, nullptr, 40},
      {longs(), type_string, none, nullptr, 40},
      {node_long(1), type_long, none, nullptr, 47},
      {node_array(nullptr, type_long), type_long, none, nullptr, 109},
  };
  for (const auto& c : cases) {
    ScriptArray* made = array_converted_to(s, c.source, of(c.type), c.bounds);
    EXPECT_EQ(s.error(), c.error);
    ASSERT_EQ(!made, !c.result);
    if (!made) continue;
    EXPECT_EQ(show(*made), c.result);
    EXPECT_EQ(made->unbounded, c.bounds.empty());
    ob_array_free(s, made);
  }
}

TEST(Arrays, BecomeStructures) {
  TestSession s;
  const auto field = [&](uint16_t type) { return ot_init_node_for_type(s, of(type)); };
  OBDATA price = field(type_decimal);
  price.flags = uint16_t((price.flags & ~places_mask) | 2 << places_shift);
  const OB_CLASS_HNDL type = s.add_class(u"item", {field(type_string), price, field(type_datetime)}, true);
  const DateTime day{0, 124, 0, 5, 0, 0, 0, 0};
  const auto row = [&](std::u16string_view name, double value) {
    return list(s, {node_string(s, name), node_double(value), node_date(s, day, type_date)});
  };
  OBDATA source = row(u"tea", 1.255);
  OB_OBJECT_BASE* item = ot_convert_array_to_object(s, *source.array, type);
  ASSERT_TRUE(item);
  EXPECT_EQ(string_field(item, 0), u"tea");
  EXPECT_EQ(show(ob_get_field(item, 1)), "decimal 1.26");
  EXPECT_EQ(ob_get_field(item, 2).type, type_datetime);

  // Structures are values: assigned by copy, compared by their fields.
  OBDATA first = ot_init_node_for_type(s, type), second = first;
  EXPECT_EQ(ot_assign_obinst_checked(s, first, item), 1);
  EXPECT_EQ(ot_assign_obinst_checked(s, second, item), 1);
  EXPECT_EQ(first.object, item);
  EXPECT_NE(second.object, item);
  bool null = false;
  EXPECT_TRUE(ot_is_value_eq(s, first, second, null));
  set_string_field(second.object, 0, u"milk");
  EXPECT_FALSE(ot_is_value_eq(s, first, second, null));
  for (OBDATA* n : {&first, &second, &source}) ot_free_out_node(s, *n);

  OBDATA rows = list(s, {row(u"a", 1), row(u"b", 2)});
  ScriptArray* made = array_converted_to(s, rows, type, {});
  ASSERT_TRUE(made && made->count == 2);
  EXPECT_EQ(string_field(made->at(1)->object, 0), u"b");
  OBDATA copy = node_array(ot_copy_array(s, *made), handle_class(type));
  EXPECT_NE(copy.array->at(1)->object, made->at(1)->object);
  ob_array_free(s, made);
  EXPECT_EQ(string_field(copy.array->at(1)->object, 0), u"b");
  ot_free_out_node(s, copy);

  const struct {
    OBDATA source;
    uint32_t error;
  } wrong[] = {{list(s, {node_long(1)}), 48},
               {list(s, {node_long(1), node_long(1), node_long(1)}), 49},
               {list(s, {row(u"a", 1), node_long(1), node_long(1)}), 64}};
  for (const auto& w : wrong) {
    EXPECT_FALSE(ot_convert_array_to_object(s, *w.source.array, type));
    EXPECT_EQ(s.error(), w.error);
    OBDATA n = w.source;
    ot_free_out_node(s, n);
  }
}

TEST(Places, TakeValuesThroughReferencePackages) {
  TestSession s;
  const auto field = [&](uint16_t type) { return ot_init_node_for_type(s, of(type)); };
  OBDATA names = field(type_string);
  names.flags |= flag_array;
  names.array = ot_array_create_unbounded(s, of(type_string), 0);
  const OB_CLASS_HNDL type = s.add_class(u"n_thing", {field(type_string), field(type_any), names}, false);
  OBDATA thing = ot_init_node_for_type(s, type);
  ot_assign_lvalue_obinst(s, thing, ob_create_object(s, type));
  OB_OBJECT_BASE* object = thing.object;

  OBDATA count = field(type_long), anything = field(type_any), array = list(s, {node_long(1)}, type_long);
  RefPackage* packages[] = {ot_build_simple_refpak(s, count, type_long),
                            ot_build_simple_refpak(s, anything, type_any),
                            build_item_ref(s, array, 2),
                            ot_build_field_refpak(s, object, 0, false),
                            ot_build_field_refpak(s, object, 1, false),
                            ot_build_field_item_refpak(s, object, 2, 1)};
  ot_assign_ref_double(s, packages[0], 7.9);
  ot_assign_ref_string(s, packages[1], u"text");
  ot_assign_ref_dec(s, packages[1], dec_from_longlong(5));
  ot_assign_ref_int(s, packages[2], 3);
  ot_assign_ref_char(s, packages[3], u'c');
  ot_assign_ref_dec(s, packages[4], dec_from_longlong(6));
  ot_assign_ref_string(s, packages[5], u"second");
  EXPECT_EQ(show(count), "long 7");
  EXPECT_EQ(show(anything), "decimal 5");
  EXPECT_EQ(show(array), "{long 1, long 0, long 3}");
  EXPECT_EQ(show(ob_get_field(object, 0)), "string c");
  EXPECT_EQ(show(ob_get_field(object, 1)), "decimal 6");
  EXPECT_EQ(show(ob_get_field(object, 2)), "{string , string second}");
  EXPECT_EQ(show(*referred_place(s, *packages[5])), "string second");

  ot_free_out_node(s, array);  // the item is gone, not a wild address
  EXPECT_EQ(referred_place(s, *packages[2]), nullptr);
  EXPECT_EQ(s.error(), 66u);
  for (RefPackage* r : packages) free_ref_package(s, r);
  for (OBDATA* n : {&thing, &count, &anything}) ot_free_out_node(s, *n);
  for (OBDATA& n : s->current_group->types.classes[0]->image) ot_free_out_node(s, n);
}

}  // namespace
}  // namespace kx
