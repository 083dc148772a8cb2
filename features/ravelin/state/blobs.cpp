// Writing and reading the blobs of states and changes.
#include "features/ravelin/state/blobs.h"

#include <bit>
#include <cstring>

#include "platform/library/container.h"
#include "platform/text/text.h"

namespace kx::ravelin {
namespace {

static_assert(std::endian::native == std::endian::little);
constexpr uint64_t mark = 'K' | 'X' << 8 | 'Z' << 16;
constexpr uint64_t first_version = 2;  // what is older can't be read
constexpr uint64_t version_of(BlobKind kind) { return kind == BlobKind::changes ? 3 : first_version; }
constexpr Text text_mark = u"KXBLOB";
constexpr Text digits = u"0123456789ABCDEF";
enum Tag : uint8_t { null, whole, floating, decimal, date, time, datetime, text, blob };  // before each value

// Whether there is such a day and time. If the value has no date or no time, a possible one is checked in its place.
bool is_possible(const DateTime& moment) {
  int year = 1900;
  int month = 1;
  int day = 1;
  if (moment.has_date()) {  // a DateTime counts years from 1900, and months from 0
    year = moment.year + 1900;
    month = moment.month + 1;
    day = moment.day;
  }
  const int hour = moment.has_time() ? moment.hour : 0;
  DateTime unused;
  return datetime_set(unused, year, month, day, hour, moment.minute, moment.second, int(moment.microseconds));
}

}  // namespace

// ---- Writing

// A blob begins with three letters, one for its kind, and the version in two bytes.
BlobWriter::BlobWriter(BlobKind kind) {
  number(mark | uint64_t(kind) << 24, 4);
  number(version_of(kind), 2);
}

void BlobWriter::raw(const void* data, size_t size) {
  if (size) bytes_.append(static_cast<const char*>(data), size);
}

void BlobWriter::number(uint64_t number, size_t bytes) { raw(&number, bytes); }

void BlobWriter::text(Text text) {
  number(text.size(), 4);
  raw(text.data(), text.size() * sizeof(char16_t));
}

void BlobWriter::value(const Value& value) {
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    number(Tag::whole, 1);
    number(uint64_t(*whole), 8);
  } else if (const auto* floating = std::get_if<double>(&value)) {
    number(Tag::floating, 1);
    raw(floating, sizeof *floating);
  } else if (const auto* decimal = std::get_if<Decimal>(&value)) {
    number(Tag::decimal, 1);
    raw(decimal, sizeof *decimal);
  } else if (const auto* moment = std::get_if<DateTime>(&value)) {
    Tag tag = Tag::datetime;
    if (!moment->has_time()) tag = Tag::date;
    else if (!moment->has_date()) tag = Tag::time;
    number(tag, 1);
    number(uint64_t(pack(*moment)), 8);
  } else if (const auto* characters = std::get_if<Text>(&value)) {
    number(Tag::text, 1);
    text(*characters);
  } else if (const auto* bytes = std::get_if<db::Bytes>(&value)) {
    number(Tag::blob, 1);
    number(bytes->size(), 4);
    raw(bytes->data(), bytes->size());
  } else {
    number(Tag::null, 1);
  }
}

Bytes BlobWriter::finish() {
  Bytes whole(bytes_.begin(), bytes_.end());
  seal(whole);
  return whole;
}

void seal(Bytes& bytes) {
  const uint64_t sum = checksum(std::as_bytes(std::span(bytes)));
  for (int shift = 0; shift < 64; shift += 8) bytes.push_back(uint8_t(sum >> shift));
}

// ---- Reading

void BlobReader::expect(bool holds) {
  if (!holds) throw DamagedBlob();
}

BlobReader::BlobReader(db::Bytes bytes, BlobKind kind) : rest_(bytes) {
  expect(bytes.size() >= 8);
  const db::Bytes contents = take(bytes.size() - 8);
  expect(number(8) == checksum(std::as_bytes(contents)));  // the checksum stands after the contents
  rest_ = contents;
  expect(number(4) == (mark | uint64_t(kind) << 24));
  const uint64_t version = number(2);
  expect(version >= first_version && version <= version_of(kind));
  is_older_ = version < version_of(kind);
}

db::Bytes BlobReader::take(size_t size) {
  expect(size <= rest_.size());
  const db::Bytes taken = rest_.first(size);
  rest_ = rest_.subspan(size);
  return taken;
}

uint64_t BlobReader::number(size_t bytes) {
  uint64_t number = 0;
  std::memcpy(&number, take(bytes).data(), bytes);
  return number;
}

// If the rest of the blob has no room for so many things, the count is damaged, and no memory may be reserved by it.
size_t BlobReader::count(size_t least_bytes_each) {
  const size_t count = number(4);
  expect(count <= rest_.size() / least_bytes_each && count <= INT32_MAX);
  return count;
}

std::u16string BlobReader::text() {
  std::u16string text(count(sizeof(char16_t)), u'\0');
  std::memcpy(text.data(), take(text.size() * sizeof(char16_t)).data(), text.size() * sizeof(char16_t));
  return text;
}

// Damaged decimals and dates are refused here, since calculating with them isn't safe.
Value BlobReader::value() {
  switch (const uint64_t tag = number(1)) {
    case Tag::null: return {};
    case Tag::whole: return int64_t(number(8));
    case Tag::floating: return std::bit_cast<double>(number(8));
    case Tag::decimal: {
      const Decimal number{this->number(8), this->number(8)};
      expect(dec_valid(number));
      return number;
    }
    case Tag::date:
    case Tag::time:
    case Tag::datetime: {
      const int64_t packed = int64_t(number(8));
      const DateTime moment = unpack(packed, uint16_t(type_date + tag - Tag::date));  // types are in the order of tags
      const bool has_date = tag != Tag::time;
      const bool has_time = tag != Tag::date;
      expect(pack(moment) == packed && moment.has_date() == has_date && moment.has_time() == has_time);
      expect(is_possible(moment));
      return moment;
    }
    case Tag::text: text_ = text(); return Text(text_);
    case Tag::blob: return take(count(/*least_bytes_each=*/1));
    default: throw DamagedBlob();
  }
}

// The next value, which must fit into an item of the type as it is. SQLite can have texts among blobs.
Value BlobReader::value(const ItemType& type) {
  Value item = value();
  if (type.type == type_blob && std::holds_alternative<Text>(item)) return item;
  const size_t kind = item.index();
  std::u16string unused;
  expect(fit(item, type, unused) && item.index() == kind);
  return item;
}

void BlobReader::finish() const { expect(rest_.empty()); }

// ---- As text

std::u16string FN_ZQBlobToText(db::Bytes bytes) {
  std::u16string text(text_mark);
  for (const uint8_t byte : bytes) text.append({digits[byte >> 4], digits[byte & 15]});
  return text;
}

std::optional<Bytes> FN_ZQDecodeTextBlob(Text text) {
  if (text.size() <= text_mark.size() || text.size() % 2 || !text.starts_with(text_mark)) return {};
  Bytes bytes;
  for (size_t at = text_mark.size(); at < text.size(); at += 2) {
    const size_t high = digits.find(to_upper(text[at]));
    const size_t low = digits.find(to_upper(text[at + 1]));
    if (high == Text::npos || low == Text::npos) return {};
    bytes.push_back(uint8_t(high << 4 | low));
  }
  return bytes;
}

}  // namespace kx::ravelin
