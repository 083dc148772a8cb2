// The record of a richtextedit, and what all natives of rich texts begin and end with. In their files, `t` is the text
// that a script works on, and `c` the record of its control.
#pragma once
#include "features/richtext/view/view.h"
#include "features/windows/method.h"
#include "platform/toolkit/typing.h"

namespace kx::richtext {

// What the runtime has for a richtextedit that is shown.
class RichRecord : public CtlData, public ui::WritesLines {
 public:
  // What the record tells its window, which then runs an event: see `notices` in control.cpp. The codes between
  // these are the view's.
  enum Code {
    file_exists = 4,
    print_header,
    print_footer,
    was_modified,
    got_focus = 16,
    lost_focus,
    drop = 90,
    enter,
    leave,
    within
  };

  View& view() const { return as<View>(); }
  RichText& content() const { return view().content(); }
  void forget_edits() { told_edits_ = content().edits(); }  // what was edited so far won't run the event `modified`

  // The values that properties were last given, where the view keeps something else.
  std::u16string pointer;
  int32_t back_color = 0;
  int32_t field_color = 0;

  bool begin() override;
  void palette_changed() override;
  int32_t procedure(const Message&) override;
  void end_entry() override;
  bool writes_enter() const override;

 private:
  uint64_t told_edits_ = 0;  // the text's edits() when the event `modified` last ran
};

Ref<RichRecord> called_record(ObThis*);  // null unless the call is one of a richtextedit that is shown
void apply_first_values(RichRecord&);    // gives the view what the properties begin with

// The text of the richtextedit, data store or grid that a function was called for. This does for text_method() what
// CalledControl in method.h does for `method`: find() gives the function's body its first parameter, and run() runs the
// body. A body that takes a RichRecord in place of a RichText is for the richtextedit alone.
class CalledText {
 public:
  explicit CalledText(ObThis* s) : session_(s), object_(ot_get_curr_obinst_expr(s)), record_(called_record(s)) {}

  template <class Target>
  Target* find() {
    if (record_) text_ = record_->view().hold_content();
    else text_ = text_of_store(session_, object_);
    if constexpr (std::is_same_v<Target, RichRecord>) return record_.get();
    else return text_.get();
  }

  // A text can have fields, which show values of the row that is shown. fetch() gives them these values before the body
  // runs, and again afterwards, since the body may have made new fields or gone to another row. Then the view shows
  // what has changed. A result that 16 bits can't hold becomes the largest number that they can hold.
  template <class Result, class Work>
  auto run(const Work& work) {
    text_->fetch();
    auto returned = work();
    text_->fetch();
    text_->show_changes();
    if constexpr (std::is_same_v<Result, int16_t>) return int16_t(std::min<int64_t>(int64_t(returned), INT16_MAX));
    else return returned;
  }

 private:
  ObThis* const session_;
  OB_OBJECT_BASE* const object_;
  const Ref<RichRecord> record_;
  std::shared_ptr<RichText> text_;
};

// Does what `method` in method.h does, but for the text that a native was called for. `absent` is the answer when there
// is no such text.
template <class Result, class Body>
int32_t text_method(ObThis* s, const Body& body, Result absent = methods::failure<Result>()) {
  return methods::call<CalledText>(s, body, absent, &Body::operator());
}

// What most functions of scripts answer.
constexpr int32_t status(bool done) { return done ? 1 : -1; }

}  // namespace kx::richtext
