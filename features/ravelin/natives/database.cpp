// Natives that connect a store, fill it from the database and write it back.
#include "features/ravelin/natives/call.h"
#include "features/ravelin/sql/link.h"
#include "platform/text/errors.h"
#include "runtime/classes/info.h"
#include "runtime/typedef/ids/transaction.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace ravelin;

namespace {

// The kind of a type. Only values of one kind can be together in an array: numbers of all types are of one kind, with
// booleans and enumerated values, and texts and characters of another. The type of an enumerated value is the number of
// its enumeration, which lies among the numbers of classes.
uint16_t kind_of_argument(uint16_t type) {
  if (is_numeric(type) || type == type_boolean || type >= first_class_type) return type_double;
  if (type == type_character) return type_string;
  return type;
}

// A retrieval argument from a script's value. Nothing for an object, and for an array whose items are of several kinds.
std::optional<Argument> argument_from(const OBDATA& node) {
  Argument argument{.values = {}, .array = node.is_array()};
  uint16_t kind = type_void;  // no item has told it yet
  std::u16string buffer;
  uint32_t count = 1;
  if (node.is_array()) {
    const bool has_items = node.array && !node.is_null();
    count = has_items ? node.array->count : 0;
  }
  for (uint32_t i = 0; i < count; ++i) {
    const OBDATA& item = node.is_array() ? *node.array->at(i) : node;
    if (item.is_array() || item.is_object()) return {};
    if (item.type != type_any) {  // a null without a type fits everywhere
      if (kind != type_void && kind != kind_of_argument(item.type)) return {};
      kind = kind_of_argument(item.type);
    }
    argument.values.emplace_back(value_of(item, buffer));  // copies the text, so `buffer` can be used again
  }
  return argument;
}

// Whether the value is an object that has a store: a data store, control or child.
bool is_presentation(ObThis* s, const OBDATA& node) {
  if (!node.is_object() || !node.object) return false;
  const uint16_t type = ob_get_obinst_system_class(s, node.object);
  return type == ids::type::datastore || type == ids::type::ravelin || type == ids::type::ravelinchild;
}

OB_OBJECT_BASE* transaction_argument(Call& call) {
  OB_OBJECT_BASE* const transaction = call.object();
  if (!transaction) rt_error(call.session, err_null_object);
  return transaction;
}

}  // namespace

// ---- Connections

// The store uses the connection of the transaction object, which the script opens, commits and closes.
int32_t fnSetTransObject(ObThis* s, uint32_t count) {
  Call call(s, count);
  OB_OBJECT_BASE* const transaction = transaction_argument(call);
  const std::shared_ptr<Link> link = Link::borrow(s, transaction);  // null without a transaction that is connected
  if (!call.ready()) return call.status(false);
  if (!link) return call.status(call->fail(u"the transaction object isn't connected"));
  call->use_link(link);
  return call.status(true);
}

// The store makes a connection of its own, with the settings of the transaction object.
int32_t fnSetTrans(ObThis* s, uint32_t count) {
  Call call(s, count);
  OB_OBJECT_BASE* const transaction = transaction_argument(call);
  if (!call.ready() || !transaction) return call.status(false);
  call->use_link(std::make_shared<Link>(settings_of_transaction(transaction)));
  return call.status(true);
}

int32_t fnResetTransObject(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (call.ready()) call->link = nullptr;
  return call.status(call.ready());
}

// Copies the settings of the store's connection into the transaction object.
int32_t fnGetTrans(ObThis* s, uint32_t count) {
  namespace f = ids::transaction;  // the numbers of its fields
  Call call(s, count);
  OB_OBJECT_BASE* const transaction = transaction_argument(call);
  if (!call.ready() || !transaction) return call.status(false);
  const db::Settings settings = call->link ? call->link->settings() : db::Settings();
  const std::pair<uint16_t, Text> fields[] = {{f::dbms, settings.dbms},         {f::logid, settings.logid},
                                              {f::logpass, settings.logpass},   {f::servername, settings.servername},
                                              {f::database, settings.database}, {f::userid, settings.userid},
                                              {f::dbpass, settings.dbpass},     {f::dbparm, settings.dbparm}};
  for (const auto& [field, text] : fields) set_string_field(transaction, field, text);
  return call.status(true);
}

// (statement, head, ref error), called for a transaction object: answers a definition for the rows of a SELECT.
int32_t fnzqSyntaxFromSQL(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Text statement = arguments.text();
  const Text head = arguments.text();
  RefPackage* const reason = arguments.place();
  if (arguments.null) return arguments.answer_text({});
  db::Connection* const connection = connection_of_transaction(s, ot_get_curr_obinst_expr(s));
  std::u16string error;
  std::u16string text;
  if (connection) text = syntax_from_sql(s, *connection, statement, head, error);
  else error = message_text(err_no_transaction);
  ot_assign_ref_string(s, reason, error);
  return arguments.answer_text(text);
}

// ---- Statements

// If the first argument is a data store, control or child, that is filled in place of the object. All other arguments
// go into the statement.
int32_t fnRetrieve(ObThis* s, uint32_t count) {
  Call call(s, count);
  StorePtr store = call.store;
  std::vector<Argument> arguments;
  for (uint32_t i = 0; i < count; ++i) {
    const OBDATA node = call.any();
    call.null = false;  // null is a value like others
    if (i == 0 && is_presentation(s, node)) {
      store = FN_ZQGetEngineObject(s, node.object);
    } else if (std::optional<Argument> argument = argument_from(node)) {
      arguments.push_back(std::move(*argument));
    } else if (store) {
      store->fail(u"argument %d is an object, or an array of several kinds", i + 1);
      return call.long_result(-1);
    }
  }
  if (!store) return call.long_result(-1);
  return call.long_result(store->retrieve(std::move(arguments)));
}

int32_t fnDBCancel(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (call.ready()) call->sql.cancelled = true;
  return call.status(call.ready());
}

// (accept, reset), both true if they are left out: whether text that somebody is typing is taken over first, and
// whether the rows count as unchanged afterwards. Without a store there is nothing to write, which is a success.
int32_t fnUpdate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const bool accept = !call.more() || call.boolean();
  const bool reset = !call.more() || call.boolean();
  return call.status(!call.ready() || call->update(accept, reset));
}

int32_t fnReselectRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  return call.status(call.ready() && call->reselect_row(row));
}

int32_t fnzqGetSQLPreview(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.answer_text(call.ready() ? Text(call->sql.preview) : Text());
}

int32_t fnzqSetSQLPreview(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text statement = call.text();
  if (!call.ready()) return call.status(false);
  if (!call->sql.previewing) return call.status(call->fail(u"no statement is being previewed"));
  call->sql.preview = statement;
  return call.status(true);
}

// ---- The last failure

int32_t fnDBErrorCode(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.long_result(call.ready() ? call->sql.code : 0);
}

int32_t fnDBErrorMessage(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.answer_text(call.ready() ? Text(call->sql.message) : Text());
}

int32_t fnzqGetUpdateStatus(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const row = call.place();
  RefPackage* const buffer = call.place();
  if (!call.ready() || !call->sql.row) return call.status(false);
  ot_assign_ref_long(s, row, call->sql.row);
  ot_assign_ref_any(s, buffer, node_enumerated(uint16_t(call->sql.buffer), ids::type::zqbuffer, s->typedef_group_id));
  return call.status(true);
}

}  // namespace kx
