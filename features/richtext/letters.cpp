// Data stores and grids with processing=document. Their definition has a rich text, the letter, in which each row fills
// the fields. So there is a copy of the letter for each row, and the pages of all copies are what is counted and
// printed.
#include <cmath>

#include "features/printing/printing.h"
#include "features/ravelin/store/hosts.h"
#include "features/richtext/formats/formats.h"
#include "features/richtext/view/view.h"
#include "platform/file/file_state.h"
#include "platform/file/paths.h"
#include "runtime/values/values.h"

namespace kx::richtext {
namespace {

using ravelin::Block, ravelin::Kind, ravelin::Store;

// The text of a data store or grid. It is kept in the definition: read from there by fetch(), and written back by
// show_changes() when it was edited. So scripts that take the definition or a saved state have the text with it.
class Letter : public RichText {
 public:
  using RichText::RichText;
  bool damaged() const { return damaged_; }          // the text couldn't be read
  void follow(const ravelin::StorePtr&) override {}  // which has a letter of its own

  void fetch() override {
    const auto store = source();
    if (store && has_new_file()) definition_ = nullptr;  // so all is read again
    if (store && definition_ != store->hold_definition()) take_over_definition(*store);
    RichText::fetch();
  }

  void show_changes() override {
    const auto store = source();
    if (store && changes() != written_changes_) {
      written_changes_ = changes();
      write_into_definition(*store);
    }
    RichText::show_changes();
  }

 private:
  void take_over_definition(Store& store) {
    const bool is_first = !definition_;
    definition_ = store.hold_definition();
    const Block& block = definition_->part(Kind::document);
    const Text rtf = block.text(u"rtf");
    const Text file = block.text(u"file");
    if (is_first || rtf != rtf_ || file != file_) {
      // A definition can have the text itself, the name of a file with it, or both. The text itself counts, unless only
      // the name of the file has changed.
      const bool has_old_text = !is_first && rtf == rtf_;
      const bool has_new_text = !rtf.empty() && !has_old_text;
      const bool from_file = !file.empty() && !has_new_text;
      read_text(rtf, file, from_file);
    }
    take_over_page();
  }

  // Whether the text is that of a file, which has been written since.
  bool has_new_file() const {
    const bool shows_file = rtf_.empty() && !file_.empty() && changes() == written_changes_;
    return shows_file && !printing() && read_.is_outdated();
  }

  // Reads the text anew. Where a file replaces a text that the definition has, `written_changes_` stays as it was, so
  // that show_changes() writes the new text there.
  void read_text(Text rtf, Text file, bool from_file) {
    set_page({});  // or read_file() would keep the margins of the old text
    std::optional<Document> read = Document();
    read_ = FileReading(native_path(file));
    if (from_file) read = read_file(file, type_by_extension(file));
    else if (!rtf.empty()) read = read_rtf(rtf, Extent::file);
    damaged_ = !read;
    load(std::move(read).value_or(Document()));
    rtf_ = rtf;
    file_ = file;
    if (!from_file || rtf.empty()) written_changes_ = changes();
  }

  // What the definition's block `page` says holds over the text's own paper and margins.
  void take_over_page() {
    const Block& block = definition_->part(Kind::page);
    const auto twips = [](double pixels) {
      constexpr double most_pixels = 4000;  // more than 41 inches
      return int32_t(std::lround(std::clamp(pixels, 0., most_pixels) * twips_per_pixel));
    };
    PageSetup page = document().page;
    const std::pair<Text, int32_t&> margins[] = {{u"margin.left", page.left},
                                                 {u"margin.top", page.top},
                                                 {u"margin.right", page.right},
                                                 {u"margin.bottom", page.bottom}};
    for (const auto& [path, margin] : margins) {
      const ravelin::Setting* setting = block.find(path);
      if (!setting) setting = block.find(u"margins");  // of all four sides
      if (setting) margin = twips(setting->number * definition_->pixels_per_unit());
    }
    if (block.find(u"paper") || block.find(u"landscape")) {
      const std::optional<print::Paper> named = print::paper_named(block.text(u"paper"));
      const print::Paper upright = named ? *named : paper();
      const print::Paper sheet = upright.turned(block.on(u"landscape"));
      page.paper = {twips(sheet.width), twips(sheet.height)};
    }
    set_page(page);
  }

