// The functions of the class treeview, and the structure treeviewitem.
#include "features/windows/method.h"
#include "features/windows/tree/tree_record.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/treeview.h"
#include "runtime/typedef/ids/treeviewitem.h"

namespace kx {
namespace {

namespace f = ids::treeviewitem;
using ui::TreeView;
using Item = TreeView::Item;
using Sort = TreeRecord::Sort;
using Where = TreeView::Where;

// Ends a function that changes what is seen.
int16_t done(TreeView& tree, bool succeeded = true) {
  tree.update();
  return succeeded ? 1 : -1;
}

// ---- The structure

// All that a structure says of an item.
struct Description {
  TreeView::Content content;
  bool open = false;
  HeldValue data;
};

// A field that is null counts as 0.
Description FN_TreeViewItemFromObject(ObThis* s, OB_OBJECT_BASE* item) {
  const auto number = [item](uint16_t field) {
    const OBDATA value = ob_get_field(item, field);
    return value.is_null() ? int16_t(0) : int16_t(value.u);
  };
  return {{.label = std::u16string(ob_get_string_field(item, f::label)),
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
          number(f::expanded) != 0,
          HeldValue(s, ob_get_field(item, f::data))};
}

// Fills a structure from an item, with its handle and level.
void FN_TreeViewItemToObject(TreeRecord& r, Item item, OB_OBJECT_BASE* to) {
  const TreeView& tree = r.tree();
  const TreeView::Content& c = tree.content(item);
  const std::pair<uint16_t, bool> flags[] = {{f::hasfocus, c.focused || c.selected || item == tree.current()},
                                             {f::selected, c.selected},
                                             {f::bold, c.bold},
                                             {f::cuthighlighted, c.cut},
                                             {f::drophighlighted, c.drop_highlighted},
                                             {f::expanded, tree.branches().is_open(item)},
                                             {f::expandedonce, c.expanded_once},
                                             {f::children, c.has_children}};
  for (const auto& [field, on] : flags) ob_set_field(to, field, node_boolean(on));
  ob_set_long_field(to, f::itemhandle, item);
  ob_set_int_field(to, f::level, int16_t(tree.branches().level(item)));
  ob_set_string_field(to, f::label, c.label);
  ob_set_int_field(to, f::pictureindex, c.picture);
  ob_set_int_field(to, f::selectedpictureindex, c.selected_picture);
  ob_set_int_field(to, f::statepictureindex, c.state_picture);
  ob_set_int_field(to, f::overlaypictureindex, c.overlay);
  // Last, since the value that it replaces may have a destructor. A structure in it is copied on the way.
  const HeldValue copy(r.runtime, r.data(item));
  ob_set_field(to, f::data, copy.get());
}

// What a description says beyond the item's content.
void apply_rest(TreeRecord& r, Item item, Description& d) {
  r.tree().set_open(item, d.open);
  if (r.tree().content(item).drop_highlighted) r.tree().set_drop_target(item);
  r.set_data(item, std::move(d.data));
}

// ---- Inserting

// An item below that parent gets the pictures of its level, where it has none of its own.
void FN_TreeViewApplyLevelPictures(const TreeRecord& r, Item parent, TreeView::Content& c) {
  const size_t level = size_t(r.tree().branches().level(parent));
  if (level >= r.levels.size()) return;
  const TreeRecord::LevelPictures& usual = r.levels[level];
  if (!c.picture) c.picture = usual.picture;
  if (!c.selected_picture) c.selected_picture = usual.selected_picture;
  if (!c.state_picture) c.state_picture = uint8_t(usual.state_picture);
  if (!c.overlay) c.overlay = uint8_t(usual.overlay);
}

// `what` is a label, which a picture follows, or a structure.
int32_t insert(TreeRecord& r, Item parent, Where where, Item after, OBDATA what, std::optional<int16_t> picture) {
  TreeView& tree = r.tree();
  if (parent && !r.has(parent)) return -1;
  if (where == Where::after && !r.has(after)) return -1;
  if (!picture && !what.object) return -1;
  Description d;
  if (picture) {
    d.content.label = text_of(what);
    d.content.picture = std::max<int16_t>(*picture, 0);
    d.content.selected_picture = d.content.picture;
  } else {
    d = FN_TreeViewItemFromObject(r.runtime, what.object);
  }
  FN_TreeViewApplyLevelPictures(r, parent, d.content);

  // The parent counts for more than a neighbour from another branch.
  if (where == Where::after && tree.branches().parent(after) != parent) where = Where::last;
  // In a tree that sorts itself, a new item finds its own place. A script is asked when it is there.
  const Sort sort = Sort(r.number(ids::treeview::sorttype));
  if (sort == Sort::ascending || sort == Sort::descending) {
    r.sort(parent, sort);
    where = sort == Sort::ascending ? Where::ascending : Where::descending;
  }
  const Item item = tree.insert(parent, where, std::move(d.content), after);
  if (!item) return -1;
  apply_rest(r, item, d);
  if (sort == Sort::by_script) r.sort(parent, sort);
  tree.update();
  return item;
}

int32_t insert_at(ObThis* s, Where where) {
  return method<int32_t>(s, [where](TreeRecord& r, Item parent, OBDATA what, std::optional<int16_t> picture) {
    return insert(r, parent, where, TreeView::none, what, picture);
  });
}

// ---- Pictures

int16_t delete_picture(TreeRecord& r, PictureList& list, int32_t number) {
  if (!list.at(number)) return -1;
  list.pictures.erase(list.pictures.begin() + number - 1);
  r.show_pictures();
  return done(r.tree());
}

int16_t delete_pictures(TreeRecord& r, PictureList& list) {
  const bool had_pictures = !list.pictures.empty();
  list = {};
  if (!had_pictures) return -1;
  r.show_pictures();
  return done(r.tree());
}

// The item to which the script's way leads from that one. 0: there is none.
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
  return method<int16_t>(s, [](TreeRecord& r, Text name) { return r.add_picture(r.pictures, name); });
}

int32_t fnTVAddStatePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, Text name) { return r.add_picture(r.state_pictures, name); });
}

