// Shows which classes there are and what they can do: all classes in a tree, or one class on three pages.
#include "features/ole/containers/dialogs/dialogs.h"
#include "features/ole/containers/outside/give.h"
#include "features/windows/tree/tree_record.h"
#include "include/kx/automation.h"
#include "include/kx/windows.h"
#include "platform/message/endpoint.h"
#include "platform/settings/settings.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/list_box.h"
#include "platform/toolkit/services.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

using com::ClassEntry, com::ClassKind;
using Item = ui::TreeView::Item;

// A line for each member of the class that is of this kind, such as KXOLE_EVENTS. `code` gets 0, or why there are none.
std::vector<std::u16string> members(const CLSID& id, int32_t kind, int32_t& code) {
  std::vector<std::u16string> lines;
  const auto add = [](const char16_t* line, void* to) { static_cast<decltype(&lines)>(to)->emplace_back(line); };
  code = KXOLE_EnumTypeInfoOfCLSID(&id, kind, add, &lines);
  return lines;
}

// "long measure(string text)" or "long sizes[]" without the type: what follows the last space before any parameters.
std::u16string declaration(const std::u16string& line) {
  return line.substr(line.find_last_of(u' ', line.find(u'(')) + 1);
}

std::u16string fact(const std::u16string& name, const std::u16string& value) {
  if (value.empty()) return name;
  return name + u" = " + value;
}

// What the registry has in the class's key, as lines of the form "NAME = VALUE". Of a type library it has only the
// number, so the library's name is looked up.
std::vector<std::u16string> facts_of(const CLSID& id) {
  const std::u16string key = com::class_key(id);
  const auto below = [](const std::u16string& of) {
    return registry().keys(u"HKEY_CLASSES_ROOT\\" + of).value_or(std::vector<std::u16string>());
  };
  std::vector<std::u16string> facts{u"GUID = " + com::text_of(id)};
  for (const std::u16string& name : below(key)) {
    const std::u16string own = key + u"\\" + name;
    const std::u16string value = com::class_value(own).value_or(u"");
    if (same_name(name, u"TypeLib")) {
      facts.push_back(fact(name + u" - GUID", value));
      Ref<ITypeLib> library;
      const HRESULT loaded = com::load_type_library_of(id, library.out());
      if (SUCCEEDED(loaded)) facts.push_back(fact(name, library->GetLibAttr()->name));
    } else {
      facts.push_back(fact(name, value));
    }
    if (!same_name(name, message_text(says_own_key))) continue;
    for (const std::u16string& inner : below(own))
      facts.push_back(fact(inner, com::class_value(own + u"\\" + inner).value_or(u"")));
  }
  return facts;
}

// Whether every component has this member, such as AddRef or Invoke. Such members aren't shown.
bool is_common(const std::u16string& member) {
  for (int name = says_first_common_member; name <= says_last_common_member; ++name)
    if (same_name(member.substr(0, member.find(u'(')), message_text(name))) return true;
  return false;
}

// The classes and their members in a tree, which may belong to the application.
class ClassBrowser {
  struct Node {
    enum What { root, a_class, part, event };  // a part is a folder of the class, or an item in such a folder
    ClassKind kind;
    What what = root;
    CLSID id{};
    std::u16string member{};
    bool opened = false;
  };

 public:
  ClassBrowser() = default;  // the tree shows no pictures
  explicit ClassBrowser(const draw::ImageRef& folder) : pictures_{.size = {16, 16}, .images = {folder}} {}

  // Fills the tree with all classes by their kind, or with the class `only`, which is opened.
  void load(ui::TreeView& tree, const CLSID* only) {
    constexpr std::pair<int, ClassKind> roots[] = {{says_insertable_objects, ClassKind::insertable},
                                                   {says_custom_controls, ClassKind::control},
                                                   {says_programmable_objects, ClassKind::programmable}};
    for (const auto& [text, kind] : roots) {
      Item root = ui::TreeView::none;
      if (!only) root = add(tree, root, std::u16string(message_text(text)), {.kind = kind}, folder_picture);
      for (const ClassEntry& entry : com::list_classes(kind)) {
        if (only && entry.id != *only) continue;
        if (only && !nodes_.empty()) continue;  // a class can be of several kinds, but `only` is shown once
        add(tree, root, entry.name, {kind, Node::a_class, entry.id}, picture_of(entry.id));
      }
    }
    if (!pictures_.images.empty()) tree.set_pictures(pictures_);
    if (nodes_.empty()) return;
    const Item first = nodes_.begin()->first;
    tree.select(first);
    if (only) tree.expand(first);
  }