  // There is no row 0, so the fields that rows fill are written empty. `rtf_` is set first, so that fetch(), which
  // takes over the changed definition, doesn't read this text as a new one.
  void write_into_definition(Store& store) {
    damaged_ = false;
    rtf_ = to_utf16(write_rtf(filled_from(0), Extent::file));
    store.set_property(u"ravelin.document.rtf", rtf_);
    fetch();
  }

  ravelin::DefinitionPtr definition_;
  std::u16string rtf_;  // this and the file as the definition had them last
  std::u16string file_;
  FileReading read_;              // of the file
  uint64_t written_changes_ = 0;  // changes() when the definition last had the same text
  bool damaged_ = false;
};

class Letters : public ravelin::Pages {
 public:
  explicit Letters(Store& store) : letter(std::make_shared<Letter>(store.session)), store_(store) {
    letter->set_source(store.shared_from_this());
  }
  const std::shared_ptr<Letter> letter;

  void write_back() override { letter->show_changes(); }
  void changed(const ravelin::Change&) override {}  // count_pages() finds out what has changed
  int32_t count() override {
    count_pages();
    return first_pages_.back() - 1;
  }
  uint64_t edition() override {
    count_pages();
    return edition_;
  }
  int32_t page_of(int32_t row) override {
    count_pages();
    // Rows that don't exist count as the first or last one. After the last row's entry there is one more.
    return first_pages_[size_t(std::clamp(row - 1, 0, int32_t(first_pages_.size()) - 2))];
  }
  int32_t page_of(const Block&, int32_t row) override { return page_of(row); }
  double measure(const Block&, Text) override { return 0; }  // elements have no place in a document

  bool print(bool cancel_dialog, bool print_dialog) override;
  bool cancel_printing() override {
    if (job_) job_->cancel();
    return job_ != nullptr;
  }
  bool print_into(uint32_t number) override {
    const std::shared_ptr<print::Job> job = printing::job_numbered(store_.session, number);
    if (!job) return store_.fail(u"there is no such print job");
    return ready() && add_pages(*job);
  }
  bool save_pdf(const std::string& path) override {
    if (!ready()) return false;
    const std::shared_ptr<print::Job> job = print::Job::to_file(path);
    if (job && !add_pages(*job)) return false;
    if (job && job->close()) return true;
    return store_.fail(u"%s can't be written", path);
  }

 private:
  // Brings the letter up to date. False, with the reason in the store, when it can't be printed now.
  bool ready() {
    letter->fetch();
    if (letter->damaged()) return store_.fail(u"the document can't be read");
    if (letter->printing()) return store_.fail(u"the document is being printed");
    const Text paper = store_.definition().part(Kind::page).text(u"paper");
    if (!paper.empty() && !print::paper_named(paper)) return store_.fail(u"there is no paper '%s'", paper);
    return true;
  }
  void count_pages();
  std::u16string range_of_definition() const {
    return std::u16string(store_.definition().part(Kind::page).text(u"range"));
  }
  // Reads which pages are wanted. Nothing, with the reason in the store, when the letters have none of them.
  std::optional<print::PageRange> pages_in(const std::u16string& range);
  // Puts the pages that the definition wants into a job, without events.
  bool add_pages(print::Job& job) {
    const std::optional<print::PageRange> range = pages_in(range_of_definition());
    return range && letter->print(job, *range);
  }

