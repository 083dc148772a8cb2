// Tool tips (tips.cpp).
#pragma once
#include "platform/toolkit/core/inside.h"

namespace kx::ui {

class Tips {
 public:
  void follow(Widget* under_pointer, Point pointer);
  void put_away();

 private:
  std::weak_ptr<Widget> tip_;
};

}  // namespace kx::ui
