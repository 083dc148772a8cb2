// What ties a script's object to its widget: one description for each built-in class (ControlClass), one record for
// each object that is shown (CtlData). The object's fields are the only copy of its properties.
//
// When a person has done something to a widget, the widget sends its parent a notice with a code. The control's record
// makes an event of the notice, for which the object's class may have a script. A script may close the window, so a
// function that runs an event holds the record until it returns.
//
// A new class is a file in controls/ that defines its ControlClass (`extern`, or the constant would be that file's own)
// and its functions (method.h), and a row in classes.def. controls/command_button.cpp is a short one to start from.
#pragma once
#include <array>
#include <span>

#include "platform/toolkit/controls/button.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/drops.h"
#include "platform/toolkit/widget.h"
#include "runtime/events/system_events.h"
#include "runtime/events/units.h"
#include "runtime/values/values.h"

namespace kx {

using ui::Ref;                               // std::shared_ptr
using EventArguments = std::vector<OBDATA>;  // handed over to the event
class CtlData;
class WindowRecord;  // window.h

// How some fields reach the widget: a row of the table that each class has. At creation every row runs in order, before
// any event can run. When a script assigns a field, or an item of an array, the rows that name the field run, and then
// the widget is painted.
struct Field {
  enum When : uint8_t { always, at_creation, when_assigned, fixed };  // fixed: assigning it later is error 26
  void (*apply)(CtlData&, const Field&);                              // may be null in a fixed row
  std::array<uint16_t, 8> ids;                                        // the fields' numbers; 0 ends fewer than eight
  When when = always;
};

// What a notice of the widget means to scripts. WM_COMMAND gives a notice with only its code; the scroll messages have
// the position in `item`.
struct NoticeRow {
  int32_t code;
  SystemEvent event;                                                        // kxm_none: only `before` and `after` run
  EventArguments (*arguments)(CtlData&, const ui::Notice&) = nullptr;       // null: those that the message gives
  void (*before)(CtlData&, const ui::Notice&) = nullptr;                    // copies the new state into fields
  int32_t (*after)(CtlData&, const ui::Notice&, int32_t result) = nullptr;  // gives the answer to the widget
};

// A message of the class that a script can send to work the control. It runs unless the message's event stops it.
struct MessageRow {
  uint32_t message;
  int32_t (*run)(CtlData&, const Message&);
  bool colors = false;  // it sets a colour, and runs again when the desktop has new ones
};

// What the letter after "&" in the widget's text does.
enum class Mnemonic : uint8_t { none, focuses, clicks };

// The description of a built-in class. A class also has the rows of its base. The base's fields are applied first, but
// the rows of notices and messages are looked for in the class itself first. What a class leaves at zero is as in its
// base.
struct ControlClass {
  Ref<CtlData> (*make)() = nullptr;  // a new record with its widget
  const ControlClass* base = nullptr;
  std::span<const Field> fields = {};
  std::span<const NoticeRow> notices = {};
  std::span<const MessageRow> messages = {};
  std::span<const uint32_t> unfiltered = {};   // messages that skip FN_ControlPreProcessMessage
  MessageFamily family = MessageFamily::none;  // tells which events run for messages of numbers >= WM_USER
  // The codes by which the record, not the widget, tells the parent in WM_COMMAND of the focus and of drags.
  struct {
    int32_t gained = 0;
    int32_t lost = 0;
  } focus = {};
  struct {
    int32_t drop = 0;
    int32_t enter = 0;
    int32_t leave = 0;
    int32_t within = 0;
  } drag = {};
  Mnemonic mnemonic = Mnemonic::none;
  uint16_t position = 0;                               // the first of the four fields x, y, width, height
  uint16_t controls = 0;                               // of a container: the number of the field control[]
  bool is_container() const { return controls != 0; }  // it passes its controls' notices and keys on
  bool drawn = false;  // a line or shape: lies behind all other controls, without id or events of messages
};

// The description of a built-in class (creation.cpp). If the class lives in another library, that library is loaded.
// Null: its objects can't be shown.
const ControlClass* control_class(ObThis*, uint16_t system_class);

// What follows the pointer while a control is dragged, in its client area. Empty: the control's own outline.
struct DragShape {
  draw::ImageRef image;
  ui::Rect image_bounds;
  std::vector<ui::Rect> outlines;
};

// A control or window that is shown. As the widget's filter, the record gets all messages first.
class CtlData : public ui::Filter, public ui::DropTarget, public std::enable_shared_from_this<CtlData> {
 public:
  ~CtlData() override;

