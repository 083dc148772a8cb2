// Reading and changing a definition by its attributes: the script functions `describe` and `modify`.
#include "features/ravelin/store/store.h"

namespace kx::ravelin {
namespace {

void add_names(const Block& parent, std::u16string& names) {
  for (const Block& block : parent.children) {
    if (block.kind != Kind::argument && !block.name().empty()) {
      if (!names.empty()) names += u' ';
      names += block.name();
    }
    add_names(block, names);
  }
}

// All four margins in one text, to see whether one of them changes.
std::u16string margins(const Definition& definition) {
  std::u16string all;
  for (const Text side : {u"margin.left", u"margin.top", u"margin.right", u"margin.bottom"})
    all += definition.effective_text(definition.part(Kind::page), side) + u" ";
  return all;
}

// All others can be told without writing back a text that may be long.
bool has_text_of_document(const Target& target) {
  if (!target.block || !target.attribute) return false;
  return target.block->kind == Kind::document || target.attribute->path == u"definition";
}

}  // namespace

DefinitionPtr Store::whole_definition() {
  if (letters_) letters_->write_back();
  return definition_;
}

std::u16string Store::describe(Text paths) {
  constexpr Text between = u" \t\r\n,";
  std::u16string lines;
  size_t at = paths.find_first_not_of(between);
  bool is_first = true;
  while (at != Text::npos) {
    if (!is_first) lines += u'\n';
    is_first = false;
    const size_t end = std::min(paths.find_first_of(between, at), paths.size());
    const Text path = paths.substr(at, end - at);
    DefinitionPtr definition = definition_;  // some properties run formulas, and so scripts
    Target target = find_target(*definition, path);
    if (has_text_of_document(target)) {
      definition = whole_definition();
      target = find_target(*definition, path);
    }
    lines += property(target);
    at = paths.find_first_not_of(between, end);
  }
  return lines;
}

// The attribute's value as it was set. If it wasn't set, the layout or the attribute's standard gives the value.
std::u16string Store::property(const Target& target) {
  if (!target.attribute) return {};
  const Block& block = *target.block;
  const Text path = target.attribute->path;
  if (const Setting* setting = block.find(path, target.computed)) return setting->text;
  if (target.computed) return {};  // the formula was asked for, and there is none
  if (target.attribute->flags & (Attribute::read_only | Attribute::of_window)) {
    if (path == u"definition") return definition_->text();
    if (path == u"error") return error_;
    if (path == u"columns") return longlong_text(definition_->column_count());
    if (path == u"pages") return pages() ? longlong_text(pages()->count()) : u"";
    if (path == u"toprow") return longlong_text(view() ? view()->top_row() : std::min(row_count(), 1));
    std::u16string names;  // the only path that is left is `names`
    add_names(definition_->root(), names);
    return names;
  }
  // The layout knows the places and sizes that weren't set, except for the width of a column or formula, which has a
  // standard.
  const bool has_standard_width = block.kind == Kind::column || block.kind == Kind::formula;
  const bool is_laid_out =
      path == u"x" || path == u"y" || path == u"height" || (path == u"width" && !has_standard_width);
  if (is_laid_out && pages()) return double_text(pages()->measure(block, path));
  return definition_->standard_text(block, *target.attribute);
}

// If the current column can't be the current one in the new definition, the first column in the order of the tab key
// becomes the current one.
void Store::use_definition(DefinitionPtr definition) {
  definition_ = std::move(definition);
  names_.forget();
  last_search_ = {};
  if (!can_be_current(current_column_)) {
    pending_.reset();  // what was being typed into the current column
    accepted_.reset();
    current_column_ = 0;
    double lowest = 0;
    for (int column = 1; column <= definition_->column_count(); ++column) {
      if (!can_be_current(column)) continue;
      const double order = definition_->effective_number(*definition_->field(column - 1).block, u"taborder");
      const bool comes_first = !current_column_ || order < lowest;
      if (!comes_first) continue;
      current_column_ = column;
      lowest = order;
    }
  }
  tell({Change::definition});
}

int32_t Store::take_top_row(Block& root) const {
  const Setting* const given = root.find(u"toprow");
  if (!given) return 0;
  if (!view()) mistake(given->at, u"there is no window");
  if (root.choice<Processing>(u"processing") != Processing::grid)
    mistake(given->at, u"the window shows the current row: use setrow");
  const auto row = int32_t(std::clamp(given->number, 1., double(INT32_MAX)));
  root.set(u"toprow", {});
  return row;
}

// Text that is being typed into a column is accepted before the change hides the column.
bool Store::change_definition(const std::function<void(Block&)>& change, Text text) {
  DefinitionPtr old;
  int32_t top_row = 0;
  // Leaves `old` as it is, and answers the definition with the change.
  const auto changed = [&] {
    old = definition_;
    return old->changed(session, [&](Block& root) {
      change(root);
      top_row = take_top_row(root);
    });
  };
  try {
    DefinitionPtr definition = changed();
    if (pending_ && !can_be_current(*definition, current_column_)) {
      if (!accept_text() || stopped()) return false;
      definition = changed();  // a script may have changed the definition meanwhile
    }
    use_definition(std::move(definition));
  } catch (const Mistake& mistake) {
    return fail(u"%s", problem_in(text, mistake).text());
  }
  if (top_row) view()->show_from(top_row);
  if (has_script(kxm_zqnprintmarginchange) && margins(*old) != margins(*definition_)) raise(kxm_zqnprintmarginchange);
  return true;
}

std::u16string Store::modify(Text items) {
  return change_definition([&](Block& root) { read_modifications(root, items); }, items) ? u"" : error_;
}

// An error tells the place of a mistake in the value, whose first character is at 0. The path has no place in that
// text.
bool Store::set_property(Text path, Text value) {
  return change_definition(
      [&](Block& root) { set_path(root, path, std::u16string(value), /*path_at=*/nowhere, /*value_at=*/0); }, value);
}

}  // namespace kx::ravelin
