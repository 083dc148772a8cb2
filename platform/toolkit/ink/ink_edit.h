// An edit of many lines that can be written on with a pen. Gestures edit the text. Other strokes wait to be recognised,
// but there is no recogniser: it is always done without a result.
#pragma once
#include "platform/toolkit/ink/strokes.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {

class InkEdit : public Edit {
 public:
  // In notices. An answer other than 0 throws a stroke away, and makes a plain stroke of a gesture (`item`).
  enum InkCode { gestured = 0x700, stroked, recognized };
  enum class Mode : uint8_t { no_ink, ink, ink_and_gestures };
  enum class Status : uint8_t { idle, collecting, recognizing };

  InkEdit();
  InkPen pen;
  void set_mode(Mode mode) { mode_ = mode; }
  void set_mouse_writes(bool on) { mouse_writes_ = on; }           // else only a pen does
  void set_turns_into_text(bool on) { into_text_ = on; }           // else strokes stay until the text is set anew
  void set_delay(int32_t milliseconds) { delay_ = milliseconds; }  // before recognising; 0: only when asked
  Status status() const;
  void recognize();

 protected:
  void paint(Canvas&) override;
  void on_text(std::u16string_view) override;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;

 private:
  void finish(Stroke);
  void obey(Gesture);

  Ink waiting_, kept_;
  Mode mode_ = Mode::ink_and_gestures;
  int32_t delay_ = 0;
  bool mouse_writes_ = false, into_text_ = true, recognizing_ = false;
};

}  // namespace kx::ui
