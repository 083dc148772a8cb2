// The connections of stores, and the events around each statement.
#include "features/ravelin/sql/link.h"

#include "platform/db/driver.h"
#include "platform/text/errors.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx::ravelin {

std::shared_ptr<Link> Link::borrow(ObThis* s, OB_OBJECT_BASE* transaction) {
  const auto link = std::make_shared<Link>(db::Settings());
  link->connection_ = lend_connection(s, transaction, link);
  if (!link->connection_) return nullptr;
  link->borrowed_ = true;
  link->settings_ = link->connection_->settings();
  return link;
}

db::Connection* Link::connection(db::Outcome& failure) {
  if (connection_) return connection_;
  if (borrowed_) {
    const Text reason = message_text(err_no_transaction);
    failure = {.status = db::Outcome::failed, .code = db::code_closed, .message = std::u16string(reason)};
    return nullptr;
  }
  own_ = db::connect(settings_, failure);
  connection_ = own_.get();
  return connection_;
}

// Results are part of a connection, and must end before it does.
std::shared_ptr<db::StatementPtr> Link::new_result() {
  std::erase_if(results_, [](const auto& result) { return result.expired(); });
  const auto result = std::make_shared<db::StatementPtr>();
  results_.push_back(result);
  return result;
}

void Link::connection_ends() {
  for (const auto& known : std::exchange(results_, {})) {
    if (const auto result = known.lock()) result->reset();
  }
  connection_ = nullptr;
  own_ = nullptr;
  names_of_.clear();
}

std::shared_ptr<const bool> Link::end_of_transaction(bool was_writing) {
  if (!connection_ || !connection_->in_transaction()) return nullptr;
  return was_writing || connection_->has_changes() ? connection_->end_of_transaction() : nullptr;
}

// A failure may mean that the table was changed or the connection lost, so both are looked at anew.
void Link::failed() {
  names_of_.clear();
  if (own_ && !own_->alive()) connection_ends();
}

// The names are remembered as long as the definition names the same table and columns. The catalog knows in which
// letter case names are stored. A name that it doesn't know is written as the server would store a name from a
// statement.
const SqlNames& Link::names(db::Connection& connection, const Definition& definition) {
  const Text table = definition.part(Kind::source).text(u"name");
  std::vector<std::u16string> origins;
  std::u16string all(table);
  for (const Field& column : definition.columns()) {
    origins.push_back(definition.effective_text(*column.block, u"origin"));
    all.append(1, u'\0').append(origins.back());
  }
  if (all == names_of_) return names_;

  // The table, which may be named with its owner.
  const size_t dot = table.rfind(u'.');
  std::u16string name(table.substr(dot + 1));  // without a point, npos + 1 is 0
  std::u16string owner(table.substr(0, dot == Text::npos ? 0 : dot));
  std::optional<db::TableName> found = connection.find_table({name, owner});
  if (found && !owner.empty() && !same_name(found->owner, owner)) found.reset();  // it is another owner's
  if (!found && !owner.empty()) {
    found = connection.find_table({std::u16string(table)});
    if (found) owner.clear();  // the point is a part of the table's own name
  }
  std::vector<db::Column> stored;
  if (found) connection.table_columns(*found, stored);
  names_ = {.table = connection.quote_name(found ? found->name : connection.stored_name(name))};
  if (!owner.empty()) {
    const std::u16string stored_owner = found ? found->owner : connection.stored_name(owner);
    names_.table.insert(0, connection.quote_name(stored_owner) + u".");
  }

  // The columns: by the same name, or else by one that differs in letter case.
  for (const std::u16string& origin : origins) {
    auto column = std::ranges::find(stored, origin, &db::Column::name);
    if (column == stored.end())
      column = std::ranges::find_if(stored, [&](auto& known) { return same_name(known.name, origin); });
    const db::Column known = column == stored.end() ? db::Column{.name = connection.stored_name(origin)} : *column;
    const std::u16string& quoted_name = names_.columns.emplace_back(connection.quote_name(known.name));
    names_.text_conditions.push_back(connection.text_condition(quoted_name, known));
    names_.spellings.push_back(connection.spelling(quoted_name));
    names_.stored.push_back(known);
  }
  if (found) {
    names_.rewrites_rows = connection.rewrites_rows(*found);
    names_.writing = connection.writing(*found);
    if (names_.writing.update.needed) names_.row_id = connection.row_id(*found);
  }
  names_of_ = std::move(all);
  return names_;
}

