// Setting and reading the attributes of blocks, and finding blocks by their paths. mistake() throws what is wrong with
// a definition or a change.
#include <algorithm>
#include <stdexcept>

#include "features/ravelin/definition/definition.h"

namespace kx::ravelin {
namespace {

constexpr Text formula_prefix = u"formula.";

const Attribute& attribute_of(Kind kind, Text path) {
  if (const Attribute* found = find_attribute(kind, path)) return *found;
  throw std::logic_error(to_utf8(format_text(u"%s has no attribute %s", word_of(kind), path)));
}

// The attribute with this path, or null; and whether the path asks for the attribute's formula, as in
// "formula.visible".
std::pair<const Attribute*, bool> attribute_or_formula(Kind kind, Text path) {
  const bool computed = same_name(path.substr(0, formula_prefix.size()), formula_prefix);
  if (!computed) return {find_attribute(kind, path), false};
  const Attribute* const found = find_attribute(kind, path.substr(formula_prefix.size()));
  const bool can_have_formula = found && found->flags & Attribute::computable;
  return {can_have_formula ? found : nullptr, true};
}

}  // namespace

const Setting* Block::find(Text path, bool computed) const {
  for (const Setting& setting : settings)
    if (setting.computed == computed && setting.attribute->path == path) return &setting;
  return nullptr;
}

Text Block::text(Text path) const {
  const Setting* setting = find(path);
  return setting ? setting->text : attribute_of(kind, path).standard;
}

double Block::number(Text path) const {
  if (const Setting* setting = find(path)) return setting->number;
  const Attribute& attribute = attribute_of(kind, path);
  if (attribute.form == Attribute::word) return *word_number(attribute.words, attribute.standard);
  if (attribute.form == Attribute::yes_no) return attribute.standard == u"yes";
  return parse_double(attribute.standard);
}

const Expression* Block::expression(Text path) const {
  const Setting* setting = find(path);
  return setting ? setting->expression.get() : nullptr;
}

const Expression* Block::formula(Text path) const {
  const Setting* setting = find(path, /*computed=*/true);
  return setting ? setting->expression.get() : nullptr;
}

Text Block::name() const {
  // The `name` of a SOURCE is that of a table in the database.
  const Setting* setting = kind == Kind::source ? nullptr : find(u"name");
  return setting ? setting->text : Text();
}

const Block* Block::child(Kind wanted) const {
  const auto found = std::ranges::find(children, wanted, &Block::kind);
  return found == children.end() ? nullptr : &*found;
}

const Block& Block::child_or_empty(Kind wanted) const {
  if (const Block* const found = child(wanted)) return *found;
  // One empty block of each kind. They are never freed, since other threads may need them while the process ends.
  static const auto& empty = *[] {
    auto* all = new std::vector<Block>;
    for (int kind = 0; kind <= int(Kind::document); ++kind) all->push_back({Kind(kind)});
    return all;
  }();
  return empty[size_t(wanted)];
}

Block& Block::own_child(Kind wanted) {
  const auto found = std::ranges::find(children, wanted, &Block::kind);
  return found == children.end() ? children.emplace_back(Block{wanted}) : *found;
}

// Each setting is checked before it gets into the block, so nobody needs to check it again. Only expressions are
// checked later, when all blocks are there and the expressions are compiled (complete.cpp).
void Block::set(Text path, std::u16string value, size_t value_at) {
  const auto [attribute, computed] = attribute_or_formula(kind, path);
  if (!attribute) mistake(value_at, u"%s has no attribute '%s'", word_of(kind), path);
  if (attribute->flags & Attribute::read_only) mistake(value_at, u"%s can only be read", path);
  Setting setting{.attribute = attribute, .computed = computed, .text = std::move(value), .at = value_at};
  const auto is_same = [&](const Setting& other) {
    return other.attribute == setting.attribute && other.computed == setting.computed;
  };
  const auto old = std::ranges::find_if(settings, is_same);

  const bool blank = setting.text.find_first_not_of(u" \t\r\n") == Text::npos;
  const bool can_be_blank = !computed && attribute->form == Attribute::text;
  if (blank && !can_be_blank) {
    if (old != settings.end()) settings.erase(old);
    return;
  }
  if (!computed) {
    std::optional<std::u16string> reason = attribute->read(setting.text, setting.number);
    if (reason) throw Mistake{value_at, std::move(*reason)};
  }
  if (old != settings.end()) *old = std::move(setting);
  else settings.push_back(std::move(setting));
}

// ---- Paths

namespace {

Text take_step(Text& path) {
  const Text step = path.substr(0, path.find(u'.'));
  path.remove_prefix(std::min(step.size() + 1, path.size()));
  return step;
}

// The kind of the block that the next step of a path names, such as "footer". Such blocks lie directly in the
// definition or in a group, at most one of each kind, so they need no names of their own. Nothing: the step names no
// such block.
std::optional<Kind> inner_kind(Kind outer, Text path) {
  const std::optional<Kind> kind = kind_of(take_step(path));
  if (!kind) return {};
  const bool of_group = kind == Kind::header || kind == Kind::footer;
  const bool for_data = kind == Kind::source || kind == Kind::retrieve;
  const bool is_page_or_document = kind == Kind::page || kind == Kind::document;
  if (outer == Kind::group && of_group) return kind;
  if (outer == Kind::ravelin && (is_band(*kind) || for_data || is_page_or_document)) return kind;
  return {};
}

// Both are null if nothing was found.
struct Found {
  Block* parent = nullptr;
  Block* block = nullptr;
};

template <class Wanted>
Found search(Block& parent, Wanted&& wanted) {
  for (Block& child : parent.children) {
    if (wanted(child)) return {&parent, &child};
    if (const Found inner = search(child, wanted); inner.block) return inner;
  }
  return {};
}

// The column or formula that "#3" stands for: formulas are counted after the columns.
Found search_number(Block& root, Text number) {
  size_t used = 0;
  int64_t left = parse_longlong(number, &used);
  if (used != number.size() || left <= 0) return {};
  for (const Kind kind : {Kind::column, Kind::formula}) {
    const auto is_wanted = [&](const Block& block) {
      if (block.kind != kind) return false;
      --left;
      return left == 0;
    };
    if (const Found found = search(root, is_wanted); found.block) return found;
  }
  return {};
}

Found search_name(Block& root, Text name, size_t at) {
  Found found;
  const auto has_name = [&](const Block& block) {
    return block.kind != Kind::argument && same_name(block.name(), name);
  };
  if (name.starts_with(u'#')) found = search_number(root, name.substr(1));
  else if (!name.empty()) found = search(root, has_name);
  if (!found.block) mistake(at, u"there is nothing called '%s'", name);
  return found;
}

// The block to which a path leads. If the path names a band that isn't there, the band is made. The rest of the path,
// which names the attribute, stays in `path`.
Block& own_block(Block& root, Text& path, size_t at) {
  const Text first = take_step(path);
  Block& block = same_name(first, u"ravelin") ? root : *search_name(root, first, at).block;
  const std::optional<Kind> inner = inner_kind(block.kind, path);
  if (!inner) return block;
  take_step(path);
  return block.own_child(*inner);
}

Block take_out(const Found& found) {
  const auto index = found.block - found.parent->children.data();
  Block block = std::move(*found.block);
  found.parent->children.erase(found.parent->children.begin() + index);
  return block;
}

}  // namespace

Target find_target(const Definition& definition, Text path) {
  const Text first = take_step(path);
  const Block* block = same_name(first, u"ravelin") ? &definition.root() : definition.named(first);
  if (!block || path.empty()) return {block};
  if (const std::optional<Kind> inner = inner_kind(block->kind, path)) {
    take_step(path);
    block = &block->child_or_empty(*inner);
  }
  const auto [attribute, computed] = attribute_or_formula(block->kind, path);
  return {block, path, attribute, computed};
}

void set_path(Block& root, Text path, std::u16string value, size_t path_at, size_t value_at) {
  Block& block = own_block(root, path, path_at);
  const Attribute* attribute = attribute_or_formula(block.kind, path).first;
  if (!attribute) mistake(path_at, u"%s has no attribute '%s'", word_of(block.kind), path);
  if (attribute->flags & Attribute::fixed)  // only the text of a definition can set it
    mistake(path_at, u"the %s of a %s can't be changed", path, word_of(block.kind));
  block.set(path, std::move(value), value_at);
}

void remove_named(Block& root, Text name, size_t at) {
  const Found found = search_name(root, name, at);
  if (found.block->kind == Kind::column) mistake(at, u"a column can't be removed");
  take_out(found);
}

void add_block(Block& parent, Block child) {
  if (parent.kind == Kind::ravelin && is_element(child.kind))
    return add_block(parent.own_child(Kind::detail), std::move(child));
  if (!inner_kind(parent.kind, word_of(child.kind))) return parent.children.push_back(std::move(child));
  Block& merged = parent.own_child(child.kind);
  if (merged.at == nowhere) merged.at = child.at;
  for (Setting& setting : child.settings) merged.set(setting.attribute->path, std::move(setting.text), setting.at);
  const bool has_new_arguments = child.kind == Kind::retrieve && !child.children.empty();
  if (has_new_arguments) merged.children.clear();
  for (Block& inner : child.children) add_block(merged, std::move(inner));
}

// `band` is "footer", or "NAME.footer" for the footer of a group. If `band` is empty, the element stays in its band.
void move_element(Block& root, Text name, Text band, bool to_front) {
  const Found found = search_name(root, name, nowhere);
  const bool to_detail = band.empty() || same_name(band, u"detail");
  if (found.block->kind == Kind::column && to_detail) return;  // columns always stand in the detail
  if (!is_element(found.block->kind)) mistake(nowhere, u"only elements can move to another band");
  // Taking an element out moves no band, so the pointer to its parent stays right.
  Block element = take_out(found);
  Block* target = found.parent;
  if (!band.empty()) {
    std::u16string whole(band);
    if (band.find(u'.') == Text::npos) whole.insert(0, u"ravelin.");
    Text rest = whole;
    target = &own_block(root, rest, nowhere);
    if (!is_band(target->kind) || !rest.empty()) mistake(nowhere, u"there is no band '%s'", band);
  }
  // The last element is painted last, and so lies in front.
  target->children.insert(to_front ? target->children.end() : target->children.begin(), std::move(element));
}

Block& column_block(Block& root, int index) { return root.own_child(Kind::source).children.at(size_t(index)); }

}  // namespace kx::ravelin
