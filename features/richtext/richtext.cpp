// Input fields and the rows that fill them.
#include "features/richtext/richtext.h"

#include "features/ravelin/store/store.h"
#include "features/richtext/view/view.h"

namespace kx::richtext {
namespace {

class RowListener : public ravelin::Listener {
 public:
  explicit RowListener(RichText& text) : text_(text) {}
  void changed(const ravelin::Change&) override {
    if (const auto view = text_.view.lock()) view->fetch_soon();
  }
  // The store has ended, and the given one has taken its place.
  void followed_by(const ravelin::StorePtr& store) override { text_.follow(store); }

 private:
  RichText& text_;
};

}  // namespace

void RichText::show_changes() {
  if (const auto shown = view.lock()) shown->refresh();
}

// A script may also give a number that is no band.
bool RichText::can_enter(Band band) const {
  if (band == Band::detail) return true;
  const ui::Ref<View> shown = view.lock();
  const bool is_preview = shown && shown->previewing();
  return band <= footer && has_bands && !is_preview;
}

ravelin::StorePtr RichText::source() const {
  const ravelin::StorePtr store = source_.lock();
  if (store && store->attached()) return store;
  return nullptr;
}

void RichText::set_source(const ravelin::StorePtr& store) {
  source_ = store;
  listener_ = std::make_shared<RowListener>(*this);
  store->listeners.push_back(listener_);
  fetched_ = {};  // so that the next fetch() takes the values of the new rows
  if (const auto shown = view.lock()) shown->fetch_soon();
}

int32_t RichText::current_row() const {
  const ravelin::StorePtr store = source();
  if (!store) return 0;
  return store->current_row();
}

int32_t RichText::scroll_rows(ravelin::Scroll how, int32_t row) {
  const ravelin::StorePtr store = source();
  if (!store) return -1;
  return store->scroll(how, row);
}

// The values of all fields that have a column or formula; empty ones for a row that doesn't exist.
Values RichText::values_of_row(int32_t row) {
  const ravelin::StorePtr store = source();
  if (!store) return {};

  // The names come first: a formula is a script, which may change the document's own list.
  Values values;
  for (const auto& [field, value] : document().values)
    if (store->column_number(field)) values.try_emplace(field);
  for (auto& [field, value] : values)
    if (store->row_id(row)) value = store->shown(row, store->column_number(field));
  return values;
}

void RichText::fetch() {
  const ravelin::StorePtr store = source();
  if (!store) return;
  const ravelin::Moment moment;
  const Fetched now{store->version(), changes(), shown_row()};
  if (fetched_ == now && term_.holds()) return;
  fetched_ = now;
  term_ = {};
  const Values values = values_of_row(now.row);
  term_.close();
  for (const auto& [field, value] : values) set_value(field, value);
}

Document RichText::filled_from(int32_t row) {
  const Values values = values_of_row(row);
  Document filled = document();
  for (const auto& [field, value] : values) filled.values[field] = value;
  return filled;
}

bool RichText::has_field(Text field) const {
  if (field.empty()) return false;
  const auto has_it = [&](const Paragraphs& band) {
    return find_field(band, /*from=*/{}, /*forward=*/true, field).has_value();
  };
  return std::ranges::any_of(document().bands, has_it);
}

Bookmark RichText::bookmark() const {
  const ravelin::StorePtr store = source();
  return store ? store->bookmark(shown_row()) : nullptr;
}

bool RichText::change_field(Text field, Text value, const Bookmark& of) {
  if (!has_field(field) || counts_pages(field)) return false;  // nobody can set the number of a page
  const ravelin::StorePtr store = source();
  const int column = store ? store->column_number(field) : 0;
  if (!column) {
    edit_value(field, value);
    return true;
  }

  const int32_t row = of ? store->row_of(of) : shown_row();
  if (of && !row) return true;  // it has gone, so there is nothing to correct either
  const bool taken = store->type_into(row, column, value, Author::person);
  // A refused value still waits in the item as typed text, and is dropped. But the reason may also be a wrong text that
  // a person has typed into another item: that text stays, for the person to correct.
  if (!taken) store->drop_pending_text(value);
  fetch();
  return taken;
}

}  // namespace kx::richtext
