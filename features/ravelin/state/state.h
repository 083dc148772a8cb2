// What a store gives to others and takes from them: its whole state, its changes, and result sets.
#pragma once
#include "features/ravelin/state/blobs.h"
#include "features/ravelin/store/store.h"
#include "runtime/h/result_set.h"

namespace kx::ravelin {

int32_t get_full_state(Store&, Bytes&);                                // the rows of all buffers
StorePtr store_from_state(ObThis*, db::Bytes, std::u16string& error);  // null with the reason

int32_t get_changes(Store&, db::Bytes cookie, Bytes&);  // their number; -1 for a damaged cookie. It may be empty.
Bytes get_cookie(Store&);
// 1 plus the rows that were left out, -2 when conflicts are refused, -1.
int32_t set_changes(Store&, db::Bytes, bool skip_conflicts);

std::shared_ptr<IKX_NativeResultSet> result_set_from(Store&, Buffer);
StorePtr store_from_result_set(ObThis*, IKX_NativeResultSet&, std::u16string& error);

// A row in a blob: its id, its status, and each item, a changed one with its original.
void write_row(BlobWriter&, const Rows&, RowSlot, Status);
void write_dropped_row(BlobWriter&, int32_t id, std::span<const Kept> values);
struct RowImage {
  RowImage(BlobReader&, std::span<const Field> columns);
  int32_t id;
  Status status;
  std::vector<Kept> values;
  std::vector<std::optional<Kept>> originals;
  std::vector<bool> emptied;  // while others had the row, who may still have a value there
  Value original(size_t column) const { return originals[column] ? *originals[column] : values[column]; }
};

}  // namespace kx::ravelin
