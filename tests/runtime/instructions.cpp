// Every instruction on small values, in the usual code and in the one with hooks. What needs a library (global
// variables, functions, parents, SQL) is the affair of the scripts.
#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "runtime/engine/engine.h"
#include "tests/runtime/machine.h"

namespace kx {
namespace {

// Instructions without "SM_", numbers for their operands, and constants: INT:7 DOUBLE:1.5 DEC:7 STRING:ab. $TYPE is the
// number of the variable of that type, field:TYPE the reference of such a field, call:N that of a slot; class:NAME
// creates an object by name. What is left is returned.
class Instructions : public testing::Test {
 protected:
  // The order is part of the notation: a type's place here is the number of its variable and of
  // its field. INT is 0 and HANDLE 14, so the array that expect() adds is variable 15, a number
  // the cases write out. A new row must keep the numbers in front and moves that 15.
  static constexpr std::pair<const char*, uint16_t> types[] = {
      {"INT", type_integer},       {"UINT", type_uint},  {"LONG", type_long},       {"ULONG", type_ulong},
      {"LONGLONG", type_longlong}, {"FLOAT", type_real}, {"DOUBLE", type_double},   {"DEC", type_decimal},
      {"STRING", type_string},     {"BLOB", type_blob},  {"DATE", type_date},       {"TIME", type_time},
      {"DATETIME", type_datetime}, {"ANY", type_any},    {"HANDLE", type_objhandle}};
  // The first eight rows, INT to DEC, are the numeric types; the tests that build their texts per
  // type take just this part of the table.
  static constexpr size_t numeric = 8;

  // Searches the names of all instructions for the one that matches. An unknown name gives
  // opcode_count, which the tests use to ask whether an instruction exists for a type.
  static uint16_t opcode(const std::string& name) {
    for (uint16_t op = 0; op < opcode_count; ++op)
      if (rt_pcode_name_index(op) == "SM_" + name) return op;
    return opcode_count;
  }

  // The place of the type in the table, for example 2 for LONG. A name that isn't there gives 15,
  // which is the number of the array, so the spelling has to match.
  static uint16_t number_of(const std::string& type) {
    return uint16_t(std::ranges::find_if(types, [&](auto t) { return t.first == type; }) - types);
  }

  // Appends the instruction that pushes one constant. Operands are 16-bit words, so a 32-bit value
  // is split with its low half first: LONG:131075 becomes the words 3 and 2.
  void constant(Code& code, const std::string& type, const std::string& text) {
    const auto with = [&](int op, uint32_t v) { code({op, int(v & 0xFFFF), int(v >> 16)}); };
    // Meaningful just for the branches that use op; field, call, class and DEC choose their own
    // instructions. Types without a branch, such as INT, UINT and BOOL, end in the last one with a
    // single word as operand.
    const int op = opcode("PUSH_CONST_" + type);
    if (type == "field") with(SM_PUSH_CONST_REF, m.field(number_of(text)));
    else if (type == "call") code({int(m.call(uint16_t(std::stoi(text))) & 0xFFFF), 0x8000});
    else if (type == "class") with(SM_CREATE, m.number(int64_t(m.text(to_utf16(text)))));
    else if (type == "STRING") with(op, m.text(to_utf16(text)));
    else if (type == "DOUBLE") with(op, m.number(std::stod(text)));
    else if (type == "LONGLONG") with(op, m.number(int64_t(std::stoll(text))));
    else if (type == "FLOAT") with(op, std::bit_cast<uint32_t>(std::stof(text)));
    else if (type == "DEC") {
      // A decimal is made at run time from a long, so the text has to be a whole number in the
      // range of a long.
      constant(code, "LONG", text);
      // The operand counts from the top of the stack, 1 being the value just pushed. In the case
      // "INT:1 LONG:2 CNV_INT_TO_LONG 2" it is the lower value that gets converted.
      code({SM_CNV_LONG_TO_DEC, 1});
    } else if (type == "LONG" || type == "ULONG") with(op, uint32_t(std::stoll(text)));
    else code({op, std::stoi(text)});
  }

