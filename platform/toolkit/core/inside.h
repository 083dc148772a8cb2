// What the files behind Widget and Desktop share. Controls don't include it; frames and the test user do.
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
  Ref<draw::Surface> surface;  // of its content; made when somebody first wants pixels
  std::vector<Rect> damage;    // in the content
  std::function<void(Canvas&)> overlay;
  std::weak_ptr<Widget> last_focus;
  Rect beside;       // of a popup, on the screen: what it must not cover
  double scale = 0;  // 0: the screen's

  // What the display has been told
  std::optional<display::WindowSpec> shown;
  std::vector<display::AccessNode> description;
  std::unordered_map<uint64_t, uint32_t> node_ids;  // by handle and part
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

// The mouse while a frame or a scroll bar is being worked. No filter sees it meanwhile.
struct Tracker {
  std::weak_ptr<Widget> widget;
  std::function<void(const Mouse&)> follow;  // `at` is on the screen; the last call is `up` or `cancel`
  std::function<void()> repeat;              // at each repeat_timer of the widget
};

// Each button has three messages in a row, WM_LBUTTONDOWN and so on.
struct ButtonMessage {
  Mouse::Button button;
  Mouse::Action action;  // down, up or double_click

  static constexpr std::optional<ButtonMessage> of(uint32_t message) {
    const uint32_t n = message - WM_LBUTTONDOWN;
    if (n >= 9) return {};
    return ButtonMessage{Mouse::Button(Mouse::left + n / 3), Mouse::Action(Mouse::down + n % 3)};
  }
  constexpr uint32_t number() const { return WM_LBUTTONDOWN + 3 * (button - Mouse::left) + (action - Mouse::down); }
};

// Travels with input from the queue to its widget, for what must happen only when it is really delivered.
struct Input : Attachment {
  std::u16string typed;
  Hit hit = Hit::client;
};

// A key that is with its widget, and perhaps with scripts. What it types waits until they have answered.
class KeyAtWork {
 public:
  KeyAtWork(KeyAtWork*& current, Widget& target, const Message& m, const Input& input)
      : target(target), typed(input.typed), system(m.message == WM_SYSKEYDOWN), time(m.time), current_(current),
        outer_(std::exchange(current, this)) {}
  ~KeyAtWork() { current_ = outer_; }

  Widget& target;
  std::u16string typed;
  const bool system;
  const uint32_t time;

 private:
  KeyAtWork*& current_;
  KeyAtWork* const outer_;  // its scripts have let this one come
};

// All that a thread's desktop remembers, and the source of its queue's input and paint messages.
struct Desktop::State final : MessageSource {
  explicit State(Desktop&);
  ~State() override;
  static State& of_thread() { return Desktop::of_thread().state(); }

  Desktop& desktop;
  const Ref<MessageQueue> queue = MessageQueue::of_thread();
  std::unordered_map<uint32_t, Widget*> widgets;
  std::vector<Ref<Widget>> windows;
  std::weak_ptr<Widget> focus;
  std::weak_ptr<Widget> active;
  std::weak_ptr<Widget> capture;
  std::weak_ptr<Widget> key_grab;
  std::weak_ptr<Widget> hot;

  // ---- desktop.cpp
  void change_active(Widget*);
  uint32_t activations = 0;
  void raise(Widget& top_level);
  void withdraw(Widget&);  // it is hidden or ends: focus, activation and mouse go elsewhere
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
  std::optional<uint32_t> input_time;  // of the key or button that is with its widget
  std::vector<std::weak_ptr<Watcher>> watchers;
  std::map<int32_t, std::optional<display::Event::Choice>> dialogs;  // the desktop's that are open, by request
  uint32_t awaited_focus = 0;  // the window for which we have asked for the keyboard
  uint32_t awaited_since = 0;
  uint32_t focus_out_timer = 0;
  uint32_t refusal_timer = 0;
  void await_focus(uint32_t window);
  bool next_input(Message&, bool remove) override;
  std::optional<Message> translate(const display::Event&);
  void handle(const display::Event&);
  int32_t deliver(Widget&, Message, Input);
  bool watched(Widget&, const Message&);

  // ---- keyboard.cpp
  std::deque<Message> characters;
  KeyAtWork* key_at_work = nullptr;
  bool alt_alone = false;                    // Alt is down and nothing else has happened
  std::pair<char16_t, uint8_t> last_letter;  // with the code of its key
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
  int32_t wheel_rest = 0;
  uint32_t releases = 0;  // of buttons, so far
  std::optional<Tracker> tracker;
  Cursor cursor;
  Cursor forced_cursor;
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
  display::Drop drop_effect{};          // there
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
  int32_t blinks_left = 0;
  std::optional<std::chrono::steady_clock::time_point> busy_since;
  std::chrono::steady_clock::duration painting_time{};
  bool next_paint(Message&, bool remove) override;
  void restart_caret();
  void blink();
  void damage(Widget& top_level, Rect outer);
  // Brought up to date. An extension may hide or end the window while it paints; the pixels stay as long as the Ref.
  Ref<draw::Surface> pixels(Widget& top_level, std::vector<Rect>* repainted = nullptr);

  // ---- presenting.cpp
  std::unique_ptr<display::Display> display;
  std::optional<display::Screen> screen;
  bool display_tried = false;
  bool joins_session = false;       // as soon as there is something to show
  Desktop* relieved = nullptr;      // leaves it then
  std::function<bool()> test_user;  // the display is a test's, which wants no pixels. True: it has more to do
  uint32_t to_activate = 0;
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
  static void expose(Widget&);  // it and its children have come into view
  static void paint_client(Widget&, Canvas&);
};

inline Desktop::State& state() { return Desktop::State::of_thread(); }
Accessible accessible(const Widget&);

// The key flags in the wparam of mouse messages.
enum MouseFlag : uint32_t { left_held = 1, right_held = 2, shift_held = 4, control_held = 8, middle_held = 16 };
constexpr int32_t wheel_notch = 120;

constexpr Rect shrunk(Rect r, Insets by) {
  return {r.x + by.left, r.y + by.top, std::max(0, r.width - by.left - by.right),
          std::max(0, r.height - by.top - by.bottom)};
}
constexpr Rect grown(Rect r, Insets by) { return shrunk(r, {-by.left, -by.top, -by.right, -by.bottom}); }
constexpr Point unpack_point(int32_t lparam) { return {low_half(lparam), high_half(lparam)}; }
bool can_be_active(const Ref<Widget>&);
// A window that waits for another passes its activation on to that. Null when none takes it.
Ref<Widget> usable_window(const Ref<Widget>& wanted);
inline bool never_active(const Widget& w) { return w.role() == Role::popup || w.role() == Role::tip; }

}  // namespace kx::ui
