// The type library that tells other programs what they can call on an application's windows, grids and rich texts.
#include "features/ole/window_types.h"

#include "features/ole/type_tables.h"

namespace kx::ole {
namespace {

// clang-format off
constexpr ELEMDESC a_window[] = {in(u"window", VT_I4)}, a_column[] = {in(u"column", VT_I4)}, a_row[] = {in(u"row", VT_I4)},
    a_request[] = {in(u"request", VT_BSTR)}, a_band[] = {in(u"band", VT_I4)},
    window_and_class[] = {in(u"window", VT_I4), in(u"class", VT_BSTR)},
    version_numbers[] = {out(u"major", VT_I4), out(u"minor", VT_I4), out(u"fix", VT_I4), out(u"build", VT_I4), out(u"flags", VT_I4)},
    child[] = {in(u"name", VT_BSTR), out(u"child", VT_I4)},
    moment[] = {in(u"row", VT_I4), in(u"column", VT_I4), out(u"year", VT_I4), out(u"month", VT_I4), out(u"day", VT_I4),
                out(u"hour", VT_I4), out(u"minute", VT_I4), out(u"second", VT_I4), out(u"microsecond", VT_I4)},
    file[] = {in(u"type", VT_I4), in(u"headings", VT_BOOL), in(u"file", VT_BSTR)},
    row_and_flag[] = {in(u"row", VT_I4), in(u"select", VT_BOOL)}, found_row[] = {out(u"row", VT_I4)},
    selection[] = {out(u"fromline", VT_I4), out(u"fromcharacter", VT_I4), out(u"toline", VT_I4), out(u"tocharacter", VT_I4)},
    to_select[] = {in(u"fromline", VT_I4), in(u"fromcharacter", VT_I4), in(u"toline", VT_I4), in(u"tocharacter", VT_I4)},
    a_line[] = {in(u"line", VT_I4)}, length[] = {in(u"line", VT_I4), out(u"length", VT_I4)},
    format[] = {out(u"there", VT_I4), out(u"bold", VT_I4), out(u"italic", VT_I4), out(u"underline", VT_I4),
                out(u"strikeout", VT_I4), out(u"color", VT_I4), out(u"height", VT_I4), out(u"face", VT_BSTR)},
    place[] = {in(u"line", VT_I4), in(u"character", VT_I4)}, start[] = {out(u"line", VT_I4), out(u"character", VT_I4)},
    found_band[] = {out(u"band", VT_I4)};

template <class Member>
constexpr FUNCDESC row(const OLECHAR* name, Member id, std::span<const ELEMDESC> parameters, VARTYPE result) {
  return member(name, DISPID(id), parameters, result);
}

using w = WindowsMember;  // short, as are `g` and `t`, for a table of one line for each member
constexpr FUNCDESC windows[] = {
    row(u"GetVersion", w::get_version, {}, VT_R8),
    row(u"GetVersionInfo", w::get_version_info, version_numbers, VT_BOOL),
    row(u"IsRuntimeWindow", w::is_runtime_window, a_window, VT_BOOL),
    row(u"GetObjectClassName", w::get_object_class_name, a_window, VT_BSTR),
    row(u"GetObjectIUnknown", w::get_object_unknown, a_window, VT_DISPATCH),
    row(u"GetControlObject", w::get_control_object, window_and_class, VT_DISPATCH),
    row(u"GetWindows", w::get_windows, {}, VT_VARIANT)};

using g = GridMember;
constexpr FUNCDESC grid[] = {
    row(u"Attach", g::attach, a_window, VT_BOOL),
    row(u"GetCurrentColumn", g::get_current_column, {}, VT_I4),
    row(u"SetCurrentColumn", g::set_current_column, a_column, VT_VOID),
    row(u"GetCurrentRow", g::get_current_row, {}, VT_I4),
    row(u"SetCurrentRow", g::set_current_row, a_row, VT_VOID),
    row(u"GetRowCount", g::get_row_count, {}, VT_I4),
    row(u"GetBandAtPointer", g::get_band_at_pointer, {}, VT_BSTR),
    row(u"GetCurrentItemNumber", g::get_current_item_number, {}, VT_R8),
    row(u"GetCurrentItemString", g::get_current_item_string, {}, VT_BSTR),
    row(u"Describe", g::describe, a_request, VT_BSTR),
    row(u"GetChild", g::get_child, child, VT_BOOL),
    row(u"GetItemDateTime", g::get_item_date_time, moment, VT_BOOL),
    row(u"GetObjectAtPointer", g::get_object_at_pointer, {}, VT_BSTR),
    row(u"SaveAs", g::save_as, file, VT_BOOL),
    row(u"SelectRow", g::select_row, row_and_flag, VT_BOOL),
    row(u"GetSelectedRow", g::get_selected_row, found_row, VT_BOOL),
    row(u"IsSelected", g::is_selected, a_row, VT_BOOL),
    row(u"SetAllEvents", g::set_all_events, {}, VT_BOOL)};

using t = RichTextMember;
constexpr FUNCDESC rich_text[] = {
    row(u"Attach", t::attach, a_window, VT_BOOL),
    row(u"LineCount", t::line_count, {}, VT_I4),
    row(u"GetSelection", t::get_selection, selection, VT_BOOL),
    row(u"SetSelection", t::set_selection, to_select, VT_BOOL),
    row(u"LineLength", t::line_length, length, VT_BOOL),
    row(u"GetLine", t::get_line, a_line, VT_BSTR),
    row(u"GetCharFormat", t::get_char_format, format, VT_BOOL),
    row(u"SetCaretPosition", t::set_caret_position, place, VT_BOOL),
    row(u"GetSelectionStart", t::get_selection_start, start, VT_BOOL),
    row(u"GetCurrentBand", t::get_current_band, found_band, VT_BOOL),
    row(u"SetCurrentBand", t::set_current_band, a_band, VT_BOOL)};

// The interface that a component has, by its place in `window_types`
constexpr IMPLDESC of_windows[] = {{0, IMPLTYPEFLAG_FDEFAULT}}, of_grid[] = {{1, IMPLTYPEFLAG_FDEFAULT}},
    of_rich_text[] = {{2, IMPLTYPEFLAG_FDEFAULT}};
// Name, text for people, id, kind, flags; then, each after their number, the functions, the variables, and the interfaces
// that a component has or an interface builds on
constexpr TYPEATTR window_types[] = {
    {u"IWindows", u"", KX_GUID(0x134), TKIND_DISPATCH, 0, std::size(windows), windows, 0, nullptr, 1, on_dispatch},
    {u"IGrid", u"", KX_GUID(0x135), TKIND_DISPATCH, 0, std::size(grid), grid, 0, nullptr, 1, on_dispatch},
    {u"IRichText", u"", KX_GUID(0x136), TKIND_DISPATCH, 0, std::size(rich_text), rich_text, 0, nullptr, 1, on_dispatch},
    {u"Windows", u"The windows of an application", CLSID_RuntimeWindows, TKIND_COCLASS, 0, 0, nullptr, 0, nullptr, 1, of_windows},
    {u"Grid", u"A data grid", CLSID_RuntimeGrid, TKIND_COCLASS, 0, 0, nullptr, 0, nullptr, 1, of_grid},
    {u"RichText", u"A text with formats", CLSID_RuntimeRichText, TKIND_COCLASS, 0, 0, nullptr, 0, nullptr, 1, of_rich_text}};
// Version 1.0, in no special language
constexpr TLIBATTR window_tables{u"QuarvelstoneWindows", u"Quarvelstone Windows Type Library", windows_library_id, 1, 0, 0, std::size(window_types), window_types};
// clang-format on

}  // namespace

const Ref<ITypeLib>& windows_type_library() {
  static const Ref<ITypeLib> library = com::read_type_library(com::type_library_bytes(window_tables));
  return library;
}

}  // namespace kx::ole
