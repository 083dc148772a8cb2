// Which rows each object of the class resultset has.
#include <unordered_map>

#include "runtime/model/extensions.h"
#include "runtime/model/feature.h"
#include "runtime/model/result_set.h"
#include "runtime/typedef/ids/resultset.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// The rows of each object, by its address. (The object's field `__resultset` only says that there are rows, since
// scripts can change it.) Each entry watches its object: when that ends, even without its destroy event, `object`
// becomes empty, and the next object at that address doesn't get the rows.
struct ResultSets : FeatureState {
  struct Entry {
    OBDATA object;
    std::shared_ptr<IKX_NativeResultSet> rows;
    ~Entry() { stop_watching(object); }
  };
  std::unordered_map<const OB_OBJECT_BASE*, Entry> entries;
  ReturnedResultSets* caller = nullptr;  // of the innermost component method that runs; see return_result_set

  // Rows may belong to an extension or a component, which is unloaded with the session.
  void run_ends(ObThis*) override {
    const auto ending = std::exchange(entries, {});  // emptied first, since rows that end may call back
  }
};

}  // namespace

// False, with nothing changed, when the source can't give all of its cells.
bool StoredResultSet::CopyFrom(IKX_NativeResultSet& source) {
  StoredResultSet copy;
  const std::optional<uint32_t> column_count = source.GetColumnCount();
  const std::optional<uint32_t> row_count = source.GetRowCount();
  if (!column_count || !row_count) return false;
  for (uint32_t number = 1; number <= *column_count; ++number) {
    std::optional<ResultColumn> column = source.GetColumnMetaData(number);
    if (!column) return false;
    copy.columns.push_back(std::move(*column));
  }
  for (uint32_t row = 1; row <= *row_count; ++row) {
    for (uint32_t column = 1; column <= *column_count; ++column) {
      std::optional<ResultCell> cell = source.GetItem(row, column);
      if (!cell) return false;
      copy.cells.push_back(std::move(*cell));
    }
  }
  *this = std::move(copy);
  return true;
}

std::optional<ResultColumn> StoredResultSet::GetColumnMetaData(uint32_t column) {
  if (column < 1 || column > columns.size()) return {};
  return columns[column - 1];
}

std::optional<ResultCell> StoredResultSet::GetItem(uint32_t row, uint32_t column) {
  if (row < 1 || row > GetRowCount()) return {};
  if (column < 1 || column > columns.size()) return {};
  return cells[(row - 1) * columns.size() + column - 1];
}

std::shared_ptr<IKX_NativeResultSet> result_set_of(ObThis* s, OB_OBJECT_BASE* object) {
  const auto& entries = state_of<ResultSets>(s).entries;
  const auto found = entries.find(object);
  if (found == entries.end() || !found->second.object.object) return nullptr;
  return found->second.rows;
}

void attach_result_set(ObThis* s, OB_OBJECT_BASE* object, std::shared_ptr<IKX_NativeResultSet> rows) {
  auto& entries = state_of<ResultSets>(s).entries;
  const auto old = entries.extract(object);  // ends with this function, when all is in order: its rows may call back
  ob_set_ulong_field(object, ids::resultset::__resultset, rows != nullptr);
  if (!rows) return;
  ResultSets::Entry& entry = entries[object];
  watch_object(entry.object, *object);
  entry.rows = std::move(rows);
}

OB_OBJECT_BASE* create_result_set(ObThis* s, std::shared_ptr<IKX_NativeResultSet> rows) {
  OB_OBJECT_BASE* object = ob_create_object(s, class_handle(s->typedef_group_id, ids::type::resultset));
  if (object) attach_result_set(s, object, std::move(rows));
  return object;
}

ReturnedResultSets::ReturnedResultSets(ObThis* s) : innermost_(state_of<ResultSets>(s).caller, this) {}

// Hands the rows to whoever has called this component. False when nobody waits for them.
bool return_result_set(ObThis* s, std::shared_ptr<IKX_NativeResultSet> rows) {
  ReturnedResultSets* const caller = state_of<ResultSets>(s).caller;
  if (caller) caller->all.push_back(std::move(rows));
  return caller;
}

// The event `destroy` of the class resultset.
int32_t KXADO_Destroy_Object(ObThis* s, uint32_t) {
  if (OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s)) attach_result_set(s, object, nullptr);
  ot_no_return_val(s);
  return 1;
}

}  // namespace kx
