// Saves the rows of a data store in files and HTML forms, and reads them back. A function that answers false or -1
// leaves its reason in the store.
#pragma once
#include "features/ravelin/files/tables.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

// Saves the values of all columns; a web page has the values as they are displayed, and a PDF has the pages that would
// be printed. `headings`: the first line has the names of the columns.
bool save_as(Store&, const std::string& path, FileType, bool headings, Encoding);
// Saves the visible columns and formulas of the detail, as they are displayed. `labels`: the first line has the labels
// of the columns.
bool save_shown(Store&, const std::string& path, const Delimiters&, bool labels, Encoding);

// The part of a file or text that is imported. Lines, fields and columns count from 1; a negative number leaves the
// choice open.
struct ImportRange {
  int32_t first_line = 1;
  int32_t last_line = -1;
  int first_field = -1;
  int last_field = -1;
  int first_column = -1;  // the column of the store that takes the first field; the next column takes the next field
};
// Imports append rows to the store. They answer how many rows they have appended, or -1 after a failure.
int32_t import_file(Store&, const std::string& path, FileType, const ImportRange&);
int32_t import_text(Store&, Text, FileType, const ImportRange&);

// Rows that are copied from a grid lie on the clipboard as text, and once more in this format: a line with the names of
// their columns, then lines with the values as they are stored, all in UTF-8.
constexpr const char* column_names_clip = "text/x-ravelin-columns";
// Imports what a person has copied: values are as people write them, and lists have their labels. `column_names` is
// what the clipboard has in the format above, or empty. These names say into which column each field goes. The database
// itself fills automatic columns. When a person pastes, and no script, the values must pass the checks of their
// columns, and the other columns have their initial values.
int32_t import_pasted(Store&, Text, FileType, const ImportRange&, Text column_names, Author);

// The part of the store that a form shows. Rows and columns count from 1; a bound of 0 or less is open.
struct FormRange {
  int32_t first_row = 0;
  int32_t last_row = 0;
  int first_column = 0;
  int last_column = 0;
  Buffer buffer = Buffer::primary;
};
// A form in which a browser shows the rows and lets people change them, and the style sheet of its page. The browser
// sends the form to the address `action`. False when the store has an error.
bool write_html_form(Store&, Text action, FormRange, std::u16string& form, std::u16string& style);
// Enters what a browser has sent from such a form, as if a person had typed it.
bool apply_posted(Store&, Text posted);

}  // namespace kx::ravelin
