// An edit of many lines that can be written on with a pen. Gestures edit the text. All other strokes are shown over the
// text until they are read. The context menu of a word that was written offers other readings of the word.
#pragma once
#include <map>

#include "platform/ink/ink.h"
#include "platform/toolkit/fingers.h"
#include "platform/toolkit/ink/strokes.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {

// Strokes go from `pen` to `undecided_`, if they may be gestures, and then to `waiting_` until they are read.
class InkEdit : public Edit, public FollowsFinger {
 public:
  // The codes of notices to the parent. `gestured` has the Gesture as its item, and an answer other than 0 makes a
  // plain stroke of the gesture. `stroked` comes for each plain stroke, and an answer other than 0 drops the stroke.
  // `recognized` comes when the strokes have been read.
  enum InkCode { gestured = 0x700, stroked, recognized };
  enum class Mode : uint8_t { no_ink, ink, ink_and_gestures };
  enum class Status : uint8_t { idle, collecting, recognizing };

  InkEdit();
  InkPen pen;
  void set_mode(Mode mode) { mode_ = mode; }
  void set_mouse_writes(bool on) { mouse_writes_ = on; }           // if false, only a pen writes
  void set_turns_into_text(bool on) { into_text_ = on; }           // if false, strokes stay until a new text is set
  void set_delay(int32_t milliseconds) { delay_ = milliseconds; }  // a pause before reading; 0: only recognize() reads
  void set_expected(std::string what) { expected_ = std::move(what); }  // what may be written; see ink.h
  Status status() const;
  bool follows_finger(Point) const override { return takes_ink() && mouse_writes_; }
  bool recognize();  // false if the library that reads ink is missing

 protected:
  Offers offers_at(size_t) const override;
  void paint(Canvas&) override;
  void on_text(std::u16string_view) override;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;

 private:
  bool takes_ink() const { return mode_ != Mode::no_ink && !read_only(); }
  using Words = std::vector<std::u16string>;
  void finish(Stroke);
  void take_as_writing(Stroke);
  void take_undecided_as_writing();
  void decide();
  void obey(Gesture);
  void start_timers();
  void insert(const std::vector<ink::Line>&);

  Ink waiting_;                               // strokes that wait to be read
  Ink kept_;                                  // strokes that stay over the text
  std::optional<Stroke> undecided_;           // looks like a gesture, but may begin a letter
  std::map<std::u16string, Words> readings_;  // other readings of each word that was written
  std::string expected_;
  Mode mode_ = Mode::ink_and_gestures;
  int32_t delay_ = 0;
  bool mouse_writes_ = false;
  bool into_text_ = true;
  bool recognizing_ = false;
};

}  // namespace kx::ui
