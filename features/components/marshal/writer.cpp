// Values on their way out.
#include <algorithm>

#include "features/components/marshal/items.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/resultsets.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

namespace types = ids::type;  // the built-in classes

uint16_t built_in_class(ObThis* s, const OBDATA& declared) {
  const ClassPlace type = class_place(s, class_handle(declared.group, declared.type));
  return type ? ob_get_ancestor_system_class(s, type).id() : no_class;
}

uint16_t built_in_class(ObThis* s, const OB_OBJECT_BASE& object) {
  const OB_RUNTIME_CLASS* type = object.getClassInfo();
  return type ? ob_get_ancestor_system_class(s, {type->group, type->entry}).id() : no_class;
}

CallOutcome call_union(ObThis* s, OB_OBJECT_BASE& object, std::u16string_view function, CallArguments arguments) {
  OT_EXPR_STACK_SLOT result;
  const CallResult status = object.invokeDynamic(/*type=*/nullptr, /*event=*/false, function,
                                                 uint32_t(arguments.size()), arguments.begin(), result.node);
  return {s, status, result};
}

bool is_union_member(uint16_t type) {
  if (type == type_void || type >= type_code_count) return false;
  return type != type_decimal && type != type_objhandle;
}

uint16_t union_member_type(const OBDATA& letter) {
  const std::u16string_view text = text_of(letter);
  if (text.size() != 1 || !is_union_member(text[0])) return type_void;
  return text[0];
}

namespace {

constexpr DateTime default_moment = {};  // travels in place of a null

// Puts a value that has the declared type already. False for types that don't travel, and for a character that the
// other side can't have.
bool put_simple(orb::Stream& to, const OBDATA& value, uint16_t type) {
  switch (type) {
    case type_void: return true;
    case type_integer: to.put(int16_t(value.u)); return true;
    case type_long: to.put(int32_t(value.u)); return true;
    case type_real: to.put(value.real()); return true;
    case type_double: to.put(value.d); return true;
    case type_boolean: to.put(uint16_t(value.u) != 0); return true;
    case type_uint: to.put(uint16_t(value.u)); return true;
    case type_ulong:
    case type_objhandle: to.put(uint32_t(value.u)); return true;
    case type_longlong: to.put(int64_t(value.i)); return true;
    case type_character:
      if (uint16_t(value.u) > 0xFF) {  // a char has one byte on the stream
        to.fail(orb::data_conversion);
        return false;
      }
      to.put(char(value.u));
      return true;
    case type_string: {
      std::u16string_view text = text_of(value);
      if (text.starts_with(u'\uFEFF')) text.remove_prefix(1);  // a byte order mark
      to.put(to_utf8(text));
      return true;
    }
    case type_decimal: {
      const std::string digits = dec_to_ascii(decimal_of(value));
      to.put(orb::Octets(digits.begin(), digits.end()));
      return true;
    }
    case type_blob: {
      const std::span<const uint8_t> bytes = bytes_of(value);
      to.put(orb::Octets(bytes.begin(), bytes.end()));
      return true;
    }
    case type_date:
    case type_time:
    case type_datetime: {
      double day;       // since 1858-11-17
      double fraction;  // of the day
      datetime_to_daynum(datetime_normal(value.date ? *value.date : default_moment), day, fraction);
      if (type != type_time) to.put(day);
      if (type != type_date) to.put(fraction);
      return true;
    }
    default: return false;
  }
}

OBDATA null_default(uint16_t type) { return type == type_character ? node_character(u' ') : node_empty(type); }

// Whether an array has the declared type and as many items in each dimension as declared. The number of the first item
// doesn't matter, since it doesn't travel.
bool same_shape(const OBDATA& value, const ValueType& declared) {
  const ScriptArray& array = *value.array;
  // `empty` is what a new item begins as, so its type is that of the items.
  if (array.empty.type != declared.node.type || array.unbounded != declared.array->unbounded) return false;
  if (array.unbounded) return true;
  return std::ranges::equal(array.bounds(), declared.array->bounds, {}, &ArrayBound::extent, &ArrayBound::extent);
}

}  // namespace

