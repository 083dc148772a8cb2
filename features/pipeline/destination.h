// Makes the destination's table, for pipelines that create or replace it, and copies the extended attributes: what the
// source's database says about how tables and columns are shown and checked.
#pragma once
#include "features/pipeline/tables.h"

namespace kx::pipeline {

// Where the extended attributes come from: the source, and the columns of its result.
struct Described {
  db::Connection& source;
  std::span<const db::Column> result;
};

// Makes the table with its key and its extended attributes. A table that is already there is dropped. After a failure
// nothing new stays, if the caller then rolls back. Nothing is committed here.
void make_table(const Described&, db::Connection&, const Definition&, const Place&);
// Puts the table that was made `beside` the old one in its place, and drops the old one, if there is one. After a
// failure the old one stays, if the caller then rolls back.
void put_in_place(db::Connection&, const Definition&, const Place& old, const Place& beside);
void drop_table(db::Connection&, const Place&);

// ---- attributes.cpp

// The extended attributes lie in catalog tables, which docs/pipelines.md lists.
void remove_attributes(db::Connection& destination, const Place&);
void exchange_attributes(db::Connection& destination, const Place&, const Place& other);
void copy_attributes(const Described&, db::Connection& destination, const Definition&, const Place&);

}  // namespace kx::pipeline