  // When a class is opened for the first time, looks up what it can do, and adds that below the class.
  void expand(ui::TreeView& tree, Item item) {
    const auto found = nodes_.find(item);
    if (found == nodes_.end() || found->second.what != Node::a_class || found->second.opened) return;
    found->second.opened = true;
    const Node node = found->second;
    const Node folder{node.kind, Node::part, node.id};
    const Item facts = add(tree, item, std::u16string(message_text(says_class_information)), folder, folder_picture);
    for (const std::u16string& line : facts_of(node.id)) add(tree, facts, line, folder);
    constexpr std::pair<int, int32_t> kinds[] = {
        {says_properties, KXOLE_PROPERTIES}, {says_events, KXOLE_EVENTS}, {says_functions, KXOLE_FUNCTIONS}};
    for (const auto& [text, kind] : kinds) {
      int32_t code = 0;
      std::vector<std::u16string> lines = members(node.id, kind, code);
      if (code) return;  // the class isn't described anywhere
      const Node::What what = kind == KXOLE_EVENTS ? Node::event : Node::part;
      const Item list = add(tree, item, std::u16string(message_text(text)), {node.kind, what, node.id}, folder_picture);
      std::ranges::transform(lines, lines.begin(), declaration);
      std::ranges::sort(lines, NameLess());
      lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
      for (const std::u16string& line : lines)
        if (!is_common(line)) add(tree, list, line, {node.kind, what, node.id, line});
    }
  }

  // How a script refers to the item, as in "OLECustomControl.object.Value". Events belong to the control itself, all
  // else to the component in it, which is the control's `object`.
  std::u16string paste_text(Item item) const {
    const auto found = nodes_.find(item);
    if (found == nodes_.end()) return {};
    const Node& node = found->second;
    int beginning = says_olecontrol;
    if (node.kind == ClassKind::control) beginning = says_olecustomcontrol;
    if (node.kind == ClassKind::programmable) beginning = says_oleobject;
    std::u16string text(message_text(beginning));
    const bool is_in_control = node.kind != ClassKind::programmable;
    const bool is_of_component = node.what == Node::a_class || node.what == Node::part;
    if (is_in_control && is_of_component) text += message_text(says_dot_object);
    if (!node.member.empty()) return text + u"." + node.member;
    if (node.what != Node::a_class) return text;
    const std::u16string key = com::class_key(node.id);
    std::optional<std::u16string> name = com::class_value(key + u"\\VersionIndependentProgID");
    if (!name) name = com::class_value(key + u"\\ProgID");
    return text + u"." + name.value_or(std::u16string(message_text(says_prog_id)));
  }

 private:
  static constexpr int16_t folder_picture = 1;  // pictures count from 1

  // Adds the class's icon to the pictures. Answers its number; 0: the tree shows no pictures.
  int16_t picture_of(const CLSID& id) {
    if (pictures_.images.empty()) return 0;
    pictures_.images.push_back(icon_of_class(id, {}).picture);
    return int16_t(pictures_.images.size());
  }

  Item add(ui::TreeView& tree, Item parent, const std::u16string& label, Node node, int16_t picture = 0) {
    const bool has_children = node.what == Node::a_class;
    const Item item =
        tree.insert(parent, ui::TreeView::Where::last,
                    {.label = label, .picture = picture, .selected_picture = picture, .has_children = has_children});
    nodes_.emplace(item, std::move(node));
    return item;
  }

  std::map<Item, Node> nodes_;
  ui::TreeView::Pictures pictures_;  // a folder, and one for each class; none in an application's tree
};

// A tree takes items only after on_begin(), which runs when the dialog comes up. So on_begin() calls `fill`.
struct ClassTree final : ui::TreeView {
  std::function<void()> fill;
  void on_begin() override {
    TreeView::on_begin();
    fill();
  }
};

}  // namespace

