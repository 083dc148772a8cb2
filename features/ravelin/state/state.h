// What a store gives to others and takes from them: its whole state, its changes, and result sets.
#pragma once
#include "features/ravelin/state/blobs.h"
#include "features/ravelin/store/store.h"
#include "runtime/h/result_set.h"

namespace kx::ravelin {

// The definition, the retrieval arguments and the rows of all buffers. Answers the number of rows.
int32_t get_full_state(Store&, Bytes&);
StorePtr store_from_state(ObThis*, db::Bytes, std::u16string& error);  // null with the reason

// Changes are sent from one store to another (changes.cpp). The receiver's cookie says which of them it has already; it
// may be empty. Answers the number of changed rows, or -1 for a damaged cookie.
int32_t get_changes(Store&, db::Bytes cookie, Bytes&);
Bytes get_cookie(Store&);
// Answers 1 plus the number of rows that were left out, since they were changed on both sides. -2: there are such rows,
// and nothing was changed. -1: these are no changes for this store.
int32_t set_changes(Store&, db::Bytes, bool skip_conflicts);

std::shared_ptr<IKX_NativeResultSet> result_set_from(Store&, Buffer);
StorePtr store_from_result_set(ObThis*, IKX_NativeResultSet&, std::u16string& error);

// A row in a blob: its id, its status, and each item, a changed one with its original.
void write_row(BlobWriter&, const Rows&, RowSlot, Status);
// A new row that was dropped here, while other stores still have it.
void write_dropped_row(BlobWriter&, int32_t id, std::span<const Kept> values);
// Either of them as it is read.
struct RowImage {
  RowImage(BlobReader&, std::span<const Field> columns);
  int32_t id;
  Status status;
  std::vector<Kept> values;
  std::vector<std::optional<Kept>> originals;  // nothing for an item that isn't changed
  std::vector<bool> emptied;  // items that became null after other stores had got the row, perhaps with a value there
  Value original(size_t column) const { return originals[column] ? *originals[column] : values[column]; }
};

}  // namespace kx::ravelin
