// Writes and reads the bytes of messages.
#include "features/network/transport/message.h"

#include <algorithm>
#include <cstring>

#include "platform/thread/thread.h"

namespace kx {
namespace {

constexpr uint8_t magic[] = {'S', 'M', 'I', 'M', 'S', 'G'};
constexpr uint8_t flag_reply = 1;
constexpr uint8_t flag_success = 2;
constexpr uint8_t flag_more = 4;
constexpr size_t decimal_words = 7;  // words of 16 bits; a Decimal has an eighth word, which is always 0

// Whether the values are in their ranges: a time, and a day of the calendar or no date at all. Either part may be
// marked as missing.
bool plausible(const DateTime& v) {
  if (v.has_time()) {
    if (v.hour >= 24 || v.minute >= 60 || v.second >= 60) return false;
    if (v.microseconds >= 1'000'000) return false;
  }
  const bool is_empty = !v.year && !v.month && !v.day;
  if (is_empty || !v.has_date()) return true;
  DateTime unused;
  return datetime_set(unused, v.year + 1900, v.month + 1, v.day);  // a DateTime has 0 for 1900, and for January
}

}  // namespace

// ---- Writing

uint32_t SMIMSG::new_sequence() {
  static std::atomic<uint32_t> last{0};
  uint32_t number;
  do number = ++last;
  while (number == 0);  // 0 means "no number"
  return number;
}

void SMIMSG::begin(Header header) {
  bytes_.clear();
  bytes_.reserve(256);  // a longer message makes room for itself
  uint8_t flags = 0;
  if (header.reply) flags |= flag_reply;
  if (header.success) flags |= flag_success;
  if (header.more) flags |= flag_more;
  writeUShort(header_size);
  writeBytes(magic);
  writeByte(flags);
  writeByte(header.service);
  if (header.sequence == 0) header.sequence = new_sequence();
  writeULong(header.sequence);
  writeULong(tick_count());
}

void SMIMSG::initRequest(uint8_t service, uint32_t sequence) { begin({.service = service, .sequence = sequence}); }

void SMIMSG::initReply(uint8_t service, uint32_t sequence, bool more) {
  begin({.reply = true, .success = true, .more = more, .service = service, .sequence = sequence});
}

void SMIMSG::initFailure(uint8_t service, uint32_t sequence) {
  begin({.reply = true, .service = service, .sequence = sequence});
}

// Writes the length in characters, and then the characters. A character 0 at the end is written and counted, too.
void SMIMSG::writeString(std::u16string_view text) {
  writeULong(uint32_t(text.size() + 1));
  const size_t at = bytes_.size();
  bytes_.resize(at + (text.size() + 1) * sizeof(char16_t));
  uint8_t* to = bytes_.data() + at;
  for (const char16_t c : text) {
    *to++ = uint8_t(c >> 8);
    *to++ = uint8_t(c);
  }
}

void SMIMSG::writeDecimal(const Decimal& value) {
  uint16_t words[sizeof value / sizeof(uint16_t)];
  std::memcpy(words, &value, sizeof value);
  for (size_t i = 0; i < decimal_words; ++i) writeUShort(words[i]);
}

void SMIMSG::writeBlob(std::span<const uint8_t> value) {
  writeULong(uint32_t(value.size()));
  writeBytes(value);
}

void SMIMSG::writeDateTime(const DateTime& value) {
  writeULong(value.microseconds);
  writeShort(value.year);
  for (const uint8_t part : {value.month, value.day, value.hour, value.minute, value.second}) writeByte(part);
}

void SMIMSG::replaceULong(size_t place, uint32_t v) {
  for (int shift = 24; shift >= 0; shift -= 8) {
    bytes_[place] = uint8_t(v >> shift);
    ++place;
  }
}

// ---- Reading

uint32_t SMIMSG::readHeader(Header& header) const {
  header = {};
  if (bytes_.empty()) return smi_no_header;
  SMIMSG_READER reader{std::span(bytes_)};
  const uint16_t length = reader.readUShort();
  if (!reader.failed() && length != header_size) return smi_header_length;
  const std::span<const uint8_t> name = reader.take(sizeof magic);
  if (!reader.failed() && !std::ranges::equal(name, magic)) return smi_header_name;
  const uint8_t flags = reader.readByte();
  Header read;
  read.reply = flags & flag_reply;
  read.success = flags & flag_success;
  read.more = flags & flag_more;
  read.service = reader.readByte();
  read.sequence = reader.readULong();
  reader.readULong();  // when it was written
  if (!reader.failed()) header = read;
  return reader.error();
}

uint32_t SMIMSG::getSequenceNumber() const {
  Header header;
  (void)readHeader(header);
  return header.sequence;
}

SMIMSG_READER::SMIMSG_READER(std::shared_ptr<const SMIMSG> message) : message_(std::move(message)) {
  SMIMSG::Header header;
  if (const uint32_t reason = message_->readHeader(header)) fail(reason);
  else rest_ = message_->bytes().subspan(SMIMSG::header_size);
}

void SMIMSG_READER::fail(uint32_t reason) {
  if (!failed()) error_ = reason;
  rest_ = {};
}

// Every value of a message comes through here, so no reader goes beyond its end.
std::span<const uint8_t> SMIMSG_READER::take(size_t size) {
  if (size > rest_.size()) {
    fail(smi_end_of_data);
    return std::span<const uint8_t>();
  }
  const std::span<const uint8_t> taken = rest_.first(size);
  rest_ = rest_.subspan(size);
  return taken;
}

// Fails unless the last character is 0, as writeString() writes it. A text of the script language ends at its first 0.
std::optional<std::u16string> SMIMSG_READER::readString() {
  const uint32_t count = readULong();
  if (count == SMIMSG::null_text) return std::nullopt;
  const std::span<const uint8_t> from = take(size_t(count) * sizeof(char16_t));
  std::u16string text(from.size() / sizeof(char16_t), u'\0');
  for (size_t i = 0; i < text.size(); ++i) text[i] = char16_t(from[2 * i] << 8 | from[2 * i + 1]);
  if (!text.empty() && text.back()) fail();
  text.resize(std::min(text.size(), text.find(u'\0')));
  return text;
}

Decimal SMIMSG_READER::readDecimal() {
  uint16_t words[sizeof(Decimal) / sizeof(uint16_t)] = {};
  for (size_t i = 0; i < decimal_words; ++i) words[i] = readUShort();
  Decimal value;
  std::memcpy(&value, words, sizeof value);
  if (!dec_valid(value)) fail();
  if (failed()) return Decimal{};
  return value;
}

std::span<const uint8_t> SMIMSG_READER::readBlob() { return take(readULong()); }

DateTime SMIMSG_READER::readDateTime() {
  DateTime value;
  value.microseconds = readULong();
  value.year = readShort();
  for (uint8_t* part : {&value.month, &value.day, &value.hour, &value.minute, &value.second}) *part = readByte();
  if (!plausible(value)) fail();
  if (failed()) return DateTime{};
  return value;
}

uint32_t SMIMSG_READER::readCount(size_t smallest) {
  const uint32_t count = readULong();
  if (count * uint64_t(smallest) > remaining()) fail(smi_end_of_data);
  if (failed()) return 0;
  return count;
}

}  // namespace kx
