// What native code hands to a routine that it calls: a list of arguments, and variables that the routine may change.
// The functions are in calls/arguments.cpp.
//
// Nobody frees them by hand. The list owns the values in it. A call takes those that it passes by value out of the
// list, and whatever is left ends with the list: after a call that failed, and also without any call. Two kinds of
// arguments aren't the list's own. A borrowed one belongs to somebody who keeps it until the call has ended. An object
// is only passed on: whoever needs it afterwards holds it, for instance with a KeptValue.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "runtime/model/value.h"

namespace kx {

// A package is what an argument by reference consists of: it leads to the variable, for as long as that is there.
RefPackage package_to(OBDATA& variable);

// A variable of native code's own, for the time of a call. It holds its object, as any variable does, and stays where
// it is, since references lead there.
class NativeVariable {
 public:
  NativeVariable(ObThis*, const OBDATA& first);  // owns its first value from now on
  ~NativeVariable();
  NativeVariable(const NativeVariable&) = delete;
  NativeVariable& operator=(const NativeVariable&) = delete;

  OBDATA reference();  // an argument through which a routine changes the variable, for as long as that is there
  OBDATA take();       // the value, which is the caller's from now on; nobody holds its object any more
  OBDATA value;

 private:
  ObThis* const session_;
  RefPackage package_;
};

class CallArguments {
 public:
  CallArguments() = default;  // for a call without any
  CallArguments(ObThis*, std::vector<OBDATA> values);
  explicit CallArguments(ObThis* s) : session_(s) {}  // a list to which arguments will be added
  CallArguments(CallArguments&&) noexcept;
  CallArguments& operator=(CallArguments&&) noexcept;
  ~CallArguments() { clear(); }

  // Adds an argument, and answers its place in the list, which is good until the next one is added.
  OBDATA& add(const OBDATA& value) { return nodes_.emplace_back(value); }
  void add_readonly(OBDATA value);                    // the routine looks at the value without taking it
  void add_reference(OBDATA& variable);               // to a variable that somebody keeps until the call has ended
  NativeVariable& new_variable(const OBDATA& first);  // a variable that ends with the list, but is no argument yet
  NativeVariable& add_variable(const OBDATA& first);  // such a variable, which is passed by reference
  void shorten(size_t count);                         // keeps so many arguments, and frees those behind
  void clear();

  size_t size() const { return nodes_.size(); }
  OBDATA& operator[](size_t i) { return nodes_[i]; }
  const OBDATA& operator[](size_t i) const { return nodes_[i]; }
  OBDATA* begin() { return nodes_.data(); }
  OBDATA* end() { return begin() + size(); }
  const OBDATA* begin() const { return nodes_.data(); }
  const OBDATA* end() const { return begin() + size(); }

 private:
  ObThis* session_ = nullptr;
  std::vector<OBDATA> nodes_;
  std::vector<std::unique_ptr<NativeVariable>> variables_;
};

}  // namespace kx
