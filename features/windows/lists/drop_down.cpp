// The classes dropdownlistbox and dropdownpicturelistbox. lists.cpp has the functions that list boxes have, too.
#include "platform/toolkit/lists/drop_down.h"

#include "features/windows/lists/lists.h"
#include "features/windows/method.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/dropdownlistbox.h"
#include "runtime/typedef/ids/dropdownpicturelistbox.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::dropdownlistbox;
namespace pictured = ids::dropdownpicturelistbox;
using ui::DropDown;

// The codes of notices that the widget doesn't have itself.
enum Code { no_space = -1, got_focus = 3, lost_focus, modified = 19, drop, enter, leave, within };

// For scripts, the height of such a control includes its list, also while the list is closed.
class DropDownRecord : public ListRecord {
 public:
  DropDownRecord() : ListRecord(pictured::picturename) {}  // a list without pictures never reads that field
  DropDown& field() const { return as<DropDown>(); }
  ui::ListBox& list() const override { return field().list(); }

  void clear() override {
    list().clear();
    field().choose(-1);
  }
  void items_changed() override { field().list_changed(); }
  void pictures_changed() override {
    ListRecord::pictures_changed();
    set_bounds(bounds());  // a picture may make the field higher, and then the list is lower
    field().list_changed();
  }

  ui::Rect bounds() const override {
    ui::Rect r = widget->bounds();
    r.height = height_;
    return r;
  }
  void set_bounds(ui::Rect r) override {
    height_ = std::max(r.height, 0);
    field().set_list_height(height_ - field().field_height());
    r.height = field().field_height();
    if (field().shows_list()) r.height = std::max(height_, r.height);
    widget->set_bounds(r);
    if (live) store_size();
  }

  void close_drop_downs() override { field().close(); }
  void end_entry() override;
  void entered_by_tab() override {
    if (field().editable()) field().select_all();
  }
  int32_t procedure(const Message&) override;
  void store_shown() { store_text(f::text, field().text()); }

 private:
  int32_t key(const Message&);

  int32_t height_ = 0;
};

DropDownRecord& record(CtlData& c) { return static_cast<DropDownRecord&>(c); }

void DropDownRecord::end_entry() {
  if (!field().editable() || !field().modified()) return;
  field().set_modified(false);
  widget->command(modified);
}

// A key that opens the list, walks through it or closes it is not offered to the window's events and accelerators. If
// people can type into the field, keys go straight to the widget (`behave`). Else they run the control's own event
// first (`dispatch`).
int32_t DropDownRecord::key(const Message& m) {
  const bool with_alt = m.message == WM_SYSKEYDOWN;
  const bool edits = field().editable();
  const bool was_open = field().is_open();
  const bool is_enter = m.wparam == ui::key_enter && !with_alt;
  if (edits && is_enter && !finish_entry(*this)) return 0;

  // Up and down walk through the list; in a field that people can type into, they do so only with Alt, which opens the
  // list.
  const bool is_vertical = m.wparam == ui::key_up || m.wparam == ui::key_down;
  const bool walks = is_vertical && (with_alt || !edits);
  const bool ends_choice = m.wparam == ui::key_enter || m.wparam == ui::key_escape;
  const bool works_list = walks || (ends_choice && was_open);
  if (!works_list && FN_ControlPreProcessMessage(*this, m)) return 0;
  if (edits) return widget->behave(m);
  return dispatch(m);
}

int32_t DropDownRecord::procedure(const Message& m) {
  switch (m.message) {
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN: return key(m);
    case WM_KEYUP:
    case WM_CHAR:
      if (!field().editable()) return dispatch(m);
      if (m.wparam == ui::key_tab || m.wparam == ui::key_enter) return 0;  // they aren't text for the field
      return widget->behave(m);
    case WM_LBUTTONDOWN: {  // where a press begins a drag, only the arrow opens the list
      if (!flag(ids::dragobject::dragauto)) break;
      const ui::Point at{low_half(uint32_t(m.lparam)), high_half(uint32_t(m.lparam))};
      if (field().arrow().contains(at)) return dispatch(m);
      widget->focus();
      FN_ControlPreProcessMessage(*this, m);  // begins the drag
      return run_message_event(m).value_or(0);
    }
    case WM_PARENTNOTIFY: {  // a press in a list that is always shown
      const bool is_press = m.wparam == WM_LBUTTONDOWN || m.wparam == WM_RBUTTONDOWN || m.wparam == WM_MBUTTONDOWN;
      if (!is_press) break;
      run_message_event({.window = m.window, .message = m.wparam, .lparam = m.lparam});
      return 0;
    }
    case WM_KILLFOCUS:
      field().close();
      end_entry();
      break;
  }
  return CtlData::procedure(m);
}

