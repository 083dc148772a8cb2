// Reading a stored palette: a button of a toolbar that drops down pictures to choose from.
#include "platform/toolkit/bars/palette.h"

#include "platform/draw/stock.h"
#include "platform/settings/settings.h"

namespace kx::ui {
namespace {

constexpr int most_entries = 1000;
constexpr int palette_columns = 4;

// Answers the text up to the next comma, and takes it off `rest` together with the comma.
std::u16string_view next_field(std::u16string_view& rest) {
  const std::u16string_view field = rest.substr(0, rest.find(u','));
  rest.remove_prefix(std::min(rest.size(), field.size() + 1));
  return field;
}

// Adds the choice for an entry "2,picture,command,tip". Behind any other number stands only a picture, as in
// "1,picture": such a choice has no command, and "0" for a tip.
Ref<ToolItem> add_entry(ToolGroup& group, std::u16string_view entry) {
  if (next_field(entry) != u"2") return group.add(0, u"0", draw::stock_picture(entry));
  const std::u16string_view picture = next_field(entry);
  const std::u16string_view command = next_field(entry);
  return group.add(uint16_t(parse_longlong(command)), entry, draw::stock_picture(picture));
}

}  // namespace

void add_choices(ToolGroup& group, const Ref<ToolItem>& button, Registry& registry, std::u16string_view host_key) {
  button->kind = ToolItem::palette;
  button->columns = palette_columns;
  const std::u16string key = std::u16string(host_key) + u"\\Palettes\\Palette1";
  for (int n = 0; n < most_entries; ++n) {
    const std::string three_digits = std::to_string(1000 + n).substr(1);  // 1007 gives "007"
    const std::optional<RegistryValue> value = registry.get(key, to_utf16(three_digits));
    if (!value) break;
    const Ref<ToolItem> choice = add_entry(group, registry_text(*value));
    choice->offered_by = button;
    choice->chosen = button->chosen;
    if (!button->current) button->current = choice;
  }
}

}  // namespace kx::ui
