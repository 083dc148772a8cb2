// Makes the destination's table, for pipelines that create or replace it, and copies the extended attributes: what the
// source's database says about how tables and columns are shown and checked.
#pragma once
#include "features/pipeline/tables.h"

namespace kx::pipeline {

// Drops the table first when it exists. Nothing is committed here.
void make_table(db::Connection&, const Definition&, const Place&);

// ---- attributes.cpp

// The extended attributes lie in catalog tables, which docs/pipelines.md lists. `result` are the source's columns.
void remove_attributes(db::Connection& destination, const Place&);
void copy_attributes(db::Connection& source, std::span<const db::Column> result, db::Connection& destination,
                     const Definition&, const Place&);

}  // namespace kx::pipeline
