// Rows from a component (a recordset) as rows for scripts (a result set), and back. A recordset is any object with the
// members that are called here by name.
#include "features/ole/client/dispatcher.h"
#include "runtime/model/result_set.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

using namespace ole;

// The numbers that recordsets have for the types of their fields, and the types that scripts see. Where several numbers
// have the same type for scripts, a new field gets the first number.
// clang-format off
constexpr std::pair<int32_t, uint16_t> field_types[] = {
    {2, type_integer}, {16, type_integer}, {3, type_long}, {5, type_double}, {4, type_real}, {6, type_decimal},
    {14, type_decimal}, {131, type_decimal}, {130, type_string}, {8, type_string}, {129, type_string},
    {200, type_string}, {201, type_string}, {202, type_string}, {203, type_string}, {11, type_boolean},
    {18, type_uint}, {17, type_uint}, {19, type_ulong}, {128, type_blob}, {133, type_date}, {134, type_time},
    {135, type_datetime}};
// clang-format on

uint16_t script_type(int32_t field) {
  for (const auto& [number, type] : field_types)
    if (number == field) return type;
  return 0;
}
// The number for a column of a script's type; 0: there is none. New fields hold numbers with decimal places as doubles.
int32_t field_type(uint16_t script) {
  const bool becomes_double = script == type_real || script == type_decimal;
  const uint16_t wanted = becomes_double ? uint16_t(type_double) : script;
  for (const auto& [number, type] : field_types)
    if (type == wanted) return number;
  return 0;
}
DateKind date_kind(uint16_t type) {
  if (type == type_date) return DateKind::date;
  if (type == type_time) return DateKind::time;
  return DateKind::datetime;
}

// The second argument of "Move", which says from where the first one counts.
constexpr int32_t from_first_row = 1;

// `way`: DISPATCH_METHOD and the like.
HRESULT call_member(IDispatch* object, const OLECHAR* name, uint16_t way, std::span<Variant> arguments,
                    Variant& result) {
  HRESULT outcome = E_UNEXPECTED;
  guarded(rt_get_current_this(), [&] { outcome = com::invoke(object, name, way, arguments, result); });
  return outcome;
}

// Reads a property, or calls a method, with these values. Nothing after a failure; and since `object` may be nothing,
// too, steps can be chained: ask(ask(recordset, u"Fields"), u"Count").
template <class... Values>
std::optional<Variant> ask(const std::optional<Variant>& object, const OLECHAR* name, Values&&... values) {
  Variant arguments[] = {Variant(std::forward<Values>(values))..., Variant()};  // keeps the array from being empty
  Variant result;
  if (!object || object->vt != VT_DISPATCH) return {};
  const uint16_t way = DISPATCH_METHOD | DISPATCH_PROPERTYGET;
  if (FAILED(call_member(object->pdispVal, name, way, {arguments, sizeof...(values)}, result))) return {};
  return result;
}

int32_t whole(const std::optional<Variant>& value) {
  if (!value) return 0;
  const std::optional<Variant> number = com::converted(*value, VT_I4);
  return number ? number->lVal : 0;
}

// Decimals go as texts, which lose no digit.
VARTYPE type_to_ask_for(uint16_t type) {
  switch (type) {
    case type_string:
    case type_decimal: return VT_BSTR;
    case type_blob: return VT_ARRAY | VT_UI1;
    default: return KXOLE_TypeToVarType(type) == VT_DATE ? VT_DATE : VT_R8;
  }
}

// Nothing when the value can't be changed into that type.
std::optional<ResultCell> cell_of(const VARIANT& v, uint16_t type) {
  if (com::is_nothing(v) || !type) return ResultCell();  // null
  const VARTYPE wanted = type_to_ask_for(type);
  const std::optional<Variant> value = com::converted(v, wanted);
  if (!value) return {};
  if (wanted == VT_R8) return value->dblVal;
  if (type == type_string) return std::u16string(com::text_of(value->bstrVal));
  if (type == type_decimal) {
    Decimal number;
    if (!dec_from_string(number, com::text_of(value->bstrVal))) return {};
    return number;
  }
  if (wanted == VT_DATE) return com::from_ole_date(value->date);
  const SAFEARRAY* const array = value->parray;
  if (!array || !array->pvData) return std::vector<uint8_t>();
  const auto* const bytes = static_cast<const uint8_t*>(array->pvData);
  return std::vector(bytes, bytes + array->cElements);
}

