// What the files behind Widget and Desktop share. Controls don't include it; frames do, and the user whom tests
// simulate.
#pragma once
#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <unordered_map>

#include "platform/display/display.h"
#include "platform/message/queue.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// The toolkit's own timers, beyond the ids of controls.
enum InnerTimer : uint32_t { caret_timer = 0x8000, repeat_timer };

// What a top-level widget has for the screen.
struct Pane {
  Ref<draw::Surface> surface;            // of its content; made when somebody first wants pixels
  std::vector<Rect> damage;              // what must be painted anew, in the content
  std::function<void(Canvas&)> overlay;  // drawn over the content; see Desktop::set_overlay
  std::weak_ptr<Widget> last_focus;      // the widget in it that had the focus last
  Rect beside;                           // of a popup, on the screen: what it must not cover
  double scale = 0;                      // device pixels to one of ours; 0: as on the screen

  // What the display has been told
  std::optional<display::WindowSpec> shown;
  std::vector<display::AccessNode> description;
  std::unordered_map<uint64_t, uint32_t> node_ids;  // of the description, by handle and part
  Ref<const draw::Image> icon;
  Cursor cursor;
  Rect caret;
};

// What only some widgets have, kept apart so that the others stay small.
struct Widget::Extras {
  Scroller scrollers[2] = {Scroller(Axis::horizontal), Scroller(Axis::vertical)};
  Bar bars[2] = {};
  std::optional<Rect> caret;
  Cursor cursor;
  std::u16string tip;
  std::u16string accessible_name;
  std::u16string accessible_description;
  std::string accessible_role;
  std::unique_ptr<Pane> pane;
  uint8_t restyling = 0;  // depth: a bar that comes may change the range, which may make it go
};

// Follows the mouse while a person drags a frame or works a scroll bar. No filter sees the mouse meanwhile.
struct Tracker {
  std::weak_ptr<Widget> widget;
  std::function<void(const Mouse&)> follow;  // `at` is on the screen; the last call is `up` or `cancel`
  std::function<void()> repeat;              // at each repeat_timer of the widget
};

// Three buttons have three messages each, from WM_LBUTTONDOWN on: in the order of Mouse::Button and Mouse::Action.
struct ButtonMessage {
  Mouse::Button button;
  Mouse::Action action;  // down, up or double_click

  static constexpr std::optional<ButtonMessage> of(uint32_t message) {
    const uint32_t index = message - WM_LBUTTONDOWN;  // huge for a message before that
    if (index >= 3 * 3) return {};
    return ButtonMessage{Mouse::Button(Mouse::left + index / 3), Mouse::Action(Mouse::down + index % 3)};
  }
  constexpr uint32_t number() const { return WM_LBUTTONDOWN + 3 * (button - Mouse::left) + (action - Mouse::down); }
};

// Travels with a message of the keyboard or mouse from the queue to its widget: what is needed only on delivery.
struct Input : Attachment {
  std::u16string typed;   // by the key
  Hit hit = Hit::client;  // the part of the widget under the pointer
};

// A key that is with its widget, and perhaps with scripts. What it types waits until they have answered.
class KeyAtWork {
 public:
  KeyAtWork(KeyAtWork*& current, Widget& target, const Message& m, const Input& input)
      : target(target), typed(input.typed), system(m.message == WM_SYSKEYDOWN), time(m.time), current_(current),
        outer_(std::exchange(current, this)) {}
  ~KeyAtWork() { current_ = outer_; }

  Widget& target;
  std::u16string typed;  // empty once it has been delivered, or if the widget has used up the key
  const bool system;     // pressed with Alt, so the characters come as WM_SYSCHAR
  const uint32_t time;

 private:
  KeyAtWork*& current_;
  KeyAtWork* const outer_;  // the key whose scripts have let this one come, if any
};

// All that a thread's desktop remembers, and the source of its queue's input and paint messages.
struct Desktop::State final : MessageSource {
  explicit State(Desktop&);
  ~State() override;
  static State& of_thread() { return Desktop::of_thread().state(); }

  Desktop& desktop;
  const Ref<MessageQueue> queue = MessageQueue::of_thread();
  std::unordered_map<uint32_t, Widget*> widgets;  // by handle
  std::vector<Ref<Widget>> windows;               // all widgets without a parent, from the top
  std::weak_ptr<Widget> focus;
  std::weak_ptr<Widget> active;
  std::weak_ptr<Widget> capture;   // gets all that the mouse does
  std::weak_ptr<Widget> key_grab;  // an open menu, which gets all keys
  std::weak_ptr<Widget> hot;       // under the pointer

