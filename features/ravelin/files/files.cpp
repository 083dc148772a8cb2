// Saving and importing the rows of a store.
#include "features/ravelin/files/files.h"

#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {
namespace {

// Does the work; a problem with a file becomes the store's error.
template <class Work>
bool attempt(Store& store, Work&& work) try {
  work();
  return true;
} catch (const FileProblem& problem) {
  return store.fail(u"%s", problem.reason);
}

// The columns that files can hold: all but blobs. They count from 0.
std::vector<int> file_columns(const Definition& definition) {
  std::vector<int> columns;
  for (int index = 0; index < definition.column_count(); ++index)
    if (definition.field(index).type != type_blob) columns.push_back(index);
  return columns;
}

// ---- Saving

// The columns with their values as they are stored.
class StoredValues final : public Table {
 public:
  explicit StoredValues(Store& store) : rows_(store.rows()), columns_(file_columns(store.definition())) {
    for (const int index : columns_) {
      const Field& field = store.definition().field(index);
      headings.push_back({std::u16string(field.name), field});
    }
    rows = store.row_count();
  }
  // After a sort the rows lie all over the memory: first their cells are sent for, then their texts.
  Value at(int32_t row, size_t column) override {
    if (!column && row < rows - 8) {
      rows_.prefetch(rows_.slot(Buffer::primary, row + 9));
      for (size_t i = 0; i < columns_.size(); ++i)
        if (headings[i].type.type == type_string)
          prefetch_text(rows_.get(rows_.slot(Buffer::primary, row + 5), columns_[i]));
    }
    return rows_.get(rows_.slot(Buffer::primary, row + 1), columns_[column]);
  }

 private:
  static void prefetch_text(const Value& value) {
    if (const auto* text = std::get_if<Text>(&value)) __builtin_prefetch(text->data());
  }
  const Rows& rows_;
  const std::vector<int> columns_;
};

// What a person sees of the rows: visible columns with their labels, and formulas if they are asked for.
class ShownValues final : public Table {
 public:
  // Formulas outside of the detail are sums and the like, which aren't part of a row.
  ShownValues(Store& store, bool formulas) : store_(store), calculator_(store) {
    const Definition& definition = calculator_.definition();
    const std::vector<Block>& detail = definition.part(Kind::detail).children;
    for (int index = 0; index < int(definition.fields().size()); ++index) {
      const Field& field = definition.field(index);
      const auto is_field = [&](const Block& element) { return &element == field.block; };
      const bool is_wanted = !field.formula || (formulas && std::ranges::any_of(detail, is_field));
      const bool visible = field.block->on(u"visible") || field.block->formula(u"visible");
      if (!visible || !is_wanted || field.type == type_blob) continue;
      fields_.push_back(index);
      const bool has_labels = !field.choices.empty() || field.block->find(u"lookup.from");
      const bool shows_numbers = is_numeric(field.type) && !has_labels;
      headings.push_back({definition.effective_text(*field.block, u"label"), {}, shows_numbers});
    }
    rows = store.row_count();
    right_to_left = store.right_to_left();
  }
  Value at(int32_t row, size_t column) override {
    const Block& block = *calculator_.definition().field(fields_[column]).block;
    const Place place = calculator_.place(row + 1);
    const bool hidden = block.formula(u"visible") && calculator_.number(block, u"visible", place) == 0;
    text_.clear();
    if (!hidden) text_ = calculator_.shown(fields_[column], place);
    if (store_.stopped()) file_problem(u"a script has failed");
    return Text(text_);
  }

 private:
  Store& store_;
  Calculator calculator_;
  std::vector<int> fields_;
  std::u16string text_;
};

// ---- Importing

// Makes rows of records. They lie in no buffer until all have been read, so a mistake leaves the store as it was.
class Import {
 public:
  Import(Store& store, FileType type, const ImportRange& range)
      : store_(store), definition_(store.definition()), range_(range), by_name_(type == FileType::xml),
        columns_(file_columns(definition_)), one_column_(columns_.size() == 1) {}
  ~Import() { store_.rows().drop(slots_); }

