// A recordset is a component that holds rows of data. The recordsets in this file keep their rows in memory, and only
// have the members that are needed to pass rows on. A script gets a recordset from a DataFactory, and the DataFactory
// from a DataSpace.
#include <memory>

#include "platform/com/com.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

struct Table {
  struct Column {
    std::u16string name;
    int32_t type;  // see kept_type
    int32_t size;
  };
  std::vector<Column> columns;  // at least one
  std::vector<Variant> cells;   // row after row
  int64_t row = 0;              // the number of the current row, from 0; -1 or rows(): there is none
  int64_t rows() const { return int64_t(cells.size() / columns.size()); }
};

// The type in which a column keeps its values. `type` is one of the numbers that database components use. A column of
// any other type keeps values as they are given.
VARTYPE kept_type(int32_t type) {
  switch (type) {
    case 2:
    case 16: return VT_I2;
    case 3:
    case 17:
    case 18: return VT_I4;
    case 4: return VT_R4;
    case 5: return VT_R8;
    case 6: return VT_CY;
    case 11: return VT_BOOL;
    case 7:
    case 133:
    case 134:
    case 135: return VT_DATE;
    case 8:
    case 129:
    case 130:
    case 200:
    case 201:
    case 202:
    case 203: return VT_BSTR;
    default: return VT_VARIANT;
  }
}

// A recordset, its list of fields, or a field. All share the table, so a field always shows the recordset's current
// row.
class TablePart : public Members {
 public:
  explicit TablePart(std::shared_ptr<Table> table, size_t column = 0) : table_(std::move(table)), column_(column) {}

 protected:
  const std::shared_ptr<Table> table_;
  const size_t column_;
};

class Field final : public TablePart {
  using TablePart::TablePart;
  enum { value, name, type, size };
  static constexpr const OLECHAR* members[] = {u"Value", u"Name", u"Type", u"DefinedSize"};
  std::span<const OLECHAR* const> names() const override { return members; }

  HRESULT call(DISPID id, Call& request) override {
    const Table::Column& column = table_->columns[column_];
    if (request.put && id != value) return DISP_E_MEMBERNOTFOUND;
    if (request.arguments.size() != (request.put ? 1 : 0)) return DISP_E_BADPARAMCOUNT;
    if (id == name) return request.answer(Variant(column.name));
    if (id == type) return request.answer(Variant(column.type));
    if (id == size) return request.answer(Variant(column.size));
    if (table_->row < 0 || table_->row >= table_->rows()) return DISP_E_BADINDEX;
    Variant& cell = table_->cells[size_t(table_->row) * table_->columns.size() + column_];
    if (!request.put) return VariantCopyInd(&request.result, &cell);
    if (is_nothing(request.arguments[0])) {
      cell = Variant::of_type(VT_NULL);
      return S_OK;
    }
    return VariantChangeType(&cell, &request.arguments[0], kept_type(column.type));
  }
};

class Fields final : public TablePart {
  using TablePart::TablePart;
  enum { item, count };
  static constexpr const OLECHAR* members[] = {u"Item", u"Count"};
  std::span<const OLECHAR* const> names() const override { return members; }

  HRESULT call(DISPID id, Call& request) override {
    const auto& columns = table_->columns;
    if (request.arguments.size() != (id == item ? 1 : 0)) return DISP_E_BADPARAMCOUNT;
    if (request.put) return DISP_E_MEMBERNOTFOUND;
    if (id == count) return request.answer(Variant(int32_t(columns.size())));
    const VARIANT& wanted = request.arguments[0];
    size_t place = 0;
    if (wanted.vt == VT_BSTR) {
      while (place < columns.size() && !same_name(columns[place].name, text_of(wanted.bstrVal))) ++place;
    } else {
      const std::optional<Variant> number = converted(wanted, VT_I4);
      if (!number) return DISP_E_TYPEMISMATCH;
      place = size_t(number->lVal);
    }
    if (place >= columns.size()) return DISP_E_BADINDEX;
    return request.answer(Variant(new Field(table_, place)));
  }
};

class Recordset final : public TablePart {
  using TablePart::TablePart;
  enum { fields, record_count, move, add_new };
  static constexpr const OLECHAR* members[] = {u"Fields", u"RecordCount", u"Move", u"AddNew"};
  std::span<const OLECHAR* const> names() const override { return members; }

