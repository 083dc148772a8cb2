// The functions of include/kx/windows.h: what scripts can ask a window's object, for callers that only have the
// window's number.
#include "features/ole/containers/dialogs/dialogs.h"
#include "features/ole/containers/outside/give.h"
#include "features/ole/containers/transfer.h"
#include "features/richtext/outside.h"
#include "features/windows/control.h"
#include "include/kx/controls.h"
#include "platform/message/endpoint.h"
#include "platform/settings/settings.h"
#include "platform/text/messages.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/events/dialogs.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

// A value as a whole number, since callers in C get flags and enumerated values as whole numbers, too.
int32_t whole_value(const OBDATA& value) {
  if (value.type == type_boolean || value.is_enumerated()) return uint16_t(value.u);
  return ot_get_long_value(value);
}

// Null unless the window belongs to an application in this thread.
std::shared_ptr<CtlData> record_of_own(uint32_t window) {
  if (!Endpoint::is_own(window)) return nullptr;
  return FN_GetWindowRecord(window);
}

// A window's script object, whose functions are called for somebody outside. An error in them concerns that caller, not
// the application.
class Asked {
 public:
  // If the window isn't of this class, the new object is false, and its calls fail.
  Asked(uint32_t window, uint16_t class_id) : record_(record_of_own(window)) {
    const bool is_wanted = record_ && record_->classId == class_id && record_->obj();
    if (!is_wanted) record_.reset();
  }
  explicit operator bool() const { return record_ != nullptr; }
  CtlData& record() const { return *record_; }
  ObThis* session() const { return record_->runtime; }
  OBDATA text(const char16_t* value) const { return node_string(session(), value ? value : u""); }
  OBDATA choice(uint16_t value, uint16_t type) const {
    return node_enumerated(value, type, session()->typedef_group_id);
  }

  // False when the function has failed or returned null.
  template <class Read>
  bool call(std::u16string_view name, std::vector<OBDATA> arguments, const Read& read) const {
    if (!record_ || !record_->obj()) return false;
    ObThis* const s = session();
    const ThreadBinding binding(s);  // the thread works for the window's session now
    const RtLevelGuard outside(s);   // after the outermost call from outside of scripts, garbage is collected
    CallArguments list(s, std::move(arguments));
    const CallOutcome called = call_by_name(s, record_->obj(), /*event=*/false, name, list);
    const bool good = called.succeeded() && !called.value().is_null();
    if (s->engine.pending_exception) take_thrown_error(s);  // or the application would hear of it
    if (good) read(called.value());
    return good;
  }
  int32_t number(std::u16string_view name, std::vector<OBDATA> arguments = {}, int32_t after_failure = -1) const {
    int32_t answer = after_failure;
    call(name, std::move(arguments), [&](const OBDATA& value) { answer = whole_value(value); });
    return answer;
  }
  std::u16string read_text(std::u16string_view name, std::vector<OBDATA> arguments = {}) const {
    std::u16string text;
    call(name, std::move(arguments), [&](const OBDATA& value) { text = ot_get_string_value(value); });
    return text;
  }

 private:
  std::shared_ptr<CtlData> record_;
};

Asked grid(uint32_t window) { return {window, ids::type::ravelin}; }
Asked rich_text(uint32_t window) { return {window, ids::type::richtextedit}; }

// The answer of a function that has no value to give: 1, or -1 after a failure.
int32_t outcome(int32_t answer) { return answer < 0 ? -1 : 1; }

// Whether the column's type is one of `types`, a list with blanks between them.
bool column_holds(const Asked& asked, int16_t column, std::u16string_view types) {
  const std::u16string type = asked.read_text(u"describe", {asked.text(format_text(u"#%i.type", column).c_str())});
  if (type.empty()) return false;
  const std::u16string all = u" " + std::u16string(types) + u" ";
  return all.find(u" " + type + u" ") != all.npos;
}

// The selected text. Lines and characters count from 1. If `to_line` and `to_character` are 0, nothing is selected, and
// the caret is at `from_line` and `from_character`.
struct Selection {
  int32_t from_line = 0;
  int32_t from_character = 0;
  int32_t to_line = 0;
  int32_t to_character = 0;
};

// The script function `position` answers in its four arguments, which are variables of ours here.
Selection selection_of(const Asked& asked) {
  if (!asked) return {};
  ObThis* const s = asked.session();
  NativeVariable places[4] = {{s, node_long(0)}, {s, node_long(0)}, {s, node_long(0)}, {s, node_long(0)}};
  std::vector<OBDATA> arguments;
  for (NativeVariable& place : places) arguments.push_back(place.reference());
  if (!asked.call(u"position", std::move(arguments), [](const OBDATA&) {})) return {};
  const auto value = [&](int i) { return whole_value(places[i].value); };
  return {value(0), value(1), value(2), value(3)};
}

