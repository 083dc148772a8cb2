// Reading and setting items, their statuses, and the labels of lists and lookups.
#include <algorithm>

#include "features/ravelin/store/calculator.h"
#include "features/ravelin/store/hosts.h"

namespace kx::ravelin {

std::optional<Value> Store::item(int32_t row, int column, Buffer buffer, bool original) {
  if (has_column(column) && rows_->has(buffer, row)) [[likely]] {
    const RowSlot slot = rows_->slot(buffer, row);
    return original ? rows_->original(slot, column - 1) : rows_->get(slot, column - 1);
  }
  if (!has_field(column)) return {};
  if (!rows_->has(buffer, row)) {
    // A formula may be a total, which can be read even when there are no rows.
    const bool of_nothing = buffer == Buffer::primary && !row_count() && (row == 0 || row == 1);
    if (!of_nothing || has_column(column)) return {};
  }
  Calculator calculator(*this);
  calculator.originals = original;
  last_item_ = calculator.field(column - 1, calculator.place(row, buffer));  // the answer may refer to its text
  return Value(last_item_);
}

std::optional<std::u16string> Store::shown(int32_t row, int column, Buffer buffer, bool original) {
  if (!has_field(column) || !rows_->has(buffer, row)) return {};
  Calculator calculator(*this);
  calculator.originals = original;
  return calculator.shown(column - 1, calculator.place(row, buffer));
}

std::u16string Store::shown(int32_t row, int column) { return shown(row, column, Buffer::primary).value_or(u""); }

bool Store::set_item(int32_t row, int column, const Value& given) {
  if (!has_column(column)) return fail(u"there is no column %d", column);
  if (!rows_->has(Buffer::primary, row)) return fail(u"there is no row %d", row);
  const Field& field = definition_->field(column - 1);
  Value value = given;
  std::u16string new_text;  // which the value refers to, if it has to become another text
  if (!fit(value, field, new_text)) return fail(u"%s takes %s", field.name, type_words(field));
  rows_->set(rows_->slot(Buffer::primary, row), column - 1, value, row);
  return true;
}

// ---- Statuses

std::optional<Status> Store::status(int32_t row, int column, Buffer buffer) const {
  if (!rows_->has(buffer, row)) return {};
  if (column && !has_column(column)) return {};
  const RowSlot slot = rows_->slot(buffer, row);
  if (!column) return rows_->status(slot);
  return rows_->changed(slot, column - 1) ? Status::changed : Status::unchanged;
}

bool Store::item_changed(int32_t row, int column) const {
  return is_changed(status(row, column, Buffer::primary).value_or(Status::unchanged));
}

bool Store::set_status(int32_t row, int column, Buffer buffer, Status wanted) {
  if (!status(row, column, buffer)) return fail(u"there is no such item");
  const bool is_for_rows = column && is_new(wanted);  // an item can't be new
  if (wanted > Status::new_changed || is_for_rows) return fail(u"an item is unchanged or changed");
  const RowSlot slot = rows_->slot(buffer, row);
  if (!column) rows_->set_status(slot, wanted);
  else if (wanted == Status::changed) rows_->mark_changed(slot, column - 1, rows_->get(slot, column - 1));
  else rows_->mark_unchanged(slot, column - 1);
  const int32_t told_row = buffer == Buffer::primary ? row : 0;
  rows_->tell({.kind = Change::item, .row = told_row, .count = 1, .column = column});
  return true;
}

// Afterwards the store is as after an update of the database: nothing counts as changed, and the deleted rows are gone.
bool Store::reset_statuses() {
  if (!can_change_rows()) return false;
  rows_->reset_statuses();
  return true;
}

int32_t Store::modified_count() const {
  int32_t count = 0;
  for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
    for (int32_t row = next_modified(0, buffer); row; row = next_modified(row, buffer)) ++count;
  }
  return count;
}

int32_t Store::next_modified(int32_t after, Buffer buffer) const {
  if (after < 0 || buffer > last_buffer) return -1;
  // Not from `after + 1`, since `after` may be the highest number there is.
  for (int32_t before = after; before < rows_->count(buffer); ++before) {
    if (is_changed(rows_->status(rows_->slot(buffer, before + 1)))) return before + 1;
  }
  return 0;
}

