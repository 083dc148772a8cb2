// What is dragged over our windows, or away from them (drops.cpp).
#pragma once
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/drops.h"

namespace kx::ui {

struct Outgoing;

class Drops {
 public:
  explicit Drops(Desktop::State& desktop) : desktop_(desktop) {}
  void drag(const Ref<Widget>& window, const display::Event&);
  void ended(int32_t outcome);

  Drop effect{};                 // what a drop on the control under the pointer would do
  Outgoing* outgoing = nullptr;  // what a person drags away from here

 private:
  Desktop::State& desktop_;
  std::weak_ptr<Filter> target_;  // the control over which something is dragged
};

}  // namespace kx::ui
