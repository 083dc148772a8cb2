// Gives the machine's result sets to extensions, and the result sets of extensions to the machine. Rows and columns
// count from 1. For column 0 the unsigned `column - 1` is the largest number, which is beyond the end, too.
#include <algorithm>
#include <cstring>

#include "features/extension/modules/module.h"
#include "features/extension/session/operations.h"
#include "runtime/model/result_set.h"

namespace kx::extension {
namespace {

// ---- The machine's rows

// `size` is in bytes.
template <class T>
void deliver(IKX_ItemDataReceiver& to, const T& value, uint32_t size = sizeof(T)) {
  to.SetData(size, &value);
}

// Result sets have all their numbers as doubles; the extension gets a number in the type of the column.
void deliver_number(IKX_ItemDataReceiver& to, uint16_t type, double number) {
  if (type == type_double) return deliver(to, number);
  if (type == type_real) return deliver(to, float(number));
  const auto whole = uint32_t(ot_get_longlong_value(node_double(number)));
  const bool is_short = type == type_integer || type == type_uint;
  deliver(to, whole, is_short ? 2 : 4);  // the first two bytes are the lower half
}

void deliver_date(IKX_ItemDataReceiver& to, uint16_t type, const DateTime& given) {
  const DateTime record = datetime_normal(given);  // a missing date is 1900-01-01, a missing time 00:00:00
  const KXItemDate date{
      .year = uint16_t(record.year + 1900), .month = uint16_t(record.month + 1), .day = record.day, .unused = 0};
  const KXItemTime time{.hour = record.hour,
                        .minute = record.minute,
                        .second = record.second,
                        .unused = 0,
                        .microseconds = record.microseconds};
  if (type == type_date) deliver(to, date);
  else if (type == type_time) deliver(to, time);
  else deliver(to, KXItemDateTime{date, time});
}

// Texts and decimals go as texts, whose size is in characters. False for a cell that can't be given to an extension.
bool deliver_cell(IKX_ItemDataReceiver& to, uint16_t type, const ResultCell& cell) {
  std::u16string text;
  if (std::holds_alternative<std::monostate>(cell)) {
    to.SetNull();
    return true;
  }
  if (const double* const number = std::get_if<double>(&cell)) {
    deliver_number(to, type, *number);
    return true;
  }
  if (const DateTime* const record = std::get_if<DateTime>(&cell)) {
    deliver_date(to, type, *record);
    return true;
  }
  if (const Decimal* const decimal = std::get_if<Decimal>(&cell)) text = dec_to_string(*decimal);
  else if (const std::u16string* const plain = std::get_if<std::u16string>(&cell)) text = *plain;
  else return false;
  to.SetData(uint32_t(text.size() + 1), text.c_str());  // the size includes the zero at the end
  return true;
}

class CKX_ResultSetAccessor final : public IKX_ResultSetAccessor {
 public:
  explicit CKX_ResultSetAccessor(std::shared_ptr<IKX_NativeResultSet> rows) : rows_(std::move(rows)) {
    const uint32_t count = rows_->GetColumnCount().value_or(0);
    for (uint32_t i = 0; i < count; ++i) columns_.push_back(rows_->GetColumnMetaData(i + 1).value_or(ResultColumn()));
  }
  void AddRef() override { ++count_; }
  void Release() override {
    if (!--count_) delete this;
  }
  uint32_t GetRowCount() override { return rows_->GetRowCount().value_or(0); }
  uint32_t GetColumnCount() override { return uint32_t(columns_.size()); }

  void GetColumnMetaData(uint32_t column, char16_t* name, uint32_t* type, uint32_t* size) override {
    const ResultColumn found = column - 1 < columns_.size() ? columns_[column - 1] : ResultColumn();
    if (name) name[found.name.copy(name, KX_COLUMN_NAME_SIZE - 1)] = 0;  // copy() answers how many characters there are
    if (type) *type = found.type;
    if (size) *size = found.size;
  }

  bool GetItemData(uint32_t row, uint32_t column, IKX_ItemDataReceiver* receiver) override {
    const uint16_t type = column - 1 < columns_.size() ? columns_[column - 1].type : uint16_t(type_void);
    // Types with a higher number than datetime came later, and can't be given to extensions.
    const bool has_form = type != type_void && type != type_any && type <= type_datetime;
    if (!receiver || !has_form) return false;
    if (type == type_blob) return true;  // succeeds, but the receiver gets nothing: blobs aren't delivered
    const std::optional<ResultCell> cell = rows_->GetItem(row, column);
    return cell && deliver_cell(*receiver, type, *cell);
  }

 private:
  const std::shared_ptr<IKX_NativeResultSet> rows_;
  std::vector<ResultColumn> columns_;
  // How many references there are; the extension that asked for the rows has the first.
  std::atomic<uint32_t> count_{1};
};

// ---- An extension's rows

// Gets one cell of a column from an extension, which calls SetNull or SetData. Data whose size doesn't fit the column's
// type leave no cell.
class Receiver final : public IKX_ItemDataReceiver {
 public:
  explicit Receiver(uint16_t type) : type_(type) {}
  std::optional<ResultCell> cell;

