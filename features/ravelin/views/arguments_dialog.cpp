// The arguments stand in a small grid, with a row for each. The grid belongs to no script object.
#include "features/ravelin/views/arguments_dialog.h"

#include "features/ravelin/views/control/viewer.h"
#include "platform/format/format.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"

namespace kx::ravelin {
namespace {

constexpr Text definition_text =
    u"ravelin(grid.columnmove=no) SOURCE(COLUMN(name=name label=Argument width=120 taborder=0) "
    u"COLUMN(name=kind label=Type width=110 taborder=0) COLUMN(name=value label=Value width=200))";
constexpr int name_column = 1;
constexpr int type_column = 2;
constexpr int value_column = 3;

// Tells the person of the first value that doesn't fit, and goes to its row.
bool values_fit(Viewer& viewer, Store& store, const std::vector<AskedArgument>& arguments) {
  if (!store.accept_text()) return false;
  for (int32_t row = 1; const AskedArgument& argument : arguments) {
    if (!argument.valid(store.shown(row, value_column))) {
      viewer.complain(u"The value of " + argument.name + u" isn't a valid " + argument.type + u".");
      viewer.scroll(Scroll::to_row, row);
      if (const ui::Ref<ui::Edit> edit = viewer.editor()) edit->select_all();
      return false;
    }
    ++row;
  }
  return true;
}

}  // namespace

// The grid's store and its viewer live as long as the dialog.
extern "C" bool kx_ravelin_ask_for_arguments(ObThis* s, std::vector<AskedArgument>& arguments) {
  const auto store = std::make_shared<Store>(s, Definition::read(s, definition_text));
  for (const AskedArgument& argument : arguments) {
    const int32_t row = store->insert_row(/*before=*/0);
    store->set_item(row, name_column, Text(argument.name));
    store->set_item(row, type_column, Text(argument.type));
  }
  const auto viewer = std::make_shared<Viewer>();
  store->child_view = viewer;  // where every store without a script object has its view
  viewer->replaced(store);
  viewer->set_border(ui::Border::lowered);
  viewer->set_vscrollbar(true);

  // The grid has room for 3 to 12 rows. If there are more, it can be scrolled.
  const Layout layout(s, store->hold_definition());
  const int32_t rows = store->row_count();
  const int32_t shown = std::clamp(rows, 3, 12);
  const int32_t bar = rows > shown ? ui::Scroller::thickness : 0;
  constexpr int32_t border = 4;  // pixels, of both sides together
  const auto dialog = std::make_shared<ui::Dialog>(u"Specify Retrieval Arguments");
  dialog->add_row({}, viewer,
                  {layout.width + border + bar, layout.header.height + shown * layout.detail.height + border});
  dialog->may_finish = [&](int32_t) { return values_fit(*viewer, *store, arguments); };
  const auto watcher = ui::desktop().watch_input([&](ui::Widget& target, const Message& m) {
    if (m.message != WM_KEYDOWN || !viewer->contains(target)) return false;
    // All values stand in a column of texts, so the editor can't know that one is a number.
    if (const ui::Ref<ui::Edit> edit = viewer->editor(); edit && arguments[store->current_row() - 1].is_number)
      edit->point = display_settings().decimal_separator[0];
    // The tab key goes through the rows first. After the last row, the dialog handles it and goes on to the buttons.
    if (m.wparam != ui::key_tab) return false;
    const int32_t next = store->current_row() + (ui::desktop().modifiers().shift ? -1 : 1);
    if (!store->row_id(next)) return false;
    viewer->scroll(Scroll::to_row, next);
    return true;
  });
  const bool accepted = dialog->run({u"OK", u"Cancel"}) == 0;
  for (int32_t row = 1; AskedArgument & argument : arguments) {
    argument.text = store->shown(row, value_column);
    ++row;
  }
  store->detach();
  viewer->replaced(nullptr);
  return accepted;
}

}  // namespace kx::ravelin
