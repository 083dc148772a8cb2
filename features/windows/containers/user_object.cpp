// The class userobject: a group of controls, by itself or as a page of a tab control.
#include "features/windows/containers/containers.h"
#include "features/windows/method.h"
#include "features/windows/resources.h"
#include "features/windows/scrolling.h"
#include "runtime/typedef/ids/tab.h"
#include "runtime/typedef/ids/userobject.h"

namespace kx {
namespace {

namespace f = ids::userobject;  // the fields

class Panel final : public ui::Widget {
  void describe(ui::Accessible& self) const override { self.role = "panel"; }
};

UserObject& record_of(CtlData& control) { return static_cast<UserObject&>(control); }

void set_up_bars(UserObject& record) {
  if (record.stands_for_outsider()) return;
  FN_SetupScrollBars(record, {f::hscrollbar, f::unitspercolumn, f::columnsperpage},
                     {f::vscrollbar, f::unitsperline, f::linesperpage}, record.designed_size);
}

void set_scrolling(CtlData& control, const Field&) {
  // A page has the size of its tab control, whatever a script assigns.
  const bool has_own_size = !record_of(control).tab();
  const bool resized = has_own_size && (control.assigned == f::width || control.assigned == f::height);
  if (control.at_creation() || resized) record_of(control).designed_size = control.bounds().size();
  set_up_bars(record_of(control));
}

void set_look(CtlData& control, const Field& row) {
  if (record_of(control).stands_for_outsider()) {
    control.widget->set_back_color(ui::look::window);
    control.widget->set_border(ui::Border::box);
    return;
  }
  control.widget->set_back_color(control.color(f::backcolor));
  // FN_FieldSetBorder takes the fields from the row that it gets, and this one begins with the colour.
  FN_FieldSetBorder(control, {row.apply, {f::border, f::borderstyle}});
}

// Only a page has a picture, on its tab. A name that leads nowhere gives the picture "NotFound!".
void load_picture(CtlData& control, const Field&) {
  std::u16string name;
  if (record_of(control).tab()) name = control.text(f::picturename);
  PictureList list{.mask = control.number(f::picturemaskcolor)};
  if (!name.empty()) {
    const int32_t number = FN_ResAddListPicture(control.runtime, list, name);
    if (number < 0) FN_ResAddListPicture(control.runtime, list, u"NotFound!");
  }
  record_of(control).picture = list.pictures.empty() ? nullptr : list.pictures[0];
}

void update_tab(CtlData& control, const Field&) {
  if (const Ref<TabRecord> tab = record_of(control).tab()) tab->pages_changed();
}

constexpr Field fields[] = {
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetText, {f::text}},
    {set_look, {f::backcolor, f::border, f::borderstyle}},
    {set_scrolling,
     {f::hscrollbar, f::vscrollbar, f::unitsperline, f::linesperpage, f::unitspercolumn, f::columnsperpage, f::width,
      f::height}},
    {load_picture, {f::picturename}},
    {update_tab,
     {f::enabled, f::text, f::backcolor, f::tabtextcolor, f::tabbackcolor, f::picturename, f::fluxtiptext},
     Field::when_assigned},
};

// The codes by which a user object tells its parent that something is dragged over it. The codes from 0 to 24 are for
// the events that a control from outside would have.
enum Code : int32_t { drop = 25, enter, leave, within };

constexpr auto notices = [] {
  std::array<NoticeRow, within + 1> rows{};
  for (int32_t code = 0; code < drop; ++code) rows[code] = {code, SystemEvent(kxm_uonexternal01 + code)};
  for (int32_t code = drop; code <= within; ++code) rows[code] = {code, SystemEvent(kxm_uondragdrop + code - drop)};
  return rows;
}();

}  // namespace

extern const ControlClass user_object{.make = make_control<Panel, UserObject>,
                                      .base = &drag_object,
                                      .fields = fields,
                                      .notices = notices,
                                      .family = MessageFamily::custom,
                                      .drag = {drop, enter, leave, within},
                                      .controls = f::control};

Ref<TabRecord> UserObject::tab() const { return std::dynamic_pointer_cast<TabRecord>(made_in.lock()); }