bool ComponentValueWriter::write_simple(const OBDATA& value, uint16_t type) {
  if (value.is_null()) {
    const TracedValue traced(trace_, u"Write Simple: type(%d) NULL\r\n", int32_t(type));
    if (type == type_string) {
      stream_.put(std::string(" "));
      return true;
    }
    return put_simple(stream_, null_default(type), type);
  }
  if (value.type == type) {
    trace_simple(trace_, /*written=*/true, value);
    return put_simple(stream_, value, type);
  }
  // Scripts pass characters, truth values and the like as numbers.
  OT_EXPR_STACK_SLOT converted;
  converted.set(own_value(session_, node_borrowed(value)));
  const bool done = convert_value(session_, converted, type) && put_simple(stream_, converted.node, type);
  if (done) trace_simple(trace_, /*written=*/true, converted.node);
  ot_free_out_node(session_, converted.node);
  return done;
}

// The declaration decides how a value travels, since that is all that the other side knows.
bool ComponentValueWriter::write(const OBDATA& value, const ValueType& declared) {
  if (declared.array) return write_array(value, declared);
  if (declared.node.is_enumerated()) return true;  // takes no room
  if (declared.node.is_class()) return write_object(value, declared);
  return write_simple(value, declared.node.type);
}

// Structures, rows and unions travel with their contents, all other objects as references.
bool ComponentValueWriter::write_object(const OBDATA& value, const ValueType& declared) {
  const bool has_object = value.is_object() && !value.is_null();
  OB_OBJECT_BASE* const object = has_object ? value.object : nullptr;
  if (object && ob_is_rtinst_autoinstantiate(*object)) return write_fields(*object);
  if (!object && declared.node.flags & flag_autoinstantiate) return false;  // a structure can't be missing
  uint16_t kind;
  if (object) kind = built_in_class(session_, *object);
  else kind = built_in_class(session_, declared.node);
  if (kind == types::resultset || kind == types::adoresultset) return write_result_set(object);
  const char16_t* const no_object = value.is_null() ? u"NULL" : u"UNDEFINED";  // for the trace
  if (kind == types::resultsets) {
    const TracedValue traced(trace_, object ? u"Write ResultSet:\r\n" : u"Write ResultSets: %s\r\n", no_object);
    const ScriptArray* const all = object ? ob_get_array_field(object, ids::resultsets::results) : nullptr;
    stream_.put(all ? all->count : 0u);
    for (uint32_t i = 0; all && i < all->count; ++i)
      if (!write_result_set(all->at(i)->object)) return false;
    return true;
  }
  if (kind == types::corbaunion) return object && write_union(*object);
  orb::Ref reference = component_reference(object);
  const char16_t* const no_reference = object ? u"Object type error" : no_object;
  const TracedValue traced(trace_, u"Write Object Reference: %s\r\n", reference ? u"IOR" : no_reference);
  if (object && !reference) return false;  // an object of this process
  stream_.put(std::move(reference));
  return true;
}

bool ComponentValueWriter::write_fields(OB_OBJECT_BASE& object, uint32_t first) {
  if (depth_ == deepest) return false;
  ++depth_;
  const OB_RUNTIME_CLASS& type = *object.getClassInfo();
  const TracedValue traced(trace_, u"Write Structure: name(%s), numFields(%u)\r\n", type.name, object.getNumFields());
  bool done = true;
  for (uint32_t i = first; i < object.getNumFields() && done; ++i) {
    const OBDATA field = ob_get_field(&object, i);
    ValueType declared{type.image()[i], {}};  // the field of a new object
    if (field.is_array()) declared = type_of_place(field);
    done = write(field, declared);
    nested_.push_back(field.is_null());
  }
  --depth_;
  return done;
}

