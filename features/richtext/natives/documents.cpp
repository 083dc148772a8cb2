// The functions for input fields and rows, scrolling, files and printing.
#include <filesystem>

#include "features/printing/printing.h"
#include "features/ravelin/store/hosts.h"
#include "features/richtext/natives/control.h"
#include "platform/file/paths.h"

namespace kx {

using namespace richtext;

namespace {

enum class Location : uint16_t { first, last, next, prior };  // the enumeration `location`

// The selected field, else the one after the caret, else the one in front of it.
std::optional<Place> current_field(const RichText& t) {
  const auto [from, to] = t.selection();
  size_t before = from.offset;
  if (from == to) --before;  // in front of offset 0 that is a huge number, where no object is
  for (const size_t offset : {from.offset, before}) {
    const Object* const object = t.paragraphs()[from.paragraph]->object_at(offset);
    if (object && object->is_field()) return Place{from.paragraph, offset};
  }
  return {};
}

std::u16string name_at(const RichText& t, std::optional<Place> field) {
  if (!field) return u"";
  return t.paragraphs()[field->paragraph]->object_at(field->offset)->name;
}

void select_one(RichText& t, Place at) { t.select(at, {at.paragraph, at.offset + 1}); }

// Runs an event that can refuse something, with a text or a page as its arguments. False when it has answered another
// number than 0, or when the control, the script or the application has ended meanwhile.
bool allowed_by(RichRecord& c, int32_t code, std::optional<std::u16string> text, const PrintedPage& page = {}) {
  ui::Notice notice;
  notice.code = code;
  notice.text = std::move(text);
  // Notices have no fields for pages; page_of() in control.cpp reads these.
  notice.item = page.number;
  notice.other_item = page.count;
  notice.column = page.row;
  if (c.widget->notify(notice) != 0 || !c.live) return false;
  return !c.runtime->engine.pending_exception && !c.runtime->engine.halt_flag();
}

// Prints the pages of a range such as "1-3,5". False also when the range has none of the pages.
bool print_text(RichRecord& c, const print::Settings& settings, Text pages, bool cancel_dialog) {
  RichText& t = c.content();
  const std::optional<print::PageRange> range = print::PageRange::read(pages);
  if (!range || settings.copies <= 0) return false;
  const std::u16string name = t.name.empty() ? u"Document" : t.name;
  const std::shared_ptr<print::Job> job = print::Job::to_printer(name, settings);
  if (!job) return false;

  printing::Progress progress(c.runtime, job, name, cancel_dialog);
  const auto before_page = [&](const PrintedPage& page) {
    const int32_t expected = page.row ? 0 : page.count;         // 0: with rows, nobody knows how many pages will come
    const bool goes_on = progress.page(page.in_job, expected);  // false once the job has been cancelled
    if (!goes_on) return false;
    return allowed_by(c, RichRecord::print_header, {}, page) && allowed_by(c, RichRecord::print_footer, {}, page);
  };
  if (!t.print(*job, *range, before_page) || job->pages() == 0) return false;
  return printing::close(c.runtime, *job);
}

}  // namespace

// ---- Input fields

int32_t rtcInputFieldInsert(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Text name) {
    // Characters that the name of a field can't have in RTF.
    const auto cannot_be_written = [](char16_t c) { return c < u' ' || c == u'"' || c == u'\\'; };
    if (name.empty() || name.size() > longest_name) return -1;
    if (std::ranges::any_of(name, cannot_be_written)) return -1;
    t.insert(make_field(name));
    return 1;
  });
}

int32_t rtcInputFieldChangeData(ObThis* s, uint32_t) {
  const auto body = [](RichText& t, Text name, Text value) { return status(t.change_field(name, value)); };
  return text_method<int16_t>(s, body);
}

int32_t rtcInputFieldGetData(ObThis* s, uint32_t) {
  return text_method<Text>(s, [](RichText& t, Text name) {
    if (!t.has_field(name)) return std::u16string();
    return std::u16string(value_of(t.document().values, name));
  });
}

int32_t rtcInputFieldCurrentName(ObThis* s, uint32_t) {
  return text_method<Text>(s, [](RichText& t) { return name_at(t, current_field(t)); });
}

