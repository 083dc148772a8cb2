#include "features/pipeline/destination.h"

#include "platform/text/text.h"

namespace kx::pipeline {

void make_table(db::Connection& connection, const Definition& d, const Place& place) {
  std::vector<db::Column> columns;
  std::vector<std::u16string> key;
  const auto add = [&](const Column& column) {
    columns.push_back(match_type(connection.types(), column));
    columns.back().name = column_name(column).stored(connection);
    if (column.key) key.push_back(columns.back().name);
  };
  for (const Column& column : d.destination.columns) add(column);
  for (const Blob& blob : d.blobs) add(blob.destination);

  // An old table of that name goes, and with it its extended attributes, which say how it is shown and checked.
  if (place.exists) {
    throw_if_failed(Side::destination, connection.execute(u"DROP TABLE " + place.in_sql));
    remove_attributes(connection, place);
  }
  throw_if_failed(Side::destination, connection.execute(connection.create_table_text(place.name, columns)));

  // The key has a name of its own, and is made by a statement of its own.
  if (key.empty() || d.keyname.empty()) return;
  std::u16string name = Name{d.keyname}.stored(connection);
  if (same_name(name, place.name.name)) name += u"_x";  // tables and keys share their names
  throw_if_failed(Side::destination, connection.execute(connection.key_text(place.name, name, key)));
}

}  // namespace kx::pipeline
