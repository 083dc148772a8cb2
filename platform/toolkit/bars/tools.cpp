// The order, the sizes and the look of tool items.
#include "platform/toolkit/bars/tools.h"

#include "platform/message/queue.h"
#include "platform/toolkit/bars/color_well.h"
#include "platform/toolkit/look.h"

namespace kx::ui {

Ref<ToolItem> ToolGroup::add(uint16_t command, std::u16string_view text, draw::ImageRef picture) {
  return items.emplace_back(std::make_shared<ToolItem>(
      ToolItem{.command = command, .text = std::u16string(text), .picture = std::move(picture)}));
}

void ToolGroup::sort() {
  if (std::ranges::none_of(items, [](const Ref<ToolItem>& item) { return item->visible && item->order; })) return;
  std::ranges::stable_sort(items, {}, [](const Ref<ToolItem>& item) { return std::pair(item->order, item->command); });
}

std::vector<Ref<ToolItem>> ToolGroup::choices_of(const ToolItem& drop_down) const {
  std::vector<Ref<ToolItem>> choices;
  for (const Ref<ToolItem>& item : items)
    if (item->offered_by.lock().get() == &drop_down) choices.push_back(item);
  return choices;
}

// An item that has gone from its menu has no command any more. One with a popup never had any.
uint16_t ToolItem::command_now() const {
  const bool has_gone = !path.empty() && !path.back()->has_popup() && path.back()->command != command;
  return visible && enabled && !has_gone ? command : uint16_t(0);
}

bool tell_host(const Ref<ToolItem>& item) {
  if (!item->chosen) return false;
  MessageQueue::of_thread()->post(call_message([item] {
    if (item->visible && item->enabled) item->chosen(*item);
  }));
  return true;
}

// Buttons with texts are as wide as nine digits, and as high as a text of 8 pixels (6 points) needs. The labels are
// painted a little larger, to be legible.
ToolMetrics ToolMetrics::of(bool with_text) {
  if (!with_text) return {};
  const int32_t text_width = draw::measure(u" 123456789 ", label_font()).width;
  const int32_t text_height = draw::measure(u"1", {.face = u"Small Fonts", .height = 8}).height;
  const int32_t leading = text_height / 3;
  constexpr int32_t edges = 5;  // pixels around the contents, both sides together
  const Size button{edges + std::max(picture_side, text_width), edges + picture_side + text_height + 2 * leading};
  return {.with_text = true,
          .button = button,
          .row = {button.width + 1, button.height + 2},
          .gap = 0,
          .separator = 0,
          .picture_top = 2 + leading};
}

const Font& ToolMetrics::label_font() {
  static const Font font{.height = 10};
  return font;
}

int32_t ToolMetrics::width_of(const ToolItem& item) const {
  if (item.widget) return item.widget->bounds().width + 6;  // 3 pixels on either side
  if (item.drops()) return button.width + drop_width;
  return button.width;
}

namespace {

void paint_picture(Canvas& canvas, const draw::Image& picture, Rect room, bool disabled) {
  const int32_t width = std::min(picture.size().width, room.width);
  const int32_t height = std::min(picture.size().height, room.height);
  canvas.image(picture, room.middle(width, height), /*frame=*/0, disabled);
}

// The narrow part with the arrow, beside the button.
void paint_drop_part(Canvas& canvas, const ToolItem& item, Rect part, unsigned state) {
  state |= look::when(!item.enabled, look::disabled);
  look::toolbar_button(canvas, part, state);
  look::chevron(canvas, part, look::Direction::down, look::ink_for(state, look::frame), /*reach=*/2.5);
}

}  // namespace

void paint_tool(Canvas& canvas, const ToolItem& item, Rect bounds, const ToolMetrics& metrics, unsigned state) {
  const ToolItem& face = item.face();
  if (item.split) {
    if (item.widget) return;  // the widget paints itself
    paint_drop_part(canvas, item, bounds.cut_right(ToolMetrics::drop_width), state);
    state &= ~unsigned(look::pressed);  // `pressed` was only for the drop part
  }
  const bool disabled = !item.enabled || !face.enabled;
  if (item.down) state |= look::pressed;
  if (item.checked || face.checked) state |= look::on;
  if (disabled) state = look::disabled;
  const Color ink = look::toolbar_button(canvas, bounds, state);

  constexpr int32_t side = ToolMetrics::picture_side;
  const Rect room{bounds.x + (bounds.width - side) / 2, bounds.y + metrics.picture_top, side, side};
  const bool looks_down = state & (look::pressed | look::on);
  const bool shows_down = looks_down && face.down_picture && !metrics.with_text;
  const draw::ImageRef& picture = shows_down ? face.down_picture : face.picture;
  if (picture) paint_picture(canvas, *picture, room, disabled);
  // In the lower right of the picture: the colour that was chosen, and a small arrow.
  if (item.kind == ToolItem::color) paint_swatch(canvas, {room.x + 7, room.y + 6, 10, 10}, item.color_value);
  if (item.drops() && !item.split)
    look::chevron(canvas, {room.right() - 3, room.bottom() - 3, 6, 6}, look::Direction::down, ink, /*reach=*/1.8);
  if (!metrics.with_text) return;
  const Rect below{bounds.x + 1, room.bottom(), bounds.width - 2, bounds.bottom() - room.bottom() - 1};
  canvas.label(face.label(), below, ToolMetrics::label_font(), ink,
               {.align = draw::Align::center, .mnemonic = true, .ellipsis = true});
}

}  // namespace kx::ui
