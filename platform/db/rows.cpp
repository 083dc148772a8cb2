// A row is the number of its values, then for each the index of its alternative and its bytes; texts and blobs have
// their size in between.
#include "platform/db/rows.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

namespace kx::db {
namespace {

constexpr size_t most_in_memory = 4 << 20, window_size = 128 << 10;

template <class T>
void put(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

template <class T>
constexpr bool is_borrowed = std::is_same_v<T, std::u16string_view> || std::is_same_v<T, Bytes>;

}  // namespace

KeptRows::~KeptRows() {
  if (file_ >= 0) close(file_);
}

uint64_t KeptRows::add(std::span<const Value> row) {
  if (latest_.size() > most_in_memory && !no_file_) spill();
  const uint64_t place = in_file_ + latest_.size();
  put(latest_, uint32_t(row.size()));
  auto put_value = [&]<class T>(const T& value) {
    if constexpr (is_borrowed<T>) {
      const uint64_t size = value.size() * sizeof value[0];
      put(latest_, size);
      if (size) latest_.append(reinterpret_cast<const char*>(value.data()), size);
    } else {
      put(latest_, value);
    }
  };
  for (const Value& value : row) {
    latest_ += char(value.index());
    std::visit(put_value, value);
  }
  return place;
}

void KeptRows::spill() {
  const char* folder = std::getenv("TMPDIR");
  if (file_ < 0) file_ = open(folder && *folder ? folder : "/tmp", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
  no_file_ = file_ < 0 || pwrite(file_, latest_.data(), latest_.size(), off_t(in_file_)) != ssize_t(latest_.size());
  if (no_file_) return;
  in_file_ += latest_.size();
  latest_.clear();
}

// A row lies in the file or in memory as a whole.
bool KeptRows::read(void* to, size_t size) {
  const uint64_t at = next_;
  next_ += size;
  if (at >= in_file_) {
    std::memcpy(to, latest_.data() + (at - in_file_), size);
    return true;
  }
  if (at < window_at_ || at + size > window_at_ + window_.size()) {
    window_at_ = at;
    window_.resize(std::min<uint64_t>(std::max(size, window_size), in_file_ - at));
    if (pread(file_, window_.data(), window_.size(), off_t(at)) != ssize_t(window_.size())) {
      window_.clear();
      return false;
    }
  }
  std::memcpy(to, window_.data() + (at - window_at_), size);
  return true;
}

bool KeptRows::next(std::vector<Value>& row) {
  static const Value kinds[] = {{}, int64_t(), double(), Decimal(), DateTime(), std::u16string_view(), Bytes()};
  static_assert(std::size(kinds) == std::variant_size_v<Value>);
  const uint64_t start = next_;
  uint32_t count = 0;
  bool sound = read(&count, sizeof count);
  row.resize(count);
  buffers_.resize(count);
  for (size_t i = 0; sound && i < count; i++) {
    auto read_value = [&]<class T>(T& value) {
      if constexpr (is_borrowed<T>) {
        uint64_t size = 0;
        if (!read(&size, sizeof size)) return false;
        buffers_[i].resize((size + 1) / 2);
        value = T(reinterpret_cast<const typename T::value_type*>(buffers_[i].data()), size / sizeof value[0]);
        return read(buffers_[i].data(), size);
      } else {
        return read(&value, sizeof value);
      }
    };
    uint8_t kind = 0;
    sound = read(&kind, 1) && kind < std::size(kinds) && std::visit(read_value, row[i] = kinds[kind]);
  }
  if (!sound) next_ = start;
  return sound;
}

}  // namespace kx::db
