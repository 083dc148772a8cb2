// Writes the definition of a pipeline as a text. Reading this text gives the same definition again.
#include <algorithm>

#include "features/pipeline/definition.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

struct Incomplete {};  // thrown where a column has no name or type, a table no columns, or a blob no key

// Puts a ~ in front of each character of the value that is one of `signs`.
std::u16string escaped(std::u16string_view value, std::u16string_view signs) {
  std::u16string text;
  for (const char16_t c : value) {
    if (signs.find(c) != signs.npos) text += u'~';
    text += c;
  }
  return text;
}

std::u16string in_quotes(std::u16string_view value) { return u'"' + escaped(value, u"\"~") + u'"'; }

// A value as it is written without quotes. Readers skip a blank at the beginning of a value, unless a ~ stands in front
// of the blank.
std::u16string bare(std::u16string_view value) {
  const bool begins_blank = value.find_first_of(u" \r\n") == 0;
  const std::u16string text = escaped(value, u"(),\"~");
  return begins_blank ? u"~" + text : text;
}

// `qualified`: the column's name is written with that of its table.
std::u16string type_and_names(const Column& column, bool qualified) {
  const auto type = std::ranges::find(type_words, column.type, &TypeWord::type);
  if (type == type_words.end() || column.name.empty() || column.dbtype.empty()) throw Incomplete();
  std::u16string name = column.name;
  if (qualified && !column.table.empty()) name = column.table + u"." + name;
  return format_text(u"type=%s,name=%s,dbtype=%s", type->word, in_quotes(name), in_quotes(column.dbtype));
}

std::u16string column_text(const Column& column, bool qualified) {
  std::u16string text = u"COLUMN(" + type_and_names(column, qualified);
  if (column.key) text += u",key=yes";
  if (column.nulls == Nulls::allowed) {
    text += u",nulls_allowed=yes";
  } else {
    text += u",nulls_allowed=no";
    if (!column.initial_value.empty()) text += u",initial_value=" + in_quotes(column.initial_value);
  }
  if (!column.default_value.empty()) text += u",default_value=" + in_quotes(column.default_value);
  return text + u")";
}

// The table's name stands in front of its columns, which have a line each.
std::u16string table_text(const Table& table, bool qualified) {
  if (table.columns.empty()) throw Incomplete();
  std::u16string text = u"(name=" + in_quotes(table.name) + u",";
  for (size_t i = 0; i < table.columns.size(); i++) {
    if (i) text += u"\r\n ";
    text += column_text(table.columns[i], qualified);
  }
  return text + u")\r\n";
}

std::u16string head_text(const Definition& d) {
  std::u16string text =
      format_text(u"PIPELINE(source_connect=%s,destination_connect=%s,type=%s,commit=%d,errors=%u",
                  bare(d.source_connect), bare(d.destination_connect), mode_words[int(d.mode)], d.commit, d.errors);
  if (!d.keyname.empty()) text += u",keyname=" + in_quotes(d.keyname);
  // Only a new table can get the extended attributes.
  if (d.attributes && d.makes_table()) text += u",attributes=yes";
  return text + u")\r\n";
}

std::u16string retrieve_text(const Definition& d) {
  const std::u16string text = u"RETRIEVE(statement=" + in_quotes(d.statement);
  if (d.parameters.empty()) return text + u")\r\n";
  std::u16string list;
  for (const Parameter& parameter : d.parameters) {
    if (!list.empty()) list += u',';
    list += format_text(u"(%s,%s)", parameter.name, parameter_words[parameter.code() - 1]);  // codes begin with 1
  }
  return text + u",arguments(" + list + u"))\r\n";
}

std::u16string blob_text(const Blob& blob) {
  if (blob.keylist.empty()) throw Incomplete();
  return format_text(u"BLOB(source_table=%s,keylist=%s,SOURCE_COLUMN(%s)\r\n DESTINATION_COLUMN(%s))\r\n",
                     in_quotes(blob.table), in_quotes(blob.keylist), type_and_names(blob.source, /*qualified=*/false),
                     type_and_names(blob.destination, /*qualified=*/false));
}

}  // namespace

std::optional<std::u16string> write_definition(const Definition& d) try {
  if (d.destination.name.empty()) return {};
  const bool several_tables = d.source.name.find(u'/') != d.source.name.npos;  // "orders/items"
  std::u16string text = head_text(d) + u"SOURCE" + table_text(d.source, several_tables) + retrieve_text(d) +
                        u"DESTINATION" + table_text(d.destination, /*qualified=*/false);
  for (const Blob& blob : d.blobs) text += blob_text(blob);
  return text;
} catch (const Incomplete&) {
  return {};
}

}  // namespace kx::pipeline
