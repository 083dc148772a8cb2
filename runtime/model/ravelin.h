// The Ravelin engine as the runtime and other features see it: pipelines, printing, rich text, compiling and building.
// It is libkxzqe100, loaded when first needed; docs/ravelin.md tells what it does.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/db/db.h"

namespace kx {

struct ObThis;
class OB_OBJECT_BASE;

// Who has written a text: a person in the form in which the item is shown, or a program, whose numbers have a point.
enum class Author : uint8_t { person, program };

// To a control: stops its printing.
constexpr uint32_t cancel_printing_message = 1351;

// Lies in a row for somebody who works on it, while scripts, timers or other people may change the rows. It stays with
// that row wherever it goes, also when all rows are fetched anew and one of them has the same key. Null lies nowhere.
struct RowIdentity;
using Bookmark = std::shared_ptr<RowIdentity>;

// The rows and the definition that a data store, a control or a child (the rows behind a lookup column) has at present.
// Rows (those of the primary buffer) and columns count from 1. Scripts may replace or destroy the definition with its
// rows at any time. A RavelinObject that is still held is then no longer attached(), and has no rows.
class RavelinObject {
 public:
  virtual ~RavelinObject() = default;
  virtual bool attached() const = 0;
  virtual std::u16string describe(std::u16string_view paths) = 0;
  virtual std::u16string modify(std::u16string_view text) = 0;    // "", or why nothing was changed
  virtual int column_number(std::u16string_view name) const = 0;  // of a column or formula; 0: there is none

  virtual int32_t row_count() const = 0;
  virtual int32_t current_row() const = 0;
  virtual int32_t insert_row(int32_t before) = 0;  // 0 appends; answers the new row, or -1
  virtual bool discard_rows(int32_t first, int32_t last) = 0;
  virtual bool mark_unchanged(int32_t row) = 0;  // the row and its items
  // An id stays with its row when rows are sorted, added or dropped. Both functions answer 0 if there is no such row.
  virtual int32_t row_id(int32_t row) const = 0;
  virtual int32_t row_of_id(int32_t id) = 0;
  // Ids begin anew when all rows are fetched anew, so whoever lets scripts run uses a bookmark. Its row is 0 when that
  // has gone, or isn't among those that are shown.
  virtual Bookmark bookmark(int32_t row) const = 0;
  virtual int32_t row_of(const Bookmark&) const = 0;

  // Null also if there is no such item. A text lives until the next call.
  virtual db::Value item(int32_t row, int column) = 0;
  virtual bool item_changed(int32_t row, int column) const = 0;
  virtual bool set_item(int32_t row, int column, const db::Value&) = 0;  // converted to the column's type
  virtual std::u16string shown(int32_t row, int column) = 0;             // as it is displayed
  virtual bool type_into(int32_t row, int column, std::u16string_view text, Author) = 0;  // with checks and events
  virtual bool accept_text() = 0;        // false: the pending text is refused
  virtual uint64_t version() const = 0;  // grows with every change

  virtual bool print_into(uint32_t job) = 0;  // adds its pages to an open print job
};

// What is wrong with the text of a definition.
struct RavelinProblem {
  uint32_t line = 1;
  uint32_t column = 1;
  std::u16string reason;
  std::u16string text() const;  // "line 2, column 5: REASON"
};

class RavelinEngine {
 public:
  // The rows and definition of a data store, control or child. Null while it has no definition, and for other objects.
  virtual std::shared_ptr<RavelinObject> object_of(ObThis*, OB_OBJECT_BASE*) = 0;
  // Gives a data store or control another definition, as its function `create` does. Null, with the reason, if the text
  // is wrong.
  virtual std::shared_ptr<RavelinObject> create(ObThis*, OB_OBJECT_BASE*, std::u16string_view text,
                                                std::u16string& error) = 0;

  // Checks a source, also against the session's global functions.
  virtual std::optional<RavelinProblem> check(ObThis*, std::u16string_view text) = 0;
  virtual std::vector<std::byte> entry_for(std::u16string_view text) = 0;  // the contents of its entry ".zqo"
  // The text in such an entry; nothing if the entry is damaged.
  virtual std::optional<std::u16string> text_of(std::span<const std::byte> entry) = 0;
  // What such an entry needs: files, other definitions ("d_names.zqo") and global functions ("f_total.fun").
  virtual std::vector<std::u16string> names_used(ObThis*, std::span<const std::byte> entry) = 0;

  // A text as the value of an attribute: in quotes where it needs them.
  virtual std::u16string quoted(std::u16string_view value) = 0;

 protected:
  ~RavelinEngine() = default;
};

// Loads the library; null when it is missing.
RavelinEngine* FN_ZQBindEngine();

}  // namespace kx