// There are no controls from outside, so user objects that were made for one show an empty box.
bool UserObject::stands_for_outsider() const { return number(f::objecttype) != 0; }

int32_t UserObject::procedure(const Message& m) {
  switch (m.message) {
    case WM_SHOWWINDOW:  // of a page, `visible` says whether it has a tab, so the field stays as it is
      if (tab()) return dispatch(m);
      break;
    case WM_SIZE: set_up_bars(*this); break;
    case WM_HSCROLL:
    case WM_VSCROLL:
      if (!m.lparam) return scroll_window(*this, m);  // from its own bar, not from a control
      break;
    case WM_KEYDOWN:
      if (widget->focused()) break;
      // A control within has passed the key on. It gets 1 if the key was used, else 0.
      if (send_to_parent(*this, m)) return 1;
      dispatch(m);
      return 0;
    case WM_LBUTTONUP:
      if (FN_ControlPreProcessMessage(*this, m)) return 0;  // it has ended a drag
      // A click beside an object that is active in place makes that inactive.
      if (const Ref<WindowRecord> around = window()) around->deactivate_in_place();
      trigger(kxm_lbuttonclk, m);
      return dispatch(m);
    default: break;
  }
  return CtlData::procedure(m);
}

bool UserObject::create_children() {
  const Ref<TabRecord> around = tab();
  if (around) widget->set_visible(false);  // until the page is selected
  if (around && around->flag(ids::tab::createondemand)) return true;
  has_controls = true;
  return stands_for_outsider() || FN_CtlCreateAll(*this);
}

void UserObject::create_late() {
  if (widget->ended() || has_controls) return;
  has_controls = true;
  const Ref<CtlData> keep = self();  // a script may close the window
  if (!stands_for_outsider()) FN_CtlCreateAll(*this);
  // The value isn't held while the constructors run, so that the object `message` alone has it.
  if (parameter) set_message_parameter(runtime, std::exchange(parameter, {})->get());
  trigger_on_controls(kxm_constructor);
}

// Each user object runs its constructors once and its destructors once. Scripts can open, create and close user objects
// while the window runs these events for all its controls, so each user object keeps its own stage.
void UserObject::trigger_on_controls(SystemEvent event) {
  const Stage before = event == kxm_constructor ? Stage::made : Stage::constructed;
  if (!has_controls || stage_ != before) return;
  stage_ = event == kxm_destructor ? Stage::destructed : Stage::constructed;
  CtlData::trigger_on_controls(event);
}

// A page is shown by being selected. Hiding one takes away its tab.
bool UserObject::set_visible(bool on) {
  const Ref<TabRecord> around = tab();
  if (!around) return CtlData::set_visible(on);
  store_number(f::visible, on);
  around->pages_changed();
  return true;
}

void UserObject::ended() {
  const Ref<TabRecord> around = tab();
  const Ref<CtlData> keep = self();  // its container is about to let go of it
  CtlData::ended();
  parameter.reset();
  if (around && !around->widget->ending()) around->pages_changed();
}

// ---- Functions

int32_t fnPageCreated(ObThis* s, uint32_t) {
  return method<bool>(s, [](UserObject& page) { return page.tab() && page.has_controls; });
}

int32_t fnCreatePage(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](UserObject& page) {
    if (!page.tab() || page.has_controls) return -1;
    page.create_late();
    return 1;
  });
}

// These were for controls from outside, of which there are none.
static int32_t refuse(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  while (arguments.more()) arguments.any();
  return arguments.answer(node_integer(-1));
}

int32_t fnVBXAddItem(ObThis* s, uint32_t count) { return refuse(s, count); }
int32_t fnVBXInsertItem(ObThis* s, uint32_t count) { return refuse(s, count); }
int32_t fnVBXDeleteItem(ObThis* s, uint32_t count) { return refuse(s, count); }
int32_t fnEventParmDouble(ObThis* s, uint32_t count) { return refuse(s, count); }
int32_t fnEventParmString(ObThis* s, uint32_t count) { return refuse(s, count); }

}  // namespace kx
