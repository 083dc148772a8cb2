// Code, constants and values in dumps.
#include <algorithm>
#include <map>

#include "platform/date/date.h"
#include "platform/number/number.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/dump/dump.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/rebind.h"
#include "runtime/engine/references.h"
#include "runtime/model/statement.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

std::u16string date_text(const DateTime& d, uint16_t type) {
  const std::u16string date = format_text(u"%04d-%02d-%02d", d.year + 1900, d.month + 1, d.day);
  const std::u16string time = format_text(u"%02d:%02d:%02d.%06d", d.hour, d.minute, d.second, d.microseconds);
  if (type == type_date) return date;
  if (type == type_time) return time;
  return date + u" " + time;
}

// The text in quotes and on one line, much as a script would write it.
std::u16string quoted_line(std::u16string_view text) {
  std::u16string result = u"\"";
  for (const char16_t c : text) {
    if (c == u'"' || c == u'~') result += u'~';
    if (c == u'\n') result += u"~n";
    else if (c == u'\r') result += u"~r";
    else if (c == u'\t') result += u"~t";
    else result += c < 0x20 ? u'.' : c;
  }
  return result + u"\"";
}

}  // namespace

// ---- Types and values

std::u16string DumpWriter::type_text(uint16_t type) const {
  if (type < type_code_count) {
    std::u16string_view name = ot_get_class_name(nullptr, type);
    if (name.starts_with(u'\1')) name.remove_prefix(1);  // in front of names that no script can write
    return std::u16string(name);
  }
  // A class is the group's own, a built-in one, or one of which only the number is known.
  const ClassKind own = &group == builtin ? ClassKind::system : ClassKind::group;
  const OB_GROUP_DATA* home = nullptr;
  if (class_kind(type) == own) home = &group;
  else if (class_kind(type) == ClassKind::system) home = builtin;
  const size_t index = class_index(type);
  if (!home || index >= home->types.types.entries.size()) return format_text(u"class %04x", type);
  return std::u16string(home->types.types.name(uint16_t(index)));
}

std::u16string DumpWriter::constant_text(uint32_t reference, uint16_t type, const ConstPool& local) const {
  const ConstPool& from = pool(reference, local);
  if (type == type_string) {
    const std::u16string_view text = from.text(reference);
    return text.data() ? quoted_line(text) : u"<outside the pool>";
  }
  // In bytes, by type code; 0 for types without constants. Of a blob only the length in front is read.
  constexpr size_t sizes[type_code_count] = {0, 0, 0, 0, 8, 16, 0, 0, 0, 0, 0, 4, 12, 12, 12, 0, 0, 0, 0, 0, 8};
  const size_t size = type < type_code_count ? sizes[type] : 0;
  if (!size) return {};
  const uint8_t* at = from.at(reference, size);
  if (!at) return u"<outside the pool>";
  switch (type) {
    case type_double: return double_text(load<double>(at));
    case type_longlong: return longlong_text(load<int64_t>(at));
    case type_decimal: return dec_to_string(load<Decimal>(at));
    case type_blob: return format_text(u"%u bytes", load<uint32_t>(at));
    default: return date_text(load<DateTime>(at), type);
  }
}

std::u16string DumpWriter::value_text(const OBDATA& value, const ConstPool& local) const {
  if (value.is_null()) return u"null";
  const uint32_t word = uint32_t(value.u);
  if (value.style() == style_constant) {
    if (!value.is_array()) return constant_text(word, value.type, local);
    const std::optional<ArrayConstant> array = get_array_constant(pool(word, local), word);
    if (!array) return u"{}";
    std::u16string text = u"{";
    for (const OBDATA& item : array->items) {
      if (text.size() > 1) text += u", ";
      text += value_text(item, local);
    }
    return text + u"}";
  }
  if (value.is_enumerated()) return longlong_text(word & 0xFFFF);
  if (value.style() == style_heap && value.u) {  // a live value reads like its stored form
    ConstPool scratch;
    const std::optional<OBDATA> stored = constant_node(scratch, /*selector=*/0, value);
    if (!stored || stored->style() != style_constant) return {};
    return value_text(*stored, scratch);
  }
  switch (value.type) {
    case type_integer: return longlong_text(int16_t(word));
    case type_boolean: return word ? u"true" : u"false";
    case type_character: return quoted_line(std::u16string(1, char16_t(word)));
    case type_uint: return longlong_text(word & 0xFFFF);
    case type_long: return longlong_text(int32_t(word));
    case type_ulong: return longlong_text(word);
    case type_real: return double_text(value.real(), 7);
    case type_double:
    case type_longlong: return u"0";  // any other is a constant or a live value, see above
    default: return {};
  }
}

