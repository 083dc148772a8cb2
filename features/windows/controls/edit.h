// What the classes singlelineedit, multilineedit and editmask share.
#pragma once
#include "features/windows/control.h"
#include "platform/toolkit/text/edit.h"

namespace kx {

class EditRecord : public CtlData {
 public:
  int32_t procedure(const Message&) override;

 protected:
  // Whether Enter begins a new line, not presses the default button.
  virtual bool types_enter() const { return false; }
  virtual bool has_lines() const { return false; }

 private:
  void tell_if_modified();

  bool enter_is_text_ = false;  // the one that is down, whatever scripts have done to the default button since
};

extern const ControlClass any_edit;         // the fields up to `text`, which all three have under the same numbers
extern const ControlClass edit_with_lines;  // with the rest of multilineedit but for its ways of scrolling

void FN_FieldSetLimit(CtlData&, const Field&);

}  // namespace kx
