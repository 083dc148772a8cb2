// Opens the choices that a button of a toolbar offers, and carries out what was chosen.
#include "platform/text/letters.h"
#include "platform/toolkit/bars/color_well.h"
#include "platform/toolkit/bars/tool_bar.h"

namespace kx::ui {
namespace {

// The popup with the choices of a drop-down or a palette, as buttons.
class ChoiceGrid final : public GridPopup {
 public:
  ChoiceGrid(Ref<ToolSet> set, Ref<ToolGroup> group, Ref<ToolItem> button)
      : set_(std::move(set)), group_(std::move(group)), button_(std::move(button)) {
    for (const Ref<ToolItem>& choice : group_->choices_of(*button_)) {
      if (!choice->visible) continue;
      choices_.push_back(choice);
      std::u16string tip;
      if (set_->tips_mode()) tip = without_mnemonic(choice->tip());
      cells_.push_back({tip, choice->enabled});
    }
    cell_size_ = set_->metrics().button;
    columns_ = button_->columns;
  }

 private:
  void paint_cell(Canvas& canvas, size_t cell, Rect bounds, unsigned state) const override {
    paint_tool(canvas, *choices_[cell], bounds, set_->metrics(), state);
  }

  void selected(std::optional<size_t> cell) override {
    const ToolItem* const current = cell ? choices_[*cell].get() : nullptr;
    set_->tell_selected(current);
  }

  void chosen(size_t cell) override {
    const Ref<ToolItem> choice = choices_[cell];
    if (!choice->chosen && !choice->command_now()) return;
    button_->current = choice;
    if (button_->changed) button_->changed(*button_);
    if (button_->kind == ToolItem::palette) set_->set_down(*group_, *button_, /*down=*/true);
    set_->repaint();
    if (tell_host(choice)) return;
    const Ref<Widget> owner = Widget::find(group_->owner);
    if (owner) send_choice_later(*owner, [choice] { return choice->command_now(); });
  }

  const Ref<ToolSet> set_;
  const Ref<ToolGroup> group_;
  const Ref<ToolItem> button_;
  std::vector<Ref<ToolItem>> choices_;
};

Ref<GridPopup> make_color_well(const Ref<ToolSet>& set, uint32_t owner_handle, const Ref<ToolItem>& button) {
  const Ref<Widget> owner = Widget::find(owner_handle);
  if (!owner) return nullptr;
  // See ColorNotice::opening.
  const bool with_transparent =
      notify_color(*owner, set->frame(), button->command, button->color_value, ColorNotice::opening) == 0;
  return std::make_shared<ColorWell>(button->color_value, with_transparent, [set, owner, button](int32_t value) {
    button->color_value = value;
    set->repaint();
    if (!tell_host(button)) notify_color(*owner, set->frame(), button->command, value);
  });
}

}  // namespace

// Before the popup opens, scripts may run, which may take the button away. If the button stands for a menu item, the
// frame is told as if a person had clicked this item or opened its menu.
void ToolSet::open_drop_down(const Ref<ToolGroup>& group, const Ref<ToolItem>& item, Rect button) {
  if (!item->path.empty()) {
    const Ref<MenuItem> source = item->path.back();
    if (source->has_popup()) send_popup_opening(*frame_, source, item->command);
    else frame_->send(WM_COMMAND, item->command);
  }
  Ref<GridPopup> popup;
  if (item->kind == ToolItem::color) popup = make_color_well(shared_from_this(), group->owner, item);
  else popup = std::make_shared<ChoiceGrid>(shared_from_this(), group, item);
  const bool still_there = std::ranges::count(group->items, item);
  if (!popup || popup->empty() || !group->place->bar || !still_there) return;

  using enum look::Direction;
  // The popup opens away from the bar's edge; by Alignment.
  constexpr look::Direction sides[] = {right, down, left, up, down};
  close_drop_down();
  drop_down_ = popup;
  dropped_item_ = item;
  popup->open(*group->place->bar, button, sides[size_t(group->place->alignment)]);
}

// A press on the button of an open drop-down only closes the drop-down. So the caller must know whether it belonged to
// that button.
bool ToolSet::close_drop_down(const ToolItem* of) {
  const Ref<GridPopup> popup = drop_down_.lock();
  if (!popup || popup->ended()) return false;
  popup->end();
  return dropped_item_.lock().get() == of;
}

}  // namespace kx::ui
