// What keys, the mouse and the clipboard do in the view. Telling the parent runs scripts, which may change the text. So
// the parent is told first or last, and no place in the text is remembered from before.
#include "features/richtext/formats/formats.h"
#include "features/richtext/view/view.h"
#include "platform/text/characters.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/menus/menu.h"
#include "platform/toolkit/services.h"

namespace kx::richtext {

using namespace ui;

namespace {

constexpr uint32_t drag_timer = 1;      // scrolls on while the mouse selects outside of the text
constexpr uint32_t drag_interval = 50;  // milliseconds
constexpr uint32_t settle_timer = 2;    // puts what was typed into a grid's definition
constexpr uint32_t settle_delay = 500;  // milliseconds
constexpr Modifiers control{.control = true};
constexpr Modifiers shift{.shift = true};
constexpr const char* rtf_types[] = {"text/rtf", "application/rtf", "text/richtext"};

}  // namespace

// A code by itself goes as a command, one with an item or text as a notice.
int32_t View::tell(Code code, int32_t item, std::optional<std::u16string> text) {
  if (ended() || is_in_grid) return 0;
  if (item < 0 && !text) return command(code);
  Notice notice;
  notice.code = code;
  notice.item = item;
  notice.text = std::move(text);
  return notify(notice);
}

void View::tell_of_object() {
  const Object* const object = content_->selected_object();
  if (object && object->is_field()) tell(field_selected, /*item=*/-1, object->name);
  else if (object) tell(picture_selected);
}

// ---- Moving the caret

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
  if (!wanted_x_) wanted_x_ = flow.shape(caret.paragraph)->caret_at(caret.offset).x;
  Place reached = caret;
  Flow::Line line = flow.line_at(caret);
  while (pixels > 0 || reached == caret) {
    const Flow::Line next = flow.moved(line, direction);
    if (next.paragraph == line.paragraph && next.index == line.index) break;  // the first or last line
    line = next;
    const ShapeRef shape = flow.shape(line.paragraph);
    const Rect bounds = shape->line_bounds(line.index);
    const size_t offset = shape->offset_at({*wanted_x_, bounds.y + bounds.height / 2});
    reached = {line.paragraph, std::min(offset, shape->last_caret(line.index))};
    pixels -= bounds.height;
  }
  return reached;
}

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
    case key_down: return place_below(/*pixels=*/0, direction);
    case key_page_up:
    case key_page_down: {
      const int32_t step = scroll(Axis::vertical).page_step;
      flow.scroll_by(direction * step);  // the caret then stays at about the same height in the window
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
  const bool shows_header_and_footer = content_->band() != detail;
  if (key.code != key_f6 || !shows_header_and_footer) return false;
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
  const Text new_page = content_->band() == detail ? u"\f" : u"\r";  // header and footer only begin a new paragraph
  if (key.code == key_back) erase(/*direction=*/-1, key.with.control);
  else if (key.code == key_delete) erase(/*direction=*/1, key.with.control);
  else if (key == Key{key_enter} && has_field) edit_field();
  else if (key == Key{key_enter, shift}) type(Text(&line_break, 1));
  else if (key == Key{key_enter, control}) type(new_page);
  else if (key == Key{key_tab, control}) type(u"\t");
  else if (key == Key{'B', control}) toggle(bold);
  else if (key == Key{'I', control}) toggle(italic);
  else if (key == Key{'U', control}) toggle(underline);
  else if (is_redo) content_->redo();
  else return false;
  return true;
}

// Whether the grid around this view uses the key, so that the view doesn't. The grid gets all keys first, runs its
// event and asks the window. Escape and Tab lead away from the text in any case.
bool View::grid_uses(Key key) {
  if (!is_in_grid || !parent()) return false;
  if (parent()->send(WM_KEYDOWN, key.code) || ended()) return true;
  return key.code == key_escape || (key.code == key_tab && !key.with.control);
}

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
  if (is_in_grid) start_timer(settle_timer, settle_delay);  // starts anew with each key, so it runs out in a pause
  if (grid_uses(key) || tell(key_pressed, key.code)) {
    desktop().use_up_key(*this);  // or its character would be typed as well
    return true;
  }
  if (ended() || key.with.alt) return false;

  // If the text's fields show a row of a data store, the page keys with Control go to the next row or the one before.
  const bool is_page_key = key.code == key_page_up || key.code == key_page_down;
  if (is_page_key && key.with.control && content_->source()) {
    content_->scroll_rows(key.code == key_page_up ? ravelin::Scroll::prior_row : ravelin::Scroll::next_row);
    return true;
  }
  if (previewing()) return preview_key(key);

  // Other keys move the caret, or are commands. While the caret moves up and down, it keeps its distance from the
  // margin.
  const bool is_vertical = is_page_key || key.code == key_up || key.code == key_down;
  if (!is_vertical && key.code != key_shift) wanted_x_.reset();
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