  // Says that a person has copied the records. `names` are those of their columns, if they come from a grid; with
  // `has_values`, the records have values as they are stored.
  void is_pasted(Text names, bool has_values) {
    pasted_ = true;
    has_values_ = has_values;
    const bool has_range = range_.first_field >= 0 || range_.last_field >= 0 || range_.first_column >= 0;
    if (has_range) return;
    std::vector<Text> fields;
    while (!names.empty()) {
      fields.push_back(names.substr(0, names.find(u'\t')));
      names.remove_prefix(std::min(fields.back().size() + 1, names.size()));
    }
    std::vector<size_t> order;
    bool any = false;
    for (const int index : columns_) {
      const Field& column = definition_.field(index);
      const auto is_column = [&](Text name) { return !column.automatic && same_name(name, column.name); };
      const auto found = std::ranges::find_if(fields, is_column);
      if (found != fields.end()) any = true;
      order.push_back(size_t(found - fields.begin()));
    }
    if (any) order_ = std::move(order);
  }

  bool by_person = false;  // no script has asked for it

  // Imports all that `read` gives, behind the other rows. Answers how many rows that are, or -1.
  template <class Read>
  int32_t run(Read&& read) {
    if (!store_.may_move_rows()) return -1;
    std::vector<std::u16string> names;
    for (const int index : columns_) names.emplace_back(definition_.field(index).name);
    if (pasted_) reader_.emplace(store_);
    const bool done = attempt(store_, [&] {
      check_range();
      read(names, [this](std::span<const Cell> cells) { return add(cells); });
    });
    reader_.reset();  // the calculator would hold the rows where they are
    if (!done) return -1;
    const std::vector<RowSlot> added = std::exchange(slots_, {});
    store_.rows().put(Buffer::primary, 0, added);
    store_.announce_row();
    return int32_t(added.size());
  }

 private:
  void check_range() {
    const auto is_empty = [](int first, int last) {
      if (!first || !last) return true;
      return last > 0 && last < first;
    };
    if (is_empty(range_.first_line, range_.last_line) || is_empty(range_.first_field, range_.last_field))
      file_problem(u"the range is empty");
    passed_over_ = std::erase_if(columns_, [&](int index) { return index + 1 < range_.first_column; });
    if (!range_.first_column || columns_.empty()) file_problem(u"there is no column to import into");
  }

  // Makes a row of a record. False when the range ends here.
  bool add(std::span<const Cell> cells) {
    ++line_;
    std::vector<Cell> ordered;
    for (const size_t field : order_) ordered.push_back(field < cells.size() ? cells[field] : Cell());
    const bool is_blank_line = cells.size() == 1 && !cells[0];
    if (!order_.empty() && !is_blank_line) cells = ordered;

    // Fields from `first` on belong to the columns in their order, but only those from `wanted` to `end` are taken.
    const size_t wanted = size_t(std::max(range_.first_field, 1) - 1);
    const size_t first = by_name_ ? passed_over_ : wanted;  // a field with a name goes to no other column
    const size_t last = range_.last_field < 0 ? SIZE_MAX : size_t(range_.last_field);
    const size_t end = std::min({cells.size(), first + columns_.size(), last});
    const bool is_passed_over = is_blank_line && !one_column_ && !by_name_;
    if (line_ >= range_.first_line && !is_passed_over) {
      const RowSlot slot = slots_.emplace_back(store_.rows().make(Status::new_changed));
      for (size_t i = std::max(first, wanted); i < end; ++i)
        if (cells[i]) fill(slot, columns_[i - first], *cells[i], i);
      if (by_person) check(slot);
    }
    return range_.last_line < 0 || line_ < range_.last_line;
  }

