// The functions of the class treeview, and the structure treeviewitem, by which scripts describe an item. The handle 0
// stands for no item.
#include "features/windows/method.h"
#include "features/windows/tree/tree_record.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/treeview.h"
#include "runtime/typedef/ids/treeviewitem.h"

namespace kx {
namespace {

namespace f = ids::treeviewitem;  // the fields of the structure
using ui::TreeView;
using Item = TreeView::Item;
using Sort = TreeRecord::Sort;
using Where = TreeView::Where;

// Ends a function that changes what is seen. Answers what scripts get: 1, or -1 if it hasn't succeeded.
int16_t done(TreeView& tree, bool succeeded = true) {
  tree.update();
  return succeeded ? 1 : -1;
}

// ---- The structure

struct Description {
  TreeView::Content content;
  bool open = false;
  HeldValue data;
};

// A field that is null counts as 0. The numbers of state pictures and overlays end at 15.
Description description_from_object(ObThis* s, OB_OBJECT_BASE* item) {
  const auto number = [item](uint16_t field) {
    const OBDATA value = ob_get_field(item, field);
    return value.is_null() ? int16_t(0) : int16_t(value.u);
  };
  return {.content = {.label = std::u16string(string_field(item, f::label)),
                      .picture = std::max<int16_t>(number(f::pictureindex), 0),
                      .selected_picture = std::max<int16_t>(number(f::selectedpictureindex), 0),
                      .state_picture = uint8_t(number(f::statepictureindex) & 15),
                      .overlay = uint8_t(number(f::overlaypictureindex) & 15),
                      .focused = number(f::hasfocus) != 0,
                      .selected = number(f::selected) != 0,
                      .bold = number(f::bold) != 0,
                      .cut = number(f::cuthighlighted) != 0,
                      .drop_highlighted = number(f::drophighlighted) != 0,
                      .expanded_once = number(f::expandedonce) != 0,
                      .has_children = number(f::children) != 0},
          .open = number(f::expanded) != 0,
          .data = HeldValue(s, ob_get_field(item, f::data))};
}

void item_to_object(TreeRecord& record, Item item, OB_OBJECT_BASE* to) {
  const TreeView& tree = record.tree();
  const TreeView::Content& content = tree.content(item);
  const std::pair<uint16_t, bool> flags[] = {
      {f::hasfocus, content.focused || content.selected || item == tree.current()},
      {f::selected, content.selected},
      {f::bold, content.bold},
      {f::cuthighlighted, content.cut},
      {f::drophighlighted, content.drop_highlighted},
      {f::expanded, tree.branches().is_open(item)},
      {f::expandedonce, content.expanded_once},
      {f::children, content.has_children}};
  for (const auto& [field, on] : flags) ob_set_field(to, field, node_boolean(on));
  ob_set_long_field(to, f::itemhandle, item);
  ob_set_int_field(to, f::level, int16_t(tree.branches().level(item)));
  set_string_field(to, f::label, content.label);
  ob_set_int_field(to, f::pictureindex, content.picture);
  ob_set_int_field(to, f::selectedpictureindex, content.selected_picture);
  ob_set_int_field(to, f::statepictureindex, content.state_picture);
  ob_set_int_field(to, f::overlaypictureindex, content.overlay);
  // The value comes last, since the one that it replaces may have a destructor. If it is a structure, the script gets a
  // copy.
  const HeldValue copy(record.runtime, record.data(item));
  ob_set_field(to, f::data, copy.get());
}

// The value comes last, since the old one may run a script.
void apply_rest(TreeRecord& record, Item item, Description& description) {
  record.tree().set_open(item, description.open);
  if (record.tree().content(item).drop_highlighted) record.tree().set_drop_target(item);
  record.set_data(item, std::move(description.data));
}

// ---- Inserting

// Where a new item has no pictures of its own, it gets those that the script has set for its level, just below the
// parent.
void apply_level_pictures(const TreeRecord& record, Item parent, TreeView::Content& content) {
  const size_t level = size_t(record.tree().branches().level(parent));
  if (level >= record.levels.size()) return;
  const TreeRecord::LevelPictures& usual = record.levels[level];
  if (!content.picture) content.picture = usual.picture;
  if (!content.selected_picture) content.selected_picture = usual.selected_picture;
  if (!content.state_picture) content.state_picture = uint8_t(usual.state_picture);
  if (!content.overlay) content.overlay = uint8_t(usual.overlay);
}

// Scripts give a label and the number of a picture, or a structure alone. Answers the new item's handle, or -1.
int32_t insert(TreeRecord& record, Item parent, Where where, Item after, OBDATA what, std::optional<int16_t> picture) {
  TreeView& tree = record.tree();
  if (parent && !record.has(parent)) return -1;
  if (where == Where::after && !record.has(after)) return -1;
  if (!picture && !what.object) return -1;
  Description description;
  if (picture) {
    description.content.label = text_of(what);
    description.content.picture = std::max<int16_t>(*picture, 0);
    description.content.selected_picture = description.content.picture;
  } else {
    description = description_from_object(record.runtime, what.object);
  }
  apply_level_pictures(record, parent, description.content);

  // If `after` lies below another parent, the item becomes the last one below its own.
  if (where == Where::after && tree.branches().parent(after) != parent) where = Where::last;
  // In a tree that sorts itself, a new item finds its place between the others, once these are in order. If a script
  // decides the order, it is asked afterwards, when the item is there.
  const Sort sort = Sort(record.number(ids::treeview::sorttype));
  if (sort == Sort::ascending || sort == Sort::descending) {
    record.sort(parent, sort);
    where = sort == Sort::ascending ? Where::ascending : Where::descending;
  }
  const Item item = tree.insert(parent, where, std::move(description.content), after);
  if (!item) return -1;
  apply_rest(record, item, description);
  if (sort == Sort::by_script) record.sort(parent, sort);
  tree.update();
  return item;
}

int32_t insert_at(ObThis* s, Where where) {
  return method<int32_t>(s, [where](TreeRecord& record, Item parent, OBDATA what, std::optional<int16_t> picture) {
    return insert(record, parent, where, TreeView::none, what, picture);
  });
}

// ---- Pictures

int16_t delete_picture(TreeRecord& record, PictureList& list, int32_t number) {
  if (!list.at(number)) return -1;
  list.pictures.erase(list.pictures.begin() + number - 1);
  record.show_pictures();
  return done(record.tree());
}

int16_t delete_pictures(TreeRecord& record, PictureList& list) {
  const bool had_pictures = !list.pictures.empty();
  list = {};
  if (!had_pictures) return -1;
  record.show_pictures();
  return done(record.tree());
}

// The item that lies in a direction from another one. `where` is a value of the enumeration treenavigation.
Item find(const TreeView& tree, uint16_t where, Item from) {
  using namespace ids::treenavigation;
  const ui::Branches& branches = tree.branches();
  const auto row_beside = [&](int32_t step) {
    const int32_t row = branches.row_of(from);
    return row < 0 ? TreeView::none : branches.at_row(row + step);
  };
  switch (where) {
    case roottreeitem: return branches.first(TreeView::none);
    case nexttreeitem: return branches.next(from);
    case previoustreeitem: return branches.previous(from);
    case parenttreeitem: return branches.parent(from);
    case childtreeitem: return branches.first(from);
    case firstvisibletreeitem: return tree.top();
    case nextvisibletreeitem: return row_beside(1);
    case previousvisibletreeitem: return row_beside(-1);
    case drophighlighttreeitem: return tree.drop_target();
    case currenttreeitem: return tree.current();
    default: return TreeView::none;
  }
}

}  // namespace

int32_t fnTVAddPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, Text name) { return record.add_picture(record.pictures, name); });
}

