// A row is written as the number of its values, then for each value the index of its alternative in `Value` (db.h) and
// its bytes. For a text or blob, its size in bytes stands between the index and the bytes.
#include "platform/db/rows.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace kx::db {
namespace {

constexpr size_t most_in_memory = 4 << 20;  // bytes; when there are more, all rows in memory move into the file
constexpr size_t window_size = 128 << 10;   // bytes of the file that are read at once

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

// A file that can't be made or is full is no failure: the rows go on in memory.
void KeptRows::spill() {
  if (file_ < 0) {
    const char* folder = std::getenv("TMPDIR");
    if (!folder || !*folder) folder = "/tmp";
    file_ = open(folder, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);  // without a name, it ends with its descriptor
  }
  const bool is_written =
      file_ >= 0 && pwrite(file_, latest_.data(), latest_.size(), off_t(in_file_)) == ssize_t(latest_.size());
  if (!is_written) {
    no_file_ = true;
    return;
  }
  in_file_ += latest_.size();
  latest_.clear();
}

// The bytes are all in the file or all in memory, since rows only move as a whole.
bool KeptRows::read(void* to, size_t size) {
  const uint64_t at = next_;
  next_ += size;
  if (at >= in_file_) {
    std::memcpy(to, latest_.data() + (at - in_file_), size);
    return true;
  }
  const bool is_in_window = at >= window_at_ && at + size <= window_at_ + window_.size();
  if (!is_in_window) {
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

// Texts and blobs are read into `buffer`, from which the value borrows them.
bool KeptRows::read_value(Value& value, std::u16string& buffer) {
  // An empty value of each alternative, in their order.
  static const Value kinds[] = {{}, int64_t(), double(), Decimal(), DateTime(), std::u16string_view(), Bytes()};
  static_assert(std::size(kinds) == std::variant_size_v<Value>);
  uint8_t kind = 0;
  if (!read(&kind, 1) || kind >= std::size(kinds)) return false;
  value = kinds[kind];
  const auto read_content = [&]<class T>(T& content) {
    if constexpr (is_borrowed<T>) {
      uint64_t size = 0;
      if (!read(&size, sizeof size)) return false;
      buffer.resize((size + 1) / 2);  // in characters of two bytes; a blob may fill only half of the last one
      content = T(reinterpret_cast<const typename T::value_type*>(buffer.data()), size / sizeof content[0]);
      return read(buffer.data(), size);
    } else {
      return read(&content, sizeof content);
    }
  };
  return std::visit(read_content, value);
}

bool KeptRows::next(std::vector<Value>& row) {
  const uint64_t start = next_;
  uint32_t count = 0;
  bool is_sound = read(&count, sizeof count);
  row.resize(count);
  buffers_.resize(count);
  for (size_t i = 0; i < count && is_sound; i++) is_sound = read_value(row[i], buffers_[i]);
  if (!is_sound) next_ = start;
  return is_sound;
}

}  // namespace kx::db
