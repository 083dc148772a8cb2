// Arguments and results that several natives of stores have.
#include "features/ravelin/natives/call.h"

#include "platform/number/floating.h"

namespace kx::ravelin {

int Call::column(const OBDATA& given) {
  if (!store || given.is_null()) {
    null = true;
    return 0;
  }
  // A number goes back as it is, even 0 or one beyond the last column, so callers must check its
  // range.
  if (given.type != type_string || given.is_array()) return ot_get_int_value(given);
  const int number = store->column_number(text_of(given));
  if (number) return number;
  // This makes ready() false, so a caller that tests it answers its failure value and leaves the
  // store alone.
  null = true;
  store->fail(u"there is no column or formula '%s'", text_of(given));
  rt_error(session, err_row_or_column);  // only names are checked in this function, not numbers
  return 0;
}

StorePtr Call::other_store() {
  OB_OBJECT_BASE* const other = object();
  if (!other) rt_error(session, err_null_object);
  return FN_ZQGetEngineObject(session, other);
}

bool Call::install(const StorePtr& other, const std::u16string& error) {
  if (other) return FN_ZQInstallEngineObject(session, self, other);
  // An object without a store has only its host to keep the error, and fnzqDescribe reads it
  // there.
  if (Host* host = find_host(session, self)) host->error = error;
  if (store) store->fail(u"%s", error);
  return false;
}

int32_t Call::enumerated_result(std::optional<int> value, uint16_t type) {
  OBDATA node = node_enumerated(uint16_t(value.value_or(0)), type, session->typedef_group_id);
  // The node keeps its enumerated type when null; the 0 from value_or is then only a filler.
  if (null || !value) node.flags |= flag_null;
  ot_set_return_val(session, node);
  return 1;
}

bool is_of_kind(const OBDATA& node, uint16_t type) {
  if (node.is_array()) return false;
  if (node.type == type) return true;
  if (node.type == type_any) return node.is_null();  // a null without a type fits everywhere
  // This goes one way: a character fits a string column, but a string doesn't fit type_character.
  if (node.type == type_character) return type == type_string;
  if (is_numeric(node.type)) return is_numeric(type);
  return is_moment(node.type) && is_moment(type);
}

Value item_value(const OBDATA& node, uint16_t type, std::u16string& buffer) {
  // Only a double that goes into a decimal is cleaned, such as 0.30000000000000004 from 0.1 + 0.2.
  const bool is_calculated = type == type_decimal && node.type == type_double && !node.is_null();
  if (is_calculated) return without_noise(node.d);
  return value_of(node, buffer);
}

}  // namespace kx::ravelin
