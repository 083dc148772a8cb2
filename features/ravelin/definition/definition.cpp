// Makes definitions, and answers questions about them.
#include "features/ravelin/definition/definition.h"

#include <algorithm>
#include <cmath>

namespace kx::ravelin {
namespace {

// Prepares the copy of a block for another definition, where the block is compiled anew. Its places in the old text
// mean nothing in the new definition.
void forget_source(Block& block) {
  block.at = nowhere;
  for (Setting& setting : block.settings) {
    setting.at = nowhere;
    setting.expression = nullptr;
  }
  for (Block& child : block.children) forget_source(child);
}

// Adds the files of pictures, and the definitions by which lookups get their rows. Such a definition is a text file or
// an entry of a library.
void add_files(const Block& block, std::vector<std::u16string>& names) {
  const Setting* const file = block.find(u"file");
  if (file && !file->text.empty()) names.push_back(file->text);
  if (block.kind == Kind::column && block.choice<Editor>(u"editor") == Editor::lookup) {
    const std::u16string from(block.text(u"lookup.from"));
    names.push_back(to_lower(from).ends_with(u".vqr") ? from : from + u".zqo");
  }
  for (const Block& child : block.children) add_files(child, names);
}

// A text has room for as many letters as its size says, within reason.
double width_in_pixels(const Field& field) {
  switch (field.type) {
    case type_string:
      if (!field.size) return 160;
      return std::clamp(field.size * 7.0 + 12, 60.0, 240.0);
    case type_datetime: return 150;
    case type_long:
    case type_ulong:
    case type_time: return 70;
    default: return 90;
  }
}

}  // namespace

bool Field::shows_number() const { return is_numeric(type) && choices.empty() && !block->find(u"lookup.from"); }

DefinitionPtr Definition::read(ObThis* s, Text text) {
  Block root = read_blocks(text);
  for (const Setting& setting : root.settings)
    if (setting.attribute->flags & Attribute::of_window)
      mistake(setting.at, u"%s can only be modified", setting.attribute->path);
  return std::make_shared<Definition>(s, std::move(root));
}

DefinitionPtr Definition::changed(ObThis* s, const std::function<void(Block&)>& change) const {
  Block root = root_;
  forget_source(root);
  change(root);
  const std::vector<Block>& columns = root.child_or_empty(Kind::source).children;
  if (columns.size() > size_t(column_count_)) mistake(columns.back().at, u"a column can't be added");
  return std::make_shared<Definition>(s, std::move(root));
}

std::u16string Definition::text() const { return write_blocks(root_); }

std::vector<uint16_t> Definition::column_types() const {
  std::vector<uint16_t> types;
  for (const Field& column : columns()) types.push_back(column.type);
  return types;
}

int Definition::field_number(Text name) const {
  if (name.starts_with(u'#')) {
    size_t used = 0;
    const int64_t number = parse_longlong(name.substr(1), &used);
    const bool is_number = used + 1 == name.size() && number > 0;
    if (!is_number || size_t(number) > fields_.size()) return 0;
    return int(number);
  }
  const auto found = names_.find(name);
  return found == names_.end() ? 0 : found->second.field;
}

int Definition::field_number(const Block& block) const {
  if (!block.name().empty()) return field_number(block.name());
  const auto found = std::ranges::find(fields_, &block, &Field::block);
  return found == fields_.end() ? 0 : int(found - fields_.begin()) + 1;
}

const Block* Definition::named(Text name) const {
  if (const int number = field_number(name)) return field(number - 1).block;
  const auto found = names_.find(name);
  return found == names_.end() ? nullptr : found->second.block;
}

// The names are those that entries of a library would have.
std::vector<std::u16string> Definition::names_used() const {
  std::vector<std::u16string> names;
  add_files(root_, names);
  for (const std::u16string& function : functions_) names.push_back(function + u".fun");
  std::ranges::sort(names);
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

// ---- Standards

double Definition::pixels_per_unit() const {
  switch (root_.choice<Units>(u"units")) {  // there are 96 pixels to an inch
    case Units::mm: return 96 / 25.4;
    case Units::mils: return 0.096;
    default: return 1;
  }
}

std::u16string Definition::standard_text(const Block& block, const Attribute& attribute) const {
  const Text path = attribute.path;
  const auto in_units = [&](double pixels) { return double_text(std::round(pixels / pixels_per_unit())); };
  if (is_band(block.kind) && path == u"color") return std::u16string(root_.text(u"color"));
  if (block.kind == Kind::page && path == u"margins") return in_units(48);  // half an inch
  if (block.kind == Kind::page && path.starts_with(u"margin.")) return effective_text(block, u"margins");
  if (block.kind != Kind::column && !is_element(block.kind)) return std::u16string(attribute.standard);

  if (path == u"label" || path == u"origin") return std::u16string(block.name());
  if (path == u"font") return std::u16string(root_.text(u"font"));
  if (path == u"lookup.label") return std::u16string(block.text(u"lookup.value"));
  if (path == u"background.mode") {  // a background with a chosen colour is also shown
    if (block.find(u"background.color") || block.formula(u"background.color")) return u"0";
  }

  // An element takes these attributes from the column or element that its attribute `under` names. That element must
  // have no `under` itself, or two elements that name each other would ask for ever.
  const bool follows = path == u"width" || path == u"alignment" || path == u"format";
  if (follows && block.kind != Kind::column) {
    const Block* const above = named(block.text(u"under"));
    const bool is_top = above && (above->kind == Kind::column || above->text(u"under").empty());
    if (is_top) return effective_text(*above, path);
  }

  const int number = field_number(block);
  if (!number) return std::u16string(attribute.standard);
  const Field& own = field(number - 1);
  const Editor editor = block.kind == Kind::column ? block.choice<Editor>(u"editor") : Editor::text;
  const bool needs_room = editor > Editor::check;  // for radio buttons, a list, a lookup or an OLE object
  if (path == u"width" && needs_room) return in_units(140);
  if (path == u"width") return in_units(width_in_pixels(own));
  if (path == u"alignment" && is_numeric(own.type) && is_typed(editor)) return u"right";
  if (path == u"taborder") return longlong_text(10 * number);
  if (path == u"size") return longlong_text(std::max(own.size, 0));
  if (path == u"places") return longlong_text(std::max(own.places, 0));
  return std::u16string(attribute.standard);
}

std::u16string Definition::effective_text(const Block& block, Text path) const {
  const Attribute* attribute = find_attribute(block.kind, path);
  if (!attribute || block.find(path)) return std::u16string(block.text(path));
  return standard_text(block, *attribute);
}

double Definition::effective_number(const Block& block, Text path) const {
  const Attribute* attribute = find_attribute(block.kind, path);
  if (!attribute || block.find(path)) return block.number(path);
  std::u16string text = standard_text(block, *attribute);
  double number = 0;
  attribute->read(text, number);
  return number;
}

}  // namespace kx::ravelin
