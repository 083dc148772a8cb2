// Natives for what stores exchange with others. A state is a whole store in a blob, and changes are what has happened
// to its rows, for another store. Result sets go to the callers of components, and forms to browsers.
#include "features/ravelin/files/files.h"
#include "features/ravelin/natives/call.h"
#include "features/ravelin/state/state.h"
#include "runtime/model/rights.h"

namespace kx {

using namespace ravelin;

// Arguments by reference are read in two ways: with call.variable(), a variable that holds null is a null argument, for
// which nothing is done; with call.place() its value doesn't matter.

namespace {

constexpr int32_t no_text_form = -5;  // answered for null, and for a text that isn't the text form of a blob

// Gives the blob to the variable. A variable for texts gets it in a form that is text.
void hand_out(ObThis* s, RefPackage* variable, const Bytes& bytes) {
  if (!variable || bytes.empty()) return;
  if (variable->type == type_blob) ot_assign_ref_blob(s, variable, bytes);
  if (variable->type == type_string) ot_assign_ref_string(s, variable, FN_ZQBlobToText(bytes));
}

// The bytes of a blob, or of its text form. Nothing for any other text.
std::optional<Bytes> bytes_in(const OBDATA& node) {
  if (node.type == type_string) return FN_ZQDecodeTextBlob(text_of(node));
  if (node.type != type_blob) return Bytes();
  const db::Bytes bytes = bytes_of(node);
  return Bytes(bytes.begin(), bytes.end());
}

// Hands the rows to the caller of the component whose script is running.
int32_t send_result_set(Call& call, Buffer buffer) {
  if (!call.ready()) return call.status(false);
  const auto rows = result_set_from(*call.store, buffer);
  if (!rows) return call.status(false);
  const bool is_taken = return_result_set(call.session, rows);
  if (!is_taken) call->fail(u"no caller waits for a result set");
  return call.status(is_taken);
}

}  // namespace

// ---- States and changes

int32_t fnzqGetFullState(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const variable = call.variable();
  Bytes bytes;
  int32_t rows = -1;
  if (call.ready()) rows = get_full_state(*call.store, bytes);
  hand_out(s, variable, bytes);
  return call.long_result(rows);
}

int32_t fnSetFullState(ObThis* s, uint32_t count) {
  Call call(s, count);
  const std::optional<Bytes> bytes = bytes_in(call.any());
  if (call.null || !bytes) return call.integer_result(no_text_form);
  std::u16string error;
  const StorePtr store = store_from_state(s, *bytes, error);
  return call.status(call.install(store, error));
}

// (ref changes [, cookie])
int32_t fnzqGetChanges(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const variable = call.variable();
  db::Bytes cookie;
  if (call.more()) cookie = call.blob();
  Bytes bytes;
  int32_t rows = -1;
  if (call.ready()) rows = get_changes(*call.store, cookie, bytes);
  hand_out(s, variable, bytes);
  return call.long_result(rows);
}

int32_t fnSetChanges(ObThis* s, uint32_t count) {
  Call call(s, count);
  const std::optional<Bytes> bytes = bytes_in(call.any());
  if (call.null || !bytes) return call.integer_result(no_text_form);
  constexpr uint16_t skipconflicts = 1;  // of zqconflictresolution
  const bool skip_conflicts = call.more() && call.choice() == skipconflicts;
  call.null = false;  // null stands for the usual way, which is to refuse all changes
  if (!call.ready()) return call.integer_result(-1);
  return call.integer_result(set_changes(*call.store, *bytes, skip_conflicts));
}

// (ref cookie): for GetChanges of another store.
int32_t ZQ_GetStateStatus(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const variable = call.place();
  if (call.ready()) hand_out(s, variable, get_cookie(*call.store));
  return call.status(call.ready());
}

// ---- Result sets

// ([buffer]): the caller of the component gets the result set.
int32_t fnGenerateResultSet(ObThis* s, uint32_t count) {
  Call call(s, count);
  return send_result_set(call, call.more() ? call.buffer() : Buffer::primary);
}

// (ref variable [, buffer]): the variable gets the result set. With (buffer) alone it goes to the caller.
int32_t fnGenerateResultSet_RS(ObThis* s, uint32_t count) {
  const OBDATA& first = *s->call.arguments.nodes;
  if (!first.is_reference()) return fnGenerateResultSet(s, count);
  Call call(s, count);
  RefPackage* const variable = call.place();
  Buffer buffer = Buffer::primary;
  if (call.more()) buffer = call.buffer();
  if (!call.ready()) return call.status(false);
  const auto rows = result_set_from(*call.store, buffer);
  if (!rows) return call.status(false);
  OB_OBJECT_BASE* const object = create_result_set(s, rows);
  if (object) ot_assign_ref_obinst(s, variable, object);
  return call.status(object);
}

// (result set): the object gets a definition and rows made from it.
int32_t fnCreateZQFromRS(ObThis* s, uint32_t count) {
  Call call(s, count);
  const auto rows = result_set_of(s, call.object());
  if (call.null) return call.status(false);
  std::u16string error = u"the result set has no rows behind it";
  StorePtr store;
  if (rows) store = store_from_result_set(s, *rows, error);
  return call.status(call.install(store, error));
}

// ---- Forms

// (ref form, ref style, action [, first row, last row, first column, last column [, buffer]])
int32_t ZQ_GenerateHTMLForm(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const form_place = call.place();
  RefPackage* const style_place = call.place();
  const Text action = call.text();
  FormRange range;
  // Rows are longs, and columns integers. Braces read the arguments in their order.
  if (call.more()) range = {call.whole(), call.whole(), call.integer(), call.integer()};
  if (call.more()) range.buffer = call.buffer();
  std::u16string form;
  std::u16string style;
  if (!call.ready() || !write_html_form(*call.store, action, range, form, style)) return call.status(false);
  ot_assign_ref_string(s, form_place, form);
  ot_assign_ref_string(s, style_place, style);
  return call.status(true);
}

// (action, posted form): puts what came back from a web page into the store, then does what a button would do.
int32_t fnzqSetHTMLAction(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text word = call.text();  // "update" or the like, as in a button's attribute `runs`; "" for none
  const Text posted = call.text();
  if (!call.ready()) return call.status(false);
  std::optional<int> number = int(Action::none);
  if (!word.empty()) number = word_number(find_attribute(Kind::button, u"runs")->words, word);
  if (!number) return call.status(call->fail(u"there is no action '%s'", word));
  const auto action = Action(*number);
  const bool needs_rights = action == Action::retrieve || action == Action::update || action == Action::print;
  if (needs_rights && refused_when_secured(s, u"SetHTMLAction", no_databases)) return 0;  // that has raised an error
  if (!apply_posted(*call.store, posted)) return call.status(false);
  const Bookmark row = call->bookmark(call->current_row());  // the event's script may fetch the rows anew
  const bool is_refused = call->raise(kxm_zqnhtmlcontextapplied, {node_string(s, word)}) != 0;  // by its script
  if (is_refused) return call.status(false);
  return call.integer_result(call->run_action(action, row));
}

}  // namespace kx