  // Applies the checks of the columns to a row: what couldn't be typed can't be pasted.
  void check(RowSlot slot) {
    for (const int index : columns_) {
      const Block& block = *definition_.field(index).block;
      const Expression* const rule = block.expression(u"check");
      const Value passed = rule ? (*reader_)(*rule, {slot}) : Value();
      if (is_null(passed) || is_true(passed)) continue;
      const Text complaint = block.text(u"complaint");
      if (!complaint.empty()) file_problem(u"line %lld: %s", line_, complaint);
      file_problem(u"line %lld: the value of %s isn't allowed", line_, definition_.field(index).name);
    }
  }

  void fill(RowSlot slot, int index, Text text, size_t field_index) {
    const Field& field = definition_.field(index);
    const bool blank = text.find_first_not_of(u' ') == Text::npos;
    if (blank && field.type != type_string) return;
    Value value;
    if (!read(text, index, value))
      file_problem(u"line %lld, column %d: %s takes %s, not '%s'", line_, field_index + 1, field.name,
                   type_words(field), text.substr(0, 50));
    store_.rows().fill(slot, index, value);
  }

  // The value that a text means for a column. A person may have copied a value, the label of one, or what is shown.
  bool read(Text text, int index, Value& value) {
    const Field& field = definition_.field(index);
    if (!pasted_) return parse(text, field, value);
    if (has_values_ && parse(text, field, value)) return true;
    if (const auto labelled = store_.value_labelled(index + 1, text)) {
      kept_ = *labelled;
      value = kept_;
      return true;
    }
    const auto plain = reader_->read(index, {}, text);
    if (!plain) return false;
    if (field.type != type_string && plain->empty()) return true;
    if (!parse(*plain, field, value)) return false;
    kept_ = Kept(value);  // a text lies in `plain`
    value = kept_;
    return true;
  }

  Store& store_;
  const Definition& definition_;
  const ImportRange range_;
  const bool by_name_;
  std::vector<int> columns_;
  const bool one_column_;   // then an empty line is a null
  size_t passed_over_ = 0;  // how many columns lie in front of the range
  std::vector<RowSlot> slots_;
  int64_t line_ = 0;
  bool pasted_ = false;
  bool has_values_ = false;
  std::optional<Calculator> reader_;  // reads what people write
  std::vector<size_t> order_;         // the field for each column, if they have names
  Kept kept_;                         // holds the text of the value that was read last
};

}  // namespace

bool save_as(Store& store, const std::string& path, FileType type, bool headings, Encoding encoding) {
  if (type == FileType::pdf) return store.pages_or_error() && store.pages()->save_pdf(path);
  return attempt(store, [&] {
    const auto save = [&](Table&& table) { save_table(path, table, type, headings, encoding); };
    if (type == FileType::html) save(ShownValues(store, false));
    else save(StoredValues(store));
  });
}

bool save_shown(Store& store, const std::string& path, const Delimiters& with, bool labels, Encoding encoding) {
  ShownValues table(store, true);
  return attempt(store, [&] { save_delimited(path, table, with, labels, encoding); });
}

int32_t import_file(Store& store, const std::string& path, FileType type, const ImportRange& range) {
  return Import(store, type, range).run([&](const auto& names, const RecordSink& sink) {
    read_table_file(path, type, names, sink);
  });
}

int32_t import_text(Store& store, Text text, FileType type, const ImportRange& range) {
  return Import(store, type, range).run([&](const auto& names, const RecordSink& sink) {
    read_table_text(text, type, names, sink);
  });
}

int32_t import_pasted(Store& store, Text text, FileType type, const ImportRange& range, Text column_names,
                      bool by_person) {
  Import import(store, type, range);
  import.by_person = by_person;
  // Behind the names are the values, of which the text may show less.
  const size_t end = std::min(column_names.find(u"\r\n"), column_names.size());
  const bool has_values = type == FileType::text && end < column_names.size();
  import.is_pasted(column_names.substr(0, end), has_values);
  if (has_values) text = column_names.substr(end + 2);
  return import.run([&](const auto& names, const RecordSink& sink) { read_table_text(text, type, names, sink); });
}

}  // namespace kx::ravelin
