// The types of tables in files as people know them: by the extension of a name, and in dialogs.
#include "features/ravelin/files/tables.h"

namespace kx::ravelin {
namespace {

struct NamedType {
  Text extension;
  FileType type;
  Text name;
  enum Dialogs : uint8_t { all, saving, none } offered_by = all;
};
constexpr NamedType named_types[] = {
    {u"txt", FileType::text, u"Text"},
    {u"csv", FileType::csv, u"CSV"},
    {u"xml", FileType::xml, u"XML"},
    {u"dbf", FileType::dbase3, u"dBASE"},
    {u"html", FileType::html, u"HTML", NamedType::saving},
    {u"htm", FileType::html, u"HTML", NamedType::none},
    {u"pdf", FileType::pdf, u"PDF", NamedType::saving},
};

}  // namespace

FileType type_by_extension(Text name) {
  const std::u16string lower = to_lower(name);
  for (const NamedType& known : named_types)
    if (lower.ends_with(u"." + std::u16string(known.extension))) return known.type;
  return FileType::text;
}

std::u16string ask_for_table(ObThis* s, FileQuestion::Kind kind, Text title) {
  const bool saves = kind == FileQuestion::save;
  FileQuestion question{.kind = kind, .title = std::u16string(title), .extension = u"txt"};
  question.flags = saves ? ask_overwrite : file_must_exist;
  for (const NamedType& known : named_types) {
    const bool is_offered = known.offered_by == NamedType::all || (saves && known.offered_by == NamedType::saving);
    if (!is_offered) continue;
    question.filters.emplace_back(format_text(u"%s (*.%s)", known.name, known.extension),
                                  format_text(u"*.%s", known.extension));
  }
  const FileAnswer answer = ask_for_files(s, question);
  if (!answer || answer->empty()) return u"";
  return answer->front();
}

}  // namespace kx::ravelin
