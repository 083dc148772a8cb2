// The field over the label of an item, in lists and trees. It alone decides how people and scripts stop editing a
// label.
#pragma once
#include "platform/toolkit/text/edit.h"
#include "platform/toolkit/typing.h"

namespace kx::ui {

class LabelEdit : public Edit {
 public:
  std::function<void(bool accept)> done;  // ends the edit. Without `accept`, the item keeps its label

  // A script takes the edit away, as when it removes the item. The letters that follow mustn't search for other items.
  void cancel() {
    const Ref<Widget> keep = ref();
    if (focused()) wait_for_pause(*parent());
    done(false);
  }

 protected:
  bool on_key(Key key) override {
    if (!ends_label(key)) return Edit::on_key(key);
    done(key.code != key_escape);
    return true;
  }
  void on_focus(bool on) override {
    Edit::on_focus(on);
    if (!on) done(true);
  }
};

}  // namespace kx::ui
