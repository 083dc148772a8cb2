// Writes rows into the destination's table by INSERT. A pipeline of the type `update` first tries an UPDATE by the key.
#pragma once
#include "features/pipeline/tables.h"

namespace kx::pipeline {

using Row = std::span<const db::Value>;

// Knows the statements for one table, and what the values must be turned into for it.
class RowWriter {
 public:
  // The connections are only asked for names and types here, and aren't kept. `source` is needed only for blobs.
  RowWriter(const Definition&, const Place&, db::Connection* source, db::Connection& destination);

  // The values of the destination's columns for a row of the source: initial values stand in for nulls.
  void complete(Row source, std::vector<db::Value>& values);
  db::Type type_of(size_t column) const { return targets_[column].type; }

  // False when the row is refused, with the reason in `refusal`. Other failures are thrown. Blobs are read by the keys
  // in `source_row`.
  bool write(db::Connection* source, db::Connection& destination, Row source_row, Row values);
  const std::u16string& refusal() const { return refusal_; }
  // Writes many rows of the source in one statement, where that is quicker. `rows` has their values one after the
  // other, `width` for each. Answers how many rows, from the first on, have arrived; 0: write them one by one.
  size_t write_together(db::Connection& destination, Row rows, size_t width);

 private:
  // A column of the destination's table.
  struct Target {
    std::u16string in_sql;
    std::vector<std::u16string> is_equal;  // the conditions of `equal_to`, for keys
    db::Type type = db::Type::text;
    int32_t scale = -1;  // of a decimal, if the definition says it
    bool key = false;
    bool zoned = false;    // its moments come and go in the time zone of the session
    bool untyped = false;  // it takes each value as it is
    bool nullable = false;
    bool written = true;  // an INSERT writes the column
    bool updated = true;  // an UPDATE writes the column
    OwnedValue initial;
    db::Type today = db::Type::none;  // the initial value is the present moment, of this kind
  };
  // Where a blob is read from, row by row.
  struct BlobSource {
    std::u16string select;
    // The key: places among the source's columns, names in SQL, and the conditions of `equal_to`.
    struct Part {
      size_t place;
      std::u16string in_sql;
      std::vector<std::u16string> is_equal;
    };
    std::vector<Part> key;
    OwnedValue value;
  };
  struct Statement {
    std::u16string text;
    std::vector<size_t> targets;  // for each "?", the place of the column whose value it takes
    bool tried = false;           // the database has been asked whether it understands the text
  };

  void add_blob(const Definition&, const Blob&, const Place&, db::Connection& source, db::Connection& destination);
  bool read_blob(db::Connection& source, BlobSource&, Row source_row);
  bool fit(db::Connection& destination, size_t target, db::Value&, std::u16string& buffer);
  bool fit_moment(db::Connection& destination, size_t target, const DateTime& utc, db::Value&);
  bool take_utc(Row values);
  bool write_values(db::Connection& destination);
  Statement insert_for(Row values) const;  // without values: for any row
  Statement find_for(Row values) const;    // the UPDATE, or a SELECT when there is nothing to set
  bool run(db::Connection& destination, Statement&, db::StatementPtr* result = nullptr);
  bool update(db::Connection& destination, bool& found);

  const std::u16string table_;
  const bool updates_;
  const size_t columns_;       // of the destination in the definition; the targets after them are blobs
  const bool keeps_decimals_;  // as the function of that name says of the destination
  const bool keeps_texts_;     // also among blobs
  Clocks clocks_;              // of the destination
  Clocks source_clocks_;       // for the keys of blobs
  // The clocks of the destination show a moment of the row at hand twice, so that it can only be written in UTC.
  bool needs_utc_ = false;
  std::vector<Target> targets_;
  std::vector<BlobSource> blobs_;
  Statement insert_;                     // for any row
  Statement find_;                       // for any row without a null in its key
  std::u16string together_;              // the INSERT of several rows
  size_t together_rows_ = 0;             // how many rows that INSERT has
  std::vector<db::Value> values_;        // the values of the row at hand, by target
  std::vector<db::Value> bound_;         // the same values, by marker
  std::vector<std::u16string> buffers_;  // texts that the values refer to
  std::u16string refusal_;               // why the last row that was refused was so
};

}  // namespace kx::pipeline
