// Tables in files, whoever has them: a store or a graph. What goes wrong throws a FileProblem.
#pragma once
#include <functional>

#include "features/ravelin/rows/item.h"
#include "platform/text/text.h"

namespace kx::ravelin {

// Why a file can't be read or written, in words for people.
struct FileProblem {
  std::u16string reason;
};
template <class... Values>
[[noreturn]] void throw_file_problem(Text format, const Values&... values) {
  throw FileProblem{format_text(format, values...)};
}

// By the values of the scripts' enumeration saveastype.
enum class FileType { text = 1, csv, dbase2 = 7, dbase3, html = 13, pdf, xml };
FileType type_by_extension(Text name);

// ---- Writing

// What is written: columns with headings, and a value for each row.
class Table {
 public:
  struct Heading {
    std::u16string name;
    ItemType type;
    bool shows_numbers = false;  // its values are numbers written as texts, which a web page puts on the right
  };
  std::vector<Heading> headings;
  int32_t rows = 0;
  bool right_to_left = false;                        // a web page of it says so
  virtual Value at(int32_t row, size_t column) = 0;  // both from 0; a text lives until the next call

 protected:
  ~Table() = default;
};

struct Delimiters {
  Text separator = u"\t";
  Text quote = u"\"";
  Text line_end = u"\r\n";
  bool null_apart = true;  // an empty text is quoted, which tells it from a null
};

// Both replace the file whole or not at all. The type can be any but PDF.
void save_table(const std::string& path, Table&, FileType, bool headings, Encoding);
void save_delimited(const std::string& path, Table&, const Delimiters&, bool headings, Encoding);

using ByteSink = std::function<void(std::string_view)>;  // gets the file piece by piece
void write_dbase(const ByteSink&, Table&, bool version_2, Encoding);
void append_escaped(std::u16string& markup, Text);  // for HTML and XML, also within attributes

// ---- Reading

using Cell = std::optional<Text>;  // without a text it is null
// Gets one record after the other, each with a cell for every field. Answers false when no more are wanted.
using RecordSink = std::function<bool(std::span<const Cell>)>;

// The fields of XML have names, and come in the order of `names`.
void read_table_file(const std::string& path, FileType, std::span<const std::u16string> names, const RecordSink&);
void read_table_text(Text, FileType, std::span<const std::u16string> names, const RecordSink&);
void read_dbase(std::string_view bytes, const RecordSink&);
std::u16string xml_name(Text name);  // the element for a column of that name

}  // namespace kx::ravelin