int32_t rtcInputFieldDeleteCurrent(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) {
    const std::optional<Place> field = current_field(t);
    if (!field) return -1;
    select_one(t, *field);
    t.insert(Text());
    return 1;
  });
}

int32_t rtcInputFieldLocate(ObThis* s, uint32_t) {
  return text_method<Text>(s, [](RichText& t, Location where, std::optional<Text> name) {
    // Where the search starts, in the order of Location. A script may give any number, hence the % below.
    const Place starts[] = {Place(), whole(t.paragraphs()).to, t.selection().to, t.selection().from};
    const bool forward = where == Location::first || where == Location::next;
    const std::optional<Place> field =
        find_field(t.paragraphs(), starts[size_t(where) % std::size(starts)], forward, name.value_or(u""));
    if (field) select_one(t, *field);
    return name_at(t, field);
  });
}

// ---- Rows

int32_t rtczqShareData(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [s](RichText& t, OB_OBJECT_BASE* object) {
    if (!object || t.printing()) return -1;
    const ravelin::StorePtr store = ravelin::FN_ZQGetEngineObject(s, object);
    if (!store) return -1;
    t.set_source(store);
    return 1;
  });
}

int32_t rtcScrollNextRow(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) { return t.scroll_rows(ravelin::Scroll::next_row); });
}

int32_t rtcScrollPriorRow(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) { return t.scroll_rows(ravelin::Scroll::prior_row); });
}

int32_t rtcScrollToRow(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, int32_t row) { return t.scroll_rows(ravelin::Scroll::to_row, row); });
}

// ---- Scrolling and pages

int32_t rtcScroll(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichRecord& c, int32_t lines) { return c.view().scroll_lines(lines); });
}

int32_t rtcScrollNextPage(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichRecord& c) { return c.view().scroll_pages(1); });
}

int32_t rtcScrollPriorPage(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichRecord& c) { return c.view().scroll_pages(-1); });
}

int32_t rtcPreview(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichRecord& c, bool on) {
    c.view().set_preview(on);
    return 1;
  });
}

int32_t rtcIsPreview(ObThis* s, uint32_t) {
  return text_method<bool>(s, [](RichRecord& c) { return c.view().previewing(); });
}

int32_t rtcPageCount(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t) { return t.pages()->count(); });
}

int32_t rtcSelectedPage(ObThis* s, uint32_t) {
  return text_method<int32_t>(s, [](RichText& t) {
    if (t.band() != Band::detail) return 1;  // header and footer are on all pages
    return t.pages()->page_of(t.selection().from);
  });
}

// ---- Files

int32_t rtcInsertDocument(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Text file, bool in_place_of_all, std::optional<FileType> type) {
    return status(t.insert_file(file, type.value_or(type_by_extension(file)), in_place_of_all));
  });
}

int32_t rtcInsertPicture(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [](RichText& t, Text file) { return status(t.insert_picture(file)); });
}

// An event can keep an existing file from being written over.
int32_t rtcSaveDocument(ObThis* s, uint32_t) {
  const auto body = [](RichRecord& c, Text file, std::optional<FileType> type, std::optional<Encoding> encoding) {
    const std::u16string name(file);
    const std::string path = native_path(name);
    if (name.empty()) return -1;
    std::error_code ignored;
    const bool exists = std::filesystem::exists(path, ignored);
    if (exists && !allowed_by(c, RichRecord::file_exists, name)) return -1;
    return status(c.content().save(path, type.value_or(type_by_extension(name)), encoding));
  };
  return text_method<int16_t>(s, body);
}

// ---- Printing

int32_t rtcPrint(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [s](RichRecord& c, int16_t copies, Text range, bool collate, bool cancel_dialog) {
    print::Settings settings = printing::settings(s);
    settings.copies = copies;
    settings.collate = collate;
    return status(print_text(c, settings, range, cancel_dialog));
  });
}

int32_t rtcPrintEx(ObThis* s, uint32_t) {
  return text_method<int16_t>(s, [s](RichRecord& c, bool cancel_dialog) {
    return status(print_text(c, printing::settings(s), u"", cancel_dialog));
  });
}

}  // namespace kx