int32_t fnTVAddStatePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s,
                         [](TreeRecord& record, Text name) { return record.add_picture(record.state_pictures, name); });
}

int32_t fnTVDeletePicture(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](TreeRecord& record, int16_t number) { return delete_picture(record, record.pictures, number); });
}

// Unlike elsewhere, 0 stands for the first picture, too.
int32_t fnTVDeleteStatePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, int16_t number) {
    return delete_picture(record, record.state_pictures, number ? number : 1);
  });
}

int32_t fnTVDeletePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record) { return delete_pictures(record, record.pictures); });
}

int32_t fnTVDeleteStatePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record) { return delete_pictures(record, record.state_pictures); });
}

// Overlays are numbers from 1 to 15 that items can name; each is one of the pictures.
int32_t fnTVSetOverlayPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, int16_t overlay, int16_t picture) {
    const bool known = overlay >= 1 && overlay <= 15 && record.pictures.at(picture);
    if (known) record.tree().set_overlay(overlay, picture);
    return done(record.tree(), known);
  });
}

int32_t fnTVSetLevelPictures(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](TreeRecord& record, int16_t level, int16_t picture, int16_t selected, int16_t state, int16_t overlay) {
        const bool has_negative = std::min({picture, selected, state, overlay}) < 0;
        if (level < 1 || has_negative) return int16_t(-1);
        record.levels.resize(std::max(record.levels.size(), size_t(level)));
        record.levels[level - 1] = {picture, selected, int16_t(state & 15), int16_t(overlay & 15)};
        // The items that the level has already get the new pictures, too, in place of any of their own.
        const ui::Branches& branches = record.tree().branches();
        for (Item item = 1; item < branches.limit(); ++item) {
          if (branches.level(item) != level) continue;
          TreeView::Content content = record.tree().content(item);
          content.picture = 0;
          content.selected_picture = 0;
          content.state_picture = 0;
          content.overlay = 0;
          apply_level_pictures(record, branches.parent(item), content);
          record.tree().set_content(item, std::move(content));
        }
        return done(record.tree());
      });
}

