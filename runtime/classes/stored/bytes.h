// Records in the bytes of a library entry, one after the other, little-endian and without gaps.
#pragma once
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace kx {

struct Damaged {};  // is thrown when the bytes end too early or contradict each other

inline void require(bool condition) {
  if (!condition) throw Damaged();
}

// Goes through the bytes from the beginning. Each call takes the next ones, and throws Damaged when there are too few.
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : at_(bytes.data()), left_(bytes.size()) {}

  const uint8_t* take(size_t size) {
    require(size <= left_);
    const uint8_t* at = at_;
    at_ += size;
    left_ -= size;
    return at;
  }
  template <class T>
  T get() {
    T value;
    std::memcpy(&value, take(sizeof value), sizeof value);
    return value;
  }
  // The next `count` records, whose stored form must be their form in memory.
  template <class T>
  void array(std::vector<T>& items, size_t count) {
    require(count <= left_ / sizeof(T));
    const uint8_t* from = take(count * sizeof(T));
    items.resize(count);
    if (count) std::memcpy(items.data(), from, count * sizeof(T));
  }

  const uint8_t* position() const { return at_; }
  size_t left() const { return left_; }

 private:
  const uint8_t* at_;
  size_t left_;
};

// Adds records, or arrays of them, after what `out` has already.
class ByteWriter {
 public:
  template <class T>
  void put(const T& value) {
    bytes(&value, sizeof value);
  }
  template <class Items>
  void array(const Items& items) {
    bytes(items.data(), items.size() * sizeof(*items.data()));
  }
  void append(const ByteWriter& other) { array(other.out); }

  std::vector<uint8_t> out;

 private:
  void bytes(const void* data, size_t size) {
    const uint8_t* at = static_cast<const uint8_t*>(data);
    out.insert(out.end(), at, at + size);
  }
};

}  // namespace kx