// ---- Code

namespace {

// Code consists of words of two bytes; the dump tells places in bytes, as jumps and the table of lines do.
class CodeDump {
 public:
  CodeDump(DumpWriter& out, const OB_CLASS_ENTRY& type, const Routine& routine, DumpTrace level)
      : out_(out), type_(type), routine_(routine), words_(routine.code.code), level_(level) {}

  void dump() {
    find_targets();
    const std::vector<OB_PCODE_BLK::Line>& lines = routine_.code.lines;
    size_t next_line = 0;
    for (size_t at = 0; at < words_.size();) {
      const uint16_t opcode = words_[at];
      const OpcodeInfo* info = opcode_info(opcode);
      if (!info) return out_.line(level_, u"(dumpRoutine) bad opcode: %u at offset: %u.", opcode, at * 2);
      const size_t operands = std::min<size_t>(info->operands, words_.size() - at - 1);
      std::u16string text = format_text(u"@%03u (%s", at * 2, info->name);
      for (size_t i = 1; i <= operands; ++i) text += format_text(u" %d", words_[at + i]);
      out_.line(level_, u"%s), opcode: %u", text, opcode);
      out_.note(operands < info->operands ? u"cut off" : operand_text(*info, words_.data() + at + 1));
      for (; next_line < lines.size() && lines[next_line].pc <= at * 2; ++next_line) {
        if (lines[next_line].pc == at * 2) out_.note(format_text(u"line %d", lines[next_line].line));
      }
      const auto from = targets_.find(uint32_t(at * 2));
      if (from != targets_.end()) out_.note(format_text(u"from @%03u", from->second));
      at += 1 + info->operands;
    }
  }

 private:
  void find_targets() {
    for (size_t at = 0; at < words_.size();) {
      const OpcodeInfo* info = opcode_info(words_[at]);
      if (!info || at + info->operands >= words_.size()) return;
      for (int i = 1; i <= info->jumps(); ++i) targets_.emplace(words_[at + i], uint32_t(at * 2));
      at += 1 + info->operands;
    }
  }

  std::u16string operand_text(const OpcodeInfo& info, const uint16_t* operand) const {
    const uint16_t opcode = operand[-1];          // the word in front
    std::string_view name = info.name.substr(3);  // without SM_
    auto begins = [&](std::string_view text) { return name.starts_with(text); };
    // Two operands can be the halves of one number, mostly the place of a constant.
    const uint32_t pair = info.operands >= 2 ? operand[0] | uint32_t(operand[1]) << 16 : 0;
    if (info.jumps()) return jump_text(info.jumps(), operand);
    if (begins("PUSH_LOCAL_VAR") || begins("PUSH_LOCAL_ARGREF")) return variable(routine_.locals, operand[0]);
    if (begins("PUSH_SHARED_VAR")) return variable(out_.group.shared, operand[0]);
    if (begins("PUSH_LOCAL_GLOBREF") || begins("PUSH_SHARED_GLOBREF")) return global(operand[0]);
    if (begins("PUSH_CONST_")) return constant(opcode, operand, pair);
    if (begins("DOTFUNCCALL")) return member(pair, &CallRef::slot) + call_text(operand[3]);
    if (opcode == SM_CREATE_EXT_OBJ) return member(pair, &FieldRef::index);  // the record of a class begins alike
    if (opcode == SM_CREATE) return out_.constant_text(pair, type_string, routine_.constants);
    if (opcode == SM_PUSH_FUNC_CLASS) return function_class(operand[0], operand[1]);
    if (opcode == SM_PUSH_NULL || opcode == SM_ENTER_EMBEDDED) return out_.type_text(operand[0]);
    if (info.family == OpFamily::sql && info.operands >= 2) return sql_text(pair);
    return {};
  }

