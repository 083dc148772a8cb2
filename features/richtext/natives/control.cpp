// The class richtextedit: its record, its stored fields and its events.
#include "features/richtext/natives/control.h"

#include "platform/toolkit/desktop.h"
#include "runtime/typedef/ids/richtextedit.h"
#include "runtime/typedef/ids/types.h"

namespace kx::richtext {

namespace f = ids::richtextedit;  // the numbers of the class's fields

Ref<RichRecord> called_record(ObThis* s) {
  return std::dynamic_pointer_cast<RichRecord>(FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s)));
}

bool RichRecord::begin() {
  content().session = runtime;
  apply_first_values(*this);
  return true;
}

void RichRecord::end_entry() {
  if (told_edits_ == content().edits()) return;
  forget_edits();
  widget->command(was_modified);
}

bool RichRecord::writes_enter() const {
  const ui::Modifiers held = ui::desktop().modifiers();
  return view().editable() && (held.shift || held.control || !FN_HasDefaultButton(*this));
}

// Keys that lead to other controls don't reach the text or an event: Tab, and Enter without Shift if there is a default
// button. Since that is decided here, keys go on to dispatch(): CtlData::procedure would look for such keys once more.
int32_t RichRecord::procedure(const Message& m) {
  if (view().take_errand(m)) return 0;  // the view's message to itself, which is no event
  const bool is_enter = m.wparam == ui::key_enter;
  switch (m.message) {
    case WM_KILLFOCUS: end_entry(); break;
    case WM_KEYDOWN:
      if (is_enter) {
        if (ui::desktop().modifiers().shift || !FN_HasDefaultButton(*this)) return dispatch(m);
        if (!writes_enter() && !finish_entry(*this)) return 0;
      }
      if (FN_ControlKeyNavigate(*this, m)) return 0;
      if (!live) return 0;  // a script has ended the control
      return dispatch(m);
    case WM_KEYUP:
      if (is_enter && FN_HasDefaultButton(*this)) return 0;
      break;
    case WM_CHAR:
      if (is_enter && !m.from_person && FN_HasDefaultButton(*this))
        return 0;  // a person's is used up unless it is text
      if (m.wparam == ui::key_tab && !ui::desktop().modifiers().control) return 0;  // has led to another control
      return dispatch(m);
  }
  return CtlData::procedure(m);
}

namespace {

Ref<CtlData> make() {
  const auto record = std::make_shared<RichRecord>();
  record->widget = std::make_shared<View>(std::make_shared<RichText>(/*s=*/nullptr));  // begin() gives it the session
  return record;
}

constexpr Field fields[] = {
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle, f::resizable}},
    {set_accelerator, {f::accelerator}},
};

// The arguments of events, out of the notice that the view or the record has sent. allowed_by() in documents.cpp puts a
// page's number, the count of pages and the row into item, other_item and column.
EventArguments name_of(CtlData& c, const ui::Notice& n) { return {node_string(c.runtime, n.text.value_or(u""))}; }
EventArguments page_of(CtlData&, const ui::Notice& n) {
  return {node_long(n.item), node_long(n.other_item), node_long(n.column)};
}
EventArguments key_of(CtlData& c, const ui::Notice& n) {
  return {node_enumerated(uint16_t(n.item), ids::type::keycode, c.runtime->typedef_group_id), node_key_flags()};
}

constexpr NoticeRow notices[] = {
    {View::picture_selected, kxm_renpictureselected},
    {View::field_selected, kxm_reninputfieldselected, name_of},
    {View::double_clicked, kxm_rendoubleclicked},
    {RichRecord::file_exists, kxm_renfileexists, name_of},
    {RichRecord::print_header, kxm_renprintheader, page_of},
    {RichRecord::print_footer, kxm_renprintfooter, page_of},
    {RichRecord::was_modified, kxm_renmodified},
    {View::right_down, kxm_renrbuttondown},
    {View::scrolled_across, kxm_renhscroll},
    {View::scrolled_down, kxm_renvscroll},
    {View::left_down, kxm_renlbuttondown},
    {View::left_up, kxm_renlbuttonup},
    {View::mouse_moved, kxm_renmousemove},
    {View::right_up, kxm_renrbuttonup},
    {View::key_pressed, kxm_renkey, key_of},
    {RichRecord::got_focus, kxm_rensetfocus},
    {RichRecord::lost_focus, kxm_renkillfocus},
    {RichRecord::drop, kxm_rendragdrop},
    {RichRecord::enter, kxm_rendragenter},
    {RichRecord::leave, kxm_rendragleave},
    {RichRecord::within, kxm_rendragwithin},
};

}  // namespace

// features/windows/classes.def names this variable, by which windows make a richtextedit.
extern "C" const ControlClass rich_text_edit{
    .make = make,
    .base = &drag_object,
    .fields = fields,
    .notices = notices,
    .focus = {RichRecord::got_focus, RichRecord::lost_focus},
    .drag = {RichRecord::drop, RichRecord::enter, RichRecord::leave, RichRecord::within}};

}  // namespace kx::richtext
