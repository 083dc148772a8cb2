// A script's value of any type that a control keeps, such as the data of an item.
#pragma once
#include <memory>

#include "runtime/values/values.h"

namespace kx {

// The value is a copy, but objects are shared. A HeldValue must end before its session does; letting go of an object
// may run that object's destructor.
class HeldValue {
 public:
  HeldValue() = default;  // null
  HeldValue(ObThis*, const OBDATA& to_copy);
  explicit operator bool() const { return place_ != nullptr; }
  OBDATA get() const;  // borrowed: the value still belongs to the HeldValue

 private:
  struct Place;
  struct Release {
    void operator()(Place*) const;
  };
  // On the heap, since an object knows the addresses of the values that hold it. So the value mustn't move when the
  // HeldValue moves.
  std::unique_ptr<Place, Release> place_;
};

}  // namespace kx