// ---- Fields

// If the list is always shown, people can type into the field even without `allowedit`.
void set_kind(CtlData& c, const Field&) {
  c.as<DropDown>().set_editable(c.flag(f::allowedit) || c.flag(f::showlist));
  c.as<DropDown>().set_shows_list(c.flag(f::showlist));
}

void set_bars(CtlData& c, const Field&) {
  ui::ListBox& list = record(c).list();
  const bool across = c.flag(f::hscrollbar) && c.flag(f::showlist);
  constexpr int32_t as_widest_item = -1;
  constexpr int32_t as_field = 0;  // the list is never narrower than the field
  c.as<DropDown>().set_list_width(c.flag(f::hscrollbar) ? as_widest_item : as_field);
  list.set_scrolls_across(across);
  list.set_hscrollbar(across);
  list.set_vscrollbar(c.flag(f::vscrollbar));
}

void set_sorted(CtlData& c, const Field&) { record(c).list().set_sorted(c.flag(f::sorted)); }
void set_limit(CtlData& c, const Field&) { c.as<DropDown>().set_limit(uint16_t(c.number(f::limit))); }
void fit(CtlData& c, const Field&) { c.set_bounds(c.bounds()); }  // the field's height may have changed

// The item with this text becomes the current item. In a field that people can't type into, the beginning of an item's
// text is enough, and the field `text` then gets the whole text of the item.
void set_text(CtlData& c, const Field&) {
  DropDown& field = c.as<DropDown>();
  const std::u16string text = c.text(f::text);
  field.set_text(text);
  if (text.empty()) return;
  if (field.editable()) {
    const bool still_has_it = field.text() == text;  // the event for the change may have set another text
    if (still_has_it) field.list().set_current(field.list().find_exact(text));
  } else if (field.list().find(text) >= 0) {
    record(c).store_shown();
  }
}

// The text comes after the items, since it may be one of them.
void fill(CtlData& c, const Field& row) {
  record(c).fill(f::item, c.classId == ids::type::dropdownpicturelistbox ? pictured::itempictureindex : 0);
  set_text(c, row);
}

constexpr Field fields[] = {
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {set_accelerator, {f::accelerator}},
    {FN_FieldSetBorder, {f::borderstyle}},  // without `border`, which has no effect here
    {set<&DropDown::set_right_to_left>, {f::righttoleft}},
    {set<&DropDown::set_scrolls_across>, {f::autohscroll}},
    {set_limit, {f::limit}},
    {set_sorted, {f::sorted}},
    {set_kind, {f::allowedit, f::showlist}},
    {set_bars, {f::hscrollbar, f::vscrollbar, f::showlist}},
    {fit, {f::textsize, f::facename, f::fontpitch, f::fontfamily, f::borderstyle, f::showlist}},
    {fill, {f::item}, Field::at_creation},
    {set_text, {f::text}, Field::when_assigned},
};

// ---- Events

void store_shown(CtlData& c, const ui::Notice&) { record(c).store_shown(); }

EventArguments chosen_item(CtlData& c, const ui::Notice&) {
  return {node_integer(int16_t(from_one(c.as<DropDown>().chosen())))};
}

// A choice from the list also modifies the field. The event gets the same two parameters as the event for the choice:
// the control's number with the notice's code, and the handle.
int32_t then_modified(CtlData& c, const ui::Notice& notice, int32_t result) {
  const uint32_t wparam = uint32_t(pack_words(c.widget->id, notice.code));
  const int32_t lparam = int32_t(c.widget->handle());
  const int32_t answer = c.trigger(kxm_cbnmodified, /*arguments=*/{}, wparam, lparam).value_or(0);
  return answer ? answer : result;
}

constexpr NoticeRow notices[] = {
    {no_space, kxm_cbnerrspace},
    {DropDown::selection_changed, kxm_cbnselchange, chosen_item, store_shown, then_modified},
    {DropDown::double_clicked, kxm_cbndblclk},
    {got_focus, kxm_cbnsetfocus},
    {lost_focus, kxm_cbnkillfocus},
    {DropDown::edit_changed, kxm_cbneditchange, nullptr, store_shown},
    {DropDown::edit_updating, kxm_cbneditupdate, nullptr, store_shown},
    {DropDown::opening, kxm_cbndropdown},
    {DropDown::closed, kxm_cbncloseup},
    {DropDown::accepted, kxm_cbnselendok},
    {DropDown::cancelled, kxm_cbnselendcancel},
    {modified, kxm_cbnmodified},
    {drop, kxm_cbndragdrop},
    {enter, kxm_cbndragenter},
    {leave, kxm_cbndragleave},
    {within, kxm_cbndragwithin},
};