  static std::u16string jump_text(int count, const uint16_t* target) {
    std::u16string text = format_text(u"to @%03u", target[0]);
    if (count > 1) text += format_text(u", @%03u", target[1]);
    return text;
  }

  static std::u16string variable(const SymbolTable& table, uint16_t i) {
    if (i >= table.entries.size()) return u"<no such variable>";
    return std::u16string(table.name(i));
  }

  std::u16string global(uint16_t i) const {
    const std::vector<GlobalSymbol>& globals = out_.group.globals;
    if (i >= globals.size()) return u"<no such symbol>";
    return std::u16string(out_.group.constants.text(globals[i].name));
  }

  std::u16string constant(uint16_t opcode, const uint16_t* operand, uint32_t pair) const {
    auto pooled = [&](uint16_t type) { return out_.constant_text(pair, type, routine_.constants); };
    switch (opcode) {
      case SM_PUSH_CONST_INT: return longlong_text(int16_t(operand[0]));
      case SM_PUSH_CONST_UINT: return longlong_text(operand[0]);
      case SM_PUSH_CONST_BOOL: return operand[0] ? u"true" : u"false";
      case SM_PUSH_CONST_LONG: return longlong_text(int32_t(pair));
      case SM_PUSH_CONST_ULONG: return longlong_text(pair);
      case SM_PUSH_CONST_FLOAT: return double_text(std::bit_cast<float>(pair), 7);
      case SM_PUSH_CONST_ENUM: return out_.type_text(operand[1]);
      case SM_PUSH_CONST_DOUBLE: return pooled(type_double);
      case SM_PUSH_CONST_LONGLONG: return pooled(type_longlong);
      case SM_PUSH_CONST_DEC: return pooled(type_decimal);
      case SM_PUSH_CONST_DATE: return pooled(type_date);
      case SM_PUSH_CONST_TIME: return pooled(type_time);
      case SM_PUSH_CONST_STRING: return pooled(type_string);
      default: return member(pair, &FieldRef::index);  // SM_PUSH_CONST_REF, which names a field
    }
  }

  // The field or function that a record of the pool stands for: its name, or its number when the record has no name.
  template <class Record>
  std::u16string member(uint32_t reference, uint16_t Record::*number) const {
    const ConstPool& pool = out_.pool(reference, routine_.constants);
    const uint8_t* bytes = pool.at(reference, sizeof(Record));
    if (!bytes) return u"<outside the pool>";
    const Record record = load<Record>(bytes);
    if (record.name == no_offset) return format_text(u"number %d", record.*number);
    return std::u16string(pool.text(record.name));
  }

  static std::u16string call_text(uint16_t flags) {
    std::u16string text;
    if (flags & call_posted) text += u", post";
    if (flags & call_by_name) text += u", dynamic";
    if (flags & call_event) text += u", event";
    return text;
  }

  std::u16string function_class(uint16_t symbol, uint16_t type) const {
    if (type == ids::type::systemfunctions) return u"built-in functions";
    return variable(type_.modules, symbol);
  }

  // The text of an embedded statement. A select has it in an inner record.
  std::u16string sql_text(uint32_t reference) const {
    const uint32_t same_pool = reference & pool_of_group;
    for (int record = 0; record < 2; ++record) {
      const ConstPool& pool = out_.pool(reference, routine_.constants);
      const uint8_t* bytes = pool.at(reference, sizeof(SqlRecord));
      if (!bytes) return {};
      const SqlRecord statement = load<SqlRecord>(bytes);
      const bool has_text = statement.text && statement.text != no_offset;
      if (has_text) return out_.constant_text(statement.text | same_pool, type_string, pool);
      if (!statement.inner || statement.inner == no_offset) return {};
      reference = statement.inner | same_pool;
    }
    return {};
  }

