// A store's rows into files and forms, and back.
#pragma once
#include "features/ravelin/files/tables.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

// Saves the values of all columns; a web page has them as they are displayed, and a PDF the pages that are printed.
bool save_as(Store&, const std::string& path, FileType, bool headings, Encoding);
// Saves the visible columns and formulas of the detail, as they are displayed.
bool save_shown(Store&, const std::string& path, const Delimiters&, bool labels, Encoding);

// Lines and fields count from 1; a negative number leaves the choice open.
struct ImportRange {
  int32_t first_line = 1;
  int32_t last_line = -1;
  int first_field = -1;
  int last_field = -1;
  int first_column = -1;
};
// Both give the number of rows, or -1.
int32_t import_file(Store&, const std::string& path, FileType, const ImportRange&);
int32_t import_text(Store&, Text, FileType, const ImportRange&);
// Imports what a person has copied: values are as people write them, and lists have their labels. Rows of a grid come
// with the names of their columns, which then say where each field goes; automatic columns are left to the database.
constexpr const char* column_names_clip = "text/x-ravelin-columns";  // and lines of their values, in UTF-8
// When a person pastes them without a script, the columns' checks are made.
int32_t import_pasted(Store&, Text, FileType, const ImportRange&, Text column_names, bool by_person = false);

// What a form shows. Rows and columns count from 1; 0 and less leave a bound open.
struct FormRange {
  int32_t first_row = 0;
  int32_t last_row = 0;
  int first_column = 0;
  int last_column = 0;
  Buffer buffer = Buffer::primary;
};
bool write_html_form(Store&, Text action, FormRange, std::u16string& form, std::u16string& style);
bool apply_posted(Store&, Text posted);  // types in what a browser has sent from such a form

}  // namespace kx::ravelin
