// Keys go where the focus is, whoever has moved it. But people who are typing haven't read a question that comes up by
// itself, and haven't seen that what they were typing has gone.
#pragma once

namespace kx::ui {

class Widget;

// Unless the person has asked for what happens now (platform/message/work.h), or has done nothing for five seconds, the
// widget's window ignores all keys until there has been a second without any, or a press. False: the person has asked.
// Called by itself for dialogs and menus, and where a press on another program has closed a list.
// People who then press one key again and again needn't pause: it is heard after a second or two.
// Those who have asked for a dialog or menu may type ahead. But if it takes longer than a second to come, keys from
// before press nothing in it, nor do others within a second of the last of these.
bool wait_for_pause(Widget&);

// The filter of a text that can have several lines. There Enter may be a letter, or press a button as elsewhere.
class WritesLines {
 public:
  virtual ~WritesLines() = default;
  virtual bool writes_enter() const = 0;  // now, with the keys that are held beside it
};

}  // namespace kx::ui
