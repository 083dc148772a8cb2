// Writes values into messages, in the form that values.h describes.
#include "features/network/marshal/tags.h"
#include "features/network/marshal/values.h"
#include "platform/text/errors.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx {

std::u16string date_for_trace(const DateTime& v) {
  return format_text(u"%d/%d/%04.4d %d:%d:%d.%04.4d", v.month + 1, v.day, v.year + 1900, v.hour, v.minute, v.second,
                     v.microseconds);
}

// The failure for a type that the other end couldn't read, such as a longlong.
static SmiError unknown_there(ObThis* s, uint16_t type) {
  SmiError error = connection_error(smi_internal);
  error.text =
      format_message(err_distributed, format_text(u"A value of type %s can't be sent.", ot_get_class_name(s, type)));
  return error;
}

// The message won't be sent, so the objects that it would have given to the peer are taken back.
bool ValueWriter::fail(SmiError why) {
  if (!error.failed()) error = std::move(why);
  for (const uint32_t id : std::exchange(given_, {})) exports_.takeBack(id);
  return false;
}

// `declared` is given, too, since the value itself can be of a descendant's class.
bool ValueWriter::write(const OBDATA& value, std::u16string_view declared) {
  if (depth_ == deepest_value) return fail(connection_error(smi_bad_format, uint32_t(smi_bad_value)));
  const auto write_content = [&] {
    if (value.is_reference()) return variable(value, declared);
    // An array that was never made is written as a null below.
    if (value.is_array() && value.array) return array(value, declared);
    if (!value.is_class()) return simple(value);
    if (value.is_enumerated()) return enumerated(value);
    return object(value, declared);
  };
  ++depth_;
  const bool written = write_content();
  --depth_;
  return written;
}

// A variable is sent with its present value. The answer to the call brings its new value.
bool ValueWriter::variable(const OBDATA& value, std::u16string_view declared) {
  trace(u"Write Reference:\r\n");
  const SmiTraceScope indented(*peer_.connection->trace, SMI_TRACE::dump_args);
  const OBDATA* place = referred_place(s_, *value.ref);
  if (!place) return fail(connection_error(smi_internal));
  message_.writeByte(tag_variable);
  message_.writeString(declared);
  message_.writeUShort(place->flags);  // our own readers skip these
  return write(*place, declared);
}

bool ValueWriter::simple(const OBDATA& value) {
  if (value.is_null() || value.is_array()) {
    trace(u"Write Simple: type(%d) NULL\r\n", value.type);
    message_.writeByte(uint8_t(value.type | tag_null));
    return true;
  }
  message_.writeByte(uint8_t(value.type));
  switch (value.type) {
    case type_void: trace(u"Write NO TYPE:\r\n"); return true;
    case type_any: trace(u"Write ANY: (EMPTY)\r\n"); return true;
    case type_integer:
      trace(u"Write INT: value(%d)\r\n", int16_t(value.u));
      message_.writeShort(int16_t(value.u));
      return true;
    case type_uint:
      trace(u"Write UINT: value(%u)\r\n", uint16_t(value.u));
      message_.writeUShort(uint16_t(value.u));
      return true;
    case type_long:
      trace(u"Write LONG: value(%d)\r\n", int32_t(value.u));
      message_.writeLong(int32_t(value.u));
      return true;
    case type_ulong:
    case type_objhandle:
      trace(u"Write ULONG: value(%u)\r\n", uint32_t(value.u));
      message_.writeULong(uint32_t(value.u));
      return true;
    case type_real:
      trace(u"Write FLOAT:\r\n");
      message_.writeFloat(value.real());
      return true;
    case type_double:
      trace(u"Write DOUBLE:\r\n");
      message_.writeDouble(value.d);
      return true;
    case type_decimal: {
      const Decimal number = decimal_of(value);
      if (peer_.connection->trace->isOn(SMI_TRACE::dump_args))
        trace(u"Write DECIMAL: value(%s)\r\n", dec_to_string(number));
      message_.writeDecimal(number);
      return true;
    }
    case type_string:
      trace(u"Write STRING: value(%.30s)\r\n", text_of(value));
      message_.writeString(text_of(value));
      return true;
    case type_boolean:
      trace(u"Write BOOL: value(%s)\r\n", value.u ? u"TRUE" : u"FALSE");
      message_.writeBoolean(value.u);
      return true;
    case type_blob:
      trace(u"Write BLOB: length(%ld)\r\n", uint32_t(bytes_of(value).size()));
      message_.writeBlob(bytes_of(value));
      return true;
    case type_date:
    case type_time:
    case type_datetime: {
      const DateTime moment = date_of(value);
      if (peer_.connection->trace->isOn(SMI_TRACE::dump_args))
        trace(u"Write DATETIME: value(%s)\r\n", date_for_trace(moment));
      message_.writeDateTime(moment);
      return true;
    }
    case type_character:
      trace(u"Write CHAR: value(%c), ordinal(%d)\r\n", char16_t(value.u), int(value.u));
      message_.writeChar(char16_t(value.u));
      return true;
  }
  return fail(unknown_there(s_, value.type));
}