int32_t select(const Asked& asked, const Selection& s) {
  return asked.number(u"selecttext", {node_long(s.from_line), node_long(s.from_character), node_long(s.to_line),
                                      node_long(s.to_character)});
}

// Some functions answer for the line with the caret. So this puts the caret into the line, reads, and selects again
// what was selected.
template <class Read>
auto in_line(const Asked& asked, int32_t line, const Read& read) -> decltype(read()) {
  const Selection before = selection_of(asked);
  if (line < 1) return {};
  if (select(asked, {.from_line = line, .from_character = 1}) < 0) return {};
  auto answer = read();
  select(asked, before);
  return answer;
}

}  // namespace
}  // namespace kx::ole

using namespace kx;
using namespace kx::ole;

int32_t FNX_IsFluxObject(uint32_t window) { return record_of_own(window) != nullptr; }

int32_t FNX_ObjectClassName(uint32_t window, char16_t* buffer, int32_t size) {
  const std::shared_ptr<CtlData> record = record_of_own(window);
  if (!record || !record->obj()) return give({}, buffer, size);
  return give(ob_get_obinst_class_hndl(record->obj()).name(), buffer, size);
}

int32_t FNX_ObjectIUnknown(uint32_t window, IUnknown** out) {
  const auto record = std::dynamic_pointer_cast<OleRecord>(record_of_own(window));
  if (!out || !record) return -1;
  *out = com::Ref<IUnknown>(record->control->object().get()).take();  // with a reference of the caller's own
  return 1;
}

// ---- Grids

int32_t FNX_RavelinDescribe(uint32_t window, const char16_t* request, char16_t* buffer, int32_t size) {
  const Asked asked = grid(window);
  if (!asked || !request) return give({}, buffer, size);
  return give(asked.read_text(u"describe", {asked.text(request)}), buffer, size);
}
int32_t FNX_RavelinGetBandAtPointer(uint32_t window, char16_t* buffer, int32_t size) {
  return give(grid(window).read_text(u"getbandatpointer"), buffer, size);
}
int32_t FNX_RavelinGetObjectAtPointer(uint32_t window, char16_t* buffer, int32_t size) {
  return give(grid(window).read_text(u"getobjectatpointer"), buffer, size);
}
int32_t FNX_RavelinGetChild(uint32_t window, const char16_t* name) {
  const Asked asked = grid(window);
  if (!asked || !name) return 0;
  // `getchild` puts the rows in which a column looks its values up into a variable. The caller only wants to know
  // whether there are such rows, so the variable isn't used.
  NativeVariable child(asked.session(), node_null(ids::type::ravelinchild, asked.session()->typedef_group_id));
  return asked.number(u"getchild", {asked.text(name), child.reference()}) == 1;
}
int16_t FNX_RavelinGetCurrentColumn(uint32_t window) { return int16_t(grid(window).number(u"getcolumn", {}, 0)); }
int32_t FNX_RavelinGetCurrentRow(uint32_t window) { return grid(window).number(u"getrow", {}, 0); }
int32_t FNX_RavelinGetRowCount(uint32_t window) { return grid(window).number(u"rowcount", {}, 0); }