// Where a paragraph begins a new page, backspace first removes the page break.
void View::erase(int direction, bool by_word) {
  const Place caret = content_->caret();
  if (content_->selection().empty()) {
    const bool begins_page = caret.offset == 0 && content_->format().new_page;
    if (direction < 0 && begins_page) return content_->change_format([](Format& format) { format.new_page = false; });
    Place far_end = stepped(caret, direction, by_word);
    if (direction < 0 && !by_word && far_end.paragraph == caret.paragraph) {
      const Text text = content_->paragraphs()[caret.paragraph]->text;
      far_end.offset = caret.offset - draw::last_key_of(text.substr(far_end.offset, caret.offset - far_end.offset));
    }
    return content_->erase_to(far_end);
  }
  content_->insert(Text());
}

void View::type(Text text) {
  content_->type(text);
  refresh();
}

// A character beyond 16 bits arrives in two halves. Of the control characters, only those of Enter and Tab are typed.
void View::on_character(char16_t c) {
  const char16_t half_before = first_half_;
  first_half_ = begins_pair(c) ? c : 0;
  const bool is_enter_or_tab = c == u'\r' || c == u'\t';
  const bool is_control = c < u' ' || c == 0x7F;
  if (begins_pair(c)) return;
  if (is_control && !is_enter_or_tab) return;
  if (!editable()) return beep();
  if (!ends_pair(c)) type(Text(&c, 1));
  else if (half_before) type(std::u16string{half_before, c});
}

// The view gets the text as characters once it is chosen.
void View::on_composition(const Composition& shown) {
  composition_ = editable() ? shown : Composition();
  invalidate(client());
}

bool View::at_composition(Point at) const { return !composition_.text.empty() && place_at(at) == content_->caret(); }

// Whoever leaves the text has finished editing. If the text belongs to a grid, show_changes() also writes it into the
// grid's definition.
void View::on_focus(bool on) {
  if (!on) content_->show_changes();
}

// The rows may refuse the value, and the dialog then stays open. The value is for the row that was shown when it
// opened.
void View::edit_field() {
  const Object* const object = content_->selected_object();
  if (!object || !object->is_field() || counts_pages(object->name)) return;
  const std::u16string name = object->name;
  const std::u16string before(value_of(content_->document().values, name));
  const Bookmark row = content_->bookmark();
  const auto dialog = std::make_shared<Dialog>(u"Input field");
  const Ref<Edit> edit = dialog->add_edit(name, before);
  edit->select_all();
  dialog->may_finish = [&](int32_t) {
    if (ended() || edit->text() == before) return true;
    return content_->change_field(name, edit->text(), row);
  };
  dialog->run({u"OK", u"Cancel"});
  refresh();
}

// ---- The mouse

Place View::place_at(Point at) const {
  const int32_t y = at.y - pane(content_->band()).y;
  const auto [index, shape, top] = content_->flow().seen_at(y);
  return {index, shape->offset_at({at.x - text_left(), y - top})};
}

void View::press(const Mouse& mouse) {
  if (!composition_.text.empty()) return;  // any press but one on the composed word has ended that
  if (content_->band() != detail) {
    const bool is_upper_half = mouse.at.y < client().height / 2;
    content_->enter(is_upper_half ? header : footer);
  }
  const int32_t y = mouse.at.y - pane(content_->band()).y;
  const auto [index, shape, top] = content_->flow().seen_at(std::max(y, 0));
  const Point at{mouse.at.x - text_left(), y - top};
  std::optional<size_t> object;
  if (!mouse.with.shift) object = shape->object_at(at);  // with Shift, a press extends the selection
  wanted_x_.reset();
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

// While the mouse is held outside of the text, a timer calls this again and again, so the text goes on scrolling.
void View::drag_to(Point at) {
  const Rect area = pane(content_->band());
  dragged_ = at;
  if (area.contains(at)) stop_timer(drag_timer);
  else start_timer(drag_timer, drag_interval);
  content_->select(content_->anchor(), place_at(at));
  refresh();
}

void View::on_timer(uint32_t id) {
  if (id == drag_timer && dragged_ && !previewing()) drag_to(*dragged_);
  if (id == settle_timer) {
    stop_timer(id);
    content_->show_changes();
  }
}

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

int32_t View::copy() {
  if (content_->selection().empty()) return 0;
  Document part;
  part.bands[detail] = slice(content_->paragraphs(), content_->selection());
  part.values = content_->document().values;
  const std::u16string plain = content_->selected_text();
  std::vector<display::Clip> clips{{display::plain_text, to_utf8(plain)}};
  const std::string rtf = write_rtf(part, Extent::part, /*with_page=*/false);
  for (const char* type : rtf_types) clips.push_back({type, rtf});
  set_clipboard(std::move(clips));
  return int32_t(plain.size());
}

int32_t View::paste() {
  std::optional<Document> part;
  for (const char* type : rtf_types) {
    const std::optional<std::string> bytes = clipboard(type);
    if (bytes) part = read_rtf(*bytes, Extent::part);
    if (part) break;
  }

  // From the clipboard comes only the body of a text, without its paper, header and footer.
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
    return replace(plain);
  }
  return int32_t(plain_text(content_->paragraphs(), {start, content_->caret()}, content_->document().values).size());
}

