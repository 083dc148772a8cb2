// Built-in functions that calculate.
#include <cmath>

#include "platform/text/errors.h"
#include "platform/thread/thread.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

// For natives with one argument, a number: answers what `calculate` makes of it.
template <class Calculate>
int32_t answer_number(ObThis* s, Calculate&& calculate) {
  Arguments arguments(s);
  const double x = arguments.number();
  if (arguments.null) return arguments.answer_null(type_double);
  return arguments.answer(node_double(calculate(x)));
}

// What a function answers, besides raising an error, for an argument for which it isn't defined.
enum class Elsewhere { the_argument, zero };

// Like `answer_number`, but for a function that only has a value where `defined` says so. Other arguments raise
// `error`.
template <class Defined, class Calculate>
int32_t answer_where(ObThis* s, Defined&& defined, uint32_t error, Elsewhere elsewhere, Calculate&& calculate) {
  return answer_number(s, [&](double x) {
    if (defined(x)) return double(calculate(x));
    rt_error(s, error);
    return elsewhere == Elsewhere::the_argument ? x : 0;
  });
}

bool positive(double x) { return x > 0; }
bool not_negative(double x) { return x >= 0; }
bool is_sine(double x) { return x >= -1 && x <= 1; }

// The low bits of the number's whole part. Scripts get these wherever a number becomes a smaller type.
int16_t to_integer(double x) { return ot_get_int_value(node_double(x)); }

// For natives with two numbers as arguments: answers what `choose` returns. If an argument was null, Arguments::answer
// makes the result null, in this function and in those below.
template <class Choose>
int32_t answer_of_two(ObThis* s, Choose&& choose) {
  Arguments arguments(s);
  const double x = arguments.number();
  const double y = arguments.number();
  return arguments.answer(node_double(choose(x, y)));
}

// (decimal, places); null when the result doesn't fit.
int32_t answer_decimal(ObThis* s, bool (*change)(Decimal&, const Decimal&, int)) {
  Arguments arguments(s);
  const Decimal value = arguments.decimal();
  const int16_t places = arguments.integer();
  Decimal result{};
  if (arguments.null || !change(result, value, places)) return arguments.answer_null(type_decimal);
  ot_set_return_dec(s, result);
  return 1;
}

double factorial(int n) {
  double product = 1;
  for (int i = 2; i <= n; ++i) product *= i;
  return product;
}

}  // namespace

int32_t fnAbs(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::fabs(x); });
}
// What a loop of whole numbers makes of its last value and its step, if these can have any type. A number that is too
// large or too low becomes the largest or lowest one, with `is_beyond`. Nothing for a null, or after an error.
struct LoopNumber {
  int64_t whole;  // without the fraction
  int fraction;   // above or below 0 if there was one, with the number's sign
  bool is_beyond;
};
static std::optional<LoopNumber> loop_number(ObThis* s, const OBDATA& value) {
  if (value.is_null()) return {};
  if (!is_numeric(value.type) || value.is_array()) {
    rt_error(s, err_any_conversion, ot_get_class_name(s, value), ot_get_class_name(s, type_longlong));
    return {};
  }
  const bool is_real = value.type == type_double || value.type == type_real;
  if (!is_real && value.type != type_decimal) return LoopNumber{ot_get_longlong_value(value), 0, false};
  const double number = ot_get_double_value(value);
  if (std::isnan(number)) return {};
  if (std::fabs(number) > 0x1p63 || number == 0x1p63) return LoopNumber{number > 0 ? INT64_MAX : INT64_MIN, 0, true};
  const int64_t whole = is_real ? int64_t(number) : ot_get_longlong_value(value);
  const int fraction = is_real ? (number > double(whole)) - (number < double(whole))
                               : dec_compare(ot_get_dec_value(value), dec_from_longlong(whole));
  return LoopNumber{whole, fraction, false};
}

// The last whole number that a loop reaches which counts up or down to `last`, with a variable for the numbers from
// `least` to `most`. Null if there is no round. An error if the variable can't get there, but without a sign it counts
// down to 0 at most.
int32_t fnLastOfLoop(ObThis* s, uint32_t) {
  Arguments in(s);
  const std::optional<LoopNumber> last = loop_number(s, in.any());
  const int64_t least = in.longlong();
  const int64_t most = in.longlong();
  const bool down = in.boolean();
  if (!last) return in.answer(node_null(type_longlong));
  int64_t whole = last->whole;
  if (down && last->fraction > 0) ++whole;
  if (!down && last->fraction < 0) --whole;
  const bool is_above = whole > most || (last->is_beyond && whole > 0);
  const bool is_below = whole < least || (last->is_beyond && whole < 0);
  if (down && is_below && least == 0) return in.answer(node_longlong(0));
  if (down ? is_below : is_above) rt_error(s, err_endless_loop);
  const bool has_rounds = down ? !is_above : !is_below;
  return in.answer(has_rounds ? node_longlong(whole) : node_null(type_longlong));
}