int32_t fnTVDeletePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, int16_t number) { return delete_picture(r, r.pictures, number); });
}

// Here 0 is the first picture, too.
int32_t fnTVDeleteStatePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, int16_t n) { return delete_picture(r, r.state_pictures, n ? n : 1); });
}

int32_t fnTVDeletePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r) { return delete_pictures(r, r.pictures); });
}

int32_t fnTVDeleteStatePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r) { return delete_pictures(r, r.state_pictures); });
}

// Overlays are numbers from 1 to 15 that items can name; each is one of the pictures.
int32_t fnTVSetOverlayPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, int16_t overlay, int16_t picture) {
    const bool known = overlay >= 1 && overlay <= 15 && r.pictures.at(picture);
    if (known) r.tree().set_overlay(overlay, picture);
    return done(r.tree(), known);
  });
}

int32_t fnTVSetLevelPictures(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](TreeRecord& r, int16_t level, int16_t picture, int16_t selected, int16_t state, int16_t overlay) {
        if (level < 1 || std::min({picture, selected, state, overlay}) < 0) return int16_t(-1);
        r.levels.resize(std::max(r.levels.size(), size_t(level)));
        r.levels[level - 1] = {picture, selected, int16_t(state & 15), int16_t(overlay & 15)};
        // The items that the level has already get the new pictures, too.
        const ui::Branches& branches = r.tree().branches();
        for (Item item = 1; item < branches.limit(); ++item) {
          if (branches.level(item) != level) continue;
          TreeView::Content c = r.tree().content(item);
          c.picture = 0;
          c.selected_picture = 0;
          c.state_picture = 0;
          c.overlay = 0;
          FN_TreeViewApplyLevelPictures(r, branches.parent(item), c);
          r.tree().set_content(item, std::move(c));
        }
        return done(r.tree());
      });
}

// ---- Items

int32_t fnTVInsertItem(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](TreeRecord& r, Item parent, Item after, OBDATA what, std::optional<int16_t> picture) {
    return insert(r, parent, Where::after, after, what, picture);
  });
}

int32_t fnTVInsertItemFirst(ObThis* s, uint32_t) { return insert_at(s, Where::first); }
int32_t fnTVInsertItemLast(ObThis* s, uint32_t) { return insert_at(s, Where::last); }
int32_t fnTVInsertItemSort(ObThis* s, uint32_t) { return insert_at(s, Where::ascending); }

int32_t fnTVDeleteItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, Item item) { return done(r.tree(), r.remove(item)); });
}

int32_t fnTVGetItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](TreeRecord& r, Item item, RefPackage* variable) {
    if (!variable || !r.has(item)) return -1;
    const OBDATA* const place = ot_ref_place(s, *variable);
    if (!place || !place->object) return -1;
    const KeptValue kept(s, place->object);
    FN_TreeViewItemToObject(r, item, place->object);
    return 1;
  });
}

// All of the item changes but its place in the tree.
int32_t fnTVSetItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](TreeRecord& r, Item item, OB_OBJECT_BASE* from) {
    if (!r.has(item) || !from) return int16_t(-1);
    Description d = FN_TreeViewItemFromObject(s, from);
    r.tree().set_content(item, std::move(d.content));
    apply_rest(r, item, d);
    return done(r.tree());
  });
}

int32_t fnTVGetItemAtPointer(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](TreeView& tree) { return tree.item_at(pointer_in(tree)); });
}

int32_t fnTVFindItem(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](TreeRecord& r, OBDATA where, Item from) {
    if (from && !r.has(from)) return -1;
    const Item found = find(r.tree(), uint16_t(where.u), from);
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
  return method<int16_t>(s, [](TreeView& tree, Item item) { return done(tree, tree.collapse(item, false)); });
}

int32_t fnTVExpandAll(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, Item item) {
    const bool known = r.has(item);
    if (known) r.tree().expand_all(item);
    return done(r.tree(), known);
  });
}

int32_t fnTVSort(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, Item parent, Sort how) {
    const bool known = !parent || r.has(parent);
    if (known) r.sort(parent, how);
    return done(r.tree(), known);
  });
}

int32_t fnTVSortAll(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](TreeRecord& r, Item branch, Sort how) {
    const bool known = !branch || r.has(branch);
    if (known) r.sort_all(branch, how);
    return done(r.tree(), known);
  });
}

}  // namespace kx