// A whole number is given as a 32-bit number if it fits, else as a double.
Variant variant_of(const ResultCell& cell, uint16_t type) {
  if (const auto* text = std::get_if<std::u16string>(&cell)) return Variant(*text);
  if (const auto* number = std::get_if<Decimal>(&cell)) return Variant(dec_to_double(*number));
  if (const auto* moment = std::get_if<DateTime>(&cell)) return Variant(com::ole_date(*moment, date_kind(type)));
  if (const auto* bytes = std::get_if<std::vector<uint8_t>>(&cell)) return Variant::bytes(*bytes);
  const double* const number = std::get_if<double>(&cell);
  if (!number) return Variant::of_type(VT_NULL);
  if (type == type_boolean) return Variant::boolean(*number != 0);
  const bool is_whole = type != type_real && type != type_double;
  const bool is_small = *number >= INT32_MIN && *number <= INT32_MAX;
  if (is_whole && is_small) return Variant(int32_t(*number));
  return Variant(*number);
}

// A recordset for scripts. Rows and columns count from 1.
class KXADORESULTSET final : public IKX_NativeResultSet {
 public:
  explicit KXADORESULTSET(Ref<IDispatch> rows) : recordset(Variant(std::move(rows))) {}

  std::optional<uint32_t> GetRowCount() override { return count_of(ask(recordset, u"RecordCount")); }
  std::optional<uint32_t> GetColumnCount() override { return count_of(ask(ask(recordset, u"Fields"), u"Count")); }

  std::optional<ResultColumn> GetColumnMetaData(uint32_t column) override {
    const std::optional<Variant> described = field(column);
    const std::optional<Variant> name = ask(described, u"Name");
    if (!name || name->vt != VT_BSTR) return {};
    const uint16_t type = script_type(whole(ask(described, u"Type")));
    // The size of a column of decimals is the number of their places, which a recordset doesn't tell.
    constexpr uint32_t usual_places = 6;
    uint32_t size = usual_places;
    if (type != type_decimal) size = uint16_t(whole(ask(described, u"DefinedSize")));
    return ResultColumn{std::u16string(com::text_of(name->bstrVal)), {}, type, size};
  }

  std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) override {
    if (row < 1 || row > GetRowCount()) return {};
    if (!ask(recordset, u"Move", int32_t(row - 1), from_first_row)) return {};
    const std::optional<Variant> cell = field(column);
    const std::optional<Variant> value = ask(cell, u"Value");
    if (!value) return {};
    return cell_of(*value, script_type(whole(ask(cell, u"Type"))));
  }

  // A recordset that doesn't know the number answers -1.
  static std::optional<uint32_t> count_of(const std::optional<Variant>& number) {
    if (!number || whole(number) < 0) return {};
    return uint32_t(whole(number));
  }
  std::optional<Variant> field(uint32_t column) const {
    if (column < 1 || column > INT16_MAX) return {};
    return ask(ask(recordset, u"Fields"), u"Item", Variant::of_type(VT_I2, column - 1));
  }

  const std::optional<Variant> recordset;
};

// Each column is described by its name, type, size and "may be null".
std::optional<Variant> new_recordset(std::span<const ResultColumn> columns) {
  std::vector<Variant> described;
  for (const ResultColumn& column : columns) {
    std::u16string name = column.name;
    if (name.empty()) name = format_text(u"col%d", described.size() + 1);
    Variant parts[] = {Variant(name), Variant::of_type(VT_I2, field_type(column.type)),
                       Variant::of_type(VT_I2, std::min<uint32_t>(column.size, INT16_MAX)), Variant::boolean(true)};
    described.push_back(com::list_of(parts));
  }
  CLSID id;
  if (FAILED(CLSIDFromProgID(u"RDS.DataSpace", &id))) return {};
  Ref<IDispatch> space;
  if (FAILED(CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IID_IDispatch, space.out_any()))) return {};
  const auto factory = ask(Variant(space), u"CreateObject", Variant(u"RDSServer.DataFactory"), Variant(u""));
  return ask(factory, u"CreateRecordSet", com::list_of(described));
}

