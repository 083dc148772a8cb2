// How the work of a pipeline fails. Failures are thrown, and become result codes where scripts and hosts call.
#pragma once
#include "platform/db/db.h"

namespace kx::pipeline {

// The numbers are those in docs/pipelines.md.
enum Result : int16_t {
  done = 0,
  unreadable = -1,  // the definition
  too_many_columns = -2,
  table_exists = -3,
  table_missing = -4,
  no_connection = -5,
  bad_arguments = -6,
  columns_differ = -7,
  error_limit = -10,
  no_error_rows = -11,
  no_type_list = -12,  // the server doesn't say which types its tables can have
  no_key = -13,
  still_running = -14,    // so the pipeline can't be closed
  already_running = -15,  // so it can't begin anything else
  source_failed = -16,
  destination_failed = -17,
  destination_read_only = -18,
  bad_blob_key = -19  // the `keylist` of a blob names no column of the source
};

// The two connections of a pipeline.
enum class Side { source, destination };

struct Failure {
  Result result = done;  // `done`: there was no failure
  std::u16string message;
  int32_t database_code = 0;  // the server's own, of a failed statement
  bool of_database() const { return result == source_failed || result == destination_failed; }
};

inline Failure failure_of(Side side, const db::Outcome& outcome) {
  const Result result = side == Side::source ? source_failed : destination_failed;
  return {result, outcome.message, outcome.code};
}

// Throws if the outcome is a failure. The end of the rows is none.
inline const db::Outcome& throw_if_failed(Side side, const db::Outcome& outcome) {
  if (outcome.has_failed()) throw failure_of(side, outcome);
  return outcome;
}

}  // namespace kx::pipeline
