// Writes and reads tables in files, for stores and for graphs. The functions throw a FileProblem when something goes
// wrong.
#pragma once
#include <functional>

#include "features/ravelin/rows/item.h"
#include "platform/text/text.h"
#include "runtime/events/dialogs.h"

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

// ---- file_types.cpp

FileType type_by_extension(Text name);  // text, unless the extension is that of another type
// Lets a person choose a file by a dialog that offers the types. "" when none was chosen.
std::u16string ask_for_table(ObThis*, FileQuestion::Kind, Text title);

// ---- write.cpp; write_dbase and names_code_page are in dbase.cpp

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
  bool right_to_left = false;  // set for a web page that is read from right to left
  // `row` and `column` count from 0; a text lives until the next call.
  virtual Value at(int32_t row, size_t column) = 0;

 protected:
  ~Table() = default;
};

struct Delimiters {
  Text separator = u"\t";
  Text quote = u"\"";
  Text line_end = u"\r\n";
  bool null_apart = true;  // an empty text is quoted, so that it isn't read as a null
};

// Both functions replace the file completely or not at all. The type can be any type but PDF.
void save_table(const std::string& path, Table&, FileType, bool headings, Encoding);
void save_delimited(const std::string& path, Table&, const Delimiters&, bool headings, Encoding);

using ByteSink = std::function<void(std::string_view)>;  // gets the file piece by piece
void write_dbase(const ByteSink&, Table&, bool version_2, Encoding);
bool names_code_page(bool version_2, Encoding);     // whether such a file tells how its texts are encoded
void append_escaped(std::u16string& markup, Text);  // for HTML and XML, also within attributes

// ---- read.cpp; read_dbase is in dbase.cpp

using Cell = std::optional<Text>;  // a cell without a text is null
// Gets one record after the other, each with a cell for every field. Answers false when no more records are wanted.
using RecordSink = std::function<bool(std::span<const Cell>)>;
inline bool is_empty_line(std::span<const Cell> cells) { return cells.size() == 1 && !cells[0]; }

// The fields of XML have names, and come in the order of `names`.
void read_table_file(const std::string& path, FileType, std::span<const std::u16string> names, const RecordSink&);
void read_table_text(Text, FileType, std::span<const std::u16string> names, const RecordSink&);
void read_dbase(std::string_view bytes, const RecordSink&);
std::u16string xml_name(Text name);  // the element for a column of that name

}  // namespace kx::ravelin
