// The machine's result sets for extensions, and theirs for the machine.
#include <algorithm>
#include <cstring>

#include "features/extension/modules/module.h"
#include "features/extension/session/operations.h"
#include "runtime/h/result_set.h"

namespace kx::extension {
namespace {

// ---- The machine's rows

template <class T>
void deliver(IKX_ItemDataReceiver& to, const T& value, uint32_t size = sizeof(T)) {
  to.SetData(size, &value);
}

bool deliver_cell(IKX_ItemDataReceiver& to, uint16_t type, const ResultCell& cell) {
  if (std::holds_alternative<std::monostate>(cell)) {
    to.SetNull();
    return true;
  }
  if (const double* number = std::get_if<double>(&cell)) {
    const auto whole = uint32_t(ot_get_longlong_value(node_double(*number)));
    if (type == type_double) deliver(to, *number);
    else if (type == type_real) deliver(to, float(*number));
    else deliver(to, whole, type == type_integer || type == type_uint ? 2 : 4);
  } else if (const DateTime* record = std::get_if<DateTime>(&cell)) {
    const DateTime d = datetime_normal(*record);
    const KXItemDateTime both{{uint16_t(d.year + 1900), uint16_t(d.month + 1), d.day, 0},
                              {d.hour, d.minute, d.second, 0, d.microseconds}};
    if (type == type_date) deliver(to, both.date);
    else if (type == type_time) deliver(to, both.time);
    else deliver(to, both);
  } else if (type != type_blob) {
    const Decimal* const decimal = std::get_if<Decimal>(&cell);
    const std::u16string* const plain = std::get_if<std::u16string>(&cell);
    if (!decimal && !plain) return false;
    const std::u16string text = decimal ? dec_to_string(*decimal) : *plain;
    to.SetData(uint32_t(text.size() + 1), text.c_str());
  }
  return true;
}

class CKX_ResultSetAccessor final : public IKX_ResultSetAccessor {
 public:
  explicit CKX_ResultSetAccessor(std::shared_ptr<IKX_NativeResultSet> rows) : rows_(std::move(rows)) {
    const uint32_t count = rows_->GetColumnCount();
    for (uint32_t i = 0; i < count; ++i) columns_.push_back(rows_->GetColumnMetaData(i + 1).value_or(ResultColumn()));
  }
  void AddRef() override { ++count_; }
  void Release() override {
    if (!--count_) delete this;
  }
  uint32_t GetRowCount() override { return rows_->GetRowCount(); }
  uint32_t GetColumnCount() override { return uint32_t(columns_.size()); }

  void GetColumnMetaData(uint32_t column, char16_t* name, uint32_t* type, uint32_t* size) override {
    const ResultColumn found = column - 1 < columns_.size() ? columns_[column - 1] : ResultColumn();
    if (name) name[found.name.copy(name, KX_COLUMN_NAME_SIZE - 1)] = 0;
    if (type) *type = found.type;
    if (size) *size = found.size;
  }

  bool GetItemData(uint32_t row, uint32_t column, IKX_ItemDataReceiver* receiver) override {
    const uint16_t type = column - 1 < columns_.size() ? columns_[column - 1].type : uint16_t(type_void);
    if (!receiver || type == type_void || type == type_any || type > type_datetime) return false;
    if (type == type_blob) return true;
    const std::optional<ResultCell> cell = rows_->GetItem(row, column);
    return cell && deliver_cell(*receiver, type, *cell);
  }

 private:
  const std::shared_ptr<IKX_NativeResultSet> rows_;
  std::vector<ResultColumn> columns_;
  std::atomic<uint32_t> count_{1};
};

// ---- An extension's rows

// Reads no more than it is given. What doesn't fit the column leaves no cell.
class Receiver final : public IKX_ItemDataReceiver {
 public:
  explicit Receiver(uint16_t type) : type_(type) {}
  std::optional<ResultCell> cell;

  void SetNull() override { cell.emplace(); }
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
  template <class T>
  bool get(T& value) const {
    return size_ == sizeof value && std::memcpy(&value, data_, sizeof value);
  }
  template <class T>
  void number() {
    if (T value; get(value)) cell = double(value);
  }
  std::u16string text() const {
    const auto* const first = static_cast<const char16_t*>(data_);
    return std::u16string(first, std::find(first, first + size_, 0));
  }
  void date() {
    KXItemDateTime d{{1900, 1, 1, 0}, {}};
    DateTime record;
    const auto read = [&] {
      if (type_ == type_date) return get(d.date);
      if (type_ == type_time) return get(d.time);
      return get(d);
    };
    if (!read()) return;
    const bool exists = datetime_set(record, d.date.year, d.date.month, d.date.day, d.time.hour, d.time.minute,
                                     d.time.second, int(d.time.microseconds));
    if (!exists) return;
    if (type_ == type_time) record.year = DateTime::no_date;
    cell = record;
  }

  const uint16_t type_;
  uint32_t size_ = 0;
  const void* data_ = nullptr;
};

// The rows can outlive the session, so its module stays for them, and they are read without a call of the session.
class CKX_AccessorResultSet final : public IKX_NativeResultSet {
 public:
  explicit CKX_AccessorResultSet(IKX_ResultSetAccessor& source)
      : source_(source), module_(module_at(*reinterpret_cast<void* const*>(&source))) {
    const uint32_t count = source.GetColumnCount();
    for (uint32_t i = 0; i < count; ++i) {
      std::u16string name(KX_COLUMN_NAME_SIZE, 0);
      uint32_t type = 0;
      uint32_t size = 0;
      source.GetColumnMetaData(i + 1, name.data(), &type, &size);
      name.back() = 0;
      columns_.push_back({name.c_str(), {}, uint16_t(type), size});
    }
    source.AddRef();
  }
  ~CKX_AccessorResultSet() override {
    run_without_session([this] { source_.Release(); });
  }

  uint32_t GetRowCount() override {
    uint32_t count = 0;
    run_without_session([&] { count = source_.GetRowCount(); });
    return count;
  }
  uint32_t GetColumnCount() override { return uint32_t(columns_.size()); }
  std::optional<ResultColumn> GetColumnMetaData(uint32_t column) override {
    return column - 1 < columns_.size() ? std::optional(columns_[column - 1]) : std::nullopt;
  }
  std::optional<ResultCell> GetItem(uint32_t row, uint32_t column) override {
    if (column - 1 >= columns_.size()) return {};
    Receiver receiver(columns_[column - 1].type);
    bool delivered = false;
    run_without_session([&] { delivered = source_.GetItemData(row, column, &receiver); });
    if (!delivered) return {};
    if (!receiver.cell && columns_[column - 1].type == type_blob) return ResultCell();
    return std::move(receiver.cell);
  }

 private:
  IKX_ResultSetAccessor& source_;
  const std::shared_ptr<OBExtensionModule> module_;  // null for a host's
  std::vector<ResultColumn> columns_;
};

}  // namespace

KXObject* create_result_set(Context& c, IKX_ResultSetAccessor* source) {
  if (!source) return nullptr;
  return c.framed(kx::create_result_set(c.s, std::make_shared<CKX_AccessorResultSet>(*source)));
}

IKX_ResultSetAccessor* open_result_set(Context& c, KXObject* handle) {
  OB_OBJECT_BASE* const object = c.object(handle);
  std::shared_ptr<IKX_NativeResultSet> rows = object ? result_set_of(c.s, object) : nullptr;
  if (!rows) return nullptr;
  return new CKX_ResultSetAccessor(std::move(rows));
}

}  // namespace kx::extension