  // Turns each word of the text into code, going by its form: a constant has a colon, a variable
  // starts with $, an operand with a digit, and the rest are instruction names. Words end at white
  // space, so a constant can't contain any, and a bare operand can't be negative.
  Code assemble(const std::string& text) {
    Code code;
    std::istringstream in(text);
    for (std::string word; in >> word;) {
      // The first colon divides type and value, so STRING:25:00 is the text 25:00.
      const size_t colon = word.find(':');
      if (colon != word.npos) constant(code, word.substr(0, colon), word.substr(colon + 1));
      else if (word[0] == '$') code({number_of(word.substr(1))});
      else code({std::isdigit(word[0]) ? std::stoi(word) : opcode(word)});
    }
    // The added return also serves as the target of jumps. In "INT:1 BOOL:2 JUMPTRUE 18 POP INT:2"
    // nine words come before it, two bytes each, so 18 leads straight to it, past the POP.
    return code({SM_RETURN, 1, 0});
  }

  // Slot 2 runs the code, slot 3 doubles a long, slot 4 answers 7. Variables and fields are of the types above, then
  // comes an array of longs.
  void expect(const std::string& text, const std::string& wanted) {
    std::vector<OBDATA> variables;
    // One start value per row, in the order of the table, so that number_of() finds the right
    // variable.
    for (const auto& type : types) variables.push_back(ot_init_node_for_type(m, class_handle(no_group, type.second)));
    // The counter gives each class a name of its own, n_1, n_2 and so on, because all classes of a
    // test live in the same machine.
    const uint16_t type = m.add_class(u"n_" + longlong_text(++classes), variables, 5);
    // Added after the class has been given its fields, so that the array gets number 15 among the
    // variables of the script.
    variables.push_back(make_node(0, flags_array, type_long));
    m.script(type, 2, u"f", type_any, 0, variables, assemble(text));
    // Variable 0 is the argument here: called with 4, the script returns 8.
    m.script(type, 3, u"twice", type_long, 1, {node_long(0)}, assemble("PUSH_LOCAL_VAR 0 LONG:2 MULT_LONG"));
    m.script(type, 4, u"seven", type_long, 0, {}, assemble("LONG:7"));
    // Both passes must give the same text. Each one runs on a new object, so what the first pass
    // wrote to fields can't help the second.
    for (const uint32_t attention : {0u, uint32_t(attention_debugger)}) {
      m->engine.attention = attention;
      OBDATA result = m.run(m.create(type), 2);
      const uint32_t error = m.error();
      // An error takes the place of the value, so a case can expect "error 3" in the same way as
      // "long 3". The text of the case is printed when the two differ.
      EXPECT_EQ(error ? "error " + std::to_string(error) : show(result), wanted) << text;
      if (!result.is_object()) ot_free_out_node(m, result);
    }
  }

