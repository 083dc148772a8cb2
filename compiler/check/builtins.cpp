/*
 * Looks up the script functions that are compiled in line in one constant table. A row holds the
 * name, the way the function is handled, its SM_ code, and the types of argument and result. A
 * name leads to a row through a binary search; the row's place then serves as a short number for
 * it, which leads back to the same row. Rows stay where they are while the program runs, so
 * pointers to them remain good, but a new row shifts the numbers of those behind it.
 */
#include "compiler/check/builtins.h"

#include <algorithm>
#include <iterator>

namespace kx::compiler {

namespace {
// The rows are sorted by name, for the search in find_in_line.
const InLine functions[] = {{u"abs", InLine::own_type, SM_ABS_ANY, type_any, type_any},
                            {u"asc", InLine::text, SM_ASC, type_string, type_uint},
                            {u"ceiling", InLine::plain, SM_CEILING, type_double, type_double},
                            {u"cos", InLine::plain, SM_COS, type_double, type_double},
                            {u"exp", InLine::plain, SM_EXP, type_double, type_double},
                            {u"fact", InLine::plain, SM_FACT, type_integer, type_double},
                            {u"int", InLine::plain, SM_INT, type_double, type_integer},
                            {u"inthigh", InLine::plain, SM_INTHIGH, type_long, type_integer},
                            {u"intlow", InLine::plain, SM_INTLOW, type_long, type_integer},
                            {u"isdate", InLine::text, SM_ISDATE, type_string, type_boolean},
                            {u"isnull", InLine::null_test, SM_ISNULL, type_any, type_boolean},
                            {u"isnumber", InLine::text, SM_ISNUMBER, type_string, type_boolean},
                            {u"istime", InLine::text, SM_ISTIME, type_string, type_boolean},
                            {u"isvalid", InLine::object_test, SM_ISVALID, type_any, type_boolean},
                            {u"lefttrim", InLine::text, SM_LEFTTRIM, type_string, type_string},
                            {u"len", InLine::length, SM_LEN_STRING, type_string, type_long},
                            {u"log", InLine::plain, SM_LOG, type_double, type_double},
                            {u"logten", InLine::plain, SM_LOGTEN, type_double, type_double},
                            {u"lower", InLine::text, SM_LOWER, type_string, type_string},
                            {u"lowerbound", InLine::bound, SM_LOWERBOUND, type_any, type_long},
                            {u"max", InLine::pair, SM_MAX_ANY, type_any, type_any},
                            {u"min", InLine::pair, SM_MIN_ANY, type_any, type_any},
                            {u"mod", InLine::pair, SM_MOD_ANY, type_any, type_any},
                            {u"pi", InLine::plain, SM_PI, type_double, type_double},
                            {u"rand", InLine::plain, SM_RAND_LONG, type_long, type_long},
                            {u"righttrim", InLine::text, SM_RIGHTTRIM, type_string, type_string},
                            {u"sin", InLine::plain, SM_SIN, type_double, type_double},
                            {u"sqrt", InLine::plain, SM_SQRT, type_double, type_double},
                            {u"tan", InLine::plain, SM_TAN, type_double, type_double},
                            {u"trim", InLine::text, SM_TRIM, type_string, type_string},
                            {u"upper", InLine::text, SM_UPPER, type_string, type_string},
                            {u"upperbound", InLine::bound, SM_UPPERBOUND, type_any, type_long}};
}  // namespace

// Gives null for a name that is not in the table. The search stops at the first row not less than
// the name, so "ab" arrives at "abs" and the names have to be compared again, while "zero" arrives
// at the end, which has to be ruled out before the row is read. Case counts: the rows are in lower
// case, so "Abs" is not found.
const InLine* find_in_line(std::u16string_view name) {
  const auto found = std::ranges::lower_bound(functions, name, {}, &InLine::name);
  if (found == std::end(functions) || found->name != name) return nullptr;
  return found;
}

// The index has to be one that in_line_index gave, from 0 to 31 for the present rows.
const InLine& in_line_function(uint16_t index) { return functions[index]; }
// The pointer has to come from this table, so a null from find_in_line must be sorted out before.
// "abs" gives 0 and "asc" gives 1.
uint16_t in_line_index(const InLine* f) { return uint16_t(f - functions); }

}  // namespace kx::compiler