// A recordset with copies of all rows. Null when they can't be read or written.
std::shared_ptr<KXADORESULTSET> FromResultSet(const std::shared_ptr<IKX_NativeResultSet>& source) {
  if (!source) return nullptr;
  std::vector<ResultColumn> columns;
  const std::optional<uint32_t> column_count = source->GetColumnCount();
  const std::optional<uint32_t> row_count = source->GetRowCount();
  if (!column_count || !row_count) return nullptr;
  for (uint32_t number = 1; number <= *column_count; ++number) {
    const std::optional<ResultColumn> column = source->GetColumnMetaData(number);
    if (!column || !field_type(column->type)) return nullptr;
    columns.push_back(*column);
  }
  if (columns.empty()) return nullptr;
  const std::optional<Variant> made = new_recordset(columns);
  if (!made || made->vt != VT_DISPATCH) return nullptr;
  const auto target = std::make_shared<KXADORESULTSET>(made->pdispVal);
  for (uint32_t row = 1; row <= *row_count; ++row) {
    if (!ask(made, u"AddNew")) return nullptr;
    for (uint32_t column = 1; column <= columns.size(); ++column) {
      const std::optional<ResultCell> cell = source->GetItem(row, column);
      const std::optional<Variant> field = target->field(column);
      if (!cell || !field || field->vt != VT_DISPATCH) return nullptr;
      Variant value = variant_of(*cell, columns[column - 1].type);
      Variant unused;
      if (FAILED(call_member(field->pdispVal, u"Value", DISPATCH_PROPERTYPUT, {&value, 1}, unused))) return nullptr;
    }
  }
  ask(made, u"Move", 0, from_first_row);  // whoever gets the recordset begins at its first row
  return target;
}

// The object whose function runs gets `rows` in place of its own. The new Arguments reads no argument, so the answer
// isn't null even if an argument was.
int32_t take_rows(ObThis* s, const std::shared_ptr<KXADORESULTSET>& rows) {
  attach_result_set(s, ot_get_curr_obinst_expr(s), rows);
  return Arguments(s).answer(node_integer(rows ? 1 : -1));
}

}  // namespace

int32_t KXADO_SetRecordSet(ObThis* s, uint32_t) {
  const std::shared_ptr<Dispatcher> source = dispatcher_of(s, Arguments(s).object());
  if (!source || !source->object()) return take_rows(s, nullptr);
  return take_rows(s, std::make_shared<KXADORESULTSET>(source->object()));
}

int32_t KXADO_SetResultSet(ObThis* s, uint32_t) {
  return take_rows(s, FromResultSet(result_set_of(s, Arguments(s).object())));
}

// Connects the oleobject in the script's variable with the recordset behind the object's rows.
int32_t KXADO_GetRecordSet(ObThis* s, uint32_t) {
  RefPackage* const variable = Arguments(s).place();
  const OBDATA* const place = variable ? referred_place(s, *variable) : nullptr;
  std::shared_ptr<Dispatcher> target;
  if (place && place->is_object()) target = dispatcher_of(s, place->object);
  const auto rows = std::dynamic_pointer_cast<KXADORESULTSET>(result_set_of(s, ot_get_curr_obinst_expr(s)));
  const bool has_both = target && rows;
  if (has_both) target->Attach(rows->recordset->pdispVal);
  return Arguments(s).answer(node_integer(has_both ? 1 : -1));
}

}  // namespace kx

KXOleObject* KXADO_CreateResultSetFromDISPATCH(KXOleSession* s, IDispatch* recordset) {
  if (!kx::ole::is_usable(s) || !recordset) return nullptr;
  const kx::RunsAllTheSame runs(s);  // scripts can run even if the application is ending
  // In C++, KXOleSession is another name for ObThis, and KXOleObject for OB_OBJECT_BASE.
  return kx::create_result_set(s, std::make_shared<kx::KXADORESULTSET>(recordset));
}

HRESULT KXADO_ResultSetToDispatch(KXOleSession* s, KXOleObject* object, IDispatch** out) {
  if (!kx::ole::is_usable(s, object) || !out) return E_POINTER;
  const auto rows = kx::FromResultSet(kx::result_set_of(s, object));
  *out = nullptr;
  if (!rows) return E_FAIL;
  *out = kx::com::Ref(rows->recordset->pdispVal).take();
  return *out ? S_OK : E_FAIL;
}
