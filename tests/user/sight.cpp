// What the user sees and hears.
#include <algorithm>
#include <filesystem>

#include "platform/display/display.h"
#include "platform/draw/witness.h"
#include "platform/text/text.h"
#include "tests/user/user.h"

namespace kx::test {
namespace {

using namespace ui;

// Texts whose middles are less than half a line apart are in one row.
std::string texts_of(Widget& widget) {
  std::vector<std::pair<Rect, std::string>> seen;
  const draw::TextWitness witness([&](std::string_view text, Rect place) { seen.emplace_back(place, text); });
  draw::Surface surface(widget.bounds().size());
  Canvas canvas = surface.canvas();
  if (widget.visible()) widget.render(canvas);
  const auto level = [](const auto& text) { return text.first.y + text.first.height / 2; };
  std::ranges::stable_sort(seen, {}, level);
  std::string all;
  for (auto row = seen.begin(); row != seen.end();) {
    const int32_t limit = level(*row) + row->first.height / 2;
    const auto end = std::find_if(row, seen.end(), [&](const auto& text) { return level(text) > limit; });
    std::ranges::stable_sort(row, end, {}, [](const auto& text) { return text.first.x; });
    for (; row != end; ++row) all += (all.empty() ? "" : "|") + row->second;
  }
  return all;
}

std::string told(const Accessible& a) {
  std::string text = a.role;
  if (!a.name.empty()) text += " '" + to_utf8(a.name) + "'";
  if (!a.value.empty()) text += " =" + to_utf8(a.value);
  if (a.least != a.most) text += " =" + std::to_string(int(a.now));
  for (const auto& [on, word] : {std::pair{a.checked, " checked"},
                                 {a.mixed, " mixed"},
                                 {a.selected, " selected"},
                                 {a.expanded, " expanded"},
                                 {a.disabled, " disabled"}})
    if (on) text += word;
  for (const Accessible& part : a.parts) text += (&part == a.parts.data() ? " (" : ", ") + told(part);
  return a.parts.empty() ? text : text + ")";
}

}  // namespace

USER_FUNCTION(user_pixel) {
  const Ref<Widget> target = widget_of(arguments.object()), top = target->top_level();
  const int32_t x = arguments.whole(), y = arguments.whole();
  const Point at = target->to_screen({x, y}) - Inside::content(*top).origin();
  arguments.answer(node_long(int32_t(user.desk.pixels(*top)->pixel(at).number())));
}

USER_FUNCTION(user_shown) { arguments.answer_text(to_utf16(texts_of(*widget_of(arguments.object())))); }

USER_FUNCTION(user_shown_on_top) {
  const auto top = std::ranges::find_if(user.desk.windows, &Widget::visible);
  arguments.answer_text(top == user.desk.windows.end() ? u"" : to_utf16(texts_of(**top)));
}

USER_FUNCTION(user_lost_in_the_dark) {
  const Ref<Widget> target = widget_of(arguments.object()), top = target->top_level();
  const look::Palette before = look::palette();
  const Color dark = Color::hex(0x2D2D2D), light = Color::hex(0xFFFFFF);
  look::use_palette(look::palette_of({.window = dark, .ink = light, .face = dark, .selected_text = light}));
  Inside::repaint_with_palette(*top);
  user.settle();
  std::vector<std::pair<std::string, Rect>> seen;
  draw::Surface surface(target->bounds().size());
  {
    const draw::TextWitness witness([&](std::string_view text, Rect place) { seen.emplace_back(text, place); });
    Canvas canvas = surface.canvas();
    target->render(canvas);
  }
  std::string lost;
  for (const auto& [text, place] : seen) {
    int least = 255, most = 0;
    for (int32_t y = place.y; y < place.bottom(); ++y)
      for (int32_t x = place.x; x < place.right(); ++x) {
        const Color pixel = surface.pixel({x, y});
        const int brightness = (2 * pixel.red + 5 * pixel.green + pixel.blue) / 8;
        least = std::min(least, brightness);
        most = std::max(most, brightness);
      }
    if (most - least < 80) lost += (lost.empty() ? "" : "|") + text;
  }
  look::use_palette(before);
  Inside::repaint_with_palette(*top);
  arguments.answer_text(to_utf16(lost));
}

USER_FUNCTION(user_heard) { arguments.answer_text(to_utf16(told(accessible(*widget_of(arguments.object()))))); }
USER_FUNCTION(user_cursor) {
  arguments.answer_text(desktop().cursor().image ? u"picture" : to_utf16(desktop().cursor().name));
}
USER_FUNCTION(user_signals) { arguments.answer_text(to_utf16(std::exchange(user.signals, {}))); }

static bool is_above(const Widget& window, const Ref<Widget>& other) {
  Ref<Widget> owner = window.owner();
  while (owner && owner != other) owner = owner->owner();
  return owner != nullptr;
}

USER_FUNCTION(user_picture) {
  const Ref<Widget> target = widget_of(arguments.object());
  const std::string name = to_utf8(arguments.text());
  std::vector<Ref<Widget>> layers{target};  // from the bottom
  Rect all = target->screen_bounds();
  std::vector<Ref<Widget>> upwards = user.desk.windows;
  std::ranges::reverse(upwards);
  for (const Ref<Widget>& window : upwards)
    if (window != target && window->visible() && (never_active(*window) || is_above(*window, target))) {
      layers.push_back(window);
      all = all.united(window->bounds());
    }
  draw::Surface surface(all.size(), name.ends_with("@2") ? 2 : 1);
  Canvas canvas = surface.canvas();
  canvas.fill(canvas.clip(), target->parent() ? target->parent()->back_color() : look::workspace);
  canvas.translate(-all.x, -all.y);
  for (const Ref<Widget>& layer : layers) {
    const Canvas::Within within(canvas, layer->screen_bounds());
    layer->render(canvas);
  }
  if (const auto& overlay = Inside::pane(*target->top_level()).overlay) overlay(canvas);
  std::filesystem::create_directories(KX_PICTURES);
  if (!surface.write_png(KX_PICTURES "/" + name + ".png")) throw Refusal{"the picture can't be written"};
}

}  // namespace kx::test
