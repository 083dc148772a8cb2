// Three parts of a group to which its other parts refer by number: constant pools, tables of names, and global symbols.
// These types are declared in runtime/model/group.h.
#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/text/text.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/values/values.h"

namespace kx {

// ---- TextIndex

// Makes room for that many items. The number of cells is a power of two, so that a mask makes a cell's number of a
// hash. At least a third of the cells stay empty, or searches would get long.
void TextIndex::reserve(size_t items) {
  const size_t wanted = std::bit_ceil(std::max<size_t>(8, items + items / 2 + 1));
  if (wanted <= cells_.size()) return;
  std::vector<Cell> old = std::move(cells_);
  std::erase_if(old, [](const Cell& c) { return c.item == none; });
  // In ascending order again, as find() promises for equal texts.
  std::sort(old.begin(), old.end(), [](const Cell& a, const Cell& b) { return a.item < b.item; });
  cells_.assign(wanted, {});
  used_ = 0;
  for (const Cell& c : old) add(c.hash, c.item);
}

void TextIndex::add(uint32_t hash, uint32_t item) {
  const bool is_too_full = (used_ + 1) * 3 > cells_.size() * 2;
  if (is_too_full) reserve(std::max<size_t>(5, used_ * 2));
  const size_t mask = cells_.size() - 1;
  size_t i = hash & mask;
  while (cells_[i].item != none) i = (i + 1) & mask;
  cells_[i] = {hash, item};
  ++used_;
}

// ---- Constant pools

namespace {

constexpr size_t largest_pool = 0x7FFFFFFE;  // bytes; the highest bit of an offset chooses the pool

uint32_t hash_bytes(const void* data, size_t size) {
  return uint32_t(std::hash<std::string_view>()({static_cast<const char*>(data), size}));
}

// Makes the index of a pool that was read from a library. Nothing says where its texts lie, so whatever stands between
// two zeros is taken for a text. Some of it is a part of something else, such as a number. But its bytes can serve as a
// text all the same, if a text with these very bytes is added later.
void index_texts(ConstPool& pool) {
  const size_t units = pool.bytes().size() / 2;
  const char16_t* text = reinterpret_cast<const char16_t*>(pool.bytes().data());
  size_t begin = 0;
  for (size_t i = 0; i < units; ++i) {
    if (text[i]) continue;
    const size_t end = i + 1;  // after the zero, which is stored with each text
    pool.texts.add(hash_bytes(text + begin, (end - begin) * sizeof(char16_t)), uint32_t(begin * sizeof(char16_t)));
    begin = end;
  }
}

// The offset of a datum of that kind is a multiple of this.
size_t alignment(PoolKind kind) {
  switch (kind) {
    case pool_text:
    case pool_u16:
    case pool_u16_list: return 2;
    case pool_double:
    case pool_longlong: return 8;
    default: return 4;
  }
}

}  // namespace

std::u16string_view ConstPool::text(uint32_t reference) const {
  const std::span<const uint8_t> all = bytes();
  const size_t begin = offset(reference);
  const bool is_odd = begin & 1;  // no text begins there
  if (is_odd || begin >= all.size()) return {};
  const char16_t* first = reinterpret_cast<const char16_t*>(all.data() + begin);
  const size_t most = (all.size() - begin) / 2;
  const char16_t* end = std::char_traits<char16_t>::find(first, most, u'\0');
  if (!end) return {};
  return {first, size_t(end - first)};
}

const uint8_t* ConstPool::at(uint32_t reference, size_t size) const {
  const std::span<const uint8_t> all = bytes();
  const size_t begin = offset(reference);
  if (begin > all.size() || size > all.size() - begin) return nullptr;
  return all.data() + begin;
}

uint32_t ob_add_const_data(ConstPool& pool, const void* data, PoolKind kind, uint16_t count, size_t size) {
  // Constants that lie in the program's own bytes can't be changed there, so they are copied first.
  if (!pool.fixed.empty()) {
    pool.data.assign(pool.fixed.begin(), pool.fixed.end());
    pool.fixed = {};
  }
  if (pool.data.empty()) {
    constexpr char16_t blanks[] = u"       ";  // so that no real datum gets offset 0
    const auto* first = reinterpret_cast<const uint8_t*>(blanks);
    pool.data.assign(first, first + sizeof blanks);
  }

  const uint32_t hash = kind == pool_text ? hash_bytes(data, size) : 0;
  if (kind == pool_text) {
    if (pool.texts.empty()) index_texts(pool);
    const uint32_t found = pool.texts.find(hash, [&](uint32_t offset) {
      const uint8_t* there = pool.at(offset, size);
      return there && !std::memcmp(there, data, size);
    });
    if (found != TextIndex::none) return found;
  }

  const size_t align = alignment(kind);
  const size_t begin = (pool.data.size() + align - 1) / align * align;  // rounded up to a multiple of `align`
  if (begin > largest_pool || size > largest_pool - begin) return no_offset;
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  pool.data.resize(begin);
  pool.data.insert(pool.data.end(), bytes, bytes + size);
  if (kind == pool_text) pool.texts.add(hash, uint32_t(begin));
  else pool.mappings.push_back({uint32_t(begin), kind, count});
  return uint32_t(begin);
}

uint32_t add_text(ConstPool& pool, std::u16string_view text) {
  // The copy has a zero after it, which the view may lack.
  const std::u16string copy(text.substr(0, text.find(u'\0')));
  return ob_add_const_data(pool, copy.c_str(), pool_text, 1, (copy.size() + 1) * 2);
}

// ---- Tables of names

namespace {

// The first entry of that name after entry number `after`. With TextIndex::none, the first entry of the name at all.
uint16_t find_entry(const SymbolTable& table, std::u16string_view name, uint32_t after) {
  const auto has_name = [&](uint32_t i) {
    return table.entries[i].in_use() && same_name(table.name(uint16_t(i)), name);
  };
  return uint16_t(table.index.find(uint32_t(hash_name(name)), has_name, after));
}

}  // namespace

void ob_build_symtab(SymbolTable& table) {
  table.index.clear();
  table.index.reserve(table.entries.size());
  for (uint32_t i = 0; i < table.entries.size(); ++i) {
    if (table.entries[i].in_use()) table.index.add(uint32_t(hash_name(table.name(uint16_t(i)))), i);
  }
}

uint16_t ob_looksym_reference(const SymbolTable& table, std::u16string_view name) {
  return find_entry(table, name, TextIndex::none);
}

uint16_t ob_looksym_next_reference(const SymbolTable& table, std::u16string_view name, uint16_t after) {
  return find_entry(table, name, after);
}

uint16_t ob_looksym_declare(SymbolTable& table, std::u16string_view name) {
  const uint16_t known = ob_looksym_reference(table, name);
  if (known != no_entry) return known;
  return ob_looksym_dup_declare(table, name);
}

uint16_t ob_looksym_dup_declare(SymbolTable& table, std::u16string_view name) {
  if (table.entries.size() >= most_entries) return no_entry;
  LookupEntry entry;
  entry.name = add_text(table.names, name);
  if (entry.name == no_offset) return no_entry;
  entry.node = make_node(0, flag_in_use, no_class);
  const uint32_t index = uint32_t(table.entries.size());
  table.entries.push_back(entry);
  table.index.add(uint32_t(hash_name(name)), index);
  return uint16_t(index);
}

bool ob_looksym_rename(SymbolTable& table, std::u16string_view old_name, std::u16string_view new_name) {
  const uint16_t i = ob_looksym_reference(table, old_name);
  if (i == no_entry) return false;
  const uint32_t name = add_text(table.names, new_name);
  if (name == no_offset) return false;
  table.entries[i].name = name;
  ob_build_symtab(table);
  return true;
}

void ob_looksym_delete(SymbolTable& table, uint16_t index) {
  if (index < table.entries.size()) table.entries[index].node.flags &= uint16_t(~flag_in_use);
}

uint16_t ob_var_declare(SymbolTable& table, std::u16string_view name, uint16_t flags, uint16_t attributes,
                        uint16_t type) {
  const uint16_t index = ob_looksym_declare(table, name);
  if (index == no_entry) return index;
  LookupEntry& entry = table.entries[index];
  entry.attributes = attributes;
  entry.node = make_node(0, flags | flag_in_use, type);
  // With these styles the entry is no variable but the name of something else, such as a type. In place of a value it
  // has the number of that thing, which the caller still has to enter.
  const StorageStyle style = entry.node.style();
  if (style == style_none || style == style_none5) entry.node.u = no_entry;
  return index;
}

uint16_t ob_array_declare(SymbolTable& table, std::u16string_view name, uint16_t flags, uint16_t attributes,
                          uint16_t type, const ArrayBounds& bounds) {
  ArrayBounds record = bounds;
  record.item_flags = flags & uint16_t(~flag_array);
  const uint32_t offset = add_array_bounds(table.names, record);
  if (offset == no_offset) return no_entry;
  const uint16_t index = ob_looksym_declare(table, name);
  if (index == no_entry) return index;
  LookupEntry& entry = table.entries[index];
  entry.attributes = attributes;
  entry.extra = offset;
  const uint16_t bits = style_heap << style_shift | flag_array | flag_in_use;
  entry.node = make_node(0, uint16_t((flags & ~style_mask) | bits), type);
  return index;
}

void ob_free_symtab_values(ObThis* session, std::vector<LookupEntry>& entries) {
  for (LookupEntry& entry : entries) {
    const bool is_reference = entry.reference_kind() != 0;  // it stands for a variable of another group
    if (entry.in_use() && !is_reference) ot_free_out_node(session, entry.node);
  }
}

// ---- Global symbols

namespace {

GlobalSymbol* find_symbol(OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Kind kind,
                          GlobalSymbol::Scope scope) {
  for (GlobalSymbol& symbol : group.globals) {
    const bool fits = symbol.kind() == kind && symbol.scope() == scope;
    if (fits && same_name(group.constants.text(symbol.name), name)) return &symbol;
  }
  return nullptr;
}

// The group's symbol of that name, kind and scope, which is made if need be; null when there is no room. If the same
// class is declared with several levels, its symbol has the lowest one.
GlobalSymbol* declare_symbol(OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Kind kind,
                             GlobalSymbol::Scope scope, GlobalSymbol::Level level = {}) {
  if (GlobalSymbol* known = find_symbol(group, name, kind, scope)) {
    if (level < known->level()) known->set_level(level);
    return known;
  }
  if (group.globals.size() >= no_entry) return nullptr;
  GlobalSymbol symbol;
  symbol.name = add_text(group.constants, name);
  if (symbol.name == no_offset) return nullptr;
  symbol.flags = uint16_t(kind | scope << 3);
  symbol.set_level(level);
  group.globals.push_back(symbol);
  return &group.globals.back();
}

// Fills the symbol in, if there is one, and answers its number in the group.
uint16_t set_symbol(OB_GROUP_DATA& group, GlobalSymbol* symbol, uint16_t type_id, uint16_t index) {
  if (!symbol) return no_entry;
  symbol->type_id = type_id;
  symbol->index = index;
  return uint16_t(symbol - group.globals.data());
}

}  // namespace

uint16_t ob_add_glbsym_class(OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Level level,
                             uint16_t class_group, uint16_t id, uint16_t system_ancestor) {
  const auto scope = level == GlobalSymbol::declared ? GlobalSymbol::declaration : GlobalSymbol::reference;
  GlobalSymbol* symbol = declare_symbol(group, name, GlobalSymbol::type, scope, level);
  if (symbol) symbol->group = class_group;
  return set_symbol(group, symbol, system_ancestor, id);
}

uint16_t ob_add_glbsym_var(OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Scope scope, uint16_t type,
                           uint16_t index) {
  GlobalSymbol* symbol = declare_symbol(group, name, GlobalSymbol::variable, scope);
  return set_symbol(group, symbol, type, index);
}

uint16_t ob_add_glbsym_func(OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Scope scope,
                            uint16_t class_id, uint16_t number) {
  GlobalSymbol* symbol = declare_symbol(group, name, GlobalSymbol::function, scope);
  return set_symbol(group, symbol, class_id, number);
}

const GlobalSymbol* ob_glbsym_decl_search(const OB_GROUP_DATA& group, std::u16string_view name,
                                          GlobalSymbol::Kind kind) {
  return find_symbol(const_cast<OB_GROUP_DATA&>(group), name, kind, GlobalSymbol::declaration);
}

}  // namespace kx
