// The members of the three components by which other programs reach an application's windows, and their type library.
// What the members do is in containers/outside/objects.cpp. Other programs call them by these numbers, so the order
// stays.
#pragma once
#include "features/ole/ole.h"

namespace kx::ole {

// The list of an application's windows, which gives out the other two components.
enum class WindowsMember {
  get_version,
  get_version_info,
  is_runtime_window,
  get_object_class_name,
  get_object_unknown,
  get_control_object,
  get_windows
};
// A data grid. `attach` says which, by its window; only then can the other members be called.
enum class GridMember {
  attach,
  get_current_column,
  set_current_column,
  get_current_row,
  set_current_row,
  get_row_count,
  get_band_at_pointer,
  get_current_item_number,
  get_current_item_string,
  describe,
  get_child,
  get_item_date_time,
  get_object_at_pointer,
  save_as,
  select_row,
  get_selected_row,
  is_selected,
  set_all_events
};
enum class RichTextMember {
  attach,
  line_count,
  get_selection,
  set_selection,
  line_length,
  get_line,
  get_char_format,
  set_caret_position,
  get_selection_start,
  get_current_band,
  set_current_band
};

inline constexpr GUID windows_library_id = KX_GUID(0x133);
const Ref<ITypeLib>& windows_type_library();

}  // namespace kx::ole
