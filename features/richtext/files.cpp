// Reading documents and pictures from files, and saving documents.
#include <cmath>
#include <filesystem>

#include "features/richtext/formats/formats.h"
#include "features/richtext/richtext.h"
#include "features/windows/resources.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/text/code_pages.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx::richtext {
namespace {

constexpr uintmax_t largest_file = 256 << 20;  // bytes: 256 MB

// The content of a file. If a built program carries the file inside, that is taken. Otherwise the file is read from the
// disk, but not for a session with restrictions.
std::optional<std::string> bytes_of(ObThis* s, Text file) {
  if (file.empty()) return {};
  if (const auto carried = read_entry_along_list(s, file)) return std::string(carried->begin(), carried->end());
  if (s->restrictions) return {};
  const std::string path = native_path(file);
  std::error_code error;
  const uintmax_t size = std::filesystem::file_size(path, error);
  if (error || size > largest_file) return {};
  return read_whole_file(path);
}

// The text of a plain file. Its byte order mark tells the encoding; without a mark the text is in the user's code page
// or, if that doesn't fit, in that of Western Europe.
std::u16string decoded(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE")) return decode(bytes, Encoding::utf16le);
  if (bytes.starts_with("\xFE\xFF")) return decode(bytes, Encoding::utf16be);
  if (bytes.starts_with("\xEF\xBB\xBF")) return to_utf16(bytes.substr(3));
  size_t used = 0;
  const std::u16string text = from_ansi(bytes, &used);
  if (used == bytes.size()) return text;
  return from_code_page(bytes, 1252);
}

// The text as bytes, after the encoding's byte order mark. Nothing when the encoding lacks one of the characters.
std::optional<std::string> encoded(const std::u16string& text, Encoding encoding) {
  constexpr std::string_view marks[] = {"", "\xFF\xFE", "\xEF\xBB\xBF", "\xFE\xFF"};  // in the order of Encoding
  const std::optional<std::string> bytes = encode(text, encoding);
  if (!bytes) return {};
  return std::string(marks[size_t(encoding)]) + *bytes;
}

}  // namespace

FileType type_by_extension(Text file) {
  const std::u16string name = to_lower(file);
  if (name.ends_with(u".rtf")) return FileType::rtf;
  if (name.ends_with(u".pdf")) return FileType::pdf;
  if (name.ends_with(u".htm") || name.ends_with(u".html")) return FileType::html;
  return FileType::plain;
}

// Reads RTF or a plain text. The other types can only be written.
std::optional<Document> RichText::read_file(Text file, FileType type) const {
  if (type != FileType::rtf && type != FileType::plain) return {};
  const std::optional<std::string> bytes = bytes_of(session, file);
  if (!bytes) return {};

  // Margins that the file doesn't mention stay as they are. The paper is the file's, else the printer's.
  PageSetup page = document().page;
  page.paper.reset();
  if (type == FileType::rtf) {
    const bool is_utf16 = bytes->starts_with("\xFF\xFE") || bytes->starts_with("\xFE\xFF");
    if (is_utf16) return read_rtf(decoded(*bytes), Extent::file, page);
    return read_rtf(*bytes, Extent::file, page);
  }
  Document plain;
  plain.page = page;
  plain.bands[detail] = paragraphs_of(decoded(*bytes), /*style=*/{}, /*format=*/{});
  return plain;
}

bool RichText::insert_file(Text file, FileType type, bool in_place_of_all) {
  if (type == FileType::plain && !in_place_of_all) {  // takes the style of the place where it is inserted
    const std::optional<std::string> bytes = bytes_of(session, file);
    if (bytes) insert(decoded(*bytes));
    return bytes.has_value();
  }
  std::optional<Document> read = read_file(file, type);
  if (!read) return false;
  if (in_place_of_all) load(std::move(*read));
  else insert(*read);
  return true;
}

bool RichText::insert_picture(Text file) {
  const draw::ImageRef image = FN_ResCreateBitmap(session, file);
  if (!image) return false;
  // The picture also keeps the bytes of its file, which a saved document contains.
  insert(make_picture(image, bytes_of(session, file).value_or("")));
  return true;
}

bool RichText::save(const std::string& path, FileType type, std::optional<Encoding> encoding) {
  if (type == FileType::pdf) {
    const std::shared_ptr<print::Job> job = print::Job::to_file(path, name);
    if (!job || !print(*job)) return false;
    return job->close();
  }

  std::optional<std::string> bytes;
  if (type == FileType::rtf) {
    Document saved = document();
    const auto twips = [](double length) { return int32_t(std::lround(length * twips_per_pixel)); };
    // The file gets the paper in use, also if that is only the printer's.
    saved.page.paper = {twips(paper().width), twips(paper().height)};
    bytes = write_rtf(saved, Extent::file);
  } else if (type == FileType::html) {
    const Encoding chosen = encoding.value_or(Encoding::utf8);
    std::u16string charset = u"utf-16";
    if (chosen == Encoding::utf8) charset = u"utf-8";
    if (chosen == Encoding::ansi) charset = to_utf16(ansi_code_page());
    bytes = encoded(write_html(document(), name, charset), chosen);
  } else if (type == FileType::plain) {
    const Paragraphs& body = document().bands[detail];
    bytes = encoded(plain_text(body, whole(body), document().values), encoding.value_or(Encoding::ansi));
  }
  if (!bytes || !replace_file(path, *bytes)) return false;
  if (type != FileType::html) modified = false;  // a web page can't be read back
  return true;
}

}  // namespace kx::richtext