  // ---- desktop.cpp
  void change_active(Widget*);
  uint32_t activations = 0;
  void raise(Widget& top_level);
  void withdraw(Widget&);  // the widget is hidden or ends: focus, activation and mouse go elsewhere
  void release_input(Widget&);
  void change_capture(Widget*, bool willingly);

  // ---- events.cpp
  // The display reports from any thread. Its events wait here for their turn.
  struct Inbox {
    explicit Inbox(Ref<MessageQueue> queue) : queue(std::move(queue)) {}
    void put(display::Event);
    Ref<MessageQueue> queue;
    std::mutex mutex;
    std::deque<display::Event> events;
  };
  const Ref<Inbox> inbox = std::make_shared<Inbox>(queue);
  std::optional<uint32_t> input_time;            // of the key or button that is with its widget
  std::vector<std::weak_ptr<Watcher>> watchers;  // see Desktop::watch_input
  // The desktop's own dialogs that are open, by request, with the person's answer once there is one.
  std::map<int32_t, std::optional<display::Event::Choice>> dialogs;
  uint32_t awaited_focus = 0;  // the window for which we have asked for the keyboard
  uint32_t awaited_since = 0;
  uint32_t focus_out_timer = 0;  // since a window of ours has lost the keyboard: another may get it in a moment
  uint32_t refusal_timer = 0;    // until the desktop must have given us the keyboard
  void await_focus(uint32_t window);
  bool next_input(Message&, bool remove) override;
  std::optional<Message> translate(const display::Event&);
  void handle(const display::Event&);
  int32_t deliver(Widget&, Message, Input);
  bool taken_by_watcher(Widget&, const Message&);

  // ---- keyboard.cpp
  std::deque<Message> characters;  // and other messages that come before the next input
  KeyAtWork* key_at_work = nullptr;
  bool alt_alone = false;                    // Alt is down and nothing else has happened
  std::pair<char16_t, uint8_t> last_letter;  // that was typed, with the code of its key
  uint32_t pressed_in = 0;                   // the window that had the keyboard when the last key went down
  std::optional<Message> key_message(const display::Event&);
  void activate_by_key(Widget& window, const display::Event&);
  void type(Widget&, std::u16string_view, bool system, uint32_t time);
  void type_what_waits(Widget& next);
  int32_t deliver_key(Widget&, const Message&, const Input&);
  bool began_elsewhere(const display::Event&, Widget& target);
  Ref<Widget> key_target() const;

  // ---- pointer.cpp
  Point pointer;
  Stylus stylus;
  struct Click {
    uint32_t widget = 0;
    uint32_t time = 0;
    Mouse::Button button = Mouse::none;
    Point at;
  } last_click;
  int32_t wheel_rest = 0;  // how far the wheel has turned since the last whole notch; see wheel_notch
  uint32_t releases = 0;   // of buttons, so far
  std::optional<Tracker> tracker;
  Cursor cursor;         // the one that is shown
  Cursor forced_cursor;  // see Desktop::force_cursor
  bool forced_until_input = false;
  std::optional<Message> mouse_message(const display::Event&);
  bool move_to_frame(Widget&, Message&, Input&);
  int32_t deliver_mouse(Widget&, const Message&, const Input&);
  void end_press(Widget& pressed);
  void set_hot(Widget*);
  void track(Tracker);
  void end_tracking(Mouse::Action);
  void choose_cursor();
  void dismiss_popups(const Widget* pressed = nullptr);

  // ---- drops.cpp
  std::weak_ptr<Filter> drop_target;    // over which something is dragged
  display::Drop drop_effect{};          // what would become of it there
  struct Outgoing* outgoing = nullptr;  // what a person drags away from here
  void drag(const Ref<Widget>& window, const display::Event&);
  void drag_ended(int32_t outcome);

  // ---- tips.cpp
  std::weak_ptr<Widget> tip;
  void follow_with_tip(Widget* under_pointer);
  void put_tip_away();

