// The class inkedit, and what it shares with inkpicture.
#include "platform/toolkit/ink/ink_edit.h"

#include "features/windows/controls/edit.h"
#include "features/windows/controls/ink.h"
#include "features/windows/method.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/typing.h"
#include "runtime/typedef/ids/inkedit.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

int32_t InkRecord::procedure(const Message& m) {
  if (m.message != WM_RBUTTONDOWN) return CtlData::procedure(m);
  const uint32_t at = uint32_t(m.lparam);
  widget->focus();
  trigger(kxm_rbuttondown, {node_ulong(m.wparam), node_integer(low_half(at)), node_integer(high_half(at))}, m.wparam,
          m.lparam);
  return 0;
}

// Sizes are in pixels. Transparency goes from 0, which is opaque, to 255.
void set_pen(ui::InkPen& pen, CtlData& control, const Field& row) {
  constexpr int32_t largest = 1000;
  // `unused`: a row has room for eight fields, and this one names seven.
  const auto [color, transparency, width, height, square_tip, smooth, ignores_pressure, unused] = row.ids;
  pen.style.color = control.color(color);
  pen.style.color.alpha = uint8_t(255 - std::clamp(control.number(transparency), 0, 255));
  pen.style.width = std::clamp(control.number(width), 1, largest);
  const bool has_height = control.number(height) > 0;  // else the tip is as high as it is wide
  pen.style.height = has_height ? std::min(control.number(height), largest) : pen.style.width;
  pen.style.square = control.flag(square_tip);
  pen.style.smooth = control.flag(smooth);
  pen.ignores_pressure = control.flag(ignores_pressure);
}

namespace {

namespace f = ids::inkedit;  // the fields
using ui::InkEdit;

// The codes of notices that the widget doesn't have itself.
enum Code { got_focus = 504, lost_focus = 302, modified = 0x60C };

class InkEditRecord : public InkRecord, public ui::WritesLines {
 public:
  bool was_modified = false;  // the text has changed since a script last set this

  bool begin() override {
    as<InkEdit>().listener = [this](ui::Edit::Code code) {
      if (code == ui::Edit::changed && live) text_changed();
    };
    return true;
  }

  // Enter and letters are the text's: dispatch() hands them on at once, while for other messages procedure() first
  // looks whether they move the focus or press another control. Tab moves the focus; only with Ctrl does it write a
  // tab.
  int32_t procedure(const Message& m) override {
    const bool is_enter = m.message == WM_KEYDOWN && m.wparam == ui::key_enter;
    if (m.message == WM_CHAR && m.wparam == ui::key_tab && !ui::desktop().modifiers().control) return 0;
    if (m.message == WM_CHAR || is_enter) return dispatch(m);
    return InkRecord::procedure(m);
  }
  bool writes_enter() const override { return !as<InkEdit>().read_only(); }

 private:
  void text_changed() {
    store_text(f::text, widget->text());
    post(ui::Edit::changed);
    if (!as<InkEdit>().modified() || was_modified) return;
    was_modified = true;
    post(modified);
  }

