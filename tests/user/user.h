// A person at the keyboard, for script tests. It takes the display's place for its thread, so that its input goes the
// way that real input does.
#pragma once
#include "platform/toolkit/core/inside.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/sessions/queue.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx::test {

// An action that can't be done.
struct Refusal {
  std::string why;
};

class User final : public FeatureState {
 public:
  explicit User(ObThis*);
  ~User() override;
  void run_ends(ObThis*) override { later.clear(); }

  void give(display::Event);  // with the keys and buttons that are held
  void settle();              // lets the application run until it has nothing to do
  // The script that plays the user counts as the user, too.
  Deed last_deed() const { return {desk.queue->newest_deed, desk.queue}; }

  ui::Desktop::State& desk = ui::Desktop::State::of_thread();
  uint32_t held = 0;  // display::Modifier
  int32_t down = -1;  // the code of the key that went down last, until it comes up
  display::Event::Device device = display::Event::mouse;
  std::deque<RequestPtr> later;
  std::deque<std::string> answers;
  std::string signals;
  bool composes = false;  // an input method gets the keys
  std::string kept;       // what it enters when somebody comes in the middle of a word
  std::vector<display::Monitor> monitors{{{0, 0, 1280, 800}, {0, 0, 1280, 800}}};
  display::Drop welcome{};  // what would become of the files that the user drags here
  std::string dragged;      // their URIs

 private:
  ObThis* const session_;
};

ui::Ref<ui::Widget> widget_of(OB_OBJECT_BASE*);  // refuses when it isn't shown
std::vector<std::string> split(std::string_view, char separator);

// The frame of each function. It answers the text or number that the body leaves in the arguments, if any.
int32_t act(ObThis*, void (*body)(User&, Arguments&));

}  // namespace kx::test

#define USER_FUNCTION(name)                                                    \
  static void name##_body(User& user, Arguments& arguments);                   \
  extern "C" int32_t name(ObThis* s, uint32_t) { return act(s, name##_body); } \
  static void name##_body([[maybe_unused]] User& user, [[maybe_unused]] Arguments& arguments)
