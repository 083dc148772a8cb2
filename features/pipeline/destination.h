// Makes the table of a pipeline that creates or replaces it, and carries the extended attributes over.
#pragma once
#include "features/pipeline/tables.h"

namespace kx::pipeline {

// Drops the table first when it exists. Nothing is committed here.
void make_table(db::Connection&, const Definition&, const Place&);

// What the catalog tables say about how the columns are shown and checked; docs/pipelines.md lists them.
void remove_attributes(db::Connection& destination, const Place&);
void copy_attributes(db::Connection& source, std::span<const db::Column> result, db::Connection& destination,
                     const Definition&, const Place&);

}  // namespace kx::pipeline
