// SMIMSG: what two runtimes say to each other, one message at a time.
//
// A message is a header of 18 bytes and a body: plain values in an order that its writer and its reader know. All
// numbers are big-endian, all text is UTF-16. The transport knows how long the message is.
//
//   0  u16  18, the length of the header        9  u8   the service that a request is for
//   2       "SMIMSG"                           10  u32  sequence number; a reply repeats that of its request
//   8  u8   bits: 1 reply, 2 success, 4 more   14  u32  when it was written, in milliseconds
#pragma once
#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "features/network/transport/errors.h"
#include "platform/date/date.h"
#include "platform/number/number.h"

namespace kx {

class SMIMSG;
using MessagePtr = std::shared_ptr<SMIMSG>;

class SMIMSG {
 public:
  static constexpr size_t header_size = 18;
  static constexpr uint8_t no_service = 255;         // in the reply to a request that failed before any service saw it
  static constexpr uint32_t null_text = 0xFFFFFFFF;  // in place of a text's length

  struct Header {
    bool reply = false;
    bool success = false;
    bool more = false;  // further replies to the same request follow
    uint8_t service = 0;
    uint32_t sequence = 0;
  };

  SMIMSG() = default;
  explicit SMIMSG(std::vector<uint8_t> received) : bytes_(std::move(received)) {}
  SMIMSG(const SMIMSG&) = delete;
  SMIMSG& operator=(const SMIMSG&) = delete;

  // These write the header and leave the body empty. With `sequence` 0, the message gets a new number.
  void initRequest(uint8_t service, uint32_t sequence = 0);
  void initReply(uint8_t service, uint32_t sequence, bool more = false);
  void initFailure(uint8_t service, uint32_t sequence);  // the reply to a request that has failed
  static uint32_t new_sequence();

  // smi_done, or what is wrong with a received message's first bytes.
  uint32_t readHeader(Header&) const;
  uint32_t getSequenceNumber() const;  // 0 without a header

  std::span<const uint8_t> bytes() const { return bytes_; }
  size_t size() const { return bytes_.size(); }

  void writeByte(uint8_t v) { bytes_.push_back(v); }
  void writeBoolean(bool v) { writeByte(v); }
  void writeUShort(uint16_t v) { append(v); }
  void writeShort(int16_t v) { append(uint16_t(v)); }
  void writeULong(uint32_t v) { append(v); }
  void writeLong(int32_t v) { append(uint32_t(v)); }
  void writeFloat(float v) { append(std::bit_cast<uint32_t>(v)); }
  void writeDouble(double v) { append(std::bit_cast<uint64_t>(v)); }
  void writeChar(char16_t v) { append(uint16_t(v)); }
  void writeString(std::u16string_view);
  void writeNullString() { writeULong(null_text); }
  void writeDecimal(const Decimal&);
  void writeBlob(std::span<const uint8_t>);
  void writeDateTime(const DateTime&);
  void writeBytes(std::span<const uint8_t> v) { bytes_.insert(bytes_.end(), v.begin(), v.end()); }
  // For counts that are known only later: note size() and write a 0 first.
  void replaceULong(size_t place, uint32_t v);
  // Forgets everything that was written after the first `size` bytes.

  bool secret = false;  // the message has a password in it, which no trace may show
  // For a received request: its connection counts it as unfinished until the message is destroyed.
  std::shared_ptr<void> ticket;

 private:
  template <class Number>
  void append(Number v) {
    if constexpr (std::endian::native == std::endian::little) v = swapped(v);
    const auto* from = reinterpret_cast<const uint8_t*>(&v);
    bytes_.insert(bytes_.end(), from, from + sizeof v);
  }
  static uint16_t swapped(uint16_t v) { return __builtin_bswap16(v); }
  static uint32_t swapped(uint32_t v) { return __builtin_bswap32(v); }
  static uint64_t swapped(uint64_t v) { return __builtin_bswap64(v); }
  void begin(Header);

  std::vector<uint8_t> bytes_;
};

// Reads a body from its beginning. Once a value is missing or isn't valid, the reader has failed. From then on it
// answers only zeros and empty texts. So the caller can read several values, and ask afterwards whether all were valid.
class SMIMSG_READER {
 public:
  explicit SMIMSG_READER(std::shared_ptr<const SMIMSG>);
  explicit SMIMSG_READER(std::span<const uint8_t> body) : rest_(body) {}  // the bytes must exist as long as the reader

  uint32_t error() const { return error_; }  // smi_done, or the reason
  bool failed() const { return error_ != smi_done; }
  void fail(uint32_t reason = smi_bad_value);  // for a caller who finds a wrong value that could be read
  size_t remaining() const { return rest_.size(); }

  uint8_t readByte() { return take_number<uint8_t>(); }
  bool readBoolean() { return readByte() != 0; }
  uint16_t readUShort() { return take_number<uint16_t>(); }
  int16_t readShort() { return int16_t(readUShort()); }
  uint32_t readULong() { return take_number<uint32_t>(); }
  int32_t readLong() { return int32_t(readULong()); }
  float readFloat() { return std::bit_cast<float>(readULong()); }
  double readDouble() { return std::bit_cast<double>(take_number<uint64_t>()); }
  char16_t readChar() { return readUShort(); }
  std::optional<std::u16string> readString();  // nothing: a null string
  // For texts that mean the same when null and when empty.
  std::u16string readText() { return readString().value_or(u""); }
  Decimal readDecimal();                // fails unless the bytes are a decimal
  std::span<const uint8_t> readBlob();  // points into the message
  DateTime readDateTime();              // fails unless each field is in its range
  // Answers all these bytes; if fewer are left, none, and the reader has failed.
  std::span<const uint8_t> take(size_t size);
  // Reads how many items follow. Each item takes at least `smallest` bytes. Fails if the rest of the message is too
  // short for that many items, so that no memory is reserved for a wrong count.
  uint32_t readCount(size_t smallest);

 private:
  template <class Number>
  Number take_number() {
    const std::span<const uint8_t> from = take(sizeof(Number));  // empty after a failure, and then the answer is 0
    Number v = 0;
    for (const uint8_t byte : from) v = Number(uint64_t(v) << 8 | byte);
    return v;
  }

  std::shared_ptr<const SMIMSG> message_;  // keeps the bytes alive
  std::span<const uint8_t> rest_;          // what hasn't been read yet
  uint32_t error_ = smi_done;
};

}  // namespace kx