  HRESULT call(DISPID id, Call& request) override {
    if (request.put) return DISP_E_MEMBERNOTFOUND;
    if (id == move) return move_by(request.arguments);
    if (!request.arguments.empty()) return DISP_E_BADPARAMCOUNT;
    if (id == fields) return request.answer(Variant(new Fields(table_)));
    if (id == record_count) return request.answer(Variant(int32_t(table_->rows())));
    // `AddNew` adds a row of nulls, which becomes the current row.
    table_->row = table_->rows();
    for (size_t i = 0; i < table_->columns.size(); ++i) table_->cells.push_back(Variant::of_type(VT_NULL));
    return S_OK;
  }

  // The arguments of `Move` say how many rows to go, and where to begin: at the current row (0), the first row (1) or
  // the last row (2).
  HRESULT move_by(std::span<const VARIANT> arguments) {
    if (arguments.empty() || arguments.size() > 2) return DISP_E_BADPARAMCOUNT;
    const std::optional<Variant> rows = converted(arguments[0], VT_I4);
    const std::optional<Variant> from = converted(arguments.size() > 1 ? arguments[1] : VARIANT{}, VT_I4);
    if (!rows || !from || uint32_t(from->lVal) > 2) return DISP_E_TYPEMISMATCH;
    const int64_t starts[] = {table_->row, 0, table_->rows() - 1};
    table_->row = std::clamp<int64_t>(starts[from->lVal] + rows->lVal, -1, table_->rows());
    return S_OK;
  }
};

class DataFactory final : public Members {
  static constexpr const OLECHAR* members[] = {u"CreateRecordSet"};
  std::span<const OLECHAR* const> names() const override { return members; }

  // The argument is a list of columns. Each column is a list with its name, type and size. The list may also say
  // whether the column may be null, which is ignored.
  HRESULT call(DISPID, Call& request) override {
    if (request.arguments.size() != 1) return DISP_E_BADPARAMCOUNT;
    // The value as an array; null if it is no array, or has fewer elements than `least`.
    const auto list = [](const VARIANT& v, uint32_t least) -> const SAFEARRAY* {
      const SAFEARRAY* const array = v.vt & VT_ARRAY ? v.parray : nullptr;
      if (!array || array->cElements < least) return nullptr;
      return array;
    };
    const SAFEARRAY* const columns = list(request.arguments[0], /*least=*/1);
    if (!columns) return DISP_E_TYPEMISMATCH;
    const auto table = std::make_shared<Table>();
    for (uint32_t i = 0; i < columns->cElements; ++i) {
      const SAFEARRAY* const column = list(element(*columns, i), /*least=*/3);
      if (!column) return DISP_E_TYPEMISMATCH;
      const std::optional<Variant> name = converted(element(*column, 0), VT_BSTR);
      const std::optional<Variant> type = converted(element(*column, 1), VT_I4);
      const std::optional<Variant> size = converted(element(*column, 2), VT_I4);
      if (!name || !type || !size) return DISP_E_TYPEMISMATCH;
      table->columns.push_back({std::u16string(text_of(name->bstrVal)), type->lVal, size->lVal});
    }
    return request.answer(Variant(new Recordset(table)));
  }
};

class DataSpace final : public Members {
  static constexpr const OLECHAR* members[] = {u"CreateObject"};
  std::span<const OLECHAR* const> names() const override { return members; }

  // The arguments are the names of a class and of a server. The second name must be empty, since only this machine can
  // make the object.
  HRESULT call(DISPID, Call& request) override {
    if (request.arguments.size() != 2) return DISP_E_BADPARAMCOUNT;
    if (request.arguments[0].vt != VT_BSTR || request.arguments[1].vt != VT_BSTR) return DISP_E_TYPEMISMATCH;
    const bool is_known = same_name(text_of(request.arguments[0].bstrVal), u"RDSServer.DataFactory");
    const bool is_local = !SysStringLen(request.arguments[1].bstrVal);
    if (!is_known || !is_local) return REGDB_E_CLASSNOTREG;
    return request.answer(Variant(new DataFactory));
  }
};

}  // namespace

Ref<IDispatch> new_data_space() { return new DataSpace; }

}  // namespace kx::com