  const ControlClass* type = nullptr;  // with what it takes from its bases filled in
  uint16_t classId = 0;                // ids::type::...
  ObThis* runtime = nullptr;
  Ref<ui::Widget> widget;              // never null, perhaps ended
  std::vector<Ref<CtlData>> children;  // in the order of control[]; walk over a copy
  std::weak_ptr<CtlData> made_in;      // the record of which it is a child
  int16_t tabOrder = 0;
  char16_t accelerator = 0;
  bool live = false;             // it has been made, and not ended: events can run
  bool openedAtRunTime = false;  // its object is destroyed when it ends

  OB_OBJECT_BASE* obj() const { return object_.object; }  // null once a script has destroyed it
  OBDATA value() const;                                   // the object as a result or an event's argument
  void bind(OB_OBJECT_BASE*);                             // null: only lets go of the old one
  Ref<CtlData> self() { return shared_from_this(); }
  Ref<CtlData> container() const;    // the nearest record around it
  Ref<WindowRecord> window() const;  // the script window around it; for a window: itself
  template <class W>
  W& as() const {  // the widget as its own type, which the class that has made it knows
    return static_cast<W&>(*widget);
  }

  // ---- Fields (records.cpp). Without the object, they read as empty and storing does nothing.

  bool flag(uint16_t field) const { return number(field) != 0; }
  int32_t number(uint16_t field) const;  // also of enumerated values; null is 0
  double real(uint16_t field) const;
  std::u16string text(uint16_t field) const;
  std::vector<std::u16string> texts(uint16_t field) const;
  std::vector<int32_t> numbers(uint16_t field) const;
  std::vector<OB_OBJECT_BASE*> objects(uint16_t field) const;  // until a script runs
  ui::Color color(uint16_t field) const;                       // transparent: alpha 0
  ui::Font font(uint16_t textsize) const;                      // from the eight fields that begin there
  int32_t choice(uint16_t field, int32_t last);                // a value outside 0 to last is written back as 0
  // Storing runs no row, so the widget doesn't hear of it.
  void store(uint16_t field, OBDATA);
  void store_number(uint16_t field, int32_t);  // in the field's own type: boolean, integer, long or enumerated
  void store_text(uint16_t field, std::u16string_view);
  void store_position();
  void store_size();
  // Runs the rows of a field as if a script had assigned it.
  void field_assigned(uint16_t field);
  uint16_t assigned = 0;  // for a row with several fields: which one it is
  bool at_creation() const { return !assigned; }

  // ---- Events (records.cpp). They answer what the script returned, or nothing when no script has run.

  std::optional<int32_t> trigger(SystemEvent, EventArguments = {}, uint32_t wparam = 0, int32_t lparam = 0);
  std::optional<int32_t> trigger(SystemEvent, const Message&);  // with the arguments that the message gives
  // The message's own event, or else the event `other`. Answers only when the script has used the message up.
  std::optional<int32_t> run_message_event(const Message&);
  bool has_script(SystemEvent) const;

  // ---- A class with state or manners of its own has a record of its own (procedure.cpp, creation.cpp).

  // Gets each message of the widget: stores what it changes in the fields, tells the parent of the focus, lets
  // FN_ControlPreProcessMessage have keys and the mouse first, then dispatches.
  int32_t procedure(const Message&) override;
  int32_t dispatch(const Message&);  // runs the event, then the class's row for it or the widget
  void ended() override;             // lets go of the object
  void palette_changed() override;   // gives the widget its colours again

  // Runs before the rows. False after an error: the control can't be made, and its window doesn't open.
  virtual bool begin() { return true; }
  virtual bool create_children();                 // after the rows: makes the controls of control[], if there are any
  virtual void created() {}                       // its siblings exist, too; no constructor has run yet
  virtual void trigger_on_controls(SystemEvent);  // constructor and destructor: on itself, then on its children
  virtual void drop_items();                      // after all destructors: removes items, whose events are the last
  virtual int32_t notified(const ui::Notice&, const Message&);  // looks among the class's notices
  // Position and size as scripts see them, in pixels.
  virtual ui::Rect bounds() const { return widget->bounds(); }
  virtual void set_bounds(ui::Rect r) { widget->set_bounds(r); }
  virtual bool set_visible(bool);  // also puts it on top. False: it refuses

