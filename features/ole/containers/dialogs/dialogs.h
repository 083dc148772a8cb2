// What people are asked about components. Without a display everything counts as cancelled.
#pragma once
#include "features/ole/containers/control.h"
#include "features/ole/containers/icon.h"
#include "platform/com/embedding/embedding.h"

namespace kx::ole {

struct PasteChoice {
  bool link = false;     // to where the data comes from, in place of a copy
  bool as_icon = false;  // the control shows an icon, not the contents
};
// With `whole`, the dialog offers to make a component of the data; with `link`, it offers a link to where the data
// comes from. Answers nothing when the person has cancelled.
std::optional<PasteChoice> ask_how_to_paste(IDataObject*, bool whole, bool link);

// What to put into a control: a new component of a class, or a file.
struct Insertion {
  CLSID id{};                // the class, unless there is a file
  std::u16string file;       // empty: a new component
  bool link = false;         // to the file, in place of a copy
  std::optional<Icon> icon;  // shown in place of the component
};
std::optional<Insertion> ask_what_to_insert(ObThis*);
int16_t InsertObject(KXOLEIP&);  // asks what to insert, and does it. 0: done; 1: cancelled; negative: a failure
std::optional<Icon> ask_for_icon(ObThis*, const Icon& now);  // nothing: cancelled

void UpdateLinksDialog(KXOLEIP&);  // does nothing unless the component is a link

// Shows classes and their members in a tree. Answers the text by which a script names the item that was selected last;
// empty: there was none.
std::u16string browse_classes(const CLSID* only = nullptr);
int32_t KXOLE_BrowseControlSheet(const CLSID&);  // one class on three pages; 0, or a code of KXROI_ErrorText

// Shows the property pages, which are components themselves, in one sheet. False: none of them could be shown.
bool KXPropertySheet(ObThis*, std::u16string_view title, IUnknown* object, std::span<const CLSID> pages);

}  // namespace kx::ole