// An enumerated value is sent with the name of its enumeration, since the enumeration may have another number at the
// other end.
bool ValueWriter::enumerated(const OBDATA& value) {
  if (value.is_null() || value.is_array()) {
    trace(u"Write Enum: NULL\r\n");
    message_.writeByte(tag_enumerated | tag_null);
    return true;
  }
  const std::u16string_view name = ob_class_name(s_, class_handle(value.group, value.type));
  if (name.empty()) return fail(connection_error(smi_no_enumeration, name));
  trace(u"Write Enum: name(%s), value(%d)\r\n", name, int16_t(value.u));
  message_.writeByte(tag_enumerated);
  message_.writeString(name);
  message_.writeShort(int16_t(value.u));
  return true;
}

bool ValueWriter::array(const OBDATA& value, std::u16string_view declared) {
  const ScriptArray& list = *value.array;

  // The type of the items is written as a tag: a simple type is its own tag, and after that of a class comes its name.
  const bool of_class = list.item_type() >= first_class_type;
  uint8_t item_tag = uint8_t(list.item_type());
  std::u16string_view name;
  if (of_class) {
    const ClassPlace type = class_place(s_, list.item_class());
    if (!type) return fail(connection_error(smi_no_class, declared));
    if (type.is_enum()) item_tag = tag_enumerated;
    else if (type.entry->descriptor.autoinstantiate()) item_tag = tag_structure;
    else item_tag = tag_object;
    name = type.name();
    trace(u"Write Array: type(%s), asType(%s), %s, numItems(%u)\r\n", name, declared,
          list.unbounded ? u"Unbounded" : u"Bounded", list.count);
  } else if (!can_travel(item_tag)) {
    return fail(unknown_there(s_, item_tag));
  } else {
    trace(u"Write Array: type(%d), %s, numItems(%u)\r\n", item_tag, list.unbounded ? u"Unbounded" : u"Bounded",
          list.count);
  }

  const SmiTraceScope indented(*peer_.connection->trace, SMI_TRACE::dump_args);
  message_.writeByte(tag_array);
  message_.writeByte(list.unbounded ? item_tag : uint8_t(item_tag | bounded_items));
  if (of_class) {
    message_.writeString(name);
    message_.writeString(declared);
  }
  // The flags of an item say how it is stored, and a decimal's say how many places it has. In the flags of an object,
  // the bits for the places mean something else.
  const auto sent_flags = of_class ? style_mask : style_mask | places_mask;
  message_.writeUShort(uint16_t((list.empty.flags & sent_flags) | flag_in_use));
  if (!list.unbounded) message_.writeShort(int16_t(list.dimensions));
  int dimension = 0;
  for (const ArrayBound& bound : list.bounds()) {
    trace(u"Dimension[%d]: low(%d), high(%d)\r\n", dimension, bound.lower, bound.upper);
    message_.writeLong(bound.lower);
    message_.writeLong(bound.upper);
    ++dimension;
  }

  message_.writeULong(list.count);
  for (uint32_t i = 0; i < list.count; ++i) {
    const OBDATA& item = *list.at(i);
    if (item_tag != tag_structure) {
      if (!write(item, declared)) return false;
    } else if (item.object) {
      if (!structure(*item.object)) return false;
    } else {
      // The reader expects the fields of each item, also of one that has never been used. `fresh` holds a new object
      // until its fields are written.
      Arrivals fresh(s_);
      OB_OBJECT_BASE* const empty = fresh.keep(ob_create_object(s_, list.item_class()));
      if (!empty) return fail(connection_error(smi_no_object, name));
      if (!structure(*empty)) return false;
    }
  }
  return true;
}