int32_t FNX_RavelinGetItemString(uint32_t window, int32_t row, int16_t column, char16_t* buffer, int16_t size) {
  const Asked asked = grid(window);
  if (!asked || !buffer || size < 1 || !column_holds(asked, column, u"char varchar string")) return -1;
  std::u16string text;
  const auto read = [&](const OBDATA& value) { text = ot_get_string_value(value); };
  if (!asked.call(u"getitemstring", {node_long(row), node_integer(column)}, read)) return -1;
  give(text, buffer, size);
  return 1;
}
int32_t FNX_RavelinGetItemNumber(uint32_t window, int32_t row, int16_t column, double* out) {
  const Asked asked = grid(window);
  if (!asked || !out || !column_holds(asked, column, u"bit int uint long ulong bigint decimal money real double"))
    return -1;
  const auto read = [&](const OBDATA& value) { *out = ot_get_double_value(value); };
  const bool found = asked.call(u"getitemnumber", {node_long(row), node_integer(column)}, read);
  return found ? 1 : -1;
}
// For dates, times and both together, grids have a function each.
int32_t FNX_RavelinGetItemDateTime(uint32_t window, int32_t row, int16_t column, FNX_DateTime* out) {
  const Asked asked = grid(window);
  if (!asked || !out) return -1;
  std::u16string_view name;
  if (column_holds(asked, column, u"datetime timestamp")) name = u"getitemdatetime";
  else if (column_holds(asked, column, u"date")) name = u"getitemdate";
  else if (column_holds(asked, column, u"time")) name = u"getitemtime";
  else return -1;
  const auto read = [&](const OBDATA& value) {
    const DateTime d = *value.date;
    *out = {.year = d.year + 1900,
            .month = d.month,
            .day = d.day,
            .hour = d.hour,
            .minute = d.minute,
            .second = d.second,
            .microsecond = int32_t(d.microseconds)};
  };
  const bool found = asked.call(name, {node_long(row), node_integer(column)}, read);
  return found ? 1 : -1;
}
int32_t FNX_RavelinSaveAs(uint32_t window, int32_t type, const char16_t* file, int32_t headings) {
  const Asked asked = grid(window);
  if (!asked || !file) return -1;
  const bool is_known = type >= 0 && type <= ids::saveastype::xmlfile;  // `xmlfile` is the last type
  const auto kind = uint16_t(is_known ? type : ids::saveastype::textfile);
  return outcome(
      asked.number(u"saveas", {asked.text(file), asked.choice(kind, ids::type::saveastype), node_boolean(headings)}));
}
int32_t FNX_RavelinSelectRow(uint32_t window, int32_t row, int32_t on) {
  return outcome(grid(window).number(u"selectrow", {node_long(row), node_boolean(on)}));
}
int32_t FNX_RavelinGetSelectedRow(uint32_t window) {
  const OBDATA from_the_top = node_long(0);
  return std::max(grid(window).number(u"getselectedrow", {from_the_top}, 0), 0);
}
int32_t FNX_RavelinIsSelected(uint32_t window, int32_t row) {
  return grid(window).number(u"isselected", {node_long(row)}, 0) == 1;
}
int32_t FNX_RavelinSetCurrentColumn(uint32_t window, int16_t column) {
  return outcome(grid(window).number(u"setcolumn", {node_integer(column)}));
}
int32_t FNX_RavelinSetCurrentRow(uint32_t window, int32_t row) {
  return outcome(grid(window).number(u"setrow", {node_long(row)}));
}
// There is nothing to set: grids always tell all their events.
int32_t FNX_RavelinSetAllEvents(uint32_t window) { return grid(window) ? 1 : -1; }

// ---- Rich text

int32_t FNX_RteLineCount(uint32_t window) { return rich_text(window).number(u"linecount", {}, 0); }
int32_t FNX_RteLineLength(uint32_t window, int32_t line) {
  const Asked asked = rich_text(window);
  if (!asked) return 0;
  return in_line(asked, line, [&] { return asked.number(u"linelength", {}, 0); });
}
int32_t FNX_RteGetLine(uint32_t window, int32_t line, char16_t* buffer, int32_t size) {
  const Asked asked = rich_text(window);
  if (!asked) return give({}, buffer, size);
  return give(in_line(asked, line, [&] { return asked.read_text(u"textline"); }), buffer, size);
}
int32_t FNX_RteGetSelection(uint32_t window, int32_t* from_line, int32_t* from_character, int32_t* to_line,
                            int32_t* to_character) {
  const Asked asked = rich_text(window);
  if (!asked || !from_line || !from_character || !to_line || !to_character) return -1;
  const Selection now = selection_of(asked);
  *from_line = now.from_line;
  *from_character = now.from_character;
  *to_line = now.to_line;
  *to_character = now.to_character;
  return 1;
}
int32_t FNX_RteSetSelection(uint32_t window, int32_t from_line, int32_t from_character, int32_t to_line,
                            int32_t to_character) {
  if (from_line < 1 || from_character < 1) return -1;
  if (to_line < 0 || to_character < 0) return -1;
  if ((to_line == 0) != (to_character == 0)) return -1;  // the end is given as a whole, or not at all
  const int32_t length = select(rich_text(window), {from_line, from_character, to_line, to_character});
  return to_line == 0 && length == 0 ? 1 : length;  // a caret has no length; a selection without any has failed
}
int32_t FNX_RteGetCharFormat(uint32_t window, FNX_CharFormat* out) {
  const Asked asked = rich_text(window);
  if (!asked || !out) return -1;
  const auto question = std::make_shared<richtext::FormatQuestion>(*out);
  const bool answered = asked.record().widget->send(richtext::ask_format, 0, 0, question) == 1;
  return answered ? 1 : -1;
}
// The band is the header, the footer or the text between them, the detail. Callers know the detail as 3, scripts by
// another number.
constexpr int32_t detail_band = 3;
int32_t FNX_RteGetCurrentBand(uint32_t window) {
  const Asked asked = rich_text(window);
  if (!asked) return -1;
  NativeVariable line(asked.session(), node_long(0));
  NativeVariable character(asked.session(), node_long(0));
  const int32_t band = asked.number(u"position", {line.reference(), character.reference()});
  return band == ids::band::detail ? detail_band : band;
}
int32_t FNX_RteSetCurrentBand(uint32_t window, int32_t band) {
  const Asked asked = rich_text(window);
  if (!asked || band < 1 || band > detail_band) return -1;
  const uint16_t value = band == detail_band ? ids::band::detail : uint16_t(band);
  // Puts the caret in front of the band's first character.
  return outcome(asked.number(
      u"selecttext", {node_long(1), node_long(1), node_long(0), node_long(0), asked.choice(value, ids::type::band)}));
}

