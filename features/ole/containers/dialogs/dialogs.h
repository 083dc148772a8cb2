// What people are asked about components. Without a display everything counts as cancelled. KXOLEIP is what a control
// has in it (control.h).
#pragma once
#include "features/ole/containers/control.h"
#include "features/ole/containers/icon.h"
#include "platform/com/embedding/embedding.h"

namespace kx::ole {

struct PasteChoice {
  bool link = false;     // to where the data comes from, in place of a copy
  bool as_icon = false;  // the control shows an icon, not the contents
};
// `whole` offers to make a component of its own of the data, `link` a link to where they come from. Nothing: the person
// has cancelled.
std::optional<PasteChoice> ask_how_to_paste(IDataObject*, bool whole, bool link);

// What to put into a control: a new component of a class, or a file.
struct Insertion {
  CLSID id{};                // the class, unless there is a file
  std::u16string file;       // empty: a new component
  bool link = false;         // to the file, in place of a copy
  std::optional<Icon> icon;  // shown in place of the component
};
std::optional<Insertion> ask_what_to_insert(ObThis*);
int16_t InsertObject(KXOLEIP&);  // asks what, and puts it in. 0; 1: cancelled; negative: a failure
std::optional<Icon> ask_for_icon(ObThis*, const Icon& now);  // nothing: cancelled

void UpdateLinksDialog(KXOLEIP&);  // for a link; nothing for anything else

// Classes and their members, as a tree. Answers the text by which a script names what was chosen; empty: nothing.
std::u16string browse_classes(const CLSID* only = nullptr);
int32_t KXOLE_BrowseControlSheet(const CLSID&);  // one class on three pages; 0, or a code of KXROI_ErrorText

// The pages, which are components themselves, in one sheet. False: none of them could be shown.
bool KXPropertySheet(ObThis*, std::u16string_view title, IUnknown* object, std::span<const CLSID> pages);

}  // namespace kx::ole
