// A store's way to its database, and what retrieving and updating have in common.
#pragma once
#include "features/ravelin/store/store.h"
#include "runtime/sql/sql.h"

namespace kx::ravelin {

// A table and its columns as they stand in statements.
struct SqlNames {
  std::u16string table;
  std::vector<std::u16string> columns;
  std::vector<std::u16string> text_conditions;  // by column: such as `name = ?`, but exact in case and accents
  std::vector<std::u16string> spellings;        // by column: its value as the server itself writes it
  std::vector<db::Column> stored;               // by column: how the table keeps it, as far as the catalog tells
  bool rewrites_rows = false;                   // a row may differ from what was written, as by a trigger
  db::Writing writing;                          // what its statements tell of their rows
  std::u16string row_id;  // a hidden column that finds rows whatever their keys; "" without one, or if nobody needs it
};

// The connection that a store retrieves and updates with: its own, or that of a transaction object.
class Link final : public ConnectionUser {
 public:
  explicit Link(const db::Settings& settings) : settings_(settings) {}  // it connects by itself, at first use
  // The connection of a transaction object. Null, with the reason in the object's fields, when it has none.
  static std::shared_ptr<Link> borrow(ObThis*, OB_OBJECT_BASE* transaction);

  const db::Settings& settings() const { return settings_; }
  // Null when there is none; then `failure` says why. Must be asked for again after every script.
  db::Connection* connection(db::Outcome& failure);
  // A place for a result. If the connection ends first, the place is emptied.
  std::shared_ptr<db::StatementPtr> new_result();
  // The end of the transaction in which something has failed; null if none is open. One that has only read holds nobody
  // up.
  std::shared_ptr<const bool> end_of_transaction(bool was_writing);
  void failed();  // call it after every failure; a lost connection of its own is then made anew next time
  const SqlNames& names(db::Connection&, const Definition&);

 private:
  void connection_ends() override;

  db::Settings settings_;
  bool borrowed_ = false;                 // from a transaction object
  db::Connection* connection_ = nullptr;  // the one in use: `own_` or the borrowed one
  db::ConnectionPtr own_;
  std::vector<std::weak_ptr<db::StatementPtr>> results_;
  std::u16string names_of_;  // the names in the definition for which `names_` were looked up; empty: none were
  SqlNames names_;
};

// By the values of sqlpreviewfunction and sqlpreviewtype.
enum class Request { retrieve, reselect, update };
enum class StatementKind { select, insert, update, remove };

constexpr int32_t code_conflict = 100;
constexpr const char16_t* conflict_text = u"The row was changed or deleted by somebody else since it was read";

// One retrieve, reselect or update. It holds the definition, rows and link, which scripts could take away from the
// store.
class Operation {
 protected:
  Operation(Store&, Request);
  ~Operation() { store_.sql.previewing = false; }
  db::Connection* connect();                  // null after dberror
  bool preview(StatementKind);                // of `text_`, which a script may replace; false: it has refused
  bool execute(db::StatementPtr* = nullptr);  // `text_` with `values_`; false after dberror
  bool report(const db::Outcome&);            // raises dberror, unless `quiet_`; always false
  bool report(int32_t code, std::u16string message) {
    return report({.status = db::Outcome::failed, .code = code, .message = std::move(message)});
  }
  virtual void undo() {}  // takes back what is half done, before the script hears of a failure

  Store& store_;
  const Request request_;
  const DefinitionPtr definition_;
  const Rows::Hold rows_;
  const std::shared_ptr<Link> link_;
  std::u16string text_;
  std::vector<Kept> values_;  // for the markers in `text_`
  Buffer buffer_ = Buffer::primary;
  int32_t row_ = 0;        // the row that the statement is about; 0: none
  bool replaced_ = false;  // a script has put another statement into `text_`
  bool quiet_ = false;     // it doesn't matter if the statement fails
  int64_t rows_affected_ = 0;

 private:
  std::vector<Value> bound_;  // `values_` as the connection takes them
};

// A marker for a value in a statement: `:year`.
struct NamedMarker {
  size_t at;  // of the colon
  Text name;
};
std::vector<NamedMarker> find_named_markers(db::Connection&, Text statement);

// ---- from_sql.cpp

// The text of a definition for the rows that a statement gives. `head` has changes to the new definition, as `modify`
// takes them. After a failure the text is empty, and `error` says why.
std::u16string syntax_from_sql(ObThis*, db::Connection&, Text statement, Text head, std::u16string& error);
// Adds a column with a name that is allowed and not yet taken.
Block& add_column(Block& root, Text name, ColumnType);

}  // namespace kx::ravelin
