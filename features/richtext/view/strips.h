// The strips, or bars, above the text in a view: tools, the ruler with the indents, and the tab stops. They take no
// focus, and change the text through the same functions as scripts do.
#pragma once
#include "features/richtext/view/view.h"

namespace kx::richtext {

class Strip : public ui::Widget {
 public:
  explicit Strip(View&);
  virtual int32_t height_for(int32_t width) const = 0;  // 0 while the bar isn't wanted
  void follow();                                        // the text has changed: repaints if that shows in the bar

 protected:
  // The bar's parent. This doesn't keep it alive, so a function of the bar that may run a script holds the view itself.
  View& view_;
  bool can_change() const { return view_.editable() && usable(); }
  void change(const std::function<void(Editor&)>&);  // carries out what a person does with the bar

  // What was painted last: how the text at the selection or, without one, at the caret looks.
  struct Shown {
    Style style;
    Format format;
    int32_t left = 0;  // where the text's left margin is, and how wide the text is, in pixels
    int32_t width = 0;
    bool editable = false;
    bool operator==(const Shown&) const = default;
  } shown_;
};

ui::Ref<Strip> make_tool_strip(View&);
std::vector<ui::Ref<Strip>> make_strips(View&);  // all strips, from the top

}  // namespace kx::richtext