bool Store::find_required(Buffer buffer, int32_t& row, int& column, bool updates_only) {
  if (buffer > last_buffer || row < 0 || column < 0) return fail(u"there is no such item");
  const std::span<const Field> columns = definition_->columns();
  row = std::max(row, 1);
  column = std::max(column, 1);  // only in the first row, the search may begin at a later column
  for (; row <= rows_->count(buffer); ++row, column = 1) {
    const RowSlot slot = rows_->slot(buffer, row);
    if (updates_only && !is_changed(rows_->status(slot))) continue;
    for (; size_t(column) <= columns.size(); ++column) {
      const Field& field = columns[size_t(column - 1)];
      const bool needs_value = !field.nullable && !field.automatic;
      if (needs_value && is_null(rows_->get(slot, column - 1))) return true;
    }
  }
  row = 0;
  column = 0;
  return true;
}

// ---- Lists and lookups

StorePtr Store::child(int column) {
  constexpr int most_generations = 3;  // a definition may use itself for a lookup
  if (!has_column(column) || generation_ >= most_generations || !attached_) return nullptr;
  const Block& block = *definition_->field(column - 1).block;
  if (!block.find(u"lookup.from") || block.choice<Editor>(u"editor") != Editor::lookup) return nullptr;
  // The store stays the same as long as the column looks things up in the same definition.
  std::shared_ptr<Lookup>& known = lookups_[column];
  if (known && known->from == block.text(u"lookup.from")) return known->store;
  if (known && known->store) known->store->detach();
  known = std::make_shared<Lookup>(Lookup{std::u16string(block.text(u"lookup.from"))});
  if (const DefinitionPtr definition = load_definition(session, known->from, error_)) {
    known->store = std::make_shared<Store>(session, definition);
    known->store->generation_ = generation_ + 1;
    known->store->parent_ = weak_from_this();
  }
  return known->store;
}

// The labels of check boxes, radio buttons and lists stand in the definition, those of a lookup in the rows of its
// child.
std::optional<std::u16string> Store::label_of(int column, const Value& value) {
  const DefinitionPtr definition = definition_;
  const Field& field = definition->field(column - 1);
  const Editor editor = field.block->find(u"editor") ? field.block->choice<Editor>(u"editor") : Editor::text;
  if (editor == Editor::check || editor == Editor::radio || editor == Editor::list) {
    for (const auto& [choice, label] : field.choices) {
      if (same(choice, value)) return std::u16string(label);
    }
  }
  if (editor != Editor::lookup || is_null(value)) return {};
  if (!child(column)) return {};  // this also makes the lookup that is used below

  const std::shared_ptr<Lookup> lookup = lookups_[column];
  Store& inner = *lookup->store;
  const int value_column = inner.column_number(field.block->text(u"lookup.value"));
  if (!value_column) return {};
  // A grid asks for many labels, so the rows are noted by their values. After a change they are noted anew.
  if (lookup->version != inner.data_version() || lookup->column != value_column) {
    const uint16_t type = inner.definition().field(value_column - 1).type;
    lookup->rows.clear();
    for (int32_t row = 1; row <= inner.row_count(); ++row) {
      const Value in_row = inner.item(row, value_column);
      if (!is_null(in_row)) lookup->rows.emplace(equality_text(in_row, type), row);
    }
    lookup->version = inner.data_version();
    lookup->column = value_column;
  }
  const auto row = lookup->rows.find(equality_text(value, field.type));
  if (row == lookup->rows.end()) return {};
  // If no column is named for the labels, the values are shown.
  const int label_column = inner.column_number(definition->effective_text(*field.block, u"lookup.label"));
  return inner.shown(row->second, label_column, Buffer::primary);
}

std::optional<Kept> Store::value_labelled(int column, Text label) {
  const DefinitionPtr definition = definition_;  // showing the rows of a lookup may run scripts
  const Field& field = definition->field(column - 1);
  for (const auto& [choice, own] : field.choices) {
    if (own == label) return choice;
  }
  const StorePtr inner = child(column);
  if (!inner) return {};
  const int values = inner->column_number(field.block->text(u"lookup.value"));
  const int labels = inner->column_number(definition->effective_text(*field.block, u"lookup.label"));
  if (!values || !labels) return {};
  std::u16string new_text;
  for (int32_t row = 1; row <= inner->row_count(); ++row) {
    if (inner->shown(row, labels) != label) continue;
    Value value = inner->item(row, values);
    if (!fit(value, field, new_text)) return {};
    return Kept(value);
  }
  return {};
}

}  // namespace kx::ravelin
