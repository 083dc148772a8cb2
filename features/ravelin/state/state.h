// What a store gives to other stores and takes from them: its whole state, its changes, and result sets.
#pragma once
#include "features/ravelin/state/blobs.h"
#include "features/ravelin/store/store.h"
#include "runtime/h/result_set.h"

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
// Applies another store's changes. Answers 1 plus the number of rows that were left out, since both stores had changed
// them. -2: there are such rows, and nothing was changed. -1: these are no changes for this store.
int32_t set_changes(Store&, db::Bytes, bool skip_conflicts);

// ---- state.cpp

std::shared_ptr<IKX_NativeResultSet> result_set_from(Store&, Buffer);
StorePtr store_from_result_set(ObThis*, IKX_NativeResultSet&, std::u16string& error);

// Writes a row into a blob: its id, its status, and its items. A changed item comes with its original. `answers`: for
// older programs, also with the store that has set it, and the value of another store that it has replaced.
void write_row(BlobWriter&, const Rows&, RowSlot, Status, bool answers = false);
// Writes a new row that was dropped here, while other stores still have it.
void write_dropped_row(BlobWriter&, int32_t id, std::span<const Kept> values);
// A row of either kind, as it is read from a blob.
struct RowImage {
  RowImage(BlobReader&, std::span<const Field> columns);
  int32_t id;
  Status status;
  std::vector<Kept> values;
  std::vector<std::optional<Kept>> originals;  // no value for an item that isn't changed
  // From older programs, which tell no stamps:
  std::vector<uint64_t> authors;             // the store that has set the item; 0: the sender itself, or not told
  std::vector<std::vector<Kept>> overtaken;  // values that the sender has got from others and replaced
  Value original(size_t column) const { return originals[column] ? *originals[column] : values[column]; }
};

}  // namespace kx::ravelin