// ---- Functions

// Puts an item at that index, even in a sorted list. With the index 0, or one beyond the end, the item is appended.
int32_t insert(ui::ListBox& list, Text text, int16_t picture, int32_t index) {
  if (index < 0) return -1;
  int32_t place = list.count();
  if (index > 0) place = std::min(index - 1, place);
  return from_one(list.insert(place, text, picture));
}

// For functions that use the selected text: they answer -1 if people can't type into the field.
template <class Result, class Body>
int32_t edit_method(ObThis* s, const Body& body) {
  return method<Result>(s, [&](DropDown& field) {
    if (!field.editable()) return -1;
    return int32_t(body(field));
  });
}

// clear, copy and cut answer how many characters were selected.
int32_t send_for_selection(ObThis* s, uint32_t message) {
  return edit_method<int16_t>(s, [=](DropDown& field) {
    const size_t length = field.editor().selection().size();
    field.send(message);
    return length;
  });
}

}  // namespace

extern const ControlClass drop_down_list{.make = make_control<DropDown, DropDownRecord>,
                                         .base = &drag_object,
                                         .fields = fields,
                                         .notices = notices,
                                         .family = MessageFamily::combo_box,
                                         .focus = {got_focus, lost_focus},
                                         .drag = {drop, enter, leave, within}};

int32_t fnCOMBOInsertItem(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](DropDown& field, Text text, int16_t index) { return insert(field.list(), text, 0, index); });
}

int32_t fnPDDInsertItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](DropDown& field, Text text, int16_t picture, int16_t index) {
    return insert(field.list(), text, picture, index);
  });
}

// selectitem(text, after) or selectitem(index). If no item begins with the text, nothing changes. If no item has the
// index, the field becomes empty.
int32_t fnCOMBOSelectItem(ObThis* s, uint32_t count) {
  const auto store_choice = [](DropDownRecord& c, int32_t index) {
    c.store_shown();
    return c.list().has(index) ? index + 1 : 0;
  };
  if (count == 2)
    return method<int16_t>(s, [&](DropDownRecord& c, Text text, int16_t after) {
      const int32_t index = c.list().find(text, after - 1);
      if (index >= 0) c.field().choose(index);
      return store_choice(c, index);
    });
  return method<int16_t>(s, [&](DropDownRecord& c, int16_t index) {
    c.field().choose(index - 1);
    return store_choice(c, index - 1);
  });
}

int32_t fnCOMBOClear(ObThis* s, uint32_t) { return send_for_selection(s, WM_CLEAR); }
int32_t fnCOMBOCopy(ObThis* s, uint32_t) { return send_for_selection(s, WM_COPY); }
int32_t fnCOMBOCut(ObThis* s, uint32_t) { return send_for_selection(s, WM_CUT); }

// Answers how many characters were pasted.
int32_t fnCOMBOPaste(ObThis* s, uint32_t) {
  return edit_method<int32_t>(s, [](DropDown& field) {
    const size_t before = field.editor().selection().start;
    field.send(WM_PASTE);
    return field.editor().selection().start - before;
  });
}

int32_t fnCOMBOPosition(ObThis* s, uint32_t) {
  return edit_method<int16_t>(s, [](DropDown& field) { return field.editor().selection().start + 1; });
}

int32_t fnCOMBOSelectedStart(ObThis* s, uint32_t count) { return fnCOMBOPosition(s, count); }

int32_t fnCOMBOSelectedLength(ObThis* s, uint32_t) {
  return edit_method<int16_t>(s, [](DropDown& field) { return field.editor().selection().size(); });
}

int32_t fnCOMBOSelectedText(ObThis* s, uint32_t) {
  return method<Text>(s, [](DropDown& field) { return field.part(field.editor().selection()); });
}

int32_t fnCOMBOReplaceText(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](DropDown& field, Text text) {
    if (!field.editable()) return -1;
    field.replace_selection(text, /*undoable=*/false);
    field.set_modified(true);
    return int32_t(text.size());
  });
}

// With a start of 0 nothing is selected, and the caret stays. With a negative length, the selection reaches to the end,
// since the number becomes a large one.
int32_t fnCOMBOSelectText(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](DropDown& field, int16_t start, int16_t length) {
    if (!field.editable()) return -1;
    const size_t caret = field.editor().caret_position();
    if (start <= 0) field.select(caret, caret);
    else field.select(size_t(start - 1), size_t(start - 1) + uint16_t(length));
    return int32_t(length);
  });
}

}  // namespace kx