  DumpWriter& out_;
  const OB_CLASS_ENTRY& type_;
  const Routine& routine_;
  const std::vector<uint16_t>& words_;
  const DumpTrace level_;
  std::map<uint32_t, uint32_t> targets_;  // where jumps lead, and where the first of them comes from
};

}  // namespace

void DumpWriter::code(const OB_CLASS_ENTRY& type, const Routine& routine, DumpTrace level) {
  line(level, u"Line Table: (%d)", routine.code.lines.size());
  for (const OB_PCODE_BLK::Line& entry : routine.code.lines) line(level, u"Line %d @%03u", entry.line, entry.pc);
  line(level, u"Max Stack %u.", routine.code.depth);
  CodeDump(*this, type, routine, level).dump();
}

// ---- Constant pools

namespace {

// Kinds of constants that only dumps tell apart, in addition to those of PoolKind.
constexpr uint16_t pool_real = 3;
constexpr uint16_t pool_info = 14;
constexpr uint16_t pool_template_argument = 16;

struct ItemKind {
  std::u16string_view name;
  uint8_t size;  // of one item; 0 where it varies
};
// clang-format off
constexpr ItemKind item_kinds[pool_kind_count] = {  // by PoolKind
    {u"string", 0}, {u"short", 2}, {u"long", 4}, {u"float", 4}, {u"double", 8}, {u"decimal", 16}, {u"time", 12},
    {u"function argument", 12}, {u"array definition", 0}, {u"DB statement", 56}, {u"DB out variable", 2}, {u"pcode", 6},
    {u"field named id", 8}, {u"routine named id", 8}, {u"OBINFO", 4}, {u"OBDATA", 8},
    {u"function template argument", 8}, {u"function template", 16}, {u"class named id", 8}, {u"array data", 0},
    {u"DB variables", 4}, {u"indirect DB statement", 8}, {u"ClassID", 2}, {u"longlong", 8}};
// clang-format on

// The bounds of an array begin with this number. The top bits of the word are flags.
uint16_t dimension_count(const uint8_t* bounds) { return load<uint16_t>(bounds) & 0x3FFF; }

// The bytes of an item, 0 when it reaches out of the pool.
size_t item_size(const ConstPool& pool, const ConstPool::Mapping& mapping, uint32_t offset) {
  const size_t size = item_kinds[mapping.kind].size;
  if (size) return pool.at(offset, size) ? size : 0;
  if (mapping.kind == pool_bounds) {
    const uint8_t* head = pool.at(offset, 4);
    if (!head) return 0;
    const size_t whole = 4 + dimension_count(head) * sizeof(ArrayBound);
    return pool.at(offset, whole) ? whole : 0;
  }
  const std::optional<ArrayConstant> array = get_array_constant(pool, offset);
  if (!array) return 0;
  const size_t bounds = std::max<size_t>(array->unbounded, array->bounds.size());  // an unbounded array has one, too
  return 32 + bounds * sizeof(ArrayBound) + array->items.size() * sizeof(StoredNode);  // after a head of 32 bytes
}

std::u16string item_text(const DumpWriter& out, const ConstPool& pool, uint16_t kind, uint32_t offset, size_t size) {
  const uint8_t* at = pool.at(offset, size);
  auto name = [&](uint32_t text) { return out.pool(text, pool).text(text); };
  const std::u16string sized = format_text(u", size: %d", size);
  switch (kind) {
    case pool_u16: return format_text(u" value: %d", load<int16_t>(at));
    case pool_u16_list: return format_text(u" value: %d", load<uint16_t>(at));
    case pool_u32: return format_text(u" value: %ld", load<int32_t>(at));
    case pool_real: return format_text(u" value: %f", double(load<float>(at)));
    case pool_double: return format_text(u" value: %f", load<double>(at));
    case pool_longlong: return format_text(u" value: %d", load<int32_t>(at));  // only the lower half is told
    case pool_decimal: return format_text(u"%s, value: %s", sized, dec_to_string(load<Decimal>(at)));
    case pool_datetime: {
      const DateTime d = load<DateTime>(at);
      return format_text(u"%s, time: %d-%d-%d-%d-%d-%d", sized, d.year, d.month, d.day, d.hour, d.minute, d.second);
    }
    case pool_parameters: {
      const Parameter p = load<Parameter>(at);
      std::u16string named;
      if (p.name != no_offset) named = format_text(u", name: %s", out.group.types.names.text(p.name));
      if (!p.is_array()) return sized + named;
      // Declarations have their parameters in the pool `arguments`, and the bounds of these in `names`.
      if (&pool != &out.group.types.arguments) return sized + named + u", is an array";
      const std::optional<ArrayBounds> bounds = get_array_bounds(out.group.types.names, p.bounds);
      return format_text(u"%s%s, %d dimension array", sized, named, bounds ? bounds->bounds.size() : 0);
    }
    case pool_bounds: return format_text(u"%s, no. of dimensions: %d", sized, dimension_count(at));
    case pool_field_ref:
      if (load<uint32_t>(at) == no_offset) return format_text(u"%s, id: %d", sized, load<FieldRef>(at).index);
      return format_text(u"%s, name: %s", sized, name(load<uint32_t>(at)));
    case pool_call_ref: return format_text(u"%s, name: %s", sized, name(load<uint32_t>(at + 4)));
    case pool_class_ref: return format_text(u"%s, name: %s", sized, name(load<uint32_t>(at)));
    case pool_template_argument:
      if (load<uint32_t>(at) == no_offset) return sized;
      return format_text(u"%s, argument name: %s", sized, name(load<uint32_t>(at)));
    default: return sized;
  }
}

// Eight bytes in hexadecimal, and as characters.
std::u16string byte_line(std::span<const uint8_t> bytes) {
  std::u16string hex;
  std::u16string text;
  for (const uint8_t b : bytes) {
    hex += format_text(u"%02x ", b);
    const bool is_visible = b >= 0x20 && b < 0x7F;
    text += is_visible ? char16_t(b) : u'.';
    text += u' ';
  }
  hex.resize(24, u' ');  // as long as that of eight bytes, since a last line can have fewer
  return hex + u"\t" + text;
}

}  // namespace

