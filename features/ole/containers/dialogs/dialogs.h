// What people are asked about components. Without a display everything counts as cancelled.
#pragma once
#include "features/ole/containers/control.h"
#include "features/ole/containers/icon.h"
#include "platform/com/embedding/embedding.h"

namespace kx::ole {

struct PasteChoice {
  bool link = false;
  bool as_icon = false;
};
// `whole` and `link` say what can be made of the data.
std::optional<PasteChoice> ask_how_to_paste(IDataObject*, bool whole, bool link);

// What to put into a control: a class, or a file.
struct Insertion {
  CLSID id{};
  std::u16string file;  // empty: a new component of the class
  bool link = false;
  std::optional<Icon> icon;  // shown in place of the component
};
std::optional<Insertion> ask_what_to_insert(ObThis*);
int16_t InsertObject(KXOLEIP&);  // asks, and does it: 0, 1 cancelled, or a failure
std::optional<Icon> ask_for_icon(ObThis*, const Icon& now);

void UpdateLinksDialog(KXOLEIP&);  // for a link; nothing for anything else

// Classes and their members, as a tree. Answers the text by which a script names what was chosen; empty: nothing.
std::u16string browse_classes(const CLSID* only = nullptr);
int32_t KXOLE_BrowseControlSheet(const CLSID&);  // one class on three pages; 0, or -4150 to -4152

// The pages, which are components themselves, in one sheet. False: none of them could be shown.
bool KXPropertySheet(ObThis*, std::u16string_view title, IUnknown* object, std::span<const CLSID> pages);

}  // namespace kx::ole
