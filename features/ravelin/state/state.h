// What a store gives to other stores and takes from them: its whole state, its changes, and result sets.
#pragma once
#include "features/ravelin/state/blobs.h"
#include "features/ravelin/store/store.h"
#include "runtime/model/result_set.h"

namespace kx::ravelin {

// ---- state.cpp

// Writes a store's definition, retrieval arguments, and the rows of all buffers. Answers the number of rows.
int32_t get_full_state(Store&, Bytes&);
StorePtr store_from_state(ObThis*, db::Bytes, std::u16string& error);  // null with the reason

// ---- changes.cpp

// Writes the changes of a store for another one. The receiver's cookie says which of them it has already, and may be
// empty. Answers the number of rows that are still to be written to the database, or -1 for a damaged cookie.
int32_t get_changes(Store&, db::Bytes cookie, Bytes&);
Bytes get_cookie(Store&);
// Applies another store's changes, whose columns are known by their names. Answers 1 plus the number of rows that were
// left out, since both stores had changed them. -2: there are such rows, and nothing was changed. -1: these are no
// changes for this store.
int32_t set_changes(Store&, db::Bytes, bool skip_conflicts);

// ---- state.cpp

std::shared_ptr<IKX_NativeResultSet> result_set_from(Store&, Buffer);
StorePtr store_from_result_set(ObThis*, IKX_NativeResultSet&, std::u16string& error);

// The columns of a blob needn't stand in the order of ours. These two readers are given an order: for each column of
// the blob the number of ours, or `passed_over`.
constexpr int passed_over = -2;
std::vector<int> same_order(int columns);

// Writes a row's status and its items into a blob. A changed item comes with its original.
void write_row(BlobWriter&, const Rows&, RowSlot);
// The same, as it is read from a blob.
struct RowImage {
  RowImage(BlobReader&, std::span<const Field> columns, std::span<const int> order);
  Status status;
  std::vector<Kept> values;
  std::vector<std::optional<Kept>> originals;  // no value for an item that isn't changed
  Value original(size_t column) const { return originals[column] ? *originals[column] : values[column]; }
};

// What stores know of a row, by its names and versions.
void write_known(BlobWriter&, std::span<const Exchange::Name>, const std::map<int, Exchange::Version>&);
Exchange::Row read_known(BlobReader&, std::span<const int> order);

}  // namespace kx::ravelin
