// Conversion, operators and assignment of values.
#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "platform/thread/thread.h"
#include "tests/runtime/test_session.h"

namespace kx {
namespace {

const uint16_t number_types[] = {type_integer,  type_uint, type_long,   type_ulong,
                                 type_longlong, type_real, type_double, type_decimal};

Decimal dec(std::string_view text) {
  Decimal value{};
  EXPECT_TRUE(dec_from_string(value, text));
  return value;
}

DateTime at(int year, int month, int day, int hour = 0, int minute = 0, int second = 0, int micro = 0) {
  DateTime value;
  EXPECT_TRUE(datetime_set(value, year, month, day, hour, minute, second, micro));
  return value;
}

// A value of each type that differs from 0, and from what other types make of it.
OBDATA sample(ObThis* s, uint16_t type) {
  switch (type) {
    case type_integer: return node_integer(-1);
    case type_uint: return node_uint(65535);
    case type_long: return node_long(70000);
    case type_ulong: return node_ulong(4294967295);
    case type_longlong: return node_longlong(5000000001);
    case type_real: return node_real(2.9f);
    case type_double: return node_double(-2.9);
    case type_decimal: return node_decimal(s, dec("12.50"));
    case type_string: return node_string(s, u"xy");
    case type_character: return node_character(u'x');
    case type_boolean: return node_boolean(true);
    case type_blob: return node_blob(s, std::span<const uint8_t>({'b'}));
    case type_date:
    case type_time:
    case type_datetime: return node_date(s, at(2024, 2, 29, 12), type);
    default: return make_node(7, flags_of_type(type), type);
  }
}

TEST(Values, EveryTypeConvertsAsTheLanguageSays) {
  TestSession s;
  const struct {
    uint16_t from;
    const char* results[8];
  } rows[] = {
      {type_integer, {"-1", "65535", "-1", "4294967295", "-1", "-1", "-1", "-1"}},
      {type_uint, {"-1", "65535", "65535", "65535", "65535", "65535", "65535", "65535"}},
      {type_long, {"4464", "4464", "70000", "70000", "70000", "70000", "70000", "70000"}},
      {type_ulong, {"-1", "65535", "-1", "4294967295", "4294967295", "4.294967e+09", "4294967295", "4294967295"}},
      {type_longlong, {"-3583", "61953", "705032705", "705032705", "5000000001", "5e+09", "5000000001", "5000000001"}},
      {type_real, {"2", "2", "2", "2", "2", "2.9", "2.9000000953674316", "2.9"}},
      {type_double, {"-2", "65534", "-2", "4294967294", "-2", "-2.9", "-2.9", "-2.9"}},
      {type_decimal, {"12", "12", "12", "12", "12", "12.5", "12.5", "12.50"}},
  };
  for (const auto& row : rows) {
    for (int to = 0; to < 8; ++to) {
      OT_EXPR_STACK_SLOT slot;
      slot.node = sample(s, row.from);
      ASSERT_TRUE(convert_value(s, slot, number_types[to]));
      const std::string text = show(slot.node), value = text.substr(text.find(' ') + 1);
      EXPECT_EQ(slot.node.type, number_types[to]);
      if (value != row.results[to]) {
        EXPECT_DOUBLE_EQ(std::stod(value), std::stod(row.results[to])) << row.from << " to " << number_types[to];
      }
      slot.node.flags |= flag_null;
      EXPECT_TRUE(convert_value(s, slot, type_longlong));
      EXPECT_TRUE(slot.node.is_null());
      EXPECT_TRUE(number_types[to] == type_longlong || slot.node.i == 0 || to < 6);
      ot_free_out_node(s, slot.node);
    }
  }
  for (uint16_t from = 0; from < type_code_count; ++from) {
    for (uint16_t to = 0; to < type_code_count; ++to) {
      const bool text = (from == type_string && to == type_character) || (from == type_character && to == type_string);
      const bool allowed = from == to || text || (is_numeric(from) && is_numeric(to));
      OT_EXPR_STACK_SLOT slot;
      slot.node = sample(s, from);
      EXPECT_EQ(convert_value(s, slot, to), allowed) << from << " to " << to;
      if (text) {
        EXPECT_EQ(show(slot.node), to == type_string ? "string x" : "character x");
      }
      EXPECT_EQ(slot.node.type, allowed ? to : from);
      ot_free_out_node(s, slot.node);
    }
  }
}

// What a value of each type (row) makes with one of each type (column), both in the order of their codes. Numbers meet
// in L long, U unsignedlong, X longlong, R real, D double or E decimal. Others are s joined and ordered, b joined, o
// ordered, t truth values or = only told apart.
constexpr const char* pairs[type_code_count] = {
    "=....................",  // void
    ".LLRDE...UU.........X",  // integer
    ".LLRDE...UU.........X",  // long
    ".RRRDR...RR.........R",  // real
    ".DDDDD...DD.........D",  // double
    ".EERDE...EE.........E",  // decimal
    "......s...........o..",  // string
    ".......t.............",  // boolean
    "........=............",  // any
    ".UURDE...UU.........X",  // unsignedinteger
    ".UURDE...UU.........X",  // unsignedlong
    "...........b.........",  // blob
    "............o........",  // date
    ".............o.......",  // time
    "..............o......",  // datetime
    "...............=.....",  // cursor
    "................=....",  // dbproc
    ".................=...",  // basictype
    "......o...........o..",  // character
    "...................=.",  // objhandle
    ".XXRDE...XX.........X",  // longlong
};

// 7 and 2, or what stands for them in that type.
OBDATA operand(ObThis* s, uint16_t type, uint8_t n, bool null) {
  if (null) return node_null(type);
  if (is_numeric(type)) {
    OT_EXPR_STACK_SLOT slot{node_integer(n), {}};
    convert_value(s, slot, type);
    return own_value(s, slot.node);
  }
  switch (type) {
    case type_string: return node_string(s, std::u16string(1, u'0' + n));
    case type_character: return node_character(u'0' + n);
    case type_boolean: return node_boolean(n == 7);
    case type_blob: return node_blob(s, std::array{uint8_t('0' + n)});
    case type_date:
    case type_time:
    case type_datetime: return node_date(s, at(2024, 2, n, n), type);
    default: return make_node(n, flags_of_type(type), type);
  }
}

using Operator = int32_t (*)(ObThis*, OT_EXPR_STACK_SLOT&, OBDATA, OBDATA);

std::string answer_for(char pair, Operator op, const std::string& value) {
  static const std::map<char, std::string> types = {{'L', "long "},   {'U', "unsignedlong "}, {'X', "longlong "},
                                                    {'R', "real "},   {'D', "double "},       {'E', "decimal "},
                                                    {'s', "string "}, {'b', "blob "}};
  if (value == "true" || value == "false") return value;
  if (op == ot_div_any && pair != 'R' && pair != 'E') pair = 'D';
  return types.at(pair) + (pair == 's' || pair == 'b' ? "72" : value);
}

TEST(Values, OperatorsOnAnyTakeEveryPairOfTypes) {
  TestSession s;
  const std::string numbers = "LUXRDE", ordered = numbers + "so", all = ordered + "bt=";
  const struct {
    Operator op;
    std::string takes, value;
    uint32_t error = 40;
  } operators[] = {
      {ot_add_any, numbers + "sb", "9"}, {ot_sub_any, numbers, "5"},     {ot_mul_any, numbers, "14"},
      {ot_div_any, numbers, "3.5"},      {ot_pow_any, numbers, "49"},    {ot_mod_any, numbers, "1", 41},
      {ot_min_any, numbers, "2", 41},    {ot_max_any, numbers, "7", 41}, {ot_eq_any, all, "false"},
      {ot_ne_any, all, "true"},          {ot_gt_any, ordered, "true"},   {ot_lt_any, ordered, "false"},
      {ot_ge_any, ordered, "true"},      {ot_le_any, ordered, "false"},  {ot_and_any, "t", "false"},
      {ot_or_any, "t", "true", 41},
  };
  for (const auto& o : operators) {
    for (uint16_t a = 0; a < type_code_count; ++a) {
      for (uint16_t b = 0; b < type_code_count; ++b) {
        for (const int null : {0, 1, 2}) {
          SCOPED_TRACE(testing::Message()
                       << "operator " << &o - operators << ", " << a << " and " << b << ", " << null);
          const bool taken = o.takes.find(pairs[a][b]) != std::string::npos;
          std::string wanted = taken ? answer_for(pairs[a][b], o.op, o.value) : "null any";
          if (taken && null) wanted = "null " + (wanted == o.value ? "boolean" : wanted.substr(0, wanted.find(' ')));
          OT_EXPR_STACK_SLOT result{operand(s, a, 7, null == 1), {}};
          o.op(s, result, result.node, operand(s, b, 2, null == 2));
          EXPECT_EQ(show(result.node), wanted);
          EXPECT_EQ(s.error(), taken ? 0 : o.error);
          ot_free_out_node(s, result.node);
        }
      }
    }
  }
}

TEST(Values, OperatorsOnAnyCompute) {
  TestSession s;
  const auto real = [](double v) { return node_real(float(v)); };
  const auto text = [&](std::u16string_view t) { return node_string(s, t); };
  const auto decimal = [&](const char* t) { return node_decimal(s, dec(t)); };
  const auto moment = [&](int hour, int micro) {
    return node_date(s, at(2020, 1, 1, hour, 0, 0, micro), type_datetime);
  };
  const struct {
    Operator op;
    OBDATA a, b;
    const char* result;
    uint32_t error = 0;
  } cases[] = {
      {ot_add_any, node_integer(30000), node_integer(30000), "long 60000"},
      {ot_add_any, node_long(INT32_MAX), node_long(1), "long -2147483648"},
      {ot_sub_any, node_uint(0), node_uint(1), "unsignedlong 4294967295"},
      {ot_mul_any, node_longlong(INT64_MAX), node_long(2), "longlong -2"},
      {ot_add_any, decimal("0.1"), decimal("0.20"), "decimal 0.30"},
      {ot_add_any, decimal("9999999999999999999999999999"), node_long(1), "decimal 0", 25},
      {ot_add_any, node_null(type_integer), node_integer(5), "null long"},
      {ot_add_any, node_null(type_any), node_integer(5), "null any", 40},
      {ot_add_any, text(u"ab"), text(u"cd"), "string abcd"},
      {ot_add_any, node_null(type_string), text(u"cd"), "null string"},
      {ot_div_any, node_integer(7), node_integer(2), "double 3.5"},
      {ot_div_any, node_long(-4), node_uint(2), "double -2"},
      {ot_div_any, node_double(7), node_long(0), "double 0", 1},
      {ot_div_any, decimal("7"), decimal("0.00"), "decimal 0", 1},
      {ot_div_any, node_null(type_long), node_long(0), "null double"},
      {ot_mul_any, real(3e38), real(2), "real inf", 25},
      {ot_mul_any, node_double(-1e308), node_double(1e10), "double -inf", 25},
      {ot_mod_any, node_long(-7), node_long(2), "long -1"},
      {ot_mod_any, node_long(INT32_MIN), node_long(-1), "long 0"},
      {ot_mod_any, node_longlong(INT64_MIN), node_longlong(-1), "longlong 0"},
      {ot_mod_any, node_long(7), node_long(0), "null long", 1},
      {ot_mod_any, decimal("7.5"), decimal("2"), "decimal 1.5"},
      {ot_mod_any, text(u"a"), node_long(2), "null any", 41},
      {ot_pow_any, node_long(2), node_long(10), "long 1024"},
      {ot_pow_any, node_double(-4), node_double(0.5), "double 0", 27},
      {ot_pow_any, node_double(-4), node_double(2), "double 16"},
      {ot_pow_any, decimal("1.5"), node_long(2), "decimal 2.25"},
      {ot_min_any, node_long(-1), node_ulong(1), "unsignedlong 1"},
      {ot_max_any, decimal("1.5"), node_long(1), "decimal 1.5"},
      {ot_eq_any, text(u"abc"), node_character(u'a'), "true"},
      {ot_lt_any, text(u"a"), text(u"B"), "true"},
      {ot_eq_any, text(u"a"), text(u"A"), "false"},
      {ot_eq_any, moment(10, 1), moment(10, 2), "true"},
      {ot_ge_any, moment(10, 0), moment(12, 0), "false"},
      {ot_eq_any, node_double(NAN), node_double(NAN), "false"},
      {ot_gt_any, node_long(-1), node_ulong(1), "true"},
      {ot_eq_any, text(u"12"), node_date(s, {}, type_date), "null any", 40},
      {ot_eq_any, text(u"abc"), ot_create_chararray_from_string(s, u"abc"), "true"},
      {ot_lt_any, ot_create_chararray_from_string(s, u"a"), ot_create_chararray_from_string(s, u"b"), "false", 29},
      {ot_add_any, ot_create_chararray_from_string(s, u"a"), text(u"b"), "null any", 29},
      {ot_and_any, node_boolean(true), node_null(type_boolean), "null boolean"},
  };
  for (const auto& c : cases) {
    OT_EXPR_STACK_SLOT result;
    result.node = c.a;
    EXPECT_EQ(c.op(s, result, c.a, c.b), 1);
    EXPECT_EQ(show(result.node), c.result) << "case " << &c - cases;
    EXPECT_EQ(s.error(), c.error) << c.result;
    ot_free_out_node(s, result.node);
  }

  OT_EXPR_STACK_SLOT slot;
  slot.set_decimal(dec("-1.5"));
  ot_ceiling_any(s, slot, slot.node);
  EXPECT_EQ(show(slot.node), "decimal -1");
  ot_neg_any(s, slot, node_uint(1));
  EXPECT_EQ(show(slot.node), "unsignedinteger 65535");
  ot_not_any(s, slot, node_long(1));
  EXPECT_EQ(s.error(), 41u);
  OBDATA place = node_integer(INT16_MAX);
  ot_incr_any(s, place);
  EXPECT_EQ(show(place), "integer -32768");
  place = node_null(type_integer);
  ot_decr_any(s, place);
  EXPECT_EQ(show(place), "null integer");
}

TEST(Values, AssignmentBringsValuesIntoTheTargetsType) {
  TestSession s;
  const auto variable = [&](uint16_t type, int places = any_places) {
    OBDATA n = ot_init_node_for_type(s, class_handle(no_group, type));
    if (type == type_decimal) n.flags = uint16_t((n.flags & ~places_mask) | places << places_shift);
    return n;
  };
  OBDATA five_bytes = make_node(5, uint16_t(style_long << style_shift | 1 << places_shift), type_blob);
  ot_init_var_node(s, five_bytes);
  EXPECT_EQ(show(five_bytes), "blob " + std::string(5, '\0'));
  const auto bytes = [&](std::string_view t) {
    return node_blob(s, {reinterpret_cast<const uint8_t*>(t.data()), t.size()});
  };
  const struct {
    OBDATA target, value;
    std::string result;
    uint32_t error = 0;
  } cases[] = {
      {variable(type_decimal, 2), node_decimal(s, dec("1.2351")), "decimal 1.24"},
      {variable(type_decimal), node_real(0.1f), "decimal 0.1"},
      {variable(type_decimal, 2), node_null(type_decimal), "null decimal"},
      {variable(type_double), node_long(3), "double 3"},
      {variable(type_long), node_decimal(s, dec("3.99")), "long 3"},
      {variable(type_integer), node_null(type_long), "null integer"},
      {variable(type_character), node_string(s, u"xyz"), "character x"},
      {variable(type_string), node_character(u'x'), "string x"},
      {variable(type_string), node_string(s, u""), "string "},
      {variable(type_blob), bytes("abc"), "blob abc"},
      {five_bytes, bytes("abc"), "blob abc" + std::string(2, '\0')},
      {own_value(s, node_borrowed(five_bytes)), bytes("abcdefgh"), "blob abcde"},
      {variable(type_any), node_decimal(s, dec("1.50")), "decimal 1.50"},
      {variable(type_any), node_string(s, u"xy"), "string xy"},
      {variable(type_any), ot_create_chararray_from_string(s, u"xy"), "{character x, character y}"},
      {ot_create_chararray_from_string(s, u"old"), node_string(s, u"xy"), "{character x, character y}"},
      {variable(type_string), node_long(5), "string ", 19},
      {variable(type_long), bytes("abcd"), "long 0", 19},
  };
  for (const auto& c : cases) {
    OBDATA target = c.target;
    EXPECT_EQ(ot_set_lvalue(s, target, c.value), 1);
    EXPECT_EQ(show(target), c.result);
    EXPECT_EQ(s.error(), c.error) << c.result;
    const OBDATA copy = own_value(s, node_borrowed(target));  // a second assignment must free the first value
    ot_assign_lvalue_any(s, target, copy);
    EXPECT_EQ(show(target), c.result);
    ot_free_out_node(s, target);
  }
}

TEST(Values, TextGrowsInPlaceAndCopiesWhatItBorrows) {
  TestSession s;
#ifdef KX_SANITIZED
  const size_t times = 1000;  // blocks have no spare room there
#else
  const size_t times = 2000000;
#endif
  OBDATA text = node_string(s, u"ab");
  const int64_t begin = thread_cpu_nano();
  for (size_t i = 1; i < times; ++i) append_in_place(s, text, node_borrowed(text), node_string(s, u"ab"));
  EXPECT_LT(thread_cpu_nano() - begin, 5'000'000'000);  // copying each time takes hours
  EXPECT_EQ(text_of(text).size(), 2 * times);
  ot_free_out_node(s, text);

  text = node_string(s, u"abc");
  const OBDATA seen = node_borrowed(text);
  OBDATA other = node_empty(type_string);
  assign_as_string(s, other, seen);
  append_in_place(s, text, seen, node_string(s, u"bc"));
  append_in_place(s, text, node_borrowed(text), node_borrowed(text));
  EXPECT_EQ(show(text), "string abcbcabcbc");
  EXPECT_EQ(show(other), "string abc");
  const OBDATA answer = own_value(s, node_borrowed(text));  // as a function returns the text: both own it
  append_in_place(s, text, answer, node_string(s, u"!"));
  EXPECT_EQ(show(text), "string abcbcabcbc!");
  assign_as_string(s, text, node_borrowed(text));  // itself
  OBDATA joined = ot_string_cat(s, node_borrowed(other), node_borrowed(other));
  joined = ot_string_cat(s, joined, node_string(s, u"!"));
  EXPECT_EQ(show(joined), "string abcabc!");
  EXPECT_EQ(show(other), "string abc");
  for (OBDATA* n : {&text, &other, &joined}) ot_free_out_node(s, *n);
}

TEST(Values, AnyVariablesConvertOrSayWhyNot) {
  TestSession s;
  const auto handle = [](uint16_t type) { return class_handle(no_group, type); };
  const struct {
    OBDATA value;
    uint16_t type;
    const char* result;
    uint32_t error = 0;
  } cases[] = {
      {node_double(2.5), type_decimal, "decimal 2.5"},
      {node_null(type_long), type_double, "null double"},
      {ot_create_chararray_from_string(s, u"ab"), type_string, "string ab"},
      {node_string(s, u"ab"), type_character, "character a"},
      {node_string(s, u"ab"), type_integer, "string ab", 19},
      {node_boolean(true), type_integer, "true", 19},
      {node_empty(type_any), type_integer, "any", 91},
      {OBDATA{}, type_integer, "\1void", 63},
      {ot_create_chararray_from_string(s, u"a"), type_integer, "{character a}", 29},
  };
  for (const auto& c : cases) {
    OT_EXPR_STACK_SLOT slot;
    slot.set(c.value);
    EXPECT_EQ(convert_to_any(s, slot, handle(c.type)), 1);
    EXPECT_EQ(show(slot.node), c.result);
    EXPECT_EQ(s.error(), c.error) << c.result;
    ot_free_out_node(s, slot.node);
  }
}

TEST(Values, NativesReadTheirArgumentsInOrder) {
  TestSession s;
  OBDATA arguments[] = {node_string(s, u"text"), node_character(u'c'), node_decimal(s, dec("1.5")),
                        node_null(type_long), node_string(s, u"kept")};
  s->call.arguments = {arguments, sizeof(OBDATA), 5, 0};
  bool null;
  EXPECT_EQ(string_argument(s, null), u"text");
  EXPECT_EQ(string_argument(s, null), u"c");
  EXPECT_EQ(ot_get_longarg(s, null), 1);
  EXPECT_FALSE(null);
  ot_get_longarg(s, null);
  EXPECT_TRUE(null);
  ot_set_return_val(s, keep_argument(s));
  EXPECT_EQ(ot_get_intarg(s, null), 0);
  EXPECT_TRUE(null);
  for (OBDATA& n : arguments) ot_free_out_node(s, n);
  EXPECT_EQ(show(s->call.result.node), "string kept");
  ot_set_return_dec(s, dec("2.50"));  // frees the text
  EXPECT_EQ(show(s->call.result.node), "decimal 2.50");
  return_string(s, std::u16string_view(u"a\0b", 3));
  EXPECT_EQ(show(s->call.result.node), "string a");
}

}  // namespace
}  // namespace kx
