// What the classes singlelineedit, multilineedit and editmask share.
#pragma once
#include "features/windows/control.h"
#include "platform/toolkit/text/edit.h"
#include "platform/toolkit/typing.h"

namespace kx {

// The record of an edit. It decides which keys are for the text, and which for the window.
class EditRecord : public CtlData, public ui::WritesLines {
 public:
  int32_t procedure(const Message&) override;
  void end_entry() override;
  bool writes_enter() const override;

 protected:
  // Whether Enter begins a new line instead of pressing the default button.
  virtual bool types_enter() const { return false; }
  virtual bool has_lines() const { return false; }
};

extern const ControlClass any_edit;         // the fields up to `text`, which all three have under the same numbers
extern const ControlClass edit_with_lines;  // also the other fields of multilineedit, except `text` and scrolling

void FN_FieldSetLimit(CtlData&, const Field&);  // how many characters a person can type

}  // namespace kx
