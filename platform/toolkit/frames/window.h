// A widget with a frame, a caption and a menu bar: a top-level window, a child window, a sheet or a floating toolbar.
// The desktop paints the edge and caption of a top-level window. Here they only count as room around the content.
//
// A sheet is one of the documents within a larger window, the frame. All sheets of a frame lie in its MdiClient.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

// The wparam of WM_SYSCOMMAND.
// clang-format off
enum SystemCommand : uint32_t {
  SC_SIZE = 0xF000, SC_MOVE = 0xF010, SC_MINIMIZE = 0xF020, SC_MAXIMIZE = 0xF030, SC_NEXTWINDOW = 0xF040,
  SC_PREVWINDOW = 0xF050, SC_CLOSE = 0xF060, SC_KEYMENU = 0xF100, SC_RESTORE = 0xF120, SC_CONTEXTHELP = 0xF180
};
// clang-format on

// The parts around a window, as its style says.
struct WindowParts {
  enum Edge : uint8_t { none, line, fixed, sizing } edge = none;  // 0, 1, 3 and 4 pixels
  bool caption = false;
  bool small_caption = false;  // for palettes and toolbars
  bool control_menu = false;   // the icon and the close button
  bool minimize_box = false;
  bool maximize_box = false;
  bool help_box = false;
  bool client_edge = false;

  Insets insets() const;  // the room for edge and caption
  bool operator==(const WindowParts&) const = default;
};

// The functions of a menu bar that its window calls.
class MenuStrip : public Widget {
 public:
  virtual int32_t height_for(int32_t width) const = 0;  // 19 pixels for each row
  virtual bool open_by_key(char16_t mnemonic) = 0;      // 0 is Alt or F10 alone; false if no item has the letter
};

class MdiClient;

class Window : public Widget {
 public:
  enum class State : uint8_t { normal, minimized, maximized };  // the wparam of WM_SIZE
  static constexpr int32_t caption_height = 18;
  static constexpr int32_t small_caption_height = 15;

  const WindowParts& parts() const { return parts_; }
  void set_parts(const WindowParts&);
  void set_icon(Ref<const draw::Image>);
  Ref<const draw::Image> icon() const { return icon_; }
  void set_topmost(bool);
  bool topmost() const { return topmost_; }
  Ref<MenuStrip> menu_bar() const { return menu_bar_; }
  // Sets a new bar or null, and ends the old bar. Calls Widget::begin for the new one. If the bar is the same as
  // before, it is only measured again.
  void set_menu_bar(Ref<MenuStrip>);

  State state() const { return state_; }
  void set_state(State);
  void restore();  // only a minimized window: it becomes what it was before
  Rect normal_bounds() const { return state_ == State::normal ? bounds() : normal_bounds_; }
  void set_normal_bounds(Rect);
  Rect bounds_when(State) const;                           // where it lies in that state
  bool caption_active() const { return caption_active_; }  // as WM_NCACTIVATE has set it
  std::u16string title() const;                            // its text and that of a maximized sheet

  Ref<MdiClient> mdi_client() const;     // the area with this frame's sheets, or null
  Ref<MdiClient> client_around() const;  // the area in which this sheet lies, or null

  // The desktop calls these functions.
  void configured(State, Rect content);  // it has given the window this state, and its content this place
  bool agrees_to(State);                 // asks the scripts by a system command
  void hover(Hit);

  Hit hit_test(Point) const override;
  void describe(Accessible&) const override;

 protected:
  Insets frame_insets() const override;
  void paint_frame(Canvas&) override;
  void restyled() override;
  void on_text(std::u16string_view) override;
  void on_focus(bool) override;
  int32_t on_other(const Message&) override;  // system commands, WM_CLOSE (ends it), presses on the frame

 private:
  friend class MdiClient;
  struct CaptionButton {
    Hit hit;
    Rect bounds;  // counts from the outer corner of the window
  };
  // ---- window.cpp
  static uint64_t next_serial_number();
  void place_menu_bar();
  void frame_changed();
  void enter_state(State, Rect bounds);
  int32_t menu_height() const;
  Rect menu_row() const;
  Ref<Window> maximized_sheet() const;  // the sheet that covers this frame's client area, or null
  int32_t system_command(const Message&);
  // ---- caption.cpp
  Rect caption_rect() const;
  std::vector<CaptionButton> caption_buttons() const;
  Hit edge_at(Point from_corner) const;
  void paint_caption(Canvas&, Color ink, bool active) const;
  void press_frame(Hit, Point on_screen, bool twice);
  void press_button(Hit);
  void drag_frame(Hit, Point on_screen);
  void open_system_menu(std::optional<Point> on_screen = {});
  void ask_for_help();

  WindowParts parts_;
  Ref<const draw::Image> icon_;
  Ref<MenuStrip> menu_bar_;
  Rect normal_bounds_;
  const uint64_t serial_number_ = next_serial_number();  // older sheets have lower numbers
  State state_ = State::normal;
  State restored_state_ = State::normal;  // the state to which a minimized window returns
  Hit hot_button_ = Hit::nothing;
  Hit pressed_button_ = Hit::nothing;
  Ref<void> help_watcher_;  // exists while the next press asks for help
  bool caption_active_ = false;
  bool topmost_ = false;
};

}  // namespace kx::ui