// Puts the text in place of the selection, and answers its length.
int32_t View::replace(Text plain) {
  const Place start = content_->selection().from;
  content_->insert(plain);
  return int32_t(plain_text(content_->paragraphs(), {start, content_->caret()}, content_->document().values).size());
}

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
  style.face.copy(question->answer.face, std::size(question->answer.face) - 1);  // the last character stays 0
  return 1;
}

int32_t View::answer(TextRequest::Question question, std::u16string& text) {
  const Paragraphs& all = content_->paragraphs();
  const Values& values = content_->document().values;
  const Place from = content_->selection().from;
  Flow& flow = content_->flow();
  switch (question) {
    case TextRequest::can_undo: return content_->can_undo();
    case TextRequest::selected_text: text = content_->selected_text(); return 1;
    case TextRequest::selected_length: return int32_t(content_->selected_text().size());
    case TextRequest::start: return int32_t(plain_text(all, {{}, from}, values).size() + 1);
    case TextRequest::line_text: text = plain_text(all, flow.range_of(flow.line_at(from)), values); return 1;
    case TextRequest::line_number: return int32_t(flow.number_of(flow.line_at(from)) + 1);
    case TextRequest::line_count: return is_blank(all) ? 0 : int32_t(flow.line_count());
  }
  return 0;
}

int32_t View::answer_request(const TextRequest& request) {
  if (request.asks) return answer(*request.asks, request.text);
  if (request.scrolls) return scroll_lines(*request.scrolls);  // which tells the parent
  int32_t result = 0;
  if (request.replacement) result = replace(*request.replacement);
  if (request.selects) {
    const Paragraphs& all = content_->paragraphs();
    const Values& values = content_->document().values;
    const auto [start, length] = *request.selects;
    Range range{content_->caret(), content_->caret()};
    if (start)
      range = {richtext::place_behind(all, size_t(start - 1), values),
               richtext::place_behind(all, size_t(start - 1 + length), values)};
    content_->select(range);
    result = int32_t(content_->selected_text().size());
  }
  content_->fetch();  // new fields get their values
  refresh();
  return result;
}

// The commands of the clipboard are messages, so that a script can send them, too, or stop them. They aren't refused
// here while the text is `display_only`: that only keeps a person from sending them.
int32_t View::on_other(const Message& m) {
  int32_t result = 0;
  const bool is_for_text = (m.message >= WM_CUT && m.message <= WM_UNDO) || m.message == request_text;
  if (is_for_text) content_->fetch();  // scripts may just have given the text, or other rows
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
    case request_text: {
      const auto* const request = m.attached<TextRequest>();
      return request ? answer_request(*request) : 0;
    }
    case WM_CONTEXTMENU: return offer_menu(m);
    default:
      if (take_errand(m)) return 0;
      return Widget::on_other(m);
  }
  content_->fetch();  // new fields get their values
  refresh();
  return result;
}

// Opens the menu where the mouse is or, when the keyboard has asked for it, at the caret.
int32_t View::offer_menu(const Message& m) {
  const bool is_refused = menu_refused_;
  menu_refused_ = false;
  if (is_refused || !options_.pop_menu || previewing()) return 0;
  Point at{low_half(uint32_t(m.lparam)), high_half(uint32_t(m.lparam))};
  const bool by_keyboard = m.lparam == -1;
  if (by_keyboard) at = to_screen(caret_bounds().value_or(Rect()).origin());
  show_menu(at);
  return 1;
}

// Each item has the number of the message that is sent when a person chooses it.
void View::show_menu(Point on_screen) {
  const auto menu = std::make_shared<MenuItem>();
  const bool has_selection = !content_->selection().empty();
  menu->add(WM_UNDO, translated(u"&Undo"), editable() && content_->can_undo());
  menu->add_line();
  menu->add(WM_CUT, translated(u"Cu&t"), has_selection && editable());
  menu->add(WM_COPY, translated(u"&Copy"), has_selection);
  menu->add(WM_PASTE, translated(u"&Paste"), editable() && (clipboard_text() || clipboard(rtf_types[0])));
  focus();
  if (ended()) return;
  open_popup(*this, menu, on_screen, [self = weak_from_this()](const Ref<MenuItem>& chosen) {
    const Ref<Widget> view = self.lock();
    if (view && chosen) view->send(chosen->command);
  });
}

}  // namespace kx::richtext
