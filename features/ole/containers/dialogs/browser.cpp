// What classes there are and what they can do: as a tree of all, or one class on three pages.
#include "features/ole/containers/dialogs/dialogs.h"
#include "include/kx/automation.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/list_box.h"
#include "platform/toolkit/services.h"
#include "platform/toolkit/tree/tree_view.h"

namespace kx::ole {
namespace {

using com::ClassEntry, com::ClassKind;
using Item = ui::TreeView::Item;

std::vector<std::u16string> members(const CLSID& id, int32_t kind, int32_t* code = nullptr) {
  std::vector<std::u16string> lines;
  const auto add = [](const char16_t* line, void* to) { static_cast<decltype(&lines)>(to)->emplace_back(line); };
  const int32_t result = KXOLE_EnumTypeInfoOfCLSID(&id, kind, add, &lines);
  if (code) *code = result;
  return lines;
}

// "long measure(string text)" without its type.
std::u16string declaration(const std::u16string& line) {
  const size_t bracket = line.find_last_of(u"([");
  return line.substr(line.find_last_of(u' ', bracket) + 1);
}

bool is_common(const std::u16string& member) {
  for (int text = 32500; text <= 32506; ++text)
    if (same_name(member.substr(0, member.find(u'(')), message_text(text))) return true;
  return false;
}

// Takes items only once it has begun.
struct ClassTree final : ui::TreeView {
  std::function<void()> fill;
  void on_begin() override { TreeView::on_begin(), fill(); }
};

class Browser {
 public:
  Browser(const CLSID* only) {
    tree_->fill = [this, only] { fill(only); };
    tree_->set_border(ui::Border::lowered);
    tree_->set_accessible(u"Classes", {});
    dialog_->add_row({}, tree_, {420, 300});
    script_ = dialog_->add_edit(u"&Script");
    script_->set_read_only(true);
    dialog_->on_notice = [this](const ui::Notice& notice) {
      if (notice.code == ui::TreeView::selected) script_->set_text(paste_text(notice.item));
      if (notice.code == ui::TreeView::populate) KXROI_TreeViewExpand(notice.item);
    };
    dialog_->add_button(u"&Copy", [this] { ui::set_clipboard_text(script_->text()); });
  }

  std::u16string run() {
    dialog_->run({u"Close"});
    return script_->text();
  }

 private:
  struct Node {
    ClassKind kind;
    CLSID id{};
    bool is_class = false, folder = false;
    std::u16string member{};
  };

  void fill(const CLSID* only) {
    constexpr std::pair<int, ClassKind> roots[] = {
        {8028, ClassKind::insertable}, {8029, ClassKind::control}, {8030, ClassKind::programmable}};
    for (const auto& [text, kind] : roots) {
      const Item root =
          only ? ui::TreeView::none
               : add(ui::TreeView::none, std::u16string(message_text(text)), {.kind = kind, .folder = true});
      for (const ClassEntry& entry : com::list_classes(kind))
        if (!only || (entry.id == *only && nodes_.empty()))
          add(root, entry.name, {.kind = kind, .id = entry.id, .is_class = true, .folder = true});
    }
    if (nodes_.empty()) return;
    const Item first = nodes_.begin()->first;
    tree_->select(first);
    if (only) tree_->expand(first);
  }

  Item add(Item parent, const std::u16string& label, Node node) {
    const Item item = tree_->insert(parent, ui::TreeView::Where::last, {.label = label, .has_children = node.is_class});
    return nodes_.emplace(item, std::move(node)), item;
  }

  // The first time that a class is opened.
  void KXROI_TreeViewExpand(Item item) {
    const Node node = nodes_.at(item);
    if (!node.is_class) return;
    const Node folder{.kind = node.kind, .id = node.id, .folder = true};
    const std::u16string key = u"HKEY_CLASSES_ROOT\\" + com::class_key(node.id);
    const Item facts = add(item, std::u16string(message_text(8083)), folder);
    add(facts, u"GUID = " + com::text_of(node.id), folder);
    for (const std::u16string& name : registry().keys(key).value_or(std::vector<std::u16string>())) {
      const std::u16string value = com::class_value(com::class_key(node.id) + u"\\" + name).value_or(u"");
      add(facts, value.empty() ? name : name + u" = " + value, folder);
    }
    constexpr std::pair<int, int32_t> kinds[] = {
        {8082, KXOLE_PROPERTIES}, {8081, KXOLE_EVENTS}, {8080, KXOLE_FUNCTIONS}};
    for (const auto& [text, kind] : kinds) {
      int32_t code;
      std::vector<std::u16string> lines = members(node.id, kind, &code);
      if (code) return;
      const Item list = add(item, std::u16string(message_text(text)), folder);
      std::ranges::transform(lines, lines.begin(), declaration);
      std::ranges::sort(lines, NameLess());
      lines.erase(std::ranges::unique(lines).begin(), lines.end());
      for (const std::u16string& line : lines)
        if (!is_common(line))
          add(list, line, {.kind = node.kind, .id = node.id, .member = kind == KXOLE_EVENTS ? u"" : line});
    }
  }

  // How a script refers to it.
  std::u16string paste_text(Item item) const {
    const auto found = nodes_.find(item);
    if (found == nodes_.end()) return {};
    const Node& node = found->second;
    const bool programmable = node.kind == ClassKind::programmable;
    const std::u16string front(message_text(programmable ? 8033 : node.kind == ClassKind::control ? 8032 : 8031));
    const std::u16string object(programmable ? u"" : message_text(8035));
    if (!node.member.empty()) return front + object + u"." + node.member;
    if (!node.is_class) return {};
    const std::u16string key = com::class_key(node.id);
    std::optional<std::u16string> name = com::class_value(key + u"\\VersionIndependentProgID");
    if (!name) name = com::class_value(key + u"\\ProgID");
    return front + object + u"." + name.value_or(std::u16string(message_text(8034)));
  }

  const std::shared_ptr<ui::Dialog> dialog_ = std::make_shared<ui::Dialog>(u"OLE Object Browser");
  const std::shared_ptr<ClassTree> tree_ = std::make_shared<ClassTree>();
  std::shared_ptr<ui::Edit> script_;
  std::map<Item, Node> nodes_;
};

}  // namespace

std::u16string browse_classes(const CLSID* only) {
  return ui::desktop().has_user() ? Browser(only).run() : std::u16string();
}

int32_t KXOLE_BrowseControlSheet(const CLSID& id) {
  const auto dialog = std::make_shared<ui::Dialog>(message_text(8026));
  constexpr std::pair<int, int32_t> pages[] = {{8080, KXOLE_FUNCTIONS}, {8081, KXOLE_EVENTS}, {8082, KXOLE_PROPERTIES}};
  for (const auto& [title, kind] : pages) {
    int32_t code;
    const std::vector<std::u16string> lines = members(id, kind, &code);
    if (code) return code;
    const auto list = std::make_shared<ui::ListBox>();
    list->set_border(ui::Border::lowered);
    list->set_scrolls_across(true);
    list->set_accessible(message_text(title), {});
    for (const std::u16string& line : lines) list->add(line);
    dialog->add_page(message_text(title));
    dialog->add_row({}, list, {400, 220});
  }
  if (ui::desktop().has_user()) dialog->run({u"Close"});
  return 0;
}

}  // namespace kx::ole
