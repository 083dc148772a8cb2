// The rich text of a richtextedit, or of a data store or grid with processing=document, as scripts work on it. To the
// editor it adds rows, files and printing. It may have a view.
//
// Formulas and events are scripts, which may do anything to the text, even end its control. So whoever calls a function
// here holds the text with a shared pointer.
#pragma once
#include "features/ravelin/store/moment.h"
#include "features/richtext/layout/flow.h"
#include "features/richtext/layout/pages.h"
#include "features/richtext/model/editor.h"
#include "platform/print/print.h"
#include "runtime/model/ravelin.h"

namespace kx {
struct ObThis;
class OB_OBJECT_BASE;
namespace ravelin {
class Store;
class Listener;
enum class Scroll;
}  // namespace ravelin
}  // namespace kx

namespace kx::richtext {

class View;

enum class FileType : uint16_t { rtf, plain, html, pdf };  // the enumeration `filetype`
FileType type_by_extension(Text file);

// Where a print job stands when a page is about to be made.
struct PrintedPage {
  int32_t number;  // this page's number in the copy for its row, which has `count` pages
  int32_t count;
  int32_t row;     // 0 without rows
  int32_t in_job;  // the page's number among all pages of the job
};
using BeforePage = std::function<bool(const PrintedPage&)>;  // false ends the printing

// When a script works on a text, fetch() comes before and show_changes() afterwards.
class RichText : public Editor, public std::enable_shared_from_this<RichText> {
 public:
  explicit RichText(ObThis* s) : session(s) {}

  ObThis* session;
  std::weak_ptr<View> view;
  std::u16string name;    // of print jobs, and the title of files
  bool has_bands = true;  // header and footer are printed, and can be edited
  Search search;          // the last search, which "find next" repeats

  Flow& flow() { return flows_[band()]; }
  Flow& flow(Band band) { return flows_[band]; }

  // Header and footer can be entered while they are part of the text, and not in the preview.
  bool can_enter(Band) const override;

  virtual void fetch();  // gives the fields the values of the row that is shown, if they have changed; may run scripts
  virtual void show_changes();  // shows the text's changes on the screen

  // ---- Rows (richtext.cpp)

  std::shared_ptr<ravelin::Store> source() const;  // the rows; null when there are none, or they have ended
  void set_source(const std::shared_ptr<ravelin::Store>&);
  // The rows have got another store.
  virtual void follow(const std::shared_ptr<ravelin::Store>& store) { set_source(store); }
  int32_t current_row() const;                            // 0: none
  int32_t scroll_rows(ravelin::Scroll, int32_t row = 0);  // the row that is reached, or -1
  bool has_field(Text name) const;
  // Also in the row, if the value comes from there; without a bookmark, that is the row which is shown.
  bool change_field(Text name, Text value, const Bookmark& = nullptr);
  Bookmark bookmark() const;          // of the row that is shown
  Document filled_from(int32_t row);  // a copy with the values of that row

  // ---- Files (files.cpp). After a failure, the text and the file are as before.

  std::optional<Document> read_file(Text file, FileType) const;
  bool insert_file(Text file, FileType, bool in_place_of_all);
  bool insert_picture(Text file);
  bool save(const std::string& path, FileType, std::optional<Encoding>);

  // ---- Paper (printing.cpp)

  print::Paper paper();  // the document's own paper, else the one that the session has chosen, else the printer's
  std::shared_ptr<const Pages> pages();
  Pages pages_of(const Document&);
  bool print(print::Job&, const print::PageRange& = {}, const BeforePage& = {});  // once for each row
  bool printing() const { return printed_row_.has_value(); }

 private:
  void spliced(Band band, size_t first, size_t removed, size_t added) override {
    flows_[band].spliced(first, removed, added);
  }
  int32_t shown_row() const { return printed_row_.value_or(current_row()); }  // the row whose values the fields have
  Values values_of_row(int32_t row);

  // How each band is laid out in the window, in the order of Band.
  std::array<Flow, 3> flows_{{{document(), detail}, {document(), header}, {document(), footer}}};

  std::weak_ptr<ravelin::Store> source_;
  std::shared_ptr<ravelin::Listener> listener_;  // hears of changes in the rows
  // The state in which fetch() last gave the fields their values. While it is the same, so are the values.
  struct Fetched {
    uint64_t version = 0;  // of the rows
    uint64_t changes = 0;  // of the text
    int32_t row = 0;
    bool operator==(const Fetched&) const = default;
  } fetched_;
  ravelin::Term term_;                  // of these values
  std::optional<int32_t> printed_row_;  // the row that is being printed

  std::optional<std::pair<std::u16string, print::Paper>> printer_;  // the last printer that was asked, and its paper
  std::shared_ptr<const Pages> pages_;
  std::tuple<uint64_t, bool, print::Paper>
      pages_for_;  // revision(), has_bands and the paper that `pages_` were made for
};

// The text of a data store or grid; null unless that has processing=document (letters.cpp).
std::shared_ptr<RichText> text_of_store(ObThis*, OB_OBJECT_BASE*);

}  // namespace kx::richtext
