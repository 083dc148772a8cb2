// The members of the classes by which other programs reach an application's windows. What they do is in
// containers/outside/objects.cpp.
#pragma once
#include "features/ole/ole.h"

namespace kx::ole {

// The windows of an application.
enum class WindowsMember {
  get_version,
  get_version_info,
  is_runtime_window,
  get_object_class_name,
  get_object_unknown,
  get_control_object,
  get_windows
};
// A grid, once it is attached to a window.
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
// A rich text, once it is attached to a window.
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