int32_t fnStepOfLoop(ObThis* s, uint32_t) {
  Arguments in(s);
  const std::optional<LoopNumber> step = loop_number(s, in.any());
  return in.answer(step ? node_longlong(step->whole) : node_null(type_longlong));
}

int32_t fnCeiling(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::ceil(x); });
}
int32_t fnExp(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::exp(x); });
}
int32_t fnSin(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::sin(x); });
}
int32_t fnCos(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::cos(x); });
}
int32_t fnTan(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::tan(x); });
}
int32_t fnArcTan(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return std::atan(x); });
}

int32_t fnPi(ObThis* s, uint32_t) {
  return answer_number(s, [](double x) { return x * 3.141592653589793; });
}

int32_t fnArcSin(ObThis* s, uint32_t) {
  return answer_where(s, is_sine, err_range, Elsewhere::zero, [](double x) { return std::asin(x); });
}
int32_t fnArcCos(ObThis* s, uint32_t) {
  return answer_where(s, is_sine, err_range, Elsewhere::zero, [](double x) { return std::acos(x); });
}
int32_t fnLog(ObThis* s, uint32_t) {
  return answer_where(s, positive, err_negative, Elsewhere::the_argument, [](double x) { return std::log(x); });
}
// Unlike `log`, this function takes 0, and answers 0 for it.
int32_t fnLogTen(ObThis* s, uint32_t) {
  return answer_where(s, not_negative, err_negative, Elsewhere::the_argument,
                      [](double x) { return x == 0 ? 0 : std::log10(x); });
}
int32_t fnSqrt(ObThis* s, uint32_t) {
  return answer_where(s, not_negative, err_negative, Elsewhere::the_argument, [](double x) { return std::sqrt(x); });
}

int32_t fnMax(ObThis* s, uint32_t) {
  return answer_of_two(s, [](double x, double y) { return x > y ? x : y; });
}
int32_t fnMin(ObThis* s, uint32_t) {
  return answer_of_two(s, [](double x, double y) { return x < y ? x : y; });
}
int32_t fnMod(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const double x = arguments.number();
  const double y = arguments.number();
  if (arguments.null) return arguments.answer_null(type_double);
  if (y != 0) return arguments.answer(node_double(std::fmod(x, y)));
  arguments.answer_null(type_double);  // the result, besides the error
  return rt_error(s, err_divide_by_zero);
}
int32_t fnFact(ObThis* s, uint32_t) {
  Arguments arguments(s);
  constexpr int16_t largest = 170;  // the factorial of 171 is more than a double holds
  const int16_t n = to_integer(arguments.number());
  if (arguments.null || n > largest) return arguments.answer_null(type_double);
  return arguments.answer(node_double(factorial(n)));
}

int32_t fnInt(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_integer(to_integer(std::floor(arguments.number()))));
}
int32_t fnIntHigh(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_integer(int16_t(uint32_t(arguments.whole()) >> 16)));
}
int32_t fnIntLow(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_integer(int16_t(arguments.whole())));
}
int32_t fnSign(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const double x = arguments.number();
  int16_t sign = 0;
  if (x > 0) sign = 1;
  if (x < 0) sign = -1;
  return arguments.answer(node_integer(sign));
}

int32_t fnRound(ObThis* s, uint32_t) { return answer_decimal(s, dec_round); }
int32_t fnTruncate(ObThis* s, uint32_t) { return answer_decimal(s, dec_truncate); }

// A random number from 1 to the argument.
int32_t fnRand(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const int32_t n = arguments.whole();
  if (arguments.null) return arguments.answer_null(type_long);
  return arguments.answer(node_long(ot_rand(s, n)));
}

// Begins a new series of random numbers. The same seed gives the same series, but the seed 0 gives another series each
// time.
int32_t fnRandomize(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const int32_t seed = arguments.whole();
  if (!arguments.null) ot_randomize(s, seed ? uint32_t(seed) : tick_count());
  return arguments.answer(node_integer(1));
}

}  // namespace kx