  // The notice is posted, so that its event runs when the widget is done with the change.
  void post(int32_t code) {
    const Ref<ui::Widget> parent = widget->parent();
    if (parent) parent->post(WM_COMMAND, uint32_t(pack_words(/*low=*/0, code)), int32_t(widget->handle()));
  }
};

void set_scrolling(CtlData& control, const Field&) {
  InkEdit& edit = control.as<InkEdit>();
  edit.set_scrolls_across(control.flag(f::hscrollbar));
  edit.set_bar(ui::Axis::horizontal, control.flag(f::hscrollbar) ? ui::Bar::always : ui::Bar::never);
  edit.set_bar(ui::Axis::vertical, control.flag(f::vscrollbar) ? ui::Bar::always : ui::Bar::never);
}

// The fields of ink follow those that other edits have.
constexpr Field fields[] = {
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {[](CtlData& control, const Field&) {
       control.as<InkEdit>().set_align(draw::Align(control.choice(f::alignment, /*last=*/2)));
     },
     {f::alignment}},
    {set_scrolling, {f::hscrollbar, f::vscrollbar}},
    {set<&InkEdit::set_read_only>, {f::displayonly}},
    {set<&InkEdit::set_right_to_left>, {f::righttoleft}},
    {FN_FieldSetLimit, {f::limit}},
    {FN_FieldSetText, {f::text}},
    {[](CtlData& control, const Field& row) { set_pen(control.as<InkEdit>().pen, control, row); },
     {f::inkcolor, f::inktransparency, f::inkwidth, f::inkheight, f::pentip, f::inkantialiased, f::ignorepressure}},
    {set<&InkEdit::set_mode>, {f::inkmode}},
    {set<&InkEdit::set_turns_into_text>, {f::insertastext}},
    {[](CtlData& control, const Field&) { control.as<InkEdit>().set_expected(to_utf8(control.text(f::factoid))); },
     {f::factoid}},
    {set<&InkEdit::set_delay>, {f::recognitiontimer}},
    {set<&InkEdit::set_mouse_writes>, {f::usemouseforinput}},
};

constexpr NoticeRow notices[] = {
    {ui::Edit::changed, kxm_enchange},
    {modified, kxm_inkemodified},
    {.code = InkEdit::gestured, .event = kxm_none, .after = raise_gesture<kxm_inkegesture>},
    {InkEdit::stroked, kxm_inkestroke},
    {InkEdit::recognized, kxm_inkerecognitionresult},
};

int32_t send_message(ObThis* s, uint32_t message) {
  return method<int16_t>(s, [=](InkEdit& edit) {
    edit.send(message);
    return 1;
  });
}

// For functions that answer something other than -1 when the object isn't shown.
Ref<InkEditRecord> current_record(ObThis* s) {
  return std::dynamic_pointer_cast<InkEditRecord>(FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s)));
}

}  // namespace

extern const ControlClass ink_edit{.make = make_control<InkEdit, InkEditRecord>,
                                   .base = &button_like,
                                   .fields = fields,
                                   .notices = notices,
                                   .focus = {got_focus, lost_focus}};

int32_t fnInkEditClear(ObThis* s, uint32_t) { return send_message(s, WM_CLEAR); }
int32_t fnInkEditCopy(ObThis* s, uint32_t) { return send_message(s, WM_COPY); }
int32_t fnInkEditCut(ObThis* s, uint32_t) { return send_message(s, WM_CUT); }
int32_t fnInkEditPaste(ObThis* s, uint32_t) { return send_message(s, WM_PASTE); }

int32_t fnInkEditPosition(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkEdit& edit) { return edit.editor().selection().start + 1; });
}

// Turns the ink into text now, without waiting for the pen to rest.
int32_t fnInkEditRecognizeText(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkEdit& edit) { return edit.recognize() ? 1 : -1; });
}

int32_t fnInkEditReplaceText(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkEdit& edit, Text text) {
    edit.replace_selection(text);
    return 1;
  });
}

int32_t fnInkEditSelectedLength(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkEdit& edit) { return edit.editor().selection().size(); });
}

int32_t fnInkEditSelectedText(ObThis* s, uint32_t) {
  return method<Text>(s, [](InkEdit& edit) { return edit.editor().selected_text(); });
}

// Characters count from 1. A start outside of the text selects nothing.
int32_t fnInkEditSelectText(ObThis* s, uint32_t) {
  const auto select = [](InkEdit& edit, uint32_t start, uint32_t length) {
    if (start == 0 || start > edit.text().size()) edit.select(0, 0);
    else edit.select(start - 1, size_t(start - 1) + length);
    return edit.editor().selection().size();
  };
  return method<int32_t>(s, select, /*absent=*/0);
}

int32_t fnInkEditGetModified(ObThis* s, uint32_t) {
  return method<bool>(s, [](InkEditRecord& control) { return control.was_modified; });
}

int32_t fnInkEditSetModified(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const bool on = arguments.boolean();
  const auto control = current_record(s);
  if (control && !arguments.null) control->was_modified = on;
  return 1;
}

int32_t fnInkEditGetStatus(ObThis* s, uint32_t) {
  const auto control = current_record(s);
  const uint16_t status = control ? uint16_t(control->as<InkEdit>().status()) : 0;
  return Arguments(s).answer(node_enumerated(status, ids::type::inkeditstatus, no_group));
}

}  // namespace kx
