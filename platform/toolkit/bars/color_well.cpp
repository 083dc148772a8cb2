// The swatches of the colour well.
#include "platform/toolkit/bars/color_well.h"

#include "platform/settings/settings.h"

namespace kx::ui {
namespace {

using enum look::ScriptColor;

constexpr int custom_count = 16;  // colours of the user's own palette

// A colour on offer, as scripts write it. Colours of the desktop show the letter.
struct Swatch {
  int32_t value;
  const char16_t* name;
  char16_t letter = 0;
};

// clang-format off
constexpr Swatch fixed_swatches[] = {
    {0x000000, u"Black"}, {0xFFFFFF, u"White"}, {0x0000FF, u"Red"}, {0xFF00FF, u"Magenta"}, {0x00FF00, u"Bright green"},
    {0x00FFFF, u"Yellow"}, {0xFF0000, u"Blue"}, {0xFFFF00, u"Cyan"}, {0x000080, u"Dark red"}, {0x800080, u"Purple"},
    {0x008000, u"Green"}, {0x008080, u"Olive"}, {0x800000, u"Dark blue"}, {0x808000, u"Teal"}, {0x808080, u"Grey"},
    {0xC0C0C0, u"Light grey"}, {0xC0DCC0, u"Pale green"}, {0xF0CAA6, u"Pale blue"}, {0xF0FBFF, u"Ivory"},
    {0xA4A0A0, u"Middle grey"}};

constexpr Swatch desktop_swatches[] = {
    {window_color, u"Window", 'W'}, {window_text_color, u"Window text", 'T'}, {workspace_color, u"Workspace", 'A'},
    {button_face_color, u"Button face", 'B'}, {indexed_color | 0, u"Scroll bar", 'S'},
    {indexed_color | 1, u"Desktop", 'D'}, {indexed_color | 2, u"Active title", 'T'},
    {indexed_color | 3, u"Inactive title", 'T'}, {indexed_color | 4, u"Menu", 'M'},
    {indexed_color | 6, u"Window frame", 'F'}, {indexed_color | 7, u"Menu text", 'T'},
    {indexed_color | 9, u"Active title text", 'T'}, {indexed_color | 10, u"Active border", 'B'},
    {indexed_color | 11, u"Inactive border", 'B'}, {indexed_color | 13, u"Selection", 'H'},
    {indexed_color | 14, u"Selected text", 'T'}, {indexed_color | 16, u"Button shadow", 'B'},
    {indexed_color | 17, u"Disabled text", 'T'}, {indexed_color | 18, u"Button text", 'T'},
    {indexed_color | 19, u"Inactive title text", 'T'}, {indexed_color | 20, u"Button highlight", 'B'},
    {indexed_color | 21, u"Button dark shadow", 'B'}, {indexed_color | 22, u"Button light", 'B'},
    {indexed_color | 23, u"Tip text", 'T'}, {indexed_color | 24, u"Tip", 'T'}, {link_color, u"Link", 'L'},
    {hot_link_color, u"Link under the pointer", 'L'}, {active_link_color, u"Active link", 'L'},
    {visited_link_color, u"Visited link", 'L'}, {see_through_color | rgb_part, u"Transparent", 'N'}};
// clang-format on

// The letter to show on a colour; 0 for a plain one.
char16_t letter_of(int32_t value) {
  if (value & custom_color) return u'C';
  const auto found = std::ranges::find(desktop_swatches, value, &Swatch::value);
  if (found == std::end(desktop_swatches)) return 0;
  return found->letter;
}

}  // namespace

int32_t notify_color(Widget& to, const Widget& from, uint16_t command, int32_t value, ColorNotice::Code code) {
  const auto notice = std::make_shared<ColorNotice>();
  notice->code = code;
  notice->value = value;
  return to.send(WM_NOTIFY, command, int32_t(from.handle()), notice);
}

void paint_swatch(Canvas& canvas, Rect bounds, int32_t value) {
  const Color color = value & see_through_color ? look::window : look::script_color(value);
  look::plate(canvas, bounds, color, look::dark_shadow, /*radius=*/1);
  const char16_t letter = letter_of(value);
  if (!letter) return;
  const bool is_dark = std::max({color.red, color.green, color.blue}) <= 128;
  const Color ink = is_dark ? look::window : look::ink;
  canvas.label({&letter, 1}, bounds, {.height = 8}, ink, {.align = draw::Align::center});
}

ColorWell::ColorWell(int32_t current, bool with_transparent, std::function<void(int32_t)> chosen)
    : chosen_(std::move(chosen)) {
  const auto add = [&](const Swatch& swatch) {
    values_.push_back(swatch.value);
    cells_.push_back({swatch.name});
  };
  for (const Swatch& swatch : fixed_swatches) add(swatch);
  // The user's own palette. A colour that isn't stored is white (16777215).
  for (int n = 1; n <= custom_count; ++n) {
    const std::u16string stored = get_setting(u"colors", u"color" + to_utf16(std::to_string(n)), u"16777215");
    add({custom_color | int32_t(parse_longlong(stored) & rgb_part), u"Custom"});
  }
  for (const Swatch& swatch : desktop_swatches)
    if (with_transparent || !(swatch.value & see_through_color)) add(swatch);

  const auto found = std::ranges::find(values_, current);
  selected_ = 0;
  if (found != values_.end()) selected_ = int32_t(found - values_.begin());
  cell_size_ = {20, 20};  // pixels
  columns_ = 10;
}

void ColorWell::paint_cell(Canvas& canvas, size_t cell, Rect bounds, unsigned state) const {
  look::toolbar_button(canvas, bounds, state);
  paint_swatch(canvas, bounds.inset(3), values_[cell]);
}

}  // namespace kx::ui