  // ---- painting.cpp
  std::deque<uint32_t> unpainted;  // widgets that are due for WM_PAINT
  bool damaged = false;            // the display is behind
  bool caret_lit = true;
  int32_t blinks_left = 0;                                          // until the caret stays lit
  std::optional<std::chrono::steady_clock::time_point> busy_since;  // the first `update` since the queue was empty
  std::chrono::steady_clock::duration painting_time{};              // what `update` has taken since then
  bool next_paint(Message&, bool remove) override;
  void restart_caret();
  void blink();
  void damage(Widget& top_level, Rect outer);
  // Brought up to date. An extension may hide or end the window while it paints; the pixels stay as long as the Ref.
  Ref<draw::Surface> pixels(Widget& top_level, std::vector<Rect>* repainted = nullptr);

  // ---- presenting.cpp
  std::unique_ptr<display::Display> display;
  std::optional<display::Screen> screen;
  bool display_tried = false;       // open_display has looked for one
  bool joins_session = false;       // the user's, as soon as there is something to show
  Desktop* relieved = nullptr;      // another thread's, which leaves the session then
  std::function<bool()> test_user;  // the display is a test's, which wants no pixels. True: it has more to do
  uint32_t to_activate = 0;         // the window that we have activated, until the display is told
  display::Display* open_display();
  void take_screen();  // with the desktop's colours
  void present();
  void take_off_screen(Widget& top_level);
  void hand_over_keyboard();
  bool drag_by_display(Widget& source, const std::vector<display::Clip>&, const Cursor& icon);  // false: it can't now
  void show_cursor();

  // ---- describing.cpp
  void describe(Widget& top_level);
  void invoke(Widget& top_level, uint32_t node);
};

// What the toolkit's own files do with the private side of widgets.
struct Inside {
  using Extras = Widget::Extras;
  static Extras& extras(Widget&);
  static const Extras* extras_if_any(const Widget& w) { return w.extras_.get(); }
  static Pane& pane(Widget& top_level);
  static const std::vector<Ref<Widget>>& children(const Widget& w) { return w.children_; }
  static std::vector<Ref<Widget>>& siblings(Widget&);
  static void compose(Widget& w, std::u16string_view text, size_t caret) { w.on_composition(text, caret); }

  // ---- presenting.cpp
  static void repaint_with_palette(Widget&);

  // ---- widget.cpp
  static void start(Widget&);
  static void announce_end(Widget&);
  static void release(Widget&);

  // ---- placing.cpp
  static void place(Widget&, Rect, bool new_state = false);
  static void send_size(Widget&);
  static Insets decoration(const Widget& top_level);  // what the desktop draws
  static Rect content(const Widget& top_level);       // on the screen
  static Ref<Widget> descendant_at(Widget&, Point on_screen, bool also_disabled);

  // ---- behaving.cpp
  static void take_timer(Widget&, uint32_t timer);
  static int32_t receive(Widget&, const Message&);

  // ---- scrolling.cpp
  static Scroller* placed_scroller(const Widget&, Axis);  // its bounds from the outer corner; null when not shown
  static void paint_bars(Widget&, Canvas&);
  static void press_bar(Widget&, Axis, Point on_screen);
  static void hover_bars(Widget&, Hit);
  static void restyle(Widget&);

  // ---- painting.cpp
  static void damage(Widget&, Rect from_outer_corner);
  static void damage_frame(Widget&);
  static void repaint_with_children(Widget&);  // they have come into view
  static void paint_client(Widget&, Canvas&);
};

inline Desktop::State& state() { return Desktop::State::of_thread(); }
Accessible accessible(const Widget&);  // all that a screen reader gets, from Widget::describe and elsewhere

// The key flags in the wparam of mouse messages.
enum MouseFlag : uint32_t { left_held = 1, right_held = 2, shift_held = 4, control_held = 8, middle_held = 16 };
constexpr int32_t wheel_notch = 120;  // how far the wheel turns from one notch to the next, as messages count it

constexpr Rect shrunk(Rect r, Insets by) {
  return {r.x + by.left, r.y + by.top, std::max(0, r.width - by.left - by.right),
          std::max(0, r.height - by.top - by.bottom)};
}
constexpr Rect grown(Rect r, Insets by) { return shrunk(r, {-by.left, -by.top, -by.right, -by.bottom}); }
constexpr Point unpack_point(int32_t lparam) { return {low_half(lparam), high_half(lparam)}; }
bool can_be_active(const Ref<Widget>&);
// The window itself or, while it is disabled since it waits for another, the topmost one that takes input. Null: none.
Ref<Widget> usable_window(const Ref<Widget>& wanted);
inline bool never_active(const Widget& w) { return w.role() == Role::popup || w.role() == Role::tip; }

}  // namespace kx::ui