bool ComponentValueWriter::write_array(const OBDATA& value, const ValueType& declared) {
  if (depth_ == deepest) return false;
  if (!value.is_array() || !value.array || !same_shape(value, declared)) {
    // The other side expects the declared shape. Arrays of another one and texts are converted; instead of null, an
    // array without values travels.
    const OB_CLASS_HNDL item = class_handle(declared.node.group, declared.node.type);
    bool convertible = value.type == type_string && !value.is_null();
    if (value.is_array()) convertible = value.array != nullptr;
    NativeVariable shaped(session_, {});
    if (convertible) {
      const OBDATA copy = own_value(session_, node_borrowed(value));
      ScriptArray* const converted = array_converted_to(session_, copy, item, declared.array->bounds);
      shaped.value = node_array(converted, declared.node.type, declared.node.group);
    } else {
      shaped.value = ob_init_array(session_, *declared.array, item);
    }
    const ScriptArray* const made = shaped.value.array;
    return made && write_array(shaped.value, {made->empty, declared.array});
  }

  ++depth_;
  const ScriptArray& items = *value.array;
  const TracedValue traced(trace_, u"Write Array: type(%s), %s, numItems(%u)\r\n",
                           ot_get_class_name(session_, items.empty.type, items.empty.group),
                           items.unbounded ? u"Unbounded" : u"Bounded", items.count);
  if (items.unbounded) stream_.put(items.count);
  const ValueType item_type{items.empty, {}};
  // Structures in an array that can grow have no null marks.
  const bool has_structures = items.empty.is_object() && items.empty.flags & flag_autoinstantiate;
  const bool unmarked = items.unbounded && has_structures;
  const bool done = walk_items(items, [&](uint32_t i) {
    const bool written = write(*items.at(i), item_type);
    if (!unmarked) nested_.push_back(items.at(i)->is_null());
    return written;
  });
  --depth_;
  return done;
}

// If there are no rows, or no object at all, two zeros say: no rows, no columns.
bool ComponentValueWriter::write_result_set(OB_OBJECT_BASE* object) {
  const TracedValue traced(trace_, object ? u"Write ResultSet:\r\n" : u"Write ResultSet: NULL\r\n");
  const std::shared_ptr<IKX_NativeResultSet> rows = object ? result_set_of(session_, object) : nullptr;
  if (rows) return write_rows(stream_, *rows);
  stream_.put(/*rows=*/0u);
  stream_.put(/*columns=*/0u);
  return true;
}

bool ComponentValueWriter::write_union(OB_OBJECT_BASE& object) {
  const CallOutcome type = call_union(session_, object, u"getdiscriminatortype");
  if (!type.succeeded()) return false;
  const uint16_t tag_type = ot_get_uint_value(type.value());
  const CallOutcome tag = call_union(session_, object, u"_d");
  if (!tag.succeeded()) return false;
  if (!is_union_member(tag_type) || !write_simple(tag.value(), tag_type)) return false;

  const CallOutcome letter = call_union(session_, object, u"_v");
  if (!letter.succeeded()) return false;
  if (letter.value().is_null()) {
    stream_.put(0);  // as int32_t; stands for no value
    return true;
  }
  const uint16_t member_type = union_member_type(letter.value());
  if (member_type == type_void) return false;
  const CallOutcome member = call_union(session_, object, u"getvalue");
  return member.succeeded() && write_simple(member.value(), member_type);
}

void ComponentValueWriter::write_null_marks(const std::vector<bool>& top) {
  if (!nested_wanted_) nested_.clear();  // the other side has sent no nested marks itself
  stream_.put(uint32_t(top.size() + nested_.size()));
  for (const bool mark : top) stream_.put(mark);
  for (const bool mark : nested_) stream_.put(mark);
  nested_.clear();
}

}  // namespace kx
