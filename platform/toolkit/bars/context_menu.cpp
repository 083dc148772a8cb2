// The menu that a right click on a toolbar opens. It says which bars are shown, where the clicked bar lies, and whether
// there are texts and tips.
#include "platform/toolkit/bars/tool_bar.h"
#include "platform/toolkit/bars/tool_set.h"

namespace kx::ui {
namespace {

// Commands of the menu: the five values of Alignment, counted from first_alignment on, and then the names from `texts`
// on. The entry that shows or hides a bar has the id of its group, which is larger.
enum Entry : uint16_t { first_alignment = 300, texts = 305, tips, customize, new_bar };

// The application may have texts of its own for these entries, separated by commas.
Ref<MenuItem> make_menu(const ToolSet& set, const ToolGroup& clicked) {
  // The index is the entry's command less first_alignment.
  std::u16string_view names[] = {u"&Left",     u"&Top",       u"&Right",        u"&Bottom",
                                 u"&Floating", u"Show Te&xt", u"Show &FluxTips"};
  std::u16string_view own = set.menu_texts;
  for (std::u16string_view& name : names) {
    const std::u16string_view part = own.substr(0, own.find(u','));
    if (part.empty()) break;
    name = part;
    own.remove_prefix(std::min(own.size(), part.size() + 1));
  }

  const auto menu = std::make_shared<MenuItem>();
  const auto add = [&](int id, bool on) { menu->add(uint16_t(id), names[id - first_alignment])->checked = on; };
  for (const Ref<ToolGroup>& group : set.groups())
    if (set.active(*group)) menu->add(group->id, group->place->title)->checked = group->place->visible;
  menu->add_line();
  for (int id = first_alignment; id < texts; ++id) add(id, Alignment(id - first_alignment) == clicked.place->alignment);
  if (set.customize) {
    menu->add_line();
    menu->add(customize, u"&Customize...");
    menu->add(new_bar, u"&New...");
  }
  menu->add_line();
  add(texts, set.text_mode());
  add(tips, set.tips_mode());
  return menu;
}

// The frame itself does the customizing and makes new bars, so here it is only told.
void carry_out(ToolSet& set, const ToolGroup& clicked, uint16_t entry) {
  switch (entry) {
    case texts: return set.show_text(!set.text_mode());
    case tips: return set.show_tips(!set.tips_mode());
    case customize: return set.tell(BarNotice::customize, clicked.id, clicked.place->bar);
    case new_bar: return set.tell(BarNotice::new_bar, /*value=*/0, clicked.place->bar);
    default: break;
  }
  if (entry < texts) return set.move(clicked, Alignment(entry - first_alignment));
  const Ref<ToolGroup> group = set.group(entry);
  if (group) set.show(*group, !group->place->visible);
}

}  // namespace

void ToolSet::open_context_menu(ToolBar& bar, const Ref<ToolGroup>& clicked, Point at) {
  if (!user_control) return;
  close_drop_down();
  open_popup(bar, make_menu(*this, *clicked), at, [set = shared_from_this(), clicked](const Ref<MenuItem>& chosen) {
    if (chosen && set->group(clicked->id) == clicked) carry_out(*set, *clicked, chosen->command);
  });
}

// While the menu is open, the frame hears what kind of entry is current, for its help line.
int32_t ToolBar::on_other(const Message& message) {
  if (message.message == WM_CONTEXTMENU) return 0;  // the press has opened this menu already
  if (message.message != WM_MENUSELECT) return Widget::on_other(message);
  const auto entry = uint16_t(message.wparam);
  constexpr uint16_t kinds[] = {2, 2, 2, 2, 2, 4, 6, 3, 5};  // the frame's numbers, in the order of Entry
  uint16_t kind = 0;                                         // none, or a line
  if (entry >= first_alignment && entry <= new_bar) kind = kinds[entry - first_alignment];
  else if (entry) kind = 1;  // a bar
  set_->tell(BarNotice::menu_help, kind, ref());
  return 0;
}

}  // namespace kx::ui
