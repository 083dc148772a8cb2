// Natives for the window that shows a store, and for its pages.
#include "features/ravelin/natives/call.h"

namespace kx {

using namespace ravelin;

namespace {

// The window that shows the store. Without one it is null, and the store gets the reason as its error.
std::shared_ptr<View> view_of(Call& call) {
  // A call that isn't ready ends here, so the missing window is reported only for one that is.
  // Callers need no ready() of their own: null covers both cases.
  if (!call.ready()) return nullptr;
  std::shared_ptr<View> view = call->view();
  if (!view) call->fail(u"there is no window");
  return view;
}

// Shared by the four natives that scroll by a row or a page. They take no arguments, so the count
// from the script is dropped and 0 passed on. A call that isn't ready gives -1.
int32_t scroll(ObThis* s, Scroll how) {
  Call call(s, /*count=*/0);
  if (!call.ready()) return call.long_result(-1);
  return call.long_result(call->scroll(how, /*row=*/0));
}

int32_t text_from_view(ObThis* s, std::u16string (View::*ask)()) {
  Call call(s, /*count=*/0);
  // Holding the shared pointer keeps the window alive while `ask` runs. Without a window the
  // answer is an empty text, and view_of() has set the error.
  const auto view = view_of(call);
  return call.answer_text(view ? (*view.*ask)() : u"");
}

}  // namespace

// ---- The window

int32_t fnScrollNextRow(ObThis* s, uint32_t) { return scroll(s, Scroll::next_row); }
int32_t fnScrollPriorRow(ObThis* s, uint32_t) { return scroll(s, Scroll::prior_row); }
int32_t fnScrollNextPage(ObThis* s, uint32_t) { return scroll(s, Scroll::next_page); }
int32_t fnScrollPriorPage(ObThis* s, uint32_t) { return scroll(s, Scroll::prior_page); }

int32_t fnScrollToRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  if (!call.ready()) return call.integer_result(-1);
  return call.integer_result(call->scroll(Scroll::to_row, row));
}

// Without a window nothing has been clicked.
int32_t fnGetClickedRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.ready()) return call.long_result(-1);
  // This asks for the view directly and not through view_of(), because a missing window is no
  // error here: it gives 0, while -1 means that the call wasn't ready.
  const std::shared_ptr<View> view = call->view();
  return call.long_result(view ? view->clicked_row() : 0);
}

int32_t fnGetClickedColumn(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.ready()) return call.integer_result(-1);
  const std::shared_ptr<View> view = call->view();
  return call.integer_result(view ? view->clicked_column() : 0);
}

int32_t fnzqGetBandAtPointer(ObThis* s, uint32_t) { return text_from_view(s, &View::band_at_pointer); }
int32_t fnzqGetObjectAtPointer(ObThis* s, uint32_t) { return text_from_view(s, &View::object_at_pointer); }

int32_t fnSetRowFocusIndicator(ObThis* s, uint32_t count) {
  Call call(s, count);
  const OBDATA indicator = call.any();  // a value of rowfocusind, or a picture control
  // Both stay empty when the script leaves them out, so that set_indicator() can tell an omitted
  // position from 0. A y can only follow an x.
  std::optional<int> x;
  std::optional<int> y;
  if (call.more()) x = call.integer();
  if (call.more()) y = call.integer();
  const auto view = view_of(call);
  return call.status(view && view->set_indicator(indicator, x, y));
}

int32_t fnzqCrosstabDialog(ObThis* s, uint32_t count) {
  Call call(s, count);
  const auto view = view_of(call);
  return call.status(view && view->crosstab_dialog());
}

int32_t fnzqOleActivate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const int column = call.column();
  const int verb = call.integer();
  const auto view = view_of(call);
  if (!view) return call.status(false);
  const auto holds_ole = [](const Field& field) { return field.block->choice<Editor>(u"editor") == Editor::ole; };
  // Scripts count columns from 1 and the definition counts fields from 0, so column 3 is field(2).
  // The row and column must be checked before field() is called below, which the order of the ||
  // ensures.
  const bool is_item = call->row_id(row) && call->has_column(column);
  if (!is_item || !holds_ole(call->definition().field(column - 1)))
    return call.status(call->fail(u"this item holds no OLE object"));
  return call.status(view->activate_ole(row, column, verb));
}

// ---- Pages

// ([cancel dialog, print dialog]). The script of a server component has nobody who could answer a dialog.
int32_t fnzqPrint(ObThis* s, uint32_t count) {
  Call call(s, count);
  // Arguments are taken in order, so these two lines can't be swapped. Without arguments the
  // cancel dialog is on and the print dialog off; (false, true) turns that round.
  const bool cancel_dialog = !call.more() || call.boolean();
  const bool print_dialog = call.more() && call.boolean();
  if (!call.ready()) return call.status(false);
  Pages* const pages = call->pages_or_error();
  if (!pages) return call.status(false);
  const bool has_user = !s->server_component;
  // In a server component both become false, whatever the script asked for.
  return call.status(pages->print(cancel_dialog && has_user, print_dialog && has_user));
}

int32_t fnzqPrintCancel(ObThis* s, uint32_t count) {
  Call call(s, count);
  // ready() has to come first, as the store is used right after it. Having no pages just gives a
  // failed status here, without the pages_or_error() that printing uses.
  if (!call.ready() || !call->pages()) return call.status(false);
  return call.status(call->pages()->cancel_printing());
}

}  // namespace kx