  // What windows ask of their controls. Containers ask their children.
  virtual bool may_close();
  virtual void close_drop_downs();
  virtual void end_entry() {}  // a person has finished: runs the event `modified` if the text has changed since
  virtual void add_tab_stops(std::vector<Ref<CtlData>>& stops) { stops.push_back(self()); }  // see add_tab_stops_within
  virtual void entered_by_tab() {}
  virtual void reached_by_key() {}  // its mnemonic or an arrow has given it the focus
  virtual bool take_mnemonic(char16_t) { return false; }
  virtual bool cycle_pages(bool /*backward*/) { return false; }  // Ctrl+Tab; true from a tab control
  virtual bool show_default(bool) { return false; }              // true from a button that Enter can press
  virtual bool translate(const Message&) { return false; }       // input, before shortcuts see it
  // Ends the work on a component that is edited within the control. False: the component refuses, but will be asked
  // once more. If it agrees then, the window gets `message_to_repeat` again, unless that is 0.
  virtual bool deactivate_in_place(uint32_t /*message_to_repeat*/ = 0) { return true; }

  // ---- Dragging (procedure.cpp): the functions of ui::DropTarget, which drops.h explains. Objects with a script for
  // dropped files take files from other programs.

  bool wants(const ui::Cargo&) const override;
  ui::Drop dragged_over(const ui::Cargo&, ui::Drop by_keys, bool first) override;
  void dragged_away(const ui::Cargo&) override {}
  void dropped(const ui::Cargo&, ui::Drop by_keys, const std::function<void(ui::Drop)>& taken) override;
  bool wants_hit_tests() const override { return live && has_script(kxm_nchittest); }

  virtual DragShape drag_shape() { return {}; }
  // Whether what a person has begun to drag is still there. Asked before the target hears of the drop; runs scripts.
  virtual bool may_drop() { return true; }
  static constexpr int16_t no_drag_mode = -1;  // `drag` was called without one
  // The result of the function `drag` if the control drags the component that it shows, and not itself.
  virtual std::optional<int16_t> drag_content(int16_t /*mode*/) { return {}; }

 private:
  friend bool fill_record(CtlData&, OB_OBJECT_BASE*);
  OBDATA object_;  // the object knows of this reference, and makes it null when it ends
  // What has given the widget a colour: a row that has read one, or a message that a script has sent. When the desktop
  // has new colours, these run again, the latest last.
  struct Colored {
    const Field* row = nullptr;
    const MessageRow* message_row = nullptr;
    Message message = {};
  };
  std::vector<Colored> colored_;
  void note_color_source(Colored);
  mutable bool asked_for_color_ = false;  // `color` was called since this was last reset
};

template <class W, class Record = CtlData>
Ref<CtlData> make_control() {
  auto record = std::make_shared<Record>();
  record->widget = std::make_shared<W>();
  return record;
}

// ---- Finding and making records (records.cpp, creation.cpp)

Ref<CtlData> FN_GetObjectWindowRecord(OB_OBJECT_BASE*);  // null unless it is shown
Ref<CtlData> FN_GetWindowRecord(uint32_t handle);
Ref<CtlData> FN_GetWindowRecord(const ui::Widget*);
Ref<CtlData> FN_FindRecordOfWindowOrParent(const ui::Widget*);

// Makes a control with its children, as the last control of its container; null on failure. The caller then runs its
// constructor, with trigger_on_controls. widget->end() ends the control.
Ref<CtlData> FN_CtlCreate(OB_OBJECT_BASE*, CtlData& container);
bool FN_CtlCreateAll(CtlData& container);  // makes the controls of its field control[]

// An object that is a part of a control, such as a graph's axis (layer.cpp). While both live, `assigned` hears of each
// field of the part that is assigned.
void register_part(CtlData& owner, OB_OBJECT_BASE* part, void (*assigned)(CtlData&, OB_OBJECT_BASE*, uint16_t field));

// ---- Messages and keys (procedure.cpp, keyboard.cpp)

// Whether a message box, or any other window, has come up since this object was made. The box may say that a value is
// wrong, and then the key that has led to it must not press a button as well. A press of the mouse is over then, too.
class MessageBoxWatch {
 public:
  bool has_come() const { return ui::desktop().activations() != before_; }