// A structure is sent with its fields. Any other object stays here, and the peer only gets its number.
bool ValueWriter::object(const OBDATA& value, std::u16string_view declared) {
  const bool null = value.is_null() || value.is_array();
  if (null || !value.object) {
    trace(u"Write Object Reference: %s\r\n", null ? u"NULL" : u"UNDEFINED");
    message_.writeByte(null ? tag_nothing | tag_null : tag_nothing);
    return true;
  }
  OB_OBJECT_BASE& instance = *value.object;
  const OB_RUNTIME_CLASS* const type = instance.getClassInfo();
  if (ob_is_rtinst_autoinstantiate(instance)) {
    message_.writeByte(tag_structure);
    message_.writeString(instance.getClassName());
    return structure(instance, instance.getClassName());
  }

  // Objects that show something can't be called from elsewhere.
  if (!type || !may_be_shared(s_, {type->group, type->entry})) {
    SmiError refused = connection_error(smi_no_object, instance.getClassName());
    refused.number = uint16_t(rt_normalize_error_id(err_not_nonvisual));
    refused.text = message_text(err_not_nonvisual);
    return fail(std::move(refused));
  }

  // An object of the peer's is sent back with the number that it has there.
  const auto* const proxy = dynamic_cast<OB_OBJECT_REMOTE*>(&instance);
  const bool is_of_peer = proxy && proxy->getRemoteInterface().get() == &peer_;
  // The bit `of_peer` in a message tells the receiver that an object is its own. If the peer has sent us one of ours
  // that had ended, we have a proxy whose number has this bit. The peer has no such object, so it gets
  // the proxy like an object of ours.
  const bool goes_home = is_of_peer && !(proxy->getRemoteHandle() & DKX_Exports::of_peer);
  const std::shared_ptr<ObExport> object = ob_get_session_object(s_)->getObjectWrapper(instance);
  uint32_t session = 0;
  uint32_t id = 0;
  if (goes_home) {
    session = peer_.session_id;
    id = DKX_Exports::of_peer | proxy->getRemoteHandle();
  } else {
    session = peer_.connection->id;
    id = object->stamp;
  }
  exports_.give(id, object);  // keeps the object until the peer gives it back
  given_.push_back(id);
  message_.writeByte(tag_object);
  message_.writeBoolean(false);  // our own readers skip this
  message_.writeULong(session);
  message_.writeULong(id);
  message_.writeString(instance.getClassName());
  message_.writeString(declared);
  trace(u"Write Object Reference: class(%s), asClass(%s), id(%u), session(%u)\r\n", instance.getClassName(), declared,
        id, session);
  return true;
}

bool ValueWriter::structure(OB_OBJECT_BASE& instance, std::u16string_view name) {
  const uint32_t count = instance.getNumFields();
  if (name.empty()) trace(u"Write Structure: numFields(%u)\r\n", count);
  else trace(u"Write Structure: name(%s), numFields(%u)\r\n", name, count);
  const SmiTraceScope indented(*peer_.connection->trace, SMI_TRACE::dump_args);
  message_.writeULong(count);
  const OBDATA* const declared = instance.getClassInfo()->image();  // the fields as the class declares them
  for (uint32_t i = 0; i < count; ++i) {
    std::u16string_view type;
    if (declared[i].is_class()) type = ob_class_name(s_, class_handle(declared[i].group, declared[i].type));
    if (!write(ob_get_field(&instance, i), type)) return false;
  }
  return true;
}

}  // namespace kx