  Store& store_;
  std::shared_ptr<print::Job> job_;                       // while print() runs
  std::vector<int32_t> first_pages_{1, 2};                // of each row, and the page after the last row
  std::tuple<uint64_t, uint64_t, print::Paper> counted_;  // the data, text and paper for which they were counted
  ravelin::Term term_;
  uint64_t edition_ = 0;  // grows whenever they are counted
};

// A formula that asks for the pages while they are counted gets the answer from before.
void Letters::count_pages() {
  const ravelin::Moment moment;
  letter->fetch();
  const std::tuple now{store_.data_version(), letter->changes(), letter->paper()};
  if (counted_ == now && term_.holds()) return;
  counted_ = now;
  term_ = {};
  std::vector<int32_t> first_pages{1};
  for (int32_t row = 1; row <= std::max(store_.row_count(), 1); ++row)
    first_pages.push_back(first_pages.back() + letter->pages_of(letter->filled_from(row)).count());
  first_pages_ = std::move(first_pages);
  term_.close();
  ++edition_;
}

std::optional<print::PageRange> Letters::pages_in(const std::u16string& range) {
  const std::optional<print::PageRange> wanted = print::PageRange::read(range);
  if (!wanted) {
    store_.fail(u"'%s' isn't a range of pages", range);
    return {};
  }
  if (range.empty()) return wanted;  // all pages, which needn't be counted
  const int32_t last = count();
  for (int32_t page = 1; page <= last; ++page)
    if (wanted->has(page)) return wanted;
  store_.fail(u"there is no page in the range '%s'", range);
  return {};
}

// Events can refuse the start, and stop the job before each page.
bool Letters::print(bool cancel_dialog, bool print_dialog) {
  ObThis* const s = store_.session;
  if (job_) return false;
  if (!store_.accept_text() || !ready()) return false;

  // The definition may say how many copies and which pages. The dialog begins with these, and a person may change them.
  const Block& page = store_.definition().part(Kind::page);
  print::Settings settings = printing::settings(s);
  if (page.find(u"copies"))
    settings.copies = int32_t(std::min(page.number(u"copies"), 9999.));  // more can only be a mistake
  std::u16string wanted = range_of_definition();
  if (print_dialog && !printing::ask_before_printing(s, settings, &wanted))
    return store_.fail(u"printing was cancelled");
  const std::optional<print::PageRange> range = pages_in(wanted);
  if (!range) return false;

  const int32_t pages = count();
  if (store_.raise(kxm_zqnprintstart, {node_long(pages)})) return store_.fail(u"printing was refused");
  const std::u16string name = u"Document";
  const std::shared_ptr<print::Job> job = print::Job::to_printer(name, settings);
  job_ = job;
  if (!job) return store_.fail(u"no print job can be opened");

  // The other windows take no input as long as `progress` exists, so it ends before the last event.
  std::optional<printing::Progress> progress(std::in_place, s, job, name, cancel_dialog);
  const auto before_page = [&](const PrintedPage& next) {
    if (!progress->page(next.in_job, pages)) return false;
    constexpr int32_t copy = 1;  // the event also tells of which copy the page is
    return !store_.raise(kxm_zqnprintpage, {node_long(next.in_job), node_long(copy)});
  };
  const bool made = letter->print(*job, *range, before_page);
  progress.reset();
  job_.reset();
  const int32_t printed = job->pages();
  if (!made) return store_.fail(u"printing was cancelled");
  if (!printing::close(s, *job)) return store_.fail(u"%s", job->error());
  store_.raise(kxm_zqnprintend, {node_long(printed)});
  return true;
}

std::shared_ptr<Letter> letter_of(Store& store) {
  if (!store.is_document()) return nullptr;
  const auto* const letters = dynamic_cast<Letters*>(store.pages());
  if (!letters) return nullptr;
  return letters->letter;
}

}  // namespace

std::shared_ptr<RichText> text_of_store(ObThis* s, OB_OBJECT_BASE* object) {
  if (!object) return nullptr;
  const ravelin::StorePtr store = ravelin::FN_ZQGetEngineObject(s, object);
  if (!store) return nullptr;
  return letter_of(*store);
}

// Data stores and grids look up these two functions by name, so that they needn't be linked with this library. The
// caller owns the pages.
extern "C" ravelin::Pages* kx_richtext_pages(Store& store) { return new Letters(store); }

// Makes the widget that a grid shows in place of its rows; none without a letter.
extern "C" void kx_richtext_view(Store& store, std::shared_ptr<ui::Widget>& made) {
  const std::shared_ptr<Letter> letter = letter_of(store);
  if (!letter) return;
  const auto view = std::make_shared<View>(letter);
  view->is_in_grid = true;  // the grid gets all keys first
  view->set_options({.pop_menu = true, .vscroll = true});
  made = view;
}

}  // namespace kx::richtext
