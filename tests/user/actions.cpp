// What the user does with mouse, keys and the desktop.
#include <filesystem>

#include "platform/text/text.h"
#include "platform/toolkit/frames/window.h"
#include "tests/user/user.h"

namespace kx::test {
namespace {

using namespace ui;
using Event = display::Event;

// ---- Keys

uint8_t key_named(const std::string& name) {
  // The single-character rule below takes letters and digits only, so "-" needs its own entry
  // here.
  static const std::map<std::string, uint8_t> names{{"back", key_back},         {"backspace", key_back},
                                                    {"tab", key_tab},           {"enter", key_enter},
                                                    {"shift", key_shift},       {"ctrl", key_control},
                                                    {"alt", key_alt},           {"escape", key_escape},
                                                    {"esc", key_escape},        {"space", key_space},
                                                    {"pageup", key_page_up},    {"pagedown", key_page_down},
                                                    {"end", key_end},           {"home", key_home},
                                                    {"left", key_left},         {"up", key_up},
                                                    {"right", key_right},       {"down", key_down},
                                                    {"insert", key_insert},     {"delete", key_delete},
                                                    {"add", key_add},           {"subtract", key_subtract},
                                                    {"multiply", key_multiply}, {"divide", key_divide},
                                                    {"menu", key_context_menu}, {"-", 189},
                                                    {"decimal", key_decimal}};
  if (names.contains(name)) return names.at(name);
  // A lone "f" ends here as the letter key, before the function keys are tried.
  if (name.size() == 1 && std::isalnum(uint8_t(name[0]))) return uint8_t(std::toupper(name[0]));
  // "f5" gives n = 5 and so key_f1 + 4. "f0" and "f25" fall outside 1 to 24 and are refused, as is
  // an empty name.
  if (const int n = name[0] == 'f' ? std::atoi(name.c_str() + 1) : 0; n >= 1 && n <= 24) return uint8_t(key_f1 + n - 1);
  throw Refusal{"there is no key '" + name + "'"};
}

std::string text_of_key(uint8_t code, bool shift) {
  // Shift changes letters alone: code 65 gives "A" with it and "a" without, while a digit key
  // gives its digit either way.
  if (code >= 'A' && code <= 'Z') return {char(shift ? code : code - 'A' + 'a')};
  if (code == key_space || (code >= '0' && code <= '9')) return {char(code)};
  if (code == key_decimal) return ",";  // as on a German keypad
  // Keys that write nothing, such as the arrows, end up with an empty text.
  return code == key_add ? "+" : code == key_subtract || code == 189 ? "-" : code == key_multiply ? "*" : "";
}

void key(User& user, uint8_t code, bool down, std::optional<std::string> text = {}) {
  // Without a text from the caller, one is derived for presses only, and not while control is
  // held, so ctrl+a carries none. A text that is passed, even an empty one, is used as it is.
  if (!text) text = down && !(user.held & display::control) ? text_of_key(code, user.held & display::shift) : "";
  // A press counts as repeated if the same code was the last one pressed and no key was released
  // since. A release of whatever key resets user.down to -1.
  const bool repeated = std::exchange(user.down, down ? code : -1) == code && down;
  user.give({.kind = down ? Event::key_down : Event::key_up, .code = code, .repeated = repeated, .text = *text});
  // held changes after the event is given, so the text above is derived from the modifiers held
  // before this key. Other keys get bit 0 and leave held as it was.
  const uint32_t bit = code == key_shift ? 1 : code == key_control ? 4 : code == key_alt ? 8 : 0;
  user.held = down ? user.held | bit : user.held & ~bit;
}

// "ctrl+shift+REST". All of it is on its way before the application sees any: it may wait in a window meanwhile.
template <class Do>
void with_keys(User& user, const std::string& chord, Do rest) {
  std::vector<std::string> words = split(chord, '+');
  if (words.empty()) throw Refusal{"there is no key '" + chord + "'"};
  // The last word is not a modifier: "ctrl+shift+a" presses ctrl and shift and hands "a" to rest.
  // A chord of one word skips both loops.
  for (size_t i = 0; i + 1 < words.size(); ++i) key(user, key_named(words[i]), true);
  rest(words.back());
  // Modifiers are released in reverse order. The test comes before the decrement, so the unsigned
  // index stops after 0 instead of wrapping round.
  for (size_t i = words.size() - 1; i-- > 0;) key(user, key_named(words[i]), false);
  user.settle();
}

// ---- The mouse

struct Place {
  Ref<Widget> top;
  Point on_screen;
};

void pointer(User& user, const Place& place, Event::Kind kind, int32_t code = 0) {
  // A place is kept in screen coordinates, but the event wants them relative to the content of the
  // top-level window: 120,80 on screen with the content at 100,50 becomes 20,30.
  const Point at = place.on_screen - Inside::content(*place.top).origin();
  user.give({.kind = kind,
             .window = place.top->handle(),
             .at = {at.x, at.y},
             .code = code,
             .device = user.device,
             .pressure = 255});
  // Buttons count from 1, so button 1 shifts by 0 and button 3 by 2. This relies on the bits of
  // the other buttons following left_button in the same order.
  if (kind == Event::pointer_down) user.held |= display::left_button << (code - 1);
  if (kind == Event::pointer_up) user.held &= ~(display::left_button << (code - 1));
}

void mouse_action(User& user, const Place& place, const std::string& action) {
  // Each action maps to a button and its strokes, "v" for a press and "^" for a release. "move"
  // has no strokes because the movement itself is sent before the table is read.
  static const std::map<std::string, std::pair<int32_t, std::string_view>> strokes{
      {"move", {0, ""}},     {"down", {1, "v"}},           {"up", {1, "^"}},
      {"click", {1, "v^"}},  {"double", {1, "v^v^"}},      {"again", {1, "v^"}},
      {"middle", {2, "v^"}}, {"right", {3, "v^"}},         {"rightdown", {3, "v"}},
      {"rightup", {3, "^"}}, {"rightdouble", {3, "v^v^"}}, {"downagain", {1, "v"}}};
  // Switching the device sends no event. It stays in force for later actions until another device
  // is named.
  if (action == "mouse" || action == "pen" || action == "eraser") {
    user.device = action == "pen" ? Event::pen : action == "eraser" ? Event::eraser : Event::mouse;
    return;
  }
  if (action == "leave") return pointer(user, place, Event::pointer_leave);
  // A press elsewhere than the pointer's present position is preceded by a move there. An explicit
  // "move" is sent even if the pointer is already at that spot.
  if (action == "move" || place.on_screen != user.desk.pointer) pointer(user, place, Event::pointer_move);
  if (action == "wheelup" || action == "wheeldown")
    return pointer(user, place, Event::wheel, action == "wheelup" ? wheel_notch : -wheel_notch);
  // Checked before at(), so that an unknown action ends in a Refusal that names it and not in
  // std::out_of_range.
  if (!strokes.contains(action)) throw Refusal{"the mouse can't '" + action + "'"};
  const auto [button, moves] = strokes.at(action);
  // Forgetting the last click keeps "click click" two single clicks, however fast the script runs.
  // "again" and "downagain" leave it in place so that they can continue the click before. "double"
  // clears it once, ahead of its first press.
  if (moves.starts_with('v') && !action.ends_with("again"))
    user.desk.last_click.button = Mouse::none;  // a new click begins
  for (const char move : moves) pointer(user, place, move == 'v' ? Event::pointer_down : Event::pointer_up, button);
}

void click(User& user, const Place& place) {
  mouse_action(user, place, "click");
  user.settle();
}

Place middle_of(Widget& w, Rect in_client) { return {w.top_level(), w.to_screen(in_client.middle(0, 0).origin())}; }

// Searches depth first, and a part is compared before the parts inside it. Bounds are returned
// untranslated, so nested parts must use the same client coordinates as the widget itself, which
// is how middle_of reads them.
std::optional<Rect> part_named(const Accessible& about, std::u16string_view name) {
  for (const Accessible& part : about.parts) {
    if (part.name == name) return part.bounds;
    if (const std::optional<Rect> inner = part_named(part, name)) return inner;
  }
  return {};
}

// A hidden widget is skipped with everything below it. The widget's own parts come first, then
// each child by name and by what it contains. The name of the starting widget itself is not
// compared.
std::optional<Place> named(Widget& w, std::u16string_view name) {
  if (!w.visible()) return {};
  if (const std::optional<Rect> part = part_named(accessible(w), name)) return middle_of(w, *part);
  for (const Ref<Widget>& child : w.children()) {
    if (child->visible() && accessible(*child).name == name) return middle_of(*child, child->client());
    if (const std::optional<Place> found = named(*child, name)) return found;
  }
  return {};
}

void click_named(User& user, std::span<const Ref<Widget>> within, std::u16string name) {
  // Null entries are passed over, so a missing menu ends in the refusal below. The search stops
  // with the click, and the list is not walked further once the application has reacted.
  for (const Ref<Widget>& widget : within)
    if (const std::optional<Place> place = widget ? named(*widget, name) : std::nullopt) return click(user, *place);
  throw Refusal{"nothing is called '" + to_utf8(name) + "'"};
}

// Takes the first visible popup in the desktop's order. With nested menus open, user_pick depends
// on the innermost one coming first.
Ref<Widget> top_popup() {
  for (const Ref<Widget>& window : desktop().windows())
    if (window->role() == Role::popup && window->visible()) return window;
  return nullptr;
}

}  // namespace

// Arguments are copied first: scripts run before these functions end.

USER_FUNCTION(user_click) {
  const Ref<Widget> target = widget_of(arguments.object());
  click(user, middle_of(*target, target->client()));
}

USER_FUNCTION(user_click_within) {
  // The span covers just the local target, which has to live until click_named returns.
  const Ref<Widget> target = widget_of(arguments.object());
  click_named(user, {&target, 1}, std::u16string(arguments.text()));
}

USER_FUNCTION(user_click_anywhere) { click_named(user, desktop().windows(), std::u16string(arguments.text())); }

USER_FUNCTION(user_mouse) {
  const Ref<Widget> target = widget_of(arguments.object());
  // Each call to whole() takes the next argument, so x must be read before y.
  const int32_t x = arguments.whole(), y = arguments.whole();
  // The spot is fixed on the screen once for the whole script. If the widget moves meanwhile,
  // later actions still go to the old spot.
  const Place place{target->top_level(), target->to_screen({x, y})};
  for (const std::string& chord : split(to_utf8(arguments.text()), ' '))
    with_keys(user, chord, [&](const std::string& action) { mouse_action(user, place, action); });
}

USER_FUNCTION(user_drag_files) {
  const Ref<Widget> target = widget_of(arguments.object());
  user.dragged.clear();
  for (const std::string& path : split(to_utf8(arguments.text()), '|'))
    user.dragged += "file://" + std::filesystem::absolute(path).string() + "\r\n";
  const Place place{target->top_level(), target->to_screen({5, 5})};
  const auto step = [&](Event::Kind kind) {
    const Point at = place.on_screen - Inside::content(*place.top).origin();
    // The event carries only the type of the data; the list itself waits in user.dragged.
    user.give({.kind = kind, .window = place.top->handle(), .at = {at.x, at.y}, .text = "text/uri-list"});
  };
  for (const std::string& chord : split(to_utf8(arguments.text()), ' '))
    with_keys(user, chord, [&](const std::string& action) {
      if (action == "over") return step(Event::dragged_over);
      // A drop that the application doesn't welcome turns into the drag leaving. In "over drop"
      // the first chord has settled before this is asked, so the answer to "over" is known.
      const bool drops = action == "drop" && user.welcome != display::Drop::none;
      step(drops ? Event::dropped : Event::dragged_away);
    });
  // Indexed by the value of user.welcome, so the order must match that of display::Drop.
  constexpr std::u16string_view shapes[] = {u"none", u"copy", u"move", u"link"};
  arguments.answer_text(std::u16string(shapes[size_t(user.welcome)]));
}

USER_FUNCTION(user_pick) {
  const auto window = std::dynamic_pointer_cast<Window>(widget_of(arguments.object())->top_level());
  const std::string path = to_utf8(arguments.text());
  // "File/Open" starts in the menu bar and goes on in the popup it opened. A leading slash starts
  // in a popup that is already open.
  bool in_bar = !path.starts_with('/');
  user.settle();
  for (const std::string& step : split(path, '/')) {
    // Only the first step can use the bar. Each click settles before the next step, so the popup
    // it opens can be found here.
    const Ref<Widget> menu = !std::exchange(in_bar, false) ? top_popup() : window ? window->menu_bar() : nullptr;
    click_named(user, {&menu, 1}, to_utf16(step));
  }
}

USER_FUNCTION(user_press) {
  for (const std::string& chord : split(to_utf8(arguments.text()), ' '))
    with_keys(user, chord, [&](const std::string& name) {
      // "<a" only presses and ">a" only releases, so "<ctrl a >ctrl" holds control across chords.
      // half doubles as the number of characters to cut off. A lone "<" is kept as a name and
      // refused.
      const bool half = name.size() > 1 && (name[0] == '<' || name[0] == '>');
      if (name[0] != '>') key(user, key_named(name.substr(half)), true);
      if (name[0] != '<') key(user, key_named(name.substr(half)), false);
    });
}

USER_FUNCTION(user_write) {
  const std::u16string text(arguments.text());
  for (size_t i = 0, units; i < text.size(); i += units) {
    const char16_t c = text[i];
    // A high surrogate takes the following unit with it, so that a character outside the basic
    // plane is sent whole.
    units = (c & 0xFC00) == 0xD800 ? 2 : 1;
    // c < 128 has to come first, since std::isalnum is defined only for values an unsigned char
    // can hold.
    const bool has_key = c < 128 && (std::isalnum(c) || c <= u' ');
    // "a" and "A" both give code 65 and differ only in their text, as shift is not pressed.
    // Characters without a key here, such as "é", go out with code 0 and their text.
    const uint8_t code = c == u'\n' ? uint8_t(key_enter) : has_key ? uint8_t(std::toupper(c)) : 0;
    // Control characters pass an empty text explicitly, which keeps key() from deriving one from
    // the code.
    key(user, code, true, c < u' ' ? "" : to_utf8(text.substr(i, units)));
    key(user, code, false);
    user.settle();
  }
}

USER_FUNCTION(user_compose) {
  const std::u16string_view text = arguments.text();
  // The code is the length in UTF-16 units, not in bytes of the text sent: "é" counts 1, not 2.
  // The view needs no copy because it is last read before settle().
  user.give({.kind = Event::preedit, .code = int32_t(text.size()), .text = to_utf8(text)});
  user.settle();
}

USER_FUNCTION(user_keep) { user.kept = to_utf8(arguments.text()); }
USER_FUNCTION(user_composes) {
  // Lets the application deal with what is still on its way, so that the answer reflects it.
  user.settle();
  arguments.answer(node_boolean(user.composes));
}

USER_FUNCTION(user_finish) {
  // The empty preedit goes ahead of the commit, and both are given before the application is left
  // to settle.
  user.give({.kind = Event::preedit});
  user.give({.kind = Event::commit, .text = to_utf8(arguments.text())});
  user.settle();
}

USER_FUNCTION(user_finish_late) {
  const uint32_t window = widget_of(arguments.object())->top_level()->handle();
  user.give({.kind = Event::commit, .window = window, .code = 1, .text = to_utf8(arguments.text())});
  user.settle();
}

USER_FUNCTION(user_plug_in) {
  const int32_t width = arguments.whole(), height = arguments.whole();
  // The new monitor joins the right edge of the last one: after one that ends at 1920 it starts at
  // x = 1920, with its top at 0. There must already be a monitor, as back() needs one.
  const display::Rect all{user.monitors.back().bounds.right(), 0, width, height};
  user.monitors.push_back({all, all});
}

USER_FUNCTION(user_manage) {
  const Ref<Widget> top = widget_of(arguments.object())->top_level();
  const std::string action = to_utf8(arguments.text());
  // Settles before the window's rectangle is read below, so that earlier events have taken effect
  // on it.
  user.settle();
  // Starts as a configure event with the present rectangle, which "restore" sends unchanged. A
  // size such as "800x600" replaces width and height and keeps the position; both numbers must be
  // read, or the action is refused.
  Event event{Event::configure, top->handle(), Inside::content(*top)};
  if (action == "close") event.kind = Event::close;
  else if (action == "end") event.kind = Event::may_end;
  else if (action == "enter") event.kind = Event::focus_in;
  else if (action == "leave") event.kind = Event::focus_out;
  else if (action == "minimize") event.code = int32_t(display::State::minimized);
  else if (action == "maximize") {
    event.code = int32_t(display::State::maximized);
    event.at = {0, 18, 1280, 782};
  } else if (action != "restore" && std::sscanf(action.c_str(), "%dx%d", &event.at.width, &event.at.height) != 2)
    throw Refusal{"a desktop can't '" + action + "'"};
  user.give(event);
  user.settle();
}

}  // namespace kx::test
