// A pipeline copies the rows of a statement, its source, into a table on another or the same connection, its
// destination. This is what its text, the definition, says about them. docs/pipelines.md has the syntax.
#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/db/db.h"

namespace kx::pipeline {

constexpr size_t most_columns = 678;     // of the source and of the destination
constexpr size_t longest_key_stem = 29;  // "_x" may come after, and a key's name has at most 31 characters

// What becomes of the destination's table: it is made, made anew, emptied, added to, or changed by its key.
enum class Mode { create, replace, refresh, append, update };
enum class Nulls { unsaid, allowed, refused };

struct Column {
  std::u16string name;    // as it is written, perhaps in delimiters or after the name of its table
  std::u16string dbtype;  // such as "decimal(10,2)"
  db::Type type = db::Type::none;
  bool key = false;
  Nulls nulls = Nulls::unsaid;
  std::u16string initial_value;  // for a null that isn't allowed: a value, "spaces", "today", "none" or "exclude"
  std::u16string default_value;  // of a new table's column, in SQL
  std::u16string table;          // of the source that the column comes from, if a statement was analysed

  // Nothing is written into the column, so that the database fills it in.
  bool excluded() const { return nulls == Nulls::refused && initial_value == u"exclude"; }
};

struct Table {
  std::u16string name;
  std::vector<Column> columns;
};

// A retrieval argument: the statement has ":NAME" where its value goes.
struct Parameter {
  enum Kind { number = 1, string = 3, datetime = 5, date = 7, time = 9 };
  std::u16string name;
  Kind kind = number;
  bool array = false;
  int code() const { return array ? kind + 1 : kind; }  // each kind's array has the next number
};

// A column with pictures or other bytes. It is no part of the statement: the blob of each row is read by the row's key.
struct Blob {
  std::u16string table;    // the one from which the blobs are read
  std::u16string keylist;  // the names of the source's columns that are the key, separated by "/"
  Column source;
  Column destination;
};

struct Definition {
  std::u16string source_connect;       // a note for tools
  std::u16string destination_connect;  // a note for tools
  std::u16string keyname;              // of the key that a new table gets; empty: it gets none
  Mode mode = Mode::create;
  int32_t commit = 100;     // after so many rows; 0: only at the end; -1: never
  uint32_t errors = 100;    // so many refused rows end a run; 0: no limit
  bool attributes = false;  // extended attributes are copied, too (destination.h)
  Table source;
  Table destination;
  std::u16string statement;
  std::vector<Parameter> parameters;
  std::vector<Blob> blobs;

  bool makes_table() const { return mode == Mode::create || mode == Mode::replace; }
};

// Where and why a text can't be read.
struct SyntaxError {
  uint32_t line = 1;
  uint32_t column = 1;
  std::u16string reason;
  bool too_many_columns = false;
};

// ---- reader.cpp

// These two throw a SyntaxError.
Definition read_definition(std::u16string_view text);
std::vector<Parameter> read_parameters(std::u16string_view list);  // "((low,Number),(names,String array))"

// ---- writer.cpp

std::optional<std::u16string> write_definition(const Definition&);  // nothing when a column or table is incomplete

// ---- The words of the syntax

struct TypeWord {
  std::u16string_view word;
  db::Type type;
};
extern const std::vector<TypeWord> type_words;
constexpr std::u16string_view mode_words[] = {u"create", u"replace", u"refresh", u"append", u"update"};
// The words are in the order of their codes, from 1. Stored texts have the sixth spelt like this, so it must stay.
constexpr std::u16string_view parameter_words[] = {u"Number",   u"Number array",   u"String", u"String array",
                                                   u"Datetime", u"Datatime array", u"Date",   u"Date array",
                                                   u"Time",     u"Time array"};

}  // namespace kx::pipeline