std::vector<NamedMarker> find_named_markers(db::Connection& connection, Text statement) {
  std::vector<NamedMarker> markers;
  db::Tokens tokens(statement, connection.syntax(statement));
  db::Token before;
  db::Token token;
  while (tokens.next(token)) {
    const bool is_marked = before.text == u":" && before.at + 1 == token.at && is_name(token.text);
    const bool is_cast = is_marked && before.at && statement[before.at - 1] == u':';  // value::type
    if (is_marked && !is_cast) markers.push_back({before.at, token.text});
    before = token;
  }
  return markers;
}

// ---- Operations

Operation::Operation(Store& store, Request request)
    : store_(store), request_(request), definition_(store.hold_definition()), rows_(store.hold_rows()),
      link_(store.link) {
  store.sql = {};
}

db::Connection* Operation::connect() {
  db::Outcome failure;
  db::Connection* const connection = link_->connection(failure);
  if (!connection) report(failure);
  return connection;
}

bool Operation::preview(StatementKind kind) {
  SqlStatus& sql = store_.sql;
  sql.preview = text_;
  replaced_ = false;
  if (!store_.has_script(kxm_zqnsql)) return true;
  ObThis* const s = store_.session;
  const auto enumerated = [&](auto number, uint16_t type) {
    return node_enumerated(uint16_t(number), type, s->typedef_group_id);
  };
  sql.previewing = true;
  sql.buffer = buffer_;
  sql.row = row_;
  const int32_t answer = store_.raise(
      kxm_zqnsql, {enumerated(request_, ids::type::sqlpreviewfunction), enumerated(kind, ids::type::sqlpreviewtype),
                   node_string(s, text_), enumerated(buffer_, ids::type::zqbuffer), node_long(row_)});
  sql.previewing = false;
  sql.buffer = Buffer::primary;
  sql.row = 0;
  if (answer) return store_.fail(u"a script has refused the statement");
  if (sql.preview == text_) return true;

  // A statement of the script's may have fewer markers than there are values.
  text_ = sql.preview;
  replaced_ = true;
  db::Connection* const connection = connect();
  if (connection) values_.resize(std::min(values_.size(), connection->markers(text_).size()));
  return connection;
}

bool Operation::execute(db::StatementPtr* result) {
  db::Connection* const connection = connect();
  if (!connection) return false;
  bound_.assign(values_.begin(), values_.end());
  // Only the values of a retrieval may be written into the text. An update always has parameters, since some columns
  // take a number only as a parameter.
  const bool writes_values = request_ == Request::retrieve && !connection->capabilities().binds;
  std::u16string written;
  if (writes_values) written = connection->with_literals(text_, bound_);
  const db::Outcome& outcome = connection->execute(writes_values ? written : text_, bound_, result);
  rows_affected_ = outcome.rows;
  if (outcome.status >= 0) return true;
  // Some servers refuse by themselves to write over what somebody else has changed meanwhile.
  const auto* const guard = dynamic_cast<const db::GuardingServer*>(connection);
  const bool overtaken = request_ == Request::update && guard && guard->was_overtaken();
  if (overtaken) return report(code_conflict, conflict_text);
  return report(outcome);
}

// The user is told only if the script has nothing to say.
bool Operation::report(const db::Outcome& outcome) {
  if (quiet_) return false;
  const int32_t code = outcome.code;
  const std::u16string message = outcome.message;  // the outcome ends with the next statement
  undo();
  const std::shared_ptr<const bool> end = link_->end_of_transaction(request_ == Request::update);
  link_->failed();
  store_.sql.code = code;
  store_.sql.message = message;
  store_.sql.buffer = buffer_;
  store_.sql.row = row_;
  store_.fail(u"%s", message);
  ObThis* const s = store_.session;
  const OBDATA buffer = node_enumerated(uint16_t(buffer_), ids::type::zqbuffer, s->typedef_group_id);
  const int32_t answer = store_.raise(
      kxm_zqndberror, {node_long(code), node_string(s, message), node_string(s, text_), buffer, node_long(row_)});
  if (!answer) store_.complain(message, end);
  return store_.fail(u"%s", message);  // again, since the script may have met another error
}

}  // namespace kx::ravelin