std::u16string browse_classes(const CLSID* only) {
  if (!ui::desktop().has_user()) return {};
  const auto dialog = std::make_shared<ui::Dialog>(u"OLE Object Browser");
  const auto tree = std::make_shared<ClassTree>();
  ClassBrowser browser(draw::Image::themed("folder", 16));
  tree->fill = [&] { browser.load(*tree, only); };
  tree->set_border(ui::Border::lowered);
  tree->set_accessible(u"Classes", {});
  dialog->add_row(/*label=*/{}, tree, {420, 300});
  const std::shared_ptr<ui::Edit> script = dialog->add_edit(u"&Script");
  script->set_read_only(true);
  dialog->on_notice = [&](const ui::Notice& notice) {
    if (notice.code == ui::TreeView::selected) script->set_text(browser.paste_text(notice.item));
    if (notice.code == ui::TreeView::populate) browser.expand(*tree, notice.item);
    if (notice.code == ui::TreeView::expanded) tree->select(notice.item);
  };
  dialog->add_button(u"&Copy", [&] { ui::set_clipboard_text(script->text()); });
  dialog->run({u"Close"});
  return script->text();
}

// Without a user no dialog comes up, but the lines are read all the same, since the answer says whether there are any.
int32_t KXOLE_BrowseControlSheet(const CLSID& id) {
  const auto dialog = std::make_shared<ui::Dialog>(message_text(says_browse_control));
  constexpr std::pair<int, int32_t> pages[] = {
      {says_functions, KXOLE_FUNCTIONS}, {says_events, KXOLE_EVENTS}, {says_properties, KXOLE_PROPERTIES}};
  for (const auto& [title, kind] : pages) {
    int32_t code = 0;
    const std::vector<std::u16string> lines = members(id, kind, code);
    if (code) return code;
    const auto list = std::make_shared<ui::ListBox>();
    list->set_border(ui::Border::lowered);
    list->set_scrolls_across(true);
    list->set_accessible(message_text(title), {});
    for (const std::u16string& line : lines) list->add(line);
    dialog->add_page(message_text(title));
    dialog->add_row(/*label=*/{}, list, {400, 220});
  }
  if (ui::desktop().has_user()) dialog->run({u"Close"});
  return 0;
}

}  // namespace kx::ole

// ---- For an application that shows the classes in a tree of its own

namespace {

using namespace kx;

constexpr int32_t no_treeview = -4075;  // a code of KXROI_ErrorText

struct ApplicationTree : ole::ClassBrowser {
  explicit ApplicationTree(uint32_t window) : window(window) {}
  const uint32_t window;  // the treeview
};
// The last tree that was filled. When items are added, scripts run and can take this object away, so the functions
// below hold it while they use it.
thread_local std::shared_ptr<ApplicationTree> application_tree;

// Null: the window is no treeview of this application.
std::shared_ptr<TreeRecord> tree_in(uint32_t window) {
  if (!Endpoint::is_own(window)) return nullptr;
  const std::shared_ptr<CtlData> record = FN_GetWindowRecord(window);
  if (!record || record->classId != ids::type::treeview) return nullptr;
  return std::static_pointer_cast<TreeRecord>(record);
}

}  // namespace

int32_t KXROI_FindListLoadTree(uint32_t window, const GUID* component) {
  const std::shared_ptr<TreeRecord> record = tree_in(window);
  if (!record) return no_treeview;
  record->remove(ui::TreeView::none);  // all items
  const auto browser = std::make_shared<ApplicationTree>(window);
  application_tree = browser;
  browser->load(record->tree(), component);
  return 0;
}

// The application calls this in the event itempopulate, when a person opens a class.
int32_t KXROI_TreeViewExpand(uint32_t window, int32_t item) {
  const std::shared_ptr<TreeRecord> record = tree_in(window);
  const auto browser = application_tree;
  if (!record || !browser || browser->window != window) return no_treeview;
  browser->expand(record->tree(), item);
  record->tree().select(item);
  return 0;
}

int32_t KXROI_TreeViewGetPasteText(uint32_t window, char16_t* buffer, int32_t size) {
  const std::shared_ptr<TreeRecord> record = tree_in(window);
  const bool has_classes = record && application_tree && application_tree->window == window;
  if (!has_classes) return ole::give(u"", buffer, size);
  return ole::give(application_tree->paste_text(record->tree().current()), buffer, size);
}

void KXROI_TreeViewCleanup(uint32_t window) {
  if (application_tree && application_tree->window == window) application_tree.reset();
}
