// Rows that pass between data stores, extensions, components and automation. Scripts hold them as objects of the class
// resultset; whoever has rows to offer implements IKX_NativeResultSet, and whoever takes them needs to know only this
// class. The functions are in runtime/sql/result_sets.cpp.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "platform/memory/meanwhile.h"
#include "runtime/model/session.h"

namespace kx {

struct ResultColumn {
  std::u16string name;   // may be empty
  std::u16string label;  // may be empty
  uint16_t type = 0;     // of script values: type_long, type_string ...; 0 when none fits
  uint32_t size = 0;     // in characters or bytes; of a decimal column its places
};

// Null; a number or boolean of any type but decimal; a decimal; a text; a date, time or datetime; a blob.
using ResultCell = std::variant<std::monostate, double, Decimal, std::u16string, DateTime, std::vector<uint8_t>>;

// Rows and columns count from 1. The answer is empty if there is no such column or cell, or if the source of the rows
// has failed: one that can't tell how many rows it has isn't one without rows.
class IKX_NativeResultSet {
 public:
  virtual ~IKX_NativeResultSet() = default;
  virtual std::optional<uint32_t> GetRowCount() = 0;
  virtual std::optional<uint32_t> GetColumnCount() = 0;
  virtual std::optional<ResultColumn> GetColumnMetaData(uint32_t column) = 0;
  virtual std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) = 0;  // in the kind of its column's type
};

// Rows in memory.
class StoredResultSet final : public IKX_NativeResultSet {
 public:
  std::vector<ResultColumn> columns;
  std::vector<ResultCell> cells;  // row after row

  bool CopyFrom(IKX_NativeResultSet& source);  // false, and nothing changes, when the source fails

  std::optional<uint32_t> GetRowCount() override {
    return columns.empty() ? 0 : uint32_t(cells.size() / columns.size());
  }
  std::optional<uint32_t> GetColumnCount() override { return uint32_t(columns.size()); }
  std::optional<ResultColumn> GetColumnMetaData(uint32_t column) override;
  std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) override;
};

// ---- Objects of the class resultset and its descendants

// Null for an object without rows, or of another class. Only attach_result_set gives an object rows: what scripts write
// into its fields changes nothing.
std::shared_ptr<IKX_NativeResultSet> result_set_of(ObThis*, OB_OBJECT_BASE*);
// The object keeps the rows, in place of those it had, until it is destroyed. Null takes them away.
void attach_result_set(ObThis*, OB_OBJECT_BASE*, std::shared_ptr<IKX_NativeResultSet>);
// A new object that nobody holds yet; null after a runtime error.
OB_OBJECT_BASE* create_result_set(ObThis*, std::shared_ptr<IKX_NativeResultSet>);

// ---- Rows for the caller of a component's method

// Collects the result sets that a method returns. It lives while the method runs. If methods call each other, the
// innermost collector gets the result sets.
class ReturnedResultSets {
 public:
  explicit ReturnedResultSets(ObThis*);
  std::vector<std::shared_ptr<IKX_NativeResultSet>> all;

 private:
  const Meanwhile<ReturnedResultSets*> innermost_;
};
bool return_result_set(ObThis*, std::shared_ptr<IKX_NativeResultSet>);  // false when nobody waits for one

}  // namespace kx