  void SetNull() override { cell.emplace(); }  // a cell that is null
  void SetData(uint32_t size, const void* data) override {
    size_ = size;
    data_ = data;
    switch (type_) {
      case type_string: cell = text(); break;
      case type_decimal:
        if (Decimal value; dec_from_string(value, text())) cell = value;
        break;
      case type_integer:
      case type_long:
      case type_boolean:
        if (size == 2) number<int16_t>();
        else number<int32_t>();
        break;
      case type_uint:
      case type_ulong:
        if (size == 2) number<uint16_t>();
        else number<uint32_t>();
        break;
      case type_real: number<float>(); break;
      case type_double: number<double>(); break;
      case type_blob:
        cell = std::vector(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size);
        break;
      case type_date:
      case type_time:
      case type_datetime: date(); break;
    }
  }

 private:
  // False when the data have another size.
  template <class T>
  bool get(T& value) const {
    if (size_ != sizeof value) return false;
    std::memcpy(&value, data_, sizeof value);
    return true;
  }
  template <class T>
  void number() {
    T value;
    if (get(value)) cell = double(value);
  }
  std::u16string text() const {
    const auto* const first = static_cast<const char16_t*>(data_);
    return std::u16string(first, std::find(first, first + size_, 0));
  }
  // For a date column only the date is given, and for a time column only the time. The other part has the value that is
  // set here.
  void date() {
    KXItemDateTime both{.date = {.year = 1900, .month = 1, .day = 1, .unused = 0}, .time = {}};
    bool has_size = false;
    if (type_ == type_date) has_size = get(both.date);
    else if (type_ == type_time) has_size = get(both.time);
    else has_size = get(both);
    if (!has_size) return;
    const auto& [day, time] = both;
    DateTime record;
    const bool exists =
        datetime_set(record, day.year, day.month, day.day, time.hour, time.minute, time.second, int(time.microseconds));
    if (!exists) return;
    if (type_ == type_time) record.year = DateTime::no_date;  // the mark of a time alone
    cell = record;
  }

  const uint16_t type_;
  uint32_t size_ = 0;  // in bytes; of a text in characters
  const void* data_ = nullptr;
};

// An extension's result set, as the machine reads it. It can outlive the session, so it keeps the module loaded, and
// calls the extension without a session.
class CKX_AccessorResultSet final : public IKX_NativeResultSet {
 public:
  explicit CKX_AccessorResultSet(IKX_ResultSetAccessor& source)
      : source_(source), module_(module_at(address_in_module(source))) {
    const uint32_t count = source.GetColumnCount();
    for (uint32_t i = 0; i < count; ++i) {
      std::u16string name(KX_COLUMN_NAME_SIZE, 0);
      uint32_t type = 0;
      uint32_t size = 0;
      source.GetColumnMetaData(i + 1, name.data(), &type, &size);
      name.back() = 0;  // in case the extension has filled the whole text
      columns_.push_back({.name = name.c_str(), .label = {}, .type = uint16_t(type), .size = size});
    }
    source.AddRef();
  }
  ~CKX_AccessorResultSet() override {
    run_without_session([this] { source_.Release(); });
  }

  std::optional<uint32_t> GetRowCount() override {
    uint32_t count = 0;
    if (!run_without_session([&] { count = source_.GetRowCount(); })) return {};
    return count;
  }
  std::optional<uint32_t> GetColumnCount() override { return uint32_t(columns_.size()); }
  std::optional<ResultColumn> GetColumnMetaData(uint32_t column) override {
    if (column - 1 >= columns_.size()) return {};
    return columns_[column - 1];
  }
  std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) override {
    if (column - 1 >= columns_.size()) return {};
    const uint16_t type = columns_[column - 1].type;
    Receiver receiver(type);
    bool delivered = false;
    run_without_session([&] { delivered = source_.GetItemData(row, column, &receiver); });
    if (!delivered) return {};
    if (!receiver.cell && type == type_blob) return ResultCell();  // a null, since not all extensions deliver blobs
    return std::move(receiver.cell);
  }

 private:
  // An address in the module that has the object's class: the table of virtual functions, with whose address each
  // object begins.
  static const void* address_in_module(const IKX_ResultSetAccessor& source) {
    return *reinterpret_cast<const void* const*>(&source);
  }

  IKX_ResultSetAccessor& source_;
  const std::shared_ptr<OBExtensionModule> module_;  // null if the rows come from a host
  std::vector<ResultColumn> columns_;
};

}  // namespace

// The script object lives at least until the extension ends its innermost frame.
KXObject* create_result_set(Context& context, IKX_ResultSetAccessor* source) {
  if (!source) return nullptr;
  return context.give_to_frame(kx::create_result_set(context.s, std::make_shared<CKX_AccessorResultSet>(*source)));
}

IKX_ResultSetAccessor* open_result_set(Context& context, KXObject* handle) {
  OB_OBJECT_BASE* const object = context.object(handle);
  std::shared_ptr<IKX_NativeResultSet> rows = object ? result_set_of(context.s, object) : nullptr;
  if (!rows || !rows->GetColumnCount() || !rows->GetRowCount()) return nullptr;  // an accessor can't tell of a failure
  return new CKX_ResultSetAccessor(std::move(rows));
}

}  // namespace kx::extension
