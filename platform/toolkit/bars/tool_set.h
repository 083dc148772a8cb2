// All toolbars of one frame. Each window brings its toolbars along as groups of tools. The groups of the frame and of
// one sheet are shown, in rows along the four edges or floating, and the client, which holds the sheets, gets the rest
// of the frame.
//
// Each change ends with a layout. Scripts are told of the change only after the layout, so they always find the bars in
// order.
#pragma once
#include <array>

#include "platform/toolkit/bars/tools.h"

namespace kx::ui {

class GridPopup;
class MdiClient;

// What the frame is told of its toolbars: in the high half of a WM_COMMAND, with the group's id in the low half and the
// bar's handle in lparam.
enum class BarNotice : uint16_t {
  shown = 100,
  hidden,
  at_left,
  at_right,
  at_top,
  at_bottom,
  floating,
  pressed,
  dropped,
  customize,  // somebody wants to change the bar
  text_mode,  // 1 or 0 in place of the id
  menu_help,  // in place of the id, the kind of entry that is current in the context menu
  double_clicked,
  tips_mode,  // 1 or 0 in place of the id
  new_bar     // somebody wants a new bar
};

// The frame and its bars share the ownership of the set. Windows add their groups and change them by its functions.
class ToolSet : public std::enable_shared_from_this<ToolSet> {
 public:
  static constexpr uint16_t first_id = 500;
  static constexpr uint16_t most_groups = 100;

  ToolSet(Widget& frame, Ref<MdiClient> client) : frame_(frame.ref()), client_(std::move(client)) {}
  void close();  // the frame calls this before it lets go of the set; else the bars would keep the set alive

  Insets reserve;            // parts of the frame's client area that the bars leave free
  bool moves_client = true;  // the set gives the client the room that the bars leave
  // Called when the room that the bars take has changed; for whoever places the client if the set doesn't.
  std::function<void()> room_changed;
  bool shares_places = false;  // the bars of a sheet take the places of the frame's bars
  bool user_control = true;    // bars can be dragged and have their context menu
  std::u16string menu_texts;   // texts for the first entries of the context menu, with commas between them
  // Of a host that lets people change the bars: the context menu offers that, and a double click asks for it. Called by
  // the frame when it is told, with the bar; null: somebody wants a new one.
  std::function<void(const ToolGroup*)> customize;

  // ---- Groups. After adding a group or changing its items, call lay_out.

  // `slot` is which of the window's bars this is, from 0. Groups of one slot may share a place: then `wanted` counts
  // only for the first group. Null when there are too many groups.
  Ref<ToolGroup> add_group(uint32_t owner, bool of_frame, uint16_t slot, const BarPlace& wanted);
  void remove_groups(const std::function<bool(const ToolGroup&)>& which);
  const std::vector<Ref<ToolGroup>>& groups() const { return groups_; }
  Ref<ToolGroup> group(uint16_t id) const;
  Ref<ToolGroup> group(uint32_t owner, int32_t slot) const;
  bool active(const ToolGroup&) const;  // the toolbars of the group's window are shown now
  void activate(uint32_t sheet);        // 0: none
  // Without a layout, since the sheet's groups are still to come.
  void prepare_for(uint32_t sheet) { active_owner_ = sheet; }

  void show(const ToolGroup&, bool visible);  // tells the frame
  void show_silently(const ToolGroup&, bool visible);
  void move(const ToolGroup&, Alignment);  // onto a new row at that edge
  // Puts the group at an edge. With `new_row`, the groups from that row on move to the next row.
  void dock(const ToolGroup&, Alignment, int32_t row, int32_t offset, bool new_row);
  void set_row(const ToolGroup&, int32_t row, int32_t offset, bool new_row);
  void float_at(const ToolGroup&, Rect);
  void set_floating_bounds(const ToolGroup&, Rect);  // also while the group is docked
  void set_title(const ToolGroup&, std::u16string_view);

  // ---- Items

  void set_down(const ToolGroup&, ToolItem&, bool down);
  void repaint();

  // ---- All bars

  const ToolMetrics& metrics() const { return metrics_; }
  bool text_mode() const { return metrics_.with_text; }
  bool tips_mode() const { return tips_; }
  void show_text(bool);
  void show_tips(bool);
  void show_all(bool);  // false: hides all bars, without changing `visible` in their places
  void lay_out();
  Rect area() const;                         // the frame's client area less the reserve
  Insets docked() const { return docked_; }  // how much of that area the rows at the edges take

  // ---- For the bars

  Widget& frame() const { return *frame_; }
  std::vector<Ref<ToolGroup>> shown_at(Alignment) const;  // by row and offset
  void tell(BarNotice, uint16_t value, const Ref<Widget>& bar = {});
  void open_drop_down(const Ref<ToolGroup>&, const Ref<ToolItem>&, Rect on_screen);
  bool close_drop_down(const ToolItem* of = nullptr);  // true: one was open, and it belonged to that item
  void open_context_menu(ToolBar&, const Ref<ToolGroup>&, Point on_screen);
  // Scripts bring the items of a menu up to date when it opens. So before a tool that stands for a menu item is used,
  // the scripts are told that the menu opens.
  void refresh_from_menu(const ToolItem&);
  void tell_selected(const ToolItem*);  // sends WM_MENUSELECT to the frame; null: no item is selected any more

 private:
  // A notice that the frame gets after the next layout.
  struct Pending {
    BarNotice notice;
    uint16_t id;
    bool operator==(const Pending&) const = default;
  };
  void tell_later(BarNotice, uint16_t id);
  void tell_place_later(const ToolGroup&);
  int32_t next_row(Alignment) const;
  void take_out(BarPlace&);
  void put_in(const ToolGroup&);
  void find_room(BarPlace&) const;
  void lay_out_edge(Alignment, Rect& rest);

  Ref<Widget> frame_;
  Ref<MdiClient> client_;
  std::vector<Ref<ToolGroup>> groups_;
  std::array<Ref<ToolBar>, 4> edges_;  // the bar of an edge exists while the edge has a group
  std::weak_ptr<GridPopup> drop_down_;
  std::weak_ptr<ToolItem> dropped_item_;
  std::vector<Pending> pending_;
  ToolMetrics metrics_;
  Insets docked_;
  uint32_t active_owner_ = 0;  // the handle of the sheet whose groups are shown; 0: none
  bool tips_ = false;
  bool hidden_ = false;
};

}  // namespace kx::ui
