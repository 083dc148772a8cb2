// How values pass between scripts and the database.
#pragma once
#include <forward_list>
#include <memory_resource>

#include "runtime/model/statement.h"
#include "runtime/sql/sql.h"

namespace kx {

// ---- From the script to the database

// A value as the database takes it. Texts are borrowed, or kept in `texts` when they have to be made.
db::Value database_value(const OBDATA&, std::forward_list<std::u16string>& texts);

// The values that go into a statement.
class Inputs {
 public:
  explicit Inputs(HostVariables variables) {
    values_.reserve(variables.size());
    for (const OT_EXPR_STACK_SLOT& v : variables) add(v.node);
  }
  Inputs() = default;
  void add(const OBDATA& value);
  size_t size() const { return values_.size(); }
  operator std::span<const db::Value>() const { return values_; }
  // The statement's text as the database gets it. If the connection can't send values beside the text, they are written
  // into it as literals. Then these inputs keep only the values that have no literal, such as blobs.
  std::u16string_view build_sql_text(db::Connection&, std::u16string_view text);

 private:
  std::vector<db::Value> values_;
  std::vector<size_t> truths_;  // places of the values that come from booleans
  std::forward_list<std::u16string> texts_;
};

// ---- From the database to the script

// The type in which the database is to give a value for a script variable of that type.
db::Type database_type(uint16_t type);
// Makes a script value of that type from what the database has given. It doesn't refer to the database's memory.
OBDATA script_value(ObThis*, const db::Value&, uint16_t type);

// A variable that gets a value, perhaps with another one that tells whether it is null. A `RefPackage` is a reference
// to a variable of the script.
struct OutputVariable {
  RefPackage* variable = nullptr;
  RefPackage* indicator = nullptr;
};
// The values that a statement gives to variables. An assignment can end the object that the variable had, and the
// object's script may do anything, such as closing the connection. So all values are made first, and storing them is
// the last thing that a statement does.
class Outputs {
 public:
  Outputs() = default;
  Outputs(ObThis*, std::span<const OutputVariable>, std::span<const db::Value> row);
  void add(const OutputVariable& out, const OBDATA& value) { values_.emplace_back(out, value); }
  // Assigns the values to their variables. An indicator gets -1 for a null, else 0. Answers `script_goes_on`, or 0 if
  // the run ends.
  int32_t store(ObThis*);

 private:
  std::byte usual_[1024];  // most rows need no other memory
  std::pmr::monotonic_buffer_resource memory_{usual_, sizeof usual_};
  std::pmr::vector<std::pair<OutputVariable, OBDATA>> values_{&memory_};
};

// ---- Statements as they are compiled

// A statement's record in the compiled script, with its texts.
struct Compiled {
  SqlRecord record;
  const ConstPool* pool = nullptr;  // null: there is no such record

  Compiled(ObThis*, uint32_t reference);  // in the running script's group
  Compiled(ObThis*, const OBDATA& cursor);
  explicit operator bool() const { return pool; }
  std::u16string_view text() const;
  std::u16string_view name() const;
  bool dynamic() const { return record.staged == staged_text; }  // the script makes the text when it runs
  // The host variables with their indicators; false when they aren't what the record says.
  bool outputs(HostVariables, std::vector<OutputVariable>&) const;

 private:
  void read(const ConstPool&, uint32_t reference);
};

int32_t damaged(ObThis*);  // raises the error for code that isn't as the compiler writes it, and ends the run

}  // namespace kx