void DumpWriter::constants(const ConstPool& pool, std::u16string_view title, DumpTrace level) {
  line(level, u"****** %s ******", title);
  for (const ConstPool::Mapping& mapping : pool.mappings) {
    if (mapping.kind >= pool_kind_count) {
      line(level, u"-- wrong item type, %d items --", mapping.count);
      continue;
    }
    line(level, u"-- %s, %d items --", item_kinds[mapping.kind].name, mapping.count);
    const bool is_only_counted = mapping.kind == pool_info || mapping.kind == pool_node || mapping.kind == pool_text;
    if (is_only_counted) continue;
    uint32_t offset = mapping.offset;
    const int count = mapping.kind == pool_array ? 1 : mapping.count;  // an array is one item, with all that it holds
    for (int i = 0; i < count; ++i) {
      const size_t size = item_size(pool, mapping, offset);
      if (!size) {
        line(level, u"offset: %d", offset);
        note(u"outside the pool");
        break;
      }
      line(level, u"offset: %d%s", offset, item_text(*this, pool, mapping.kind, offset, size));
      offset += uint32_t(size);
    }
  }
  const std::span<const uint8_t> data = pool.bytes();
  for (size_t at = 0; at < data.size(); at += 8) {
    line(level, u"%s", byte_line(data.subspan(at, std::min<size_t>(8, data.size() - at))));
  }
}

}  // namespace kx
