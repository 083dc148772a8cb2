// What keys, the mouse and the clipboard do in the view. Telling the parent runs scripts, which may change the text:
// so it is done first or last, and no place is kept across it.
#include "features/richtext/formats/formats.h"
#include "features/richtext/outside.h"
#include "features/richtext/view/view.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/menus/menu.h"
#include "platform/toolkit/services.h"

namespace kx::richtext {

using namespace ui;

namespace {

// Both times are milliseconds.
constexpr uint32_t drag_timer = 1;
constexpr uint32_t drag_interval = 50;
constexpr uint32_t settle_timer = 2;
constexpr uint32_t settle_delay = 500;
constexpr Modifiers control{.control = true};
constexpr Modifiers shift{.shift = true};
constexpr const char* rtf_types[] = {"text/rtf", "application/rtf", "text/richtext"};

}  // namespace

// A code by itself is a command; with a value it is a notice.
int32_t View::tell(Code code, int32_t item, std::optional<std::u16string> text) {
  if (ended() || is_part) return 0;
  if (item < 0 && !text) return command(code);
  Notice notice;
  notice.code = code;
  notice.item = item;
  notice.text = std::move(text);
  return notify(notice);
}

// The selection has changed: if it is just a field or picture, the parent hears of that.
void View::tell_of_object() {
  const Object* const object = content_->selected_object();
  if (object && object->is_field()) tell(field_selected, -1, object->name);
  else if (object) tell(picture_selected);
}

// ---- Moving the caret

// The place one character or word further on, or back. From the end of a paragraph that is the start of the next one.
Place View::stepped(Place from, int direction, bool by_word) {
  const size_t offset = content_->flow().shape(from.paragraph)->step(from.offset, direction, by_word);
  const Paragraphs& all = content_->paragraphs();
  if (offset != from.offset) return {from.paragraph, offset};
  if (direction > 0 && from.paragraph + 1 < all.size()) return {from.paragraph + 1, 0};
  if (direction < 0 && from.paragraph > 0) return {from.paragraph - 1, all[from.paragraph - 1]->size()};
  return from;
}

// The place below the caret, or above it if the direction is -1: at least one line further, and then until the pixels
// have been passed. Lines within a field have no place, so the caret skips them.
Place View::place_below(int32_t pixels, int32_t direction) {
  Flow& flow = content_->flow();
  const Place caret = content_->caret();
  if (!column_) column_ = flow.shape(caret.paragraph)->caret_at(caret.offset).x;
  Place reached = caret;
  Flow::Line line = flow.line_at(caret);
  while (pixels > 0 || reached == caret) {
    const Flow::Line next = flow.moved(line, direction);
    if (next.paragraph == line.paragraph && next.index == line.index) break;
    line = next;
    const ShapeRef shape = flow.shape(line.paragraph);
    const Rect bounds = shape->line_bounds(line.index);
    const size_t offset = shape->offset_at({*column_, bounds.y + bounds.height / 2});
    reached = {line.paragraph, std::min(offset, shape->last_caret(line.index))};
    pixels -= bounds.height;
  }
  return reached;
}

// Where a key leads the caret; nothing for those that don't move it.
std::optional<Place> View::destination(Key key) {
  Flow& flow = content_->flow();
  const Place caret = content_->caret();
  const Range selection = content_->selection();
  const bool goes_back = key.code == key_left || key.code == key_up || key.code == key_page_up;
  const int direction = goes_back ? -1 : 1;
  switch (key.code) {
    case key_left:
    case key_right:
      // Without a modifier, the key leads to an end of the selection first.
      if (key.with == Modifiers() && !selection.empty()) return goes_back ? selection.from : selection.to;
      return stepped(caret, direction, key.with.control);
    case key_home:
      if (key.with.control) return Place();
      return flow.range_of(flow.line_at(caret)).from;
    case key_end:
      if (key.with.control) return whole(content_->paragraphs()).to;
      return Place{caret.paragraph, flow.shape(caret.paragraph)->last_caret(flow.line_at(caret).index)};
    case key_up:
    case key_down: return place_below(0, direction);
    case key_page_up:
    case key_page_down: {
      const int32_t step = scroll(Axis::vertical).page_step;
      flow.scroll_by(direction * step);
      return place_below(step, direction);
    }
    default: return {};
  }
}

// ---- Keys

// The clipboard, selecting all, and the way between header and footer.
bool View::shortcut(Key key) {
  constexpr std::pair<Key, WindowMessage> messages[] = {{{'X', control}, WM_CUT},   {{key_delete, shift}, WM_CUT},
                                                        {{'C', control}, WM_COPY},  {{key_insert, control}, WM_COPY},
                                                        {{'V', control}, WM_PASTE}, {{key_insert, shift}, WM_PASTE},
                                                        {{'Z', control}, WM_UNDO}};
  for (const auto& [keys, message] : messages) {
    if (key != keys) continue;
    if (message == WM_COPY || editable()) send(message);
    return true;
  }
  if (key == Key{'A', control}) {
    content_->select(whole(content_->paragraphs()));
    return true;
  }
  if (key.code != key_f6 || content_->band() == detail) return false;
  content_->enter(content_->band() == header ? footer : header);
  return true;
}

// Keys that change the text, other than those of letters. False for any other key.
bool View::editing_key(Key key) {
  const auto toggle = [&](Emphasis mark) {
    content_->change_style([mark, on = !content_->style().has(mark)](Style& style) { style.set(mark, on); });
  };
  const Object* const object = content_->selected_object();
  const bool has_field = object && object->is_field();
  const bool is_redo = key == Key{'Y', control} || key == Key{'Z', {.shift = true, .control = true}};
  if (key.code == key_back) erase(-1, key.with.control);
  else if (key.code == key_delete) erase(1, key.with.control);
  else if (key == Key{key_enter} && has_field) edit_field();
  else if (key == Key{key_enter, shift}) type(Text(&line_break, 1));
  else if (key == Key{key_enter, control}) type(content_->band() == detail ? u"\f" : u"\r");
  else if (key == Key{key_tab, control}) type(u"\t");
  else if (key == Key{'B', control}) toggle(bold);
  else if (key == Key{'I', control}) toggle(italic);
  else if (key == Key{'U', control}) toggle(underline);
  else if (is_redo) content_->redo();
  else return false;
  return true;
}

// A grid comes before the view in it: it runs its event for the key and asks the window, as it does for keys that it
// doesn't use itself.
bool View::grid_uses(Key key) {
  if (!is_part || !parent()) return false;
  if (parent()->send(WM_KEYDOWN, key.code) || ended()) return true;
  const bool leads_away = key.code == key_escape || (key.code == key_tab && !key.with.control);
  return leads_away;
}

// In the preview, keys only scroll.
bool View::preview_key(Key key) {
  switch (key.code) {
    case key_page_up: scroll_pages(-1); return true;
    case key_page_down: scroll_pages(1); return true;
    case key_up: scroll_lines(-3); return true;
    case key_down: scroll_lines(3); return true;
    case key_home: scroll_to(Axis::vertical, 0); return true;
    case key_end: scroll_to(Axis::vertical, INT32_MAX); return true;
    default: return false;
  }
}

// A key goes to the grid, the parent's event, the rows, the preview, the caret and the commands, in this order.
bool View::on_key(Key key) {
  // Grids and events come first.
  if (is_part) start_timer(settle_timer, settle_delay);  // in a pause, what was typed goes into the grid's definition
  if (grid_uses(key) || tell(key_pressed, key.code)) {
    desktop().use_up_key(*this);
    return true;
  }
  if (ended() || key.with.alt) return false;

  // With control, the page keys go to the next row or the one before.
  const bool is_page_key = key.code == key_page_up || key.code == key_page_down;
  if (is_page_key && key.with.control && content_->source()) {
    const int32_t direction = key.code == key_page_up ? -1 : 1;
    content_->scroll_to_row(content_->current_row() + direction);
    return true;
  }
  if (previewing()) return preview_key(key);

  // Other keys move the caret, or are commands. While it moves up and down, the caret keeps to its column.
  const bool is_vertical = is_page_key || key.code == key_up || key.code == key_down;
  if (!is_vertical && key.code != key_shift) column_.reset();
  if (const std::optional<Place> target = destination(key)) {
    content_->select(key.with.shift ? content_->anchor() : *target, *target);
    reveal_caret();
    refresh();
    tell_of_object();
    return true;
  }
  bool is_used = shortcut(key);
  if (!is_used && editable()) is_used = editing_key(key);
  if (!is_used) return false;
  desktop().use_up_key(*this);
  refresh();
  return true;
}

// Erases the selection or, without one, what is beside the caret. At the start of a page, backspace first takes the
// break away.
void View::erase(int direction, bool by_word) {
  const Place caret = content_->caret();
  if (content_->selection().empty()) {
    const bool is_behind_break = caret.offset == 0 && content_->format().new_page;
    if (direction < 0 && is_behind_break)
      return content_->change_format([](Format& format) { format.new_page = false; });
    content_->select(stepped(caret, direction, by_word), caret);
  }
  content_->insert(Text());
}

void View::type(Text text) {
  content_->type(text);
  refresh();
}

// A character beyond 16 bits arrives in two halves.
void View::on_character(char16_t c) {
  const char16_t half_before = first_half_;
  const bool is_first_half = (c & 0xFC00) == 0xD800;
  const bool is_second_half = (c & 0xFC00) == 0xDC00;
  first_half_ = is_first_half ? c : 0;
  const bool is_typed = c == u'\r' || c == u'\t';  // as the keys of these characters
  const bool is_control = c < u' ' || c == 0x7F;
  if (is_first_half) return;
  if (is_control && !is_typed) return;
  if (!editable()) return beep();
  if (!is_second_half) type(Text(&c, 1));
  else if (half_before) type(std::u16string{half_before, c});
}

void View::on_composition(Text text, size_t) {
  composition_.clear();
  if (editable()) composition_ = text;
  invalidate(client());
}

// Whoever leaves the text has finished editing.
void View::on_focus(bool on) {
  composition_.clear();
  if (!on) content_->settle();
}

// Asks for the value of the selected field. A refused value leaves the dialog open.
void View::edit_field() {
  const Object* const object = content_->selected_object();
  if (!object || !object->is_field() || counts_pages(object->name)) return;
  const std::u16string name = object->name;
  const std::u16string before(value_of(content_->document().values, name));
  const auto dialog = std::make_shared<Dialog>(u"Input field");
  const Ref<Edit> edit = dialog->add_edit(name, before);
  edit->select_all();
  dialog->may_finish = [&](int32_t) {
    if (ended() || edit->text() == before) return true;
    return content_->change_field(name, edit->text());
  };
  dialog->run({u"OK", u"Cancel"});
  refresh();
}

// ---- The mouse

// Puts the caret where the mouse was pressed, or selects the word or object there.
void View::press(const Mouse& mouse) {
  if (content_->band() != detail) {
    const bool is_upper_half = mouse.at.y < client().height / 2;
    content_->enter(is_upper_half ? header : footer);
  }
  const int32_t y = mouse.at.y - pane(content_->band()).y;
  const auto [index, shape, top] = content_->flow().seen_at(std::max(y, 0));
  const Point at{mouse.at.x - text_left(), y - top};
  std::optional<size_t> object;
  if (!mouse.with.shift) object = shape->object_at(at);
  column_.reset();
  if (object) {
    content_->select({index, *object}, {index, *object + 1});
  } else if (mouse.action == Mouse::double_click) {
    const auto [start, end] = shape->word_at(shape->offset_at(at));
    content_->select({index, start}, {index, end});
  } else {
    const Place place{index, shape->offset_at(at)};
    content_->select(mouse.with.shift ? content_->anchor() : place, place);
    dragged_ = mouse.at;
    capture_mouse();
  }
  refresh();
  if (mouse.action == Mouse::down) tell_of_object();
}

// The text goes on scrolling while the mouse is held outside.
void View::drag_to(Point at) {
  const Rect area = pane(content_->band());
  dragged_ = at;
  if (area.contains(at)) stop_timer(drag_timer);
  else start_timer(drag_timer, drag_interval);
  const auto [index, shape, top] = content_->flow().seen_at(at.y - area.y);
  content_->select(content_->anchor(), {index, shape->offset_at({at.x - text_left(), at.y - area.y - top})});
  refresh();
}

void View::on_timer(uint32_t id) {
  if (id == drag_timer && dragged_ && !previewing()) drag_to(*dragged_);
  if (id == settle_timer) {
    stop_timer(id);
    content_->settle();
  }
}

// The left button selects and edits, the right one opens the menu, unless an event has refused that.
void View::on_mouse(const Mouse& mouse) {
  const bool lets_go = mouse.releases() || mouse.action == Mouse::cancel;
  if (dragged_ && lets_go) {
    dragged_.reset();
    stop_timer(drag_timer);
    release_mouse();
    tell_of_object();
  }
  if (mouse.presses()) {
    if (!previewing()) press(mouse);
    if (mouse.action == Mouse::down) {
      tell(left_down);
    } else {
      const bool is_used_up = tell(double_clicked) != 0;
      if (!is_used_up && !ended() && editable()) edit_field();
    }
  } else if (mouse.action == Mouse::move) {
    if (dragged_ && !previewing()) drag_to(mouse.at);
    tell(mouse_moved);
  } else if (mouse.releases()) {
    tell(left_up);
  } else if (mouse.presses(Mouse::right)) {
    menu_refused_ = tell(right_down) != 0;
  } else if (mouse.releases(Mouse::right)) {
    if (tell(right_up) != 0) menu_refused_ = true;
  }
}

// ---- The clipboard. Copying and pasting answer the length of the plain text.

// The clipboard gets the selection as RTF and as plain text.
int32_t View::copy() {
  if (content_->selection().empty()) return 0;
  Document part;
  part.bands[detail] = slice(content_->paragraphs(), content_->selection());
  part.values = content_->document().values;
  const std::u16string plain = content_->selected_text();
  std::vector<display::Clip> clips{{display::plain_text, to_utf8(plain)}};
  const std::string rtf = write_rtf(part, Extent::part, false);
  for (const char* type : rtf_types) clips.push_back({type, rtf});
  set_clipboard(std::move(clips));
  return int32_t(plain.size());
}

// RTF comes before plain text.
int32_t View::paste() {
  std::optional<Document> part;
  for (const char* type : rtf_types) {
    const std::optional<std::string> bytes = clipboard(type);
    if (bytes) part = read_rtf(*bytes, Extent::part);
    if (part) break;
  }

  // From the clipboard comes only the body of a text, without its paper and bands.
  const Place start = content_->selection().from;
  if (part) {
    const Paragraphs nothing = Document().bands[detail];
    part->page = content_->document().page;
    part->bands[header] = nothing;
    part->bands[footer] = nothing;
    content_->insert(*part);
  } else {
    const std::u16string plain = clipboard_text().value_or(u"");
    if (plain.empty()) return 0;
    content_->insert(plain);
  }
  return int32_t(plain_text(content_->paragraphs(), {start, content_->caret()}, content_->document().values).size());
}

// Another library asks how the selected text looks.
int32_t View::answer_format(const Message& m) const {
  const auto* const question = m.attached<FormatQuestion>();
  if (!question) return 0;
  const Style style = content_->style();
  question->answer = {.bold = style.has(bold),
                      .italic = style.has(italic),
                      .underline = style.has(underline),
                      .strikeout = style.has(strikeout),
                      .color = uint32_t(style.color.number()),
                      .height = style.half_points / 2};
  style.face.copy(question->answer.face, std::size(question->answer.face) - 1);
  return 1;
}

// The commands of the clipboard are messages, so that a script can send them, too, or stop them. Only a person is kept
// from sending them by `display_only`.
int32_t View::on_other(const Message& m) {
  int32_t result = 0;
  switch (m.message) {
    case WM_COPY: return copy();
    case WM_CUT:
    case WM_CLEAR:
      if (m.message == WM_CUT) result = copy();
      else result = int32_t(content_->selected_text().size());
      content_->insert(Text());
      break;
    case WM_PASTE: result = paste(); break;
    case WM_UNDO: result = content_->undo(); break;
    case ask_format: return answer_format(m);
    case WM_CONTEXTMENU: return offer_menu(m);
    default:
      if (take_errand(m)) return 0;
      return Widget::on_other(m);
  }
  content_->fetch();  // for fields that have come
  refresh();
  return result;
}

// Opens the menu where the mouse is or, when the keyboard has asked for it, at the caret.
int32_t View::offer_menu(const Message& m) {
  const bool is_refused = menu_refused_;
  menu_refused_ = false;
  if (is_refused || !options_.pop_menu || previewing()) return 0;
  Point at{low_half(uint32_t(m.lparam)), high_half(uint32_t(m.lparam))};
  if (m.lparam == -1) at = to_screen(caret_bounds().value_or(Rect()).origin());
  show_menu(at);
  return 1;
}

// The commands of the items are the messages that they stand for.
void View::show_menu(Point on_screen) {
  const auto menu = std::make_shared<MenuItem>();
  const bool has_selection = !content_->selection().empty();
  menu->add(WM_UNDO, u"&Undo", editable() && content_->can_undo());
  menu->add_line();
  menu->add(WM_CUT, u"Cu&t", has_selection && editable());
  menu->add(WM_COPY, u"&Copy", has_selection);
  menu->add(WM_PASTE, u"&Paste", editable() && (clipboard_text() || clipboard(rtf_types[0])));
  focus();
  if (ended()) return;
  open_popup(*this, menu, on_screen, [self = weak_from_this()](const Ref<MenuItem>& chosen) {
    const Ref<Widget> view = self.lock();
    if (view && chosen) view->send(chosen->command);
  });
}

}  // namespace kx::richtext
