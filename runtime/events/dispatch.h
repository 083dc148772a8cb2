// Running system events: those that a message brings, and those that windows and other built-in objects raise.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "platform/message/message.h"
#include "runtime/engine/arguments.h"
#include "runtime/events/system_events.h"
#include "runtime/model/session.h"

namespace kx {

// The slot of the object's script for the event; no_entry without an object or script.
uint16_t event_slot(const OB_OBJECT_BASE*, SystemEvent);

bool events_may_run(const ObThis*);  // false while the application is suspended or halts

// Runs the object's script for a system event, and answers what it returned. Nothing when there is no script, no event
// may run now, or the script was broken off. The application's message object gets the message's `wparam` and `lparam`.
//
// An exception that is on its way to the script which has caused the event waits meanwhile. What the event throws
// counts less than it.
std::optional<int32_t> FN_TriggerTokenEvent(ObThis*, OB_OBJECT_BASE*, SystemEvent, const Message&);
// Does the same with these arguments, which the event takes over.
std::optional<int32_t> FN_TriggerTokenEvent(ObThis*, OB_OBJECT_BASE*, SystemEvent, std::vector<OBDATA> arguments,
                                            uint32_t wparam = 0, int32_t lparam = 0);
bool FN_TriggerVtableEvent(ObThis*, OB_OBJECT_BASE*, uint16_t slot);  // an event without arguments; whether it ran
// Runs any event with arguments; `take` may look at what the script returned.
bool FN_TriggerVtableEvent(ObThis*, OB_OBJECT_BASE*, uint16_t slot, CallArguments&,
                           const std::function<void(const OBDATA&)>& take = {});

// Runs the object's script for the event, with the whole message in the message object. If the object has no such
// script, its script for the event `other` runs, which gets all messages without a script of their own. The answer is
// nothing unless the script has used the message up: it has returned something else than 0, or has set `processed`.
// `failed` tells that the script has ended in an error.
std::optional<int32_t> FN_RunMessageEvent(ObThis*, OB_OBJECT_BASE*, const Message&, SystemEvent,
                                          bool* failed = nullptr);

// For tests that attack the window system: the function is called on this thread at the end of every event that the
// functions above run.
using EventEpilogue = std::function<void(OB_OBJECT_BASE*, uint16_t slot)>;
void set_event_epilogue(EventEpilogue);

// Sends the message when the running script has ended, in its turn among the posted events.
bool FN_QueuePostMessage(ObThis*, const Message&);

uint32_t key_flags();  // the keys that are held, as key events get them: 1 Shift, 2 Ctrl

// While an event of the object runs, the window around it is the current one.
class CurrentWindow {
 public:
  CurrentWindow(ObThis*, OB_OBJECT_BASE*);
  ~CurrentWindow();
  CurrentWindow(const CurrentWindow&) = delete;
  CurrentWindow& operator=(const CurrentWindow&) = delete;

 private:
  AppInfo* app_ = nullptr;  // null: nothing has changed
  uint32_t outer_ = 0;
};

// Is called when a script assigns to a field of a built-in class that has no window, such as a data store's
// `dataobject`. The feature that has the class sets this for the whole process, when it is loaded.
using FieldListener = void (*)(ObThis*, OB_OBJECT_BASE*, uint32_t field);
void listen_to_fields(uint16_t system_class, FieldListener);

}  // namespace kx
