// Natives that save the rows of a store in files, and import rows.
#include "features/ravelin/files/files.h"

#include "features/ravelin/natives/call.h"
#include "platform/file/paths.h"
#include "runtime/events/desktop_services.h"

namespace kx {

using namespace ravelin;

namespace {

// An encoding as scripts give it. Any unknown one is `ansi`, the code page of the user.
Encoding encoding_of(uint16_t value) { return value <= uint16_t(Encoding::utf16be) ? Encoding(value) : Encoding::ansi; }

// Lets the user choose a file, and answers its name. "" if there is none; then the store has the reason.
std::u16string ask_for_file(Call& call, FileQuestion::Kind kind) {
  const Text title = kind == FileQuestion::save ? u"Save Rows As" : u"Import Rows";
  const std::u16string name = ask_for_table(call.session, kind, title);
  if (!name.empty() && !call->stopped()) return name;
  call->fail(u"no file was chosen");
  return u"";
}

// (file [, encoding] [, separator, quote, line end, labels]). Only the file may not be null: a delimiter that is null
// or left out is the usual one. So `call.null`, which any null argument sets, is cleared in between, and `ready()` only
// asks whether there is a store.
int32_t save_as_shown(ObThis* s, uint32_t count, bool with_encoding) {
  Call call(s, count);
  const Text name = call.text();
  const bool has_name = !call.null;
  call.null = false;
  Encoding encoding = with_encoding ? Encoding::utf16le : Encoding::ansi;
  if (with_encoding && call.more()) encoding = encoding_of(call.choice());
  Delimiters with{.null_apart = false};  // an empty text is written like a null, without quotes
  for (Text* part : {&with.separator, &with.quote, &with.line_end}) {
    call.null = false;
    if (!call.more()) continue;
    const Text given = call.text();
    if (!call.null) *part = given;
  }
  const bool labels = call.more() && call.boolean();
  call.null = false;
  if (!has_name || !call.ready()) return call.status(false);
  std::u16string chosen(name);
  if (name.empty()) chosen = ask_for_file(call, FileQuestion::save);
  return call.status(!chosen.empty() && save_shown(*call.store, native_path(chosen), with, labels, encoding));
}

// ([type,] [text,] first line, last line, first field, last field, first column). The script may leave out the range or
// its end. A null has another meaning in each part, so the call notes them separately.
struct StoreImportCall : Call {
  StoreImportCall(ObThis* s, uint32_t count, bool with_text) : Call(s, count) {
    // The type may be left out. It is a value of an enumeration, and these count as classes; no other argument does.
    const OBDATA* const first = count ? s->call.arguments.nodes : nullptr;
    if (first && first->is_class() && !first->is_array()) type = FileType(choice());
    null_type = std::exchange(null, false);
    if (with_text) source = text();
    null_source = null;
    null = !store;  // without a store the range isn't read, and the answer is null
    if (more() && !null) range.first_line = whole();
    if (more() && !null) range.last_line = whole();
    if (more() && !null) range.first_field = column();  // a number, or the name of the column with that number
    if (more() && !null) range.last_field = integer();
    if (more() && !null) range.first_column = integer();
  }
  // What the native answers to a null in place of the type.
  int32_t no_type() {
    null = false;
    return long_result(-3);
  }

  std::optional<FileType> type;
  Text source;
  bool null_type = false;
  bool null_source = false;
  ImportRange range;
};

}  // namespace

// ([file, type, headings [, encoding]]): without a file the user is asked, and its extension tells the type.
int32_t fnSaveAs(ObThis* s, uint32_t count) {
  Call call(s, count);
  std::u16string name(count ? call.text() : Text());
  std::optional<FileType> type;
  if (count) type = FileType(call.choice());
  const bool headings = !count || call.boolean();
  Encoding encoding = Encoding::ansi;
  if (call.more()) encoding = encoding_of(call.choice());
  if (call.ready() && name.empty()) name = ask_for_file(call, FileQuestion::save);
  if (!call.ready() || name.empty()) return call.status(false);
  const FileType chosen = type.value_or(type_by_extension(name));
  return call.status(save_as(*call.store, native_path(name), chosen, headings, encoding));
}

int32_t fnSaveAsAscii(ObThis* s, uint32_t count) { return save_as_shown(s, count, /*with_encoding=*/false); }

int32_t fnSaveAsFormattedText(ObThis* s, uint32_t count) { return save_as_shown(s, count, /*with_encoding=*/true); }

// Without a file, or with null, the user is asked.
int32_t fnImportFile(ObThis* s, uint32_t count) {
  StoreImportCall call(s, count, /*with_text=*/true);
  if (call.null_type) return call.no_type();
  std::u16string name(call.source);
  if (call.ready() && name.empty()) name = ask_for_file(call, FileQuestion::open);
  if (!call.ready() || name.empty()) return call.long_result(-1);
  const FileType type = call.type.value_or(type_by_extension(name));
  return call.long_result(import_file(*call.store, native_path(name), type, call.range));
}

int32_t fnImportString(ObThis* s, uint32_t count) {
  StoreImportCall call(s, count, /*with_text=*/true);
  if (call.null_type) return call.no_type();
  call.null |= call.null_source;
  if (!call.ready()) return call.long_result(-1);
  const FileType type = call.type.value_or(FileType::text);
  return call.long_result(import_text(*call.store, call.source, type, call.range));
}

int32_t fnImportClipboard(ObThis* s, uint32_t count) {
  StoreImportCall call(s, count, /*with_text=*/false);
  if (call.null_type) return call.no_type();
  if (!call.ready()) return call.long_result(-1);
  const std::optional<std::string> bytes = clipboard_bytes(s, plain_text_clip);
  if (!bytes) {
    call->fail(u"the clipboard has no text");
    return call.long_result(-1);
  }
  // Text that was copied from a grid comes with the names of its columns.
  const std::string names = clipboard_bytes(s, column_names_clip).value_or("");
  const FileType type = call.type.value_or(FileType::text);
  return call.long_result(
      import_pasted(*call.store, to_utf16(*bytes), type, call.range, to_utf16(names), Author::program));
}

}  // namespace kx