// ---- Items

int32_t fnTVInsertItem(ObThis* s, uint32_t) {
  using Picture = std::optional<int16_t>;
  return method<int32_t>(s, [](TreeRecord& record, Item parent, Item after, OBDATA what, Picture picture) {
    return insert(record, parent, Where::after, after, what, picture);
  });
}

int32_t fnTVInsertItemFirst(ObThis* s, uint32_t) { return insert_at(s, Where::first); }
int32_t fnTVInsertItemLast(ObThis* s, uint32_t) { return insert_at(s, Where::last); }
int32_t fnTVInsertItemSort(ObThis* s, uint32_t) { return insert_at(s, Where::ascending); }

int32_t fnTVDeleteItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, Item item) { return done(record.tree(), record.remove(item)); });
}

int32_t fnTVGetItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](TreeRecord& record, Item item, RefPackage* variable) {
    if (!variable || !record.has(item)) return -1;
    const OBDATA* const place = referred_place(s, *variable);
    if (!place || !place->object) return -1;
    const KeptValue kept(s, place->object);
    item_to_object(record, item, place->object);
    return 1;
  });
}

// All of the item changes but its place in the tree.
int32_t fnTVSetItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](TreeRecord& record, Item item, OB_OBJECT_BASE* from) {
    if (!record.has(item) || !from) return int16_t(-1);
    Description description = description_from_object(s, from);
    record.tree().set_content(item, std::move(description.content));
    apply_rest(record, item, description);
    return done(record.tree());
  });
}

int32_t fnTVGetItemAtPointer(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](TreeView& tree) { return tree.item_at(pointer_in(tree)); });
}

int32_t fnTVFindItem(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](TreeRecord& record, OBDATA where, Item from) {
    if (from && !record.has(from)) return -1;
    const Item found = find(record.tree(), uint16_t(where.u), from);
    return found ? found : -1;
  });
}

int32_t fnTVEditLabel(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeView& tree, Item item) {
    if (tree.branches().has(item)) tree.focus();  // also when labels can't be edited
    return done(tree, tree.edit_label(item));
  });
}

int32_t fnTVSelectItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeView& tree, Item item) { return done(tree, tree.select(item)); });
}

int32_t fnTVSetDropHighlight(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeView& tree, Item item) { return done(tree, tree.set_drop_target(item)); });
}

int32_t fnTVSetFirstVisible(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeView& tree, Item item) { return done(tree, !item || tree.scroll_to_top(item)); });
}

// ---- Opening and sorting

int32_t fnTVExpandItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeView& tree, Item item) { return done(tree, tree.expand(item)); });
}

int32_t fnTVCollapseItem(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](TreeView& tree, Item item) { return done(tree, tree.collapse(item, /*may_refuse=*/false)); });
}

int32_t fnTVExpandAll(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, Item item) {
    const bool known = record.has(item);
    if (known) record.tree().expand_all(item);
    return done(record.tree(), known);
  });
}

int32_t fnTVSort(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, Item parent, Sort how) {
    const bool known = !parent || record.has(parent);
    if (known) record.sort(parent, how);
    return done(record.tree(), known);
  });
}

int32_t fnTVSortAll(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& record, Item branch, Sort how) {
    const bool known = !branch || record.has(branch);
    if (known) record.sort_all(branch, how);
    return done(record.tree(), known);
  });
}

}  // namespace kx
