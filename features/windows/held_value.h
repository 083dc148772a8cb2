// A script's value of any type that a control keeps, such as the data of an item.
#pragma once
#include <memory>

#include "runtime/values/values.h"

namespace kx {

// It must end before its session does. Letting go of an object may run that object's destructor.
class HeldValue {
 public:
  HeldValue() = default;  // null
  HeldValue(ObThis*, const OBDATA& to_copy);
  explicit operator bool() const { return place_ != nullptr; }
  OBDATA get() const;  // borrowed

 private:
  struct Place;
  struct Release {
    void operator()(Place*) const;
  };
  std::unique_ptr<Place, Release> place_;  // objects know the places that hold them, so it never moves
};

}  // namespace kx
