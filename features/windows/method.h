// `method` does what every native of a control begins and ends with. When an argument is null, so is the answer. When
// the object isn't shown, the answer is -1, "" or false. Otherwise a function, the body, gets the object's widget or
// record, whichever type its first parameter has, and then the script's arguments. Widget and record stay until the
// body returns.
//
//   int32_t fnLISTDeleteItem(ObThis* s, uint32_t) {
//     return method<int16_t>(s, [](ListBox& list, int16_t index) {
//       return list.remove(index - 1) ? list.count() : -1;
//     });
//   }
//
// A body's parameters can be Text, bool, int16_t, int32_t, uint32_t, double, DateTime, Bytes, an enum, OBDATA (any
// value, borrowed), OB_OBJECT_BASE*, Ref<CtlData> (null unless that object is shown), RefPackage* (a variable passed by
// reference), and std::optional of these (a script may leave it out). Results can be int16_t, int32_t, uint32_t,
// double, bool, Text (the body may answer a std::u16string) and OBDATA (any value).
#pragma once
#include <tuple>

#include "features/windows/control.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {

using Text = std::u16string_view;
using Bytes = std::span<const uint8_t>;

namespace methods {

template <class T>
constexpr bool may_be_left_out = false;
template <class T>
constexpr bool may_be_left_out<std::optional<T>> = true;

template <class T>
T read(Arguments& arguments) {
  if constexpr (may_be_left_out<T>) {
    if (!arguments.more()) return T();
    return T(read<typename T::value_type>(arguments));
  } else if constexpr (std::is_same_v<T, Text>) return arguments.text();
  else if constexpr (std::is_same_v<T, Bytes>) return arguments.blob();
  else if constexpr (std::is_same_v<T, bool>) return arguments.boolean();
  else if constexpr (std::is_same_v<T, int16_t>) return arguments.integer();
  else if constexpr (std::is_integral_v<T>) return T(arguments.whole());
  else if constexpr (std::is_same_v<T, double>) return arguments.number();
  else if constexpr (std::is_same_v<T, DateTime>) return arguments.date();
  else if constexpr (std::is_same_v<T, OBDATA>) return arguments.any();
  else if constexpr (std::is_same_v<T, OB_OBJECT_BASE*>) return arguments.object();
  else if constexpr (std::is_same_v<T, Ref<CtlData>>) return FN_GetObjectWindowRecord(arguments.object());
  else if constexpr (std::is_same_v<T, RefPackage*>) return arguments.place();
  else return T(arguments.choice());
}

inline int32_t answer(Arguments& arguments, Text result) { return arguments.answer_text(result); }
inline int32_t answer(Arguments& arguments, bool result) { return arguments.answer(node_boolean(result)); }
inline int32_t answer(Arguments& arguments, int16_t result) { return arguments.answer(node_integer(result)); }
inline int32_t answer(Arguments& arguments, int32_t result) { return arguments.answer(node_long(result)); }
inline int32_t answer(Arguments& arguments, uint32_t result) { return arguments.answer(node_ulong(result)); }
inline int32_t answer(Arguments& arguments, double result) { return arguments.answer(node_double(result)); }
inline int32_t answer(Arguments& arguments, const OBDATA& result) { return arguments.answer(result); }

// What a function answers when its object isn't shown, unless `method` was told otherwise.
template <class Result>
constexpr Result failure() {
  if constexpr (std::is_signed_v<Result>) return -1;
  else return {};
}

// The control whose function a script has called. For functions of other objects, `call` takes another class with the
// same members: `find` looks for the body's first parameter, and `run` runs the body. `Result` is the type that the
// script gets, for a `run` that has to fit the body's answer into it.
class CalledControl {
 public:
  explicit CalledControl(ObThis* s) : record_(FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s))) {}

  template <class Target>
  Target* find() const {
    if constexpr (std::is_base_of_v<CtlData, Target>) return dynamic_cast<Target*>(record_.get());
    else return record_ ? dynamic_cast<Target*>(record_->widget.get()) : nullptr;
  }
  template <class Result, class Work>
  auto run(const Work& work) const {
    return work();
  }

 private:
  const Ref<CtlData> record_;
};

// Reads the arguments as the body's type says, and runs the body. They are read even when the object isn't shown: if
// one is null, `arguments` sets its `null`, and then answers null whatever `answer` is given. The last parameter is
// only there for its type, which has the types of the body's parameters.
template <class Called, class Result, class Body, class Returned, class Target, class... Parameters>
int32_t call(ObThis* s, const Body& body, Result absent, Returned (Body::*)(Target&, Parameters...) const) {
  Arguments arguments(s, s->call.arguments.count);
  Called called(s);
  const std::tuple<std::remove_cvref_t<Parameters>...> values{read<std::remove_cvref_t<Parameters>>(arguments)...};
  Target* const target = called.template find<Target>();
  if (!target || arguments.null) return answer(arguments, absent);
  const auto work = [&](const auto&... p) -> Returned { return body(*target, p...); };
  const Returned returned = called.template run<Result>([&] { return std::apply(work, values); });
  return answer(arguments, Result(returned));
}

}  // namespace methods

// `absent` is the answer for an object that isn't shown.
template <class Result, class Body>
int32_t method(ObThis* s, const Body& body, Result absent = methods::failure<Result>()) {
  return methods::call<methods::CalledControl>(s, body, absent, &Body::operator());
}

}  // namespace kx