// ---- Components

namespace {

// The window's control, if it is of one of the two classes that have components in them.
Asked component(uint32_t window) {
  const Asked document(window, ids::type::olecontrol);
  if (document) return document;
  return {window, ids::type::olecustomcontrol};
}

// How far a function goes: `outside` functions use files, or load code that isn't here yet. Secured sessions can't use
// them.
enum class Reach : uint8_t { inside, outside };

// `work` gets the control's record and its KXOLEIP. The answer is `not_shown` if there is no such control, or if its
// session may not do the work. This doesn't call functions of the script's object, since an olecustomcontrol has none
// that put another component in.
template <class Work>
int32_t ask_component(uint32_t window, Reach reach, Work&& work) {
  const Asked asked = component(window);
  if (!asked) return not_shown;
  ObThis* const s = asked.session();
  if (reach == Reach::outside && s->restrictions) return not_shown;
  const ThreadBinding binding(s);
  const RtLevelGuard outside(s);
  auto& record = dynamic_cast<OleRecord&>(asked.record());
  const std::shared_ptr<KXOLEIP> control = record.control;
  const int32_t code = work(record, *control);
  if (s->engine.pending_exception) take_thrown_error(s);
  return code;
}

std::u16string given(const char16_t* text) { return text ? text : u""; }

}  // namespace

int32_t KXROI_ControlInsertClass(uint32_t window, const char16_t* name) {
  return ask_component(window, Reach::outside,
                       [&](OleRecord&, KXOLEIP& control) { return control.InsertClass(given(name)); });
}
int32_t KXROI_ControlInsert(uint32_t window, const char16_t* file, int32_t linked) {
  return ask_component(window, Reach::outside, [&](OleRecord&, KXOLEIP& control) {
    if (linked) return control.LinkTo(given(file), /*item=*/u"");
    return control.InsertFile(given(file));
  });
}
int32_t KXROI_ControlOpen(uint32_t window, const char16_t* file) {
  return ask_component(window, Reach::outside, [&](OleRecord&, KXOLEIP& control) { return control.Open(given(file)); });
}
int32_t KXROI_ControlSave(uint32_t window) {
  return ask_component(window, Reach::inside, [](OleRecord&, KXOLEIP& control) { return control.Save(); });
}
int32_t KXROI_ControlSaveAs(uint32_t window, const char16_t* file) {
  return ask_component(window, Reach::outside,
                       [&](OleRecord&, KXOLEIP& control) { return control.SaveAs(given(file)); });
}
int32_t KXROI_ControlClear(uint32_t window) {
  return ask_component(window, Reach::inside, [](OleRecord&, KXOLEIP& control) {
    control.Clear();
    return 0;
  });
}
int32_t KXROI_ControlActivate(uint32_t window, int32_t in_place) {
  return KXROI_ControlDoVerb(window, int16_t(in_place ? OLEIVERB_UIACTIVATE : OLEIVERB_OPEN));
}
int32_t KXROI_ControlDoVerb(uint32_t window, int16_t verb) {
  return ask_component(window, Reach::inside, [&](OleRecord&, KXOLEIP& control) { return control.Activate(verb); });
}
int32_t KXROI_ControlClipboardCopy(uint32_t window) {
  return ask_component(window, Reach::inside, [](OleRecord& record, KXOLEIP&) { return ClipboardCopy(record); });
}
int32_t KXROI_ControlClipboardCut(uint32_t window) {
  return ask_component(window, Reach::inside, [](OleRecord& record, KXOLEIP& control) {
    const int16_t failure = ClipboardCopy(record);
    if (failure == 0) control.Clear();
    return failure;
  });
}
int32_t KXROI_ControlClipboardPaste(uint32_t window) {
  return ask_component(window, Reach::outside,
                       [](OleRecord& record, KXOLEIP&) { return paste(record, /*link=*/false); });
}

