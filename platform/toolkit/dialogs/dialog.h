// The system's own small windows: rows of texts and labelled fields on white, and buttons at the right on a strip
// below. They lay themselves out and can be worked by keys alone.
//
//   const auto dialog = std::make_shared<Dialog>(u"Mail");
//   const Ref<Edit> password = dialog->add_edit(u"&Password");
//   if (dialog->run({u"OK", u"Cancel"}) == 0) use(password->text());
#pragma once
#include <functional>

#include "platform/draw/stock.h"
#include "platform/toolkit/controls/button.h"
#include "platform/toolkit/frames/window.h"
#include "platform/toolkit/tabs/tab_control.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {

// Rows and buttons are added first; `run` shows the dialog and waits for a button.
class Dialog : public Window {
 public:
  static constexpr int32_t none = -1;
  static constexpr int32_t last = -2;

  explicit Dialog(std::u16string_view title);

  void set_sign(draw::Sign sign) { sign_ = draw::message_icon(sign); }  // at the left of all rows
  void add_text(std::u16string_view);                                   // one that the screen can't hold is scrolled
  // A widget that hasn't begun. A width of 0 is that of the widest row; without a label it also has the labels' room.
  void add_row(std::u16string_view label, Ref<Widget> field, Size = {0, 22});
  Ref<Edit> add_edit(std::u16string_view label, std::u16string_view text = {});
  void add_button(std::u16string_view text, std::function<void()> pressed);  // one that leaves the dialog open
  // The rows that follow lie behind a tab; no row may stand before the first page. Ctrl+Tab changes the page, too.
  void add_page(std::u16string_view title);
  int32_t page() const { return tabs_ ? tabs_->selected() : 0; }
  void show_page(int32_t);

  std::function<void(Widget& field, int32_t code)> on_command;  // a field's WM_COMMAND
  std::function<void(const Notice&)> on_notice;                 // a field's WM_NOTIFY
  std::function<void()> on_page;                                // another page shows
  std::function<bool(int32_t button)> may_finish;               // not asked for the cancel button

  // Waits, while the thread's other windows take no input. The place of the button that was pressed; that of `cancel`
  // after Escape, the close box or a halt. With `none` there, only a halt ends it without a button.
  int32_t run(const std::vector<std::u16string>& buttons, int32_t preferred = 0, int32_t cancel = last);
  void finish(int32_t button);

  static bool comes_unasked();             // a box that came up now, while somebody may be typing elsewhere
  void set_unasked() { unasked_ = true; }  // for a thread that can't tell by its own windows

  void describe(Accessible&) const override;

 protected:
  void paint(Canvas&) override;
  void paint_over(Canvas&) override;
  void on_focus(bool) override;
  int32_t on_other(const Message&) override;

 private:
  struct Row {
    std::u16string text;  // without a field it is the row
    Ref<Widget> field;
    Size size;
    Rect text_bounds;
    int32_t page = 0;
    bool labelled() const { return field && !text.empty(); }
  };
  struct Action {
    Ref<PushButton> button;
    std::function<void()> pressed;
  };
  void add(Row);
  void page_changed();
  Size lay_out();
  int32_t place_rows(int32_t left, int32_t right, int32_t label_width);
  void begin_parts();
  void place_over_owner();
  std::vector<Ref<Widget>> stops() const;
  void move_focus(bool backward);
  bool take_input(Widget& target, const Message&);
  bool was_meant_for_another(const Message&);
  bool take_key(Widget& target, uint32_t key);
  bool take_mnemonic(char16_t);
  std::u16string all_text() const;
  void paint_texts(Canvas&) const;

  draw::ImageRef sign_;
  std::vector<Row> rows_;
  std::vector<Action> actions_;
  std::vector<TabControl::Tab> pages_;
  Ref<Edit> long_text_;
  Ref<TabControl> tabs_;  // null while there are no pages
  Ref<PushButton> preferred_;
  std::weak_ptr<Widget> last_focus_;
  int32_t cancel_ = none;
  bool unasked_ = false;  // it has come up while another application had the keyboard
  uint32_t last_key_ = 0;
  std::optional<int32_t> result_;
};

}  // namespace kx::ui
