#include "features/pipeline/destination.h"

#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

// The key has a name of its own, and is made by a statement of its own.
struct Key {
  std::u16string name;  // empty: the table gets no key
  std::vector<std::u16string> columns;
};

Key key_of(db::Connection& connection, const Definition& d, const Place& place) {
  Key key;
  for (const Column& column : d.destination.columns) {
    if (column.key) key.columns.push_back(column_name(column).stored(connection));
  }
  if (key.columns.empty() || d.keyname.empty()) return key;
  if (place.is_working) {
    key.name = working_name(new_key_prefix, place.name.name.substr(new_table_prefix.size()));
    return key;
  }
  key.name = Name{d.keyname}.stored(connection);
  if (same_name(key.name, place.name.name)) key.name += u"_x";  // tables and keys share their names
  return key;
}

}  // namespace

void drop_table(db::Connection& connection, const Place& place) {
  const std::u16string drop = place.exists ? u"DROP TABLE " : u"DROP TABLE IF EXISTS ";
  throw_if_failed(Side::destination, connection.execute(drop + place.in_sql));
  remove_attributes(connection, place);
}

void make_table(const Described& described, db::Connection& connection, const Definition& d, const Place& place) {
  std::vector<db::Column> columns;
  const auto add = [&](const Column& column) {
    columns.push_back(match_type(connection.types(), column));
    columns.back().name = column_name(column).stored(connection);
  };
  for (const Column& column : d.destination.columns) add(column);
  for (const Blob& blob : d.blobs) add(blob.destination);
  const Key key = key_of(connection, d, place);

  if (place.exists) drop_table(connection, place);
  throw_if_failed(Side::destination, connection.execute(connection.create_table_text(place.name, columns)));
  try {
    if (!key.name.empty())
      throw_if_failed(Side::destination, connection.execute(connection.key_text(place.name, key.name, key.columns)));
    if (d.attributes) copy_attributes(described, connection, d, place);
  } catch (const Failure&) {
    const bool is_undone = connection.capabilities().transactional_ddl;
    if (!is_undone) {
      connection.rollback();
      connection.execute(u"DROP TABLE " + place.in_sql);
    }
    throw;
  }
}

void put_in_place(db::Connection& connection, const Definition& d, const Place& old, const Place& beside) {
  exchange_attributes(connection, old, beside);
  bool is_exchanged = false;
  try {
    if (old.exists) {
      throw_if_failed(Side::destination, connection.exchange_tables(old.name, beside.name));
      is_exchanged = true;
      throw_if_failed(Side::destination, connection.check_drop(beside.name));  // that is the old one, by now
      throw_if_failed(Side::destination, connection.execute(u"DROP TABLE " + beside.in_sql));
    } else {
      throw_if_failed(Side::destination,
                      connection.rename_tables(std::vector{db::Connection::Renaming{beside.name, old.name}}));
    }
  } catch (const Failure&) {
    if (connection.capabilities().transactional_ddl) throw;
    // A server that commits each of these statements can't undo them by itself.
    if (is_exchanged) connection.exchange_tables(old.name, beside.name);
    exchange_attributes(connection, old, beside);
    connection.commit();
    throw;
  }
  remove_attributes(connection, beside);
  const Key key = key_of(connection, d, old);
  if (key.name.empty()) return;
  const std::u16string working = key_of(connection, d, beside).name;
  throw_if_failed(Side::destination, connection.rename_key(old.name, working, key.name, key.columns));
}

}  // namespace kx::pipeline