  Machine m;
  // Starts at 0 for each test, since gtest builds a new fixture for it. The case with class:n_1
  // relies on this: that class comes from the first expect() of its own test.
  int classes = 0;
};

// Fills in the type for each #, so "#:6 NEGATE_#" with INT is "INT:6 NEGATE_INT". The search
// starts over after each replacement, so the type itself must not contain a #, or the loop
// wouldn't end.
std::string with(std::string text, const std::string& type) {
  for (size_t at; (at = text.find('#')) != text.npos;) text.replace(at, 1, type);
  return text;
}

// Builds the same small scripts for each numeric type. The operands are chosen so that results are
// whole and not negative, and read alike in all eight types.
TEST_F(Instructions, WorkOnEveryTypeOfNumber) {
  for (const auto& [name, type] : std::span(types, numeric)) {
    // The class name with a space is the start of an expected value, as in "integer 8". For a null
    // the space is cut off again: "null integer".
    const std::string is = to_utf8(ot_get_class_name(m, type)) + " ", null = "PUSH_NULL " + std::to_string(type) + " ";
    const bool whole = type != type_real && type != type_double && type != type_decimal;
    // Results for 6 on the left and 2 on the right; the left operand is pushed first.
    const std::pair<std::string, const char*> operators[] = {{"ADD", "8"},    {"SUB", "4"}, {"MULT", "12"},
                                                             {"POWER", "36"}, {"DIV", "3"}, {"MOD", "0"},
                                                             {"MIN", "2"},    {"MAX", "6"}};
    for (const auto& [op, result] : operators) {
      // DIV_# of a whole type is given a single value and must leave it as it is. The division
      // itself is checked through DIV_ANY below, where 6 and 2 give 3.
      if (op == "DIV" && whole) {
        expect(with("#:6 DIV_#", name), is + "6");  // does nothing
      } else if (opcode(op + "_" + name) != opcode_count) {
        // Not each operator has an instruction for each type; where it is missing, the ANY form
        // below is the check.
        expect(with("#:6 #:2 " + op + "_#", name), is + result);
        expect(with(null + "#:2 " + op + "_#", name), "null " + is.substr(0, is.size() - 1));
      }
      // The conversion at the end brings the result back to the type under test, so the same
      // expected text serves the typed form and the ANY form.
      expect(with("#:6 #:2 " + op + "_ANY CNV_ANY_TO_# 1", name), is + result);
    }
    // Adding 8 to the negated 6 gives 2, which signed and unsigned types show alike.
    expect(with("#:6 NEGATE_# #:8 ADD_#", name), is + "2");
    // One digit for each left value 0, 1 and 2, compared with 1 on the right. GE has "011": 0 >= 1
    // fails, 1 >= 1 and 2 >= 1 hold.
    const std::pair<std::string, std::string> relations[] = {{"EQ", "010"}, {"NE", "101"}, {"GT", "001"},
                                                             {"LT", "100"}, {"GE", "011"}, {"LE", "110"}};
    for (const auto& [op, holds] : relations) {
      for (int left : {0, 1, 2})
        for (const char* form : {"_#", "_ANY"})
          expect(with("#:" + std::to_string(left) + " #:1 " + op + form, name), holds[left] == '1' ? "true" : "false");
      expect(with(null + "#:1 " + op + "_#", name), "null boolean");
    }
    // Each numeric type is converted to each other one. The names are compared as strings, since
    // two plain pointers would compare addresses.
    for (const auto& [from, unused] : std::span(types, numeric))
      if (from != std::string(name)) expect(with(from + std::string(":7 CNV_") + from + "_TO_# 1", name), is + "7");
    // DOUBLE, LONGLONG and DEC have their own instructions for reading an item, a field or a
    // variable; the other types share the one without a suffix.
    const std::string wide = type == type_double || type == type_longlong || type == type_decimal ? "_#" : "";
    // An item of a list; one after its end, unchecked and checked.
    const std::string items =
        "#:6 BUILD_UNBOUNDED_ARRAYLIST " + std::to_string(type) + " " + std::to_string(flags_of_type(type)) + " 1 ";
    // The checked index shortens DOUBLE to DBL, so the common suffix doesn't fit there.
    for (const std::string& checked :
         {"INDEX_ERR_CHK" + (type == type_double ? "_DBL" : wide), std::string("INDEX_ERR_CHK_ANY")}) {
      expect(with(items + "LONG:1 CALC_UNBOUNDED_ARRAY_BOUND " + checked, name), is + "6");
      expect(with(items + "LONG:2 CALC_UNBOUNDED_ARRAY_BOUND " + checked, name), "error 3");
    }
    expect(with(items + "LONG:1 CALC_UNBOUNDED_ARRAY_BOUND INDEX" + wide, name), is + "6");
    expect(with(items + "LONG:2 CALC_UNBOUNDED_ARRAY_BOUND INDEX" + wide, name), is + "0");
    // A variable, a package of it, and a field.
    const std::pair<std::string, std::string> places[] = {
        {"PUSH_LOCAL_VAR_LV $# ", " 0 "}, {"PUSH_LOCAL_VAR_RP $# ", " 2 "}, {"PUSH_THIS field:# DOT_LV 1 ", " 2 "}};
    const std::pair<std::string, const char*> changes[] = {{"#:2 ADDASSIGN_#", "8"},
                                                           {"#:2 SUBASSIGN_#", "4"},
                                                           {"#:2 MULTASSIGN_#", "12"},
                                                           {"INCR_#", "7"},
                                                           {"DECR_#", "5"}};
    for (const auto& [place, form] : places) {
      // The places above push something to assign to; the value is read back with a separate
      // instruction, for a field or for a variable.
      const std::string read =
          place.starts_with("PUSH_THIS") ? "PUSH_THIS field:# DOT" + wide + " 0" : "PUSH_LOCAL_VAR" + wide + " $#";
      // For INT, the first place and ADDASSIGN this gives "PUSH_LOCAL_VAR_LV $INT INT:6 ASSIGN_INT
      // 0 PUSH_LOCAL_VAR_LV $INT INT:2 ADDASSIGN_INT 0 0 PUSH_LOCAL_VAR $INT", and 8 is left. The
      // place is pushed anew for the change, and the changing instructions take one operand more
      // than ASSIGN.
      for (const auto& [change, result] : changes)
        expect(with(place + "#:6 ASSIGN_#" + form + place + change + form + "0 " + read, name), is + result);
    }
  }
}

// Each row is a script and the text of its result or error. The rows cover the edges: overflow,
// nulls, division by zero, wrong types on the stack, and indexes outside an array.
TEST_F(Instructions, WorkOnEverythingElse) {
  // The operands are the type number, the flags and the count of items, which must agree with the
  // three longs pushed before.
  const std::string list = "LONG:4 LONG:5 LONG:6 BUILD_UNBOUNDED_ARRAYLIST 2 7424 3 ";
  // Stores the list in variable 15, the array, for the cases that need a variable and not just a
  // value on the stack.
  const std::string filled = "PUSH_LOCAL_VAR_LV 15 " + list + "ASSIGN_ARRAY 0 ";
  // The last operand of BLOB counts the values it takes. With the length 2 the blob shows as ab;
  // the case that passes the text alone gets 4 bytes.
  const std::string first = "LONG:1 CALC_UNBOUNDED_ARRAY_BOUND ", blob = "STRING:ab INT:2 BLOB 0 2 ";
  // clang-format off
  const std::pair<std::string, const char*> cases[] = {
      {"INT:32767 INT:1 ADD_INT", "integer -32768"}, {"ULONG:0 ULONG:1 SUB_ULONG", "unsignedlong 4294967295"},
      {"INT:2 INT:-1 POWER_INT", "integer 1"}, {"FLOAT:-8 FLOAT:0.5 POWER_FLOAT", "error 27"},
      {"FLOAT:-1e20 FLOAT:3 POWER_FLOAT", "error 25"},
      {"DOUBLE:-2 DOUBLE:3e9 POWER_DOUBLE", "error 27"}, {"PUSH_NULL 4 DOUBLE:0 DIV_DOUBLE", "null double"},
      {"PUSH_NULL 3 FLOAT:0 DIV_FLOAT", "null real"}, {"DEC:1 DEC:0 DIV_DEC", "error 1"},
      {"DOUBLE:1.7976931348623157e308 DOUBLE:0 ADD_DOUBLE", "error 25"}, {"UINT:65535 UINT:1 GT_UINT", "true"},
      {"INT:-1 CNV_INT_TO_ULONG 1", "unsignedlong 4294967295"}, {"DOUBLE:-2.9 CNV_DOUBLE_TO_LONG 1", "long -2"},
      {"INT:1 LONG:2 CNV_INT_TO_LONG 2 SUB_LONG", "long -1"}, {"LONG:3 NEGATE_ANY ABS_ANY CEILING_ANY", "long 3"},
      {"PUSH_LOCAL_VAR_LV $FLOAT FLOAT:3e38 ASSIGN_FLOAT 0 PUSH_LOCAL_VAR_LV $FLOAT FLOAT:1e38 ADDASSIGN_FLOAT 0 0 INT:0", "error 25"},
      // Logic and jumps
      {"BOOL:1 PUSH_NULL 7 OR", "true"}, {"BOOL:0 PUSH_NULL 7 OR", "false"}, {"BOOL:0 PUSH_NULL 7 AND", "null boolean"},
      {"BOOL:0 NOT BOOL:1 EQ_BOOL BOOL:0 NE_BOOL", "true"}, {"BOOL:0 NOT_ANY BOOL:1 AND_ANY BOOL:0 OR_ANY", "true"},
      {"INT:1 BOOL:2 JUMPTRUE 18 POP INT:2", "integer 2"}, {"INT:1 PUSH_NULL 7 JUMPFALSE 18 POP INT:2", "integer 1"},
      {"PUSH_CONST_ENUM 1 16385 PUSH_CONST_ENUM 2 16385 NE_ENUM", "true"}, {"BREAKPOINT INT:1 RETURN 1 1 INT:1", "error 18"},
      {"RETURN_SUB INT:1", "error 15"}, {"PUSH_NULL 16642 THROW_EXCEPTION INT:1", "error 2"},
      {"PUSH_NULL 16642 DESTROY PUSH_PARENT", "error 43"}, {"PUSH_NTH_PARENT 1", "error 2"},
      {"PUSH_PRIMARY PUSH_THIS EQ_OBINST", "true"}, {"PUSH_NULL 6 CREATE_USING 0", "error 2"},
      // Built-in functions
      {"DOUBLE:-3.2 INT", "integer -4"}, {"DOUBLE:40000.5 INT", "integer 0"}, {"DOUBLE:1.2 CEILING", "double 2"},
      {"LONG:-3 ABS_LONG", "long 3"}, {"LONGLONG:-3 ABS_LONGLONG", "longlong 3"}, {"DOUBLE:-3 ABS_DOUBLE", "double 3"},
      {"DEC:-3 ABS_DEC", "decimal 3"}, {"DOUBLE:0 COS", "double 1"}, {"DOUBLE:0.5 PI SIN", "double 1"},
      {"DOUBLE:0.25 PI TAN CNV_DOUBLE_TO_FLOAT 1", "real 1"}, {"DOUBLE:2 EXP LOG", "double 2"}, {"DOUBLE:0 LOG", "error 5"},
      {"DOUBLE:100 LOGTEN", "double 2"}, {"DOUBLE:0 LOGTEN", "double 0"}, {"DOUBLE:9 SQRT", "double 3"},
      {"DOUBLE:-1 SQRT", "error 5"}, {"INT:5 FACT", "double 120"}, {"INT:171 FACT", "null double"},
      {"LONG:131075 INTHIGH", "integer 2"}, {"LONG:131075 INTLOW", "integer 3"}, {"LONG:1 RAND_LONG", "long 1"},
      {"DOUBLE:9 RAND_DOUBLE", "double 9"}, {"LONGLONG:9 RAND_LONGLONG", "longlong 9"}, {"LONG:-7 LONG:2 MOD_LONG", "long -1"},
      {"LONG:-2147483648 LONG:-1 MOD_LONG", "long 0"}, {"STRING:a ASC 0", "integer 97"}, {"STRING:abc LEN_STRING 0", "long 3"},
      {"STRING:aB UPPER 0 LEFTTRIM 1 RIGHTTRIM 1", "string AB"}, {"STRING:aB LOWER 0 TRIM 1", "string ab"},
      {"STRING:1.5 ISNUMBER 0", "true"}, {"STRING:2004-3-5 ISDATE 0", "true"}, {"STRING:25:00 ISTIME 0", "false"},
      {"PUSH_NULL 6 ISNULL 0", "true"}, {"PUSH_THIS ISVALID", "true"}, {"STRING:ab BLOB 0 1 LEN_BINARY 1", "long 4"},
      // Texts, blobs, dates
      {"STRING:a STRING:b CAT_STRING POP_POP STRING:c CAT_STRING POP_FREE", "string abc"},
      {"STRING:a PUSH_NULL 6 CAT_STRING FREE_POP", "null string"}, {blob + blob + "CAT_BINARY FREE_FREE", "blob abab"},
      {blob + blob + "EQ_BINARY 1 1", "true"}, {blob + "PUSH_LOCAL_VAR $BLOB NE_BINARY 0 1", "true"},
      {"PUSH_LOCAL_VAR_LV $BLOB " + blob + "ASSIGN_BLOB 0 PUSH_LOCAL_VAR $BLOB COPY_LVALUE_BINARY 1 CNV_ANY_TO_BINARY 1", "blob ab"},
      {"STRING:a STRING:B LT_STRING 0 0", "true"}, {"STRING:a STRING:A EQ_STRING 0 0", "false"},
      {"STRING:a CNV_STRING_TO_CHAR 1 0 STRING:B CNV_ANY_TO_CHAR 1 LT_CHAR", "true"},
      {"STRING:ab CNV_STRING_TO_CHAR 1 0 CNV_CHAR_TO_STRING 1", "string a"},
      {"STRING:ab CNV_STRING_TO_CHARARRAY 1 0 CNV_CHARARRAY_TO_STRING 1", "string ab"},
      {"STRING:abc ARRAY_BOUND_INFO 1 0 2 0 CNV_STRING_TO_BOUNDED_CHARARRAY 3 0 CNV_ANY_TO_STRING 1", "string ab"},
      {"PUSH_LOCAL_VAR $DATETIME CNV_ANY_TO_DATETIME 1 PUSH_LOCAL_VAR $DATETIME GE_DATETIME 0 0", "true"},
      {"PUSH_LOCAL_VAR $TIME CNV_ANY_TO_DATE 1", "error 19"}, {"PUSH_LOCAL_VAR $HANDLE CNV_ANY_TO_HANDLE 1", "objhandle"},
      {"STRING:a COPY_CONST_STRING 1 FREE DOUBLE:2 CONV_DBL_RVALUE_TO_PTR 1 COPY_EXPR_DOUBLE 1", "double 2"},
      {"PUSH_LOCAL_VAR_LV $STRING STRING:a DUP_STACKED_LVALUE 0 CAT_STRING POP_POP ASSIGN_STRING 0 PUSH_LOCAL_VAR $STRING", "string a"},
      // Any
      {"PUSH_LOCAL_VAR_ANY $ANY CNV_ANY_TO_LONG 1", "error 91"}, {list + "CNV_ANY_TO_BOOL 1", "error 29"},
      {"PUSH_LOCAL_VAR_LV $ANY LONG:5 ASSIGN_ANY 0 8 PUSH_LOCAL_VAR_LV $ANY INCR_ANY 0 0 PUSH_LOCAL_VAR_RP $ANY DECR_ANY 2 0 "
       "PUSH_LOCAL_VAR_RP $ANY DECR_ANY 2 0 PUSH_LOCAL_VAR_ANY $ANY COPY_LVALUE_ANY 1", "long 4"},
      // Arrays
      {"LONG:4 LONG:5 BUILD_BOUNDED_ARRAYLIST 2 7424 2 3 0", "{long 4, long 5, long 0}"},
      {list + "TRANSFORM_UNBOUNDED_TO_UNBOUNDED 1", "{integer 4, integer 5, integer 6}"},
      {list + "TRANSFORM_UNBOUNDED_TO_BOUNDED 2 0 2 0 TRANSFORM_BOUNDED_TO_UNBOUNDED 2", "{long 4, long 5}"},
      {list + "ARRAY_BOUND_INFO 3 0 5 0 ARRAY_BOUND_INFO 1 0 2 0 TRANSFORM_ANY_TO_BOUNDED 2 2 6 0 INT:2 LOWERBOUND 2 1", "long 3"},
      {list + "TRANSFORM_BOUNDED_TO_BOUNDED 2 0 7 0 0 UPPERBOUND 1 1", "long 7"}, {list + "INT:2 UPPERBOUND 2 1", "long -1"},
      {"LONG:1 TRANSFORM_ANY_TO_UNBOUNDED 2", "error 47"}, {list + list + "EQ_ARRAY", "true"}, {list + list + "NE_ARRAY", "false"},
      {"STRING:a UPPER 0 BUILD_UNBOUNDED_ARRAYLIST 6 3328 1 " + first + "INDEX_ERR_CHK", "string A"},
      {filled + "PUSH_LOCAL_VAR 15 LONG:4 CALC_UNBOUNDED_ARRAY_BOUND INDEX_ERR_CHK", "error 3"},
      {filled + "PUSH_LOCAL_VAR 15 LONG:4 CALC_UNBOUNDED_ARRAY_BOUND INDEX POP PUSH_LOCAL_VAR 15 COPY_ARRAY_INSTANCE 1",
       "{long 4, long 5, long 6, long 0}"},
      {filled + "PUSH_LOCAL_VAR 15 " + first + "INDEX_RP LONG:9 ASSIGN_LONG 2 PUSH_LOCAL_VAR 15 " + first + "INDEX_ANY", "long 9"},
      {"PUSH_LOCAL_VAR 15 PUSH_NULL 10 INDEX_RP POP INT:0", "error 66"}, {"PUSH_NULL 2 CALC_SIMPLE_ARRAY_BOUND 5 0", "error 8"},
      {"LONG:2 LONG:1 LONG:2 CALC_COMPLEX_ARRAY_BOUND 1 0 0 LONG:3 LONG:1 LONG:3 CALC_COMPLEX_ARRAY_BOUND 2 0 1", "unsignedlong 5"},
      // Calls
      {"PUSH_THIS LONG:4 DOTFUNCCALL call:3 1 0 FREE_INV_METH_ARGS 1 65535 0 POP_N_TIMES 2", "long 8"},
      {"LONG:4 EVENTCALL 3 1 49152 0 0 FREE_NODE_N 1 POP_N_TIMES 1", "long 8"},
      {"EVENTCALL 4 0 49152 0 0 PUSH_RESULT", "long 7"}, {"class:n_1 PUSH_THIS NE_OBINST", "true"},
      {"PUSH_THIS DOTFUNCCALL call:3 0 0 POP_N_TIMES 1", "error 84"}, {"PUSH_NULL 16642 DOTFUNCCALL call:3 0 0 POP_N_TIMES 1", "error 2"},
      // Values that aren't what the code takes them for
      {"PUSH_LOCAL_VAR_LV $LONG PUSH_THIS field:STRING DOT 0 ASSIGN_LONG 0 INT:0 PUSH_THIS field:STRING DOT 0 ADD_INT", "error 11"},
      {"STRING:a STRING:b ADD_ANY LONG:1 ADD_LONG", "error 11"}, {"PUSH_CONST_ENUM 5 6 LEN_STRING 0", "error 11"},
      {"PUSH_LOCAL_VAR $STRING PUSH_LOCAL_VAR_LV $STRING STRING:a ASSIGN_STRING 0", "error 11"},
      {"PUSH_THIS LONG:4 DOTFUNCCALL call:3 1 0 POP_N_TIMES 1 POP", "error 11"}};
  // clang-format on
  for (const auto& [text, wanted] : cases) expect(text, wanted);
}

// A copy has the same value, and a null stays one.
TEST_F(Instructions, CopyEveryTypeOfValue) {
  // clang-format off
  const std::tuple<std::string, std::string, const char*> values[] = {
      {"DOUBLE", "DOUBLE:7", "double 7"}, {"LONGLONG", "LONGLONG:7", "longlong 7"}, {"DEC", "DEC:7", "decimal 7"},
      {"STRING", "STRING:a UPPER 0", "string A"}, {"DATE", "", ""}, {"TIME", "", ""}, {"DATETIME", "", ""}};
  // clang-format on
  for (const auto& [name, value, shown] : values)
    for (const std::string& form :
         {"COPY_CONST_" + name, "COPY_LVALUE_" + name, "COPY_EXPR_" + name, "CONV_" + name + "_RVALUE_TO_PTR"}) {
      // Some types lack some of these forms. Without the skip, assemble() would emit opcode_count
      // as if it were an instruction.
      if (opcode(form) == opcode_count) continue;
      const std::string null = "PUSH_NULL " + std::to_string(types[number_of(name)].second) + " ";
      expect(null + form + " 1 ISNULL 0", "true");
      // Dates and times have no constant in this notation, so the copy of the variable's start
      // value is compared with the variable itself.
      if (value.empty()) expect(with("PUSH_LOCAL_VAR $# " + form + " 1 PUSH_LOCAL_VAR $# EQ_# 0 1", name), "true");
      else
        expect(with("PUSH_LOCAL_VAR_LV $# " + value + " " + form + " 1 ASSIGN_# 0 PUSH_LOCAL_VAR_ANY $#", name), shown);
    }
}

// Runs each instruction of the retired family by its number and expects the same error from all of
// them, with and without hooks.
TEST_F(Instructions, RetiredOnesAreErrors) {
  int count = 0;
  for (uint16_t op = 0; op < opcode_count; ++op) {
    if (opcode_info(op)->family != OpFamily::retired) continue;
    std::string text = std::to_string(op);
    // Gives the instruction as many zero operands as it takes, so the code around it stays well
    // formed.
    for (uint32_t i = 0; i < rt_semfun_args_index(op); ++i) text += " 0";
    expect(text, "error 11");
    ++count;
  }
  // Fails when an instruction joins or leaves the family, and keeps the test from passing when the
  // loop finds none.
  EXPECT_EQ(count, 23);
}

}  // namespace
}  // namespace kx