 private:
  const uint32_t before_ = ui::desktop().activations();
};

int32_t send_to_parent(const CtlData&, const Message&);
int32_t FN_ControlCommand(const Message&);                   // WM_COMMAND, WM_NOTIFY or scrolling of a control
bool FN_ControlPreProcessMessage(CtlData&, const Message&);  // tab, mnemonics, dragging; true: used up
bool FN_ControlKeyNavigate(CtlData&, const Message&);        // WM_KEYDOWN: Tab, else the window's keys; true: used up
void tab_from(CtlData&, bool backward);
bool finish_entry(CtlData&);  // by Enter, which then presses a button; false: the event `modified` has taken the key
bool FN_MnemonicKey(CtlData& from, char16_t);
bool FN_HasDefaultButton(const CtlData&);  // a button that Enter would press now
void add_tab_stops_within(CtlData& container,
                          std::vector<Ref<CtlData>>& stops);  // adds the children's tab stops in order

// ---- Steps that many classes share (mostly steps.cpp)

extern const ControlClass drag_object;  // visible, position, taborder, dragicon, bringtotop, accessibility
// A drag object with the codes, events and messages of buttons: also for statics, pictures and graphs.
extern const ControlClass button_like;
namespace button_code {
enum : int32_t { clicked = ui::Button::was_clicked, double_clicked = ui::Button::double_clicked };
enum : int32_t { got_focus = 16, lost_focus, drop, enter, leave, within };
}  // namespace button_code

void FN_FieldSetPosition(CtlData&, const Field&);  // of the four fields that begin at the class's `position`
void FN_FieldSetVisible(CtlData&, const Field&);
void FN_FieldSetBringToTop(CtlData&, const Field&);
void set_accessible_fields(CtlData&, const Field&);  // {name, description, role}
void FN_FieldSetFont(CtlData&, const Field&);        // with font_fields
void FN_FieldSetPointer(CtlData&, const Field&);
void FN_FieldSetTextColor(CtlData&, const Field&);
void FN_FieldSetBackColor(CtlData&, const Field&);
void FN_FieldSetEnabled(CtlData&, const Field&);
void FN_FieldSetText(CtlData&, const Field&);
void FN_FieldSetBorder(CtlData&, const Field&);  // {borderstyle} or {border, borderstyle [, resizable]}
void set_accelerator(CtlData&, const Field&);
void FN_FieldSetCancel(CtlData&, const Field&);
void FN_FieldSetDefault(CtlData&, const Field&);
void FN_FieldNotSupported(ObThis*, OB_OBJECT_BASE*, uint16_t field);  // error 26

EventArguments dragged(CtlData&, const ui::Notice&);  // the control that is being dragged
OBDATA node_key_flags();                              // of the key events: 1 Shift, 2 Ctrl
// The object as the result of a function. If it is null, the script gets a reference that is neither valid nor null.
OBDATA node_reference_to(ObThis*, OB_OBJECT_BASE*, uint16_t system_class);
ui::Point pointer_in(const ui::Widget&);  // the pointer's place in the widget's client area

// The fields of a font, for a row: textsize and the seven that follow it in every class.
constexpr std::array<uint16_t, 8> font_fields(uint16_t textsize) {
  std::array<uint16_t, 8> ids{};
  for (size_t i = 0; i < ids.size(); ++i) ids[i] = uint16_t(textsize + i);
  return ids;
}

// What these fields mean, whatever the class.
float font_height(int32_t textsize);  // in pixels
bool is_fixed_pitch(int32_t fontpitch, int32_t fontfamily);

// `set<&Widget::setter>` is the step for a row whose field goes to that setter as it is.
template <class W, class R, class T>
void call_setter(CtlData& control, R (W::*setter)(T), uint16_t field) {
  using Value = std::remove_cvref_t<T>;
  if constexpr (std::is_same_v<Value, bool>) (control.as<W>().*setter)(control.flag(field));
  else if constexpr (std::is_convertible_v<Value, std::u16string_view>) (control.as<W>().*setter)(control.text(field));
  else if constexpr (std::is_same_v<Value, ui::Color>) (control.as<W>().*setter)(control.color(field));
  else (control.as<W>().*setter)(Value(control.number(field)));
}
template <auto setter>
void set(CtlData& control, const Field& field) {
  call_setter(control, setter, field.ids[0]);
}

// Scripts count from 1; -1 means none in both.
constexpr int32_t from_one(int32_t index) { return index < 0 ? -1 : index + 1; }

// Conversions between the units of scripts and pixels.
inline int32_t pixels_x(int32_t units) { return FN_ConvertUnits(units, units_to_pixels_x); }
inline int32_t pixels_y(int32_t units) { return FN_ConvertUnits(units, units_to_pixels_y); }
inline int32_t units_x(int32_t pixels) { return FN_ConvertUnits(pixels, pixels_to_units_x); }
inline int32_t units_y(int32_t pixels) { return FN_ConvertUnits(pixels, pixels_to_units_y); }

}  // namespace kx