int32_t KXROI_ControlGetBinary(uint32_t window, void* buffer, int32_t size) {
  return ask_component(window, Reach::inside, [&](OleRecord&, KXOLEIP& control) {
    const std::vector<uint8_t> bytes = control.GetBinary();
    const bool has_room = size >= 0 && bytes.size() <= size_t(size);
    if (buffer && has_room) std::ranges::copy(bytes, static_cast<uint8_t*>(buffer));
    return int32_t(bytes.size());
  });
}
int32_t KXROI_ControlSetBinary(uint32_t window, const void* bytes, int32_t size) {
  return ask_component(window, Reach::outside, [&](OleRecord&, KXOLEIP& control) {
    if (size < 0) return -1;
    if (size > 0 && !bytes) return -1;
    return control.SetBinary({static_cast<const uint8_t*>(bytes), size_t(size)}) ? 0 : -1;
  });
}

// ---- Lists of components and their members

namespace {

constexpr int32_t no_window = -4075;  // a code of KXROI_ErrorText

// These functions fill a list box of the application, or a drop-down one.
Asked list_in(uint32_t window) {
  const Asked list(window, ids::type::listbox);
  if (list) return list;
  return {window, ids::type::dropdownlistbox};
}

void fill(const Asked& list, const std::vector<std::u16string>& lines) {
  list.number(u"reset");
  for (const std::u16string& line : lines) list.number(u"additem", {list.text(line.c_str())});
  list.number(u"selectitem", {node_integer(1)});
}

}  // namespace

int32_t KXOLE_EnumTypeInfoToListBox(uint32_t window, const GUID* component, int32_t kind) {
  const Asked list = list_in(window);
  if (!list) return no_window;
  std::vector<std::u16string> lines;
  const auto add = [](const char16_t* line, void* to) { static_cast<decltype(&lines)>(to)->emplace_back(line); };
  const int32_t code = KXOLE_EnumTypeInfoOfCLSID(component, kind, add, &lines);
  if (code) return code;
  fill(list, lines);
  return 0;
}

// No box is shown for a session that serves clients, since nobody is at the screen.
int32_t KXROI_ErrorMessage(uint32_t window, int32_t code) {
  const std::shared_ptr<CtlData> record = record_of_own(window);
  const bool can_tell = record && !record->runtime->server_component;
  if (code == 0 || !can_tell) return code < 0;

  // The code can be two numbers packed into one: the number of the error in the upper half, and a number that belongs
  // to the error in the lower half. If the code is a single number, the upper half is 0, or -1 for a negative code.
  const auto high = int16_t(code >> 16);
  const auto low = int16_t(code);
  const bool is_packed = high != 0 && high != -1;
  const int32_t error = is_packed ? high : low;
  const int32_t number = is_packed ? low : 0;
  const ThreadBinding binding(record->runtime);
  const std::u16string_view format = message_text(code > 0 ? says_facility_information : says_facility_error);
  const int32_t shown_error = -error;  // failures have negative codes, which the box shows without the minus
  const std::u16string text = format_text(format, shown_error, KXROI_ErrorText(error), number);
  open_message_box(record->runtime, u"KX Remote Object", text, box_ok);
  return code < 0;
}

// Lists every name by which a component can be made: these are the keys that have a CLSID.
int32_t KXROI_DispatcherClassNameListBox(uint32_t window) {
  const Asked list = list_in(window);
  if (!list) return no_window;
  std::vector<std::u16string> names;
  for (const std::u16string& key : registry().keys(u"HKEY_CLASSES_ROOT").value_or(std::vector<std::u16string>()))
    if (com::class_value(key + u"\\CLSID")) names.push_back(key);
  fill(list, names);
  return 0;
}

int32_t KXOLE_ShowObjectBrowser(char16_t* buffer, int32_t size) { return give(browse_classes(), buffer, size); }

int32_t KXOLE_ShowBrowseControlSheet(const GUID* component) {
  if (!component) return no_window;
  return KXOLE_BrowseControlSheet(*component);
}
