// The value of an item (what a row of a data store has in one column) or of an expression. A value doesn't tell its
// type: the code that uses it has to know the type code, which is one of scripts. A long, ulong, longlong or boolean is
// held as an int64_t, a real as a double.
#pragma once
#include <cstring>
#include <optional>
#include <string>
#include <utility>

#include "platform/db/db.h"
#include "runtime/model/value.h"

namespace kx::ravelin {

using db::is_null;
using db::Value;
using Text = std::u16string_view;

// A value with its own copy of a text or blob.
class Kept {
 public:
  Kept() = default;
  Kept(const Value&);
  operator Value() const;
  bool null() const { return is_null(value_); }

 private:
  Value value_;
  std::u16string storage_;
};

// What the items of a column can hold.
struct ItemType {
  uint16_t type = type_string;
  int places = -1;  // the places of a decimal's fraction; -1: no rounding
  int size = 0;     // the characters of a text, or the digits of a decimal; 0: no limit
};

constexpr bool is_whole(uint16_t type) { return type == type_long || type == type_ulong || type == type_longlong; }
constexpr bool is_moment(uint16_t type) { return type >= type_date && type <= type_datetime; }
// Of a boolean or whole number.
inline bool is_true(const Value& value) { return !is_null(value) && std::get<int64_t>(value) != 0; }
double to_double(const Value& number);  // 0 for null

// Packs a date or time into a number, so that a later one has the greater number. The lowest `fraction_bits` hold the
// microseconds.
constexpr int fraction_bits = 20;
int64_t pack(const DateTime&);
DateTime unpack(int64_t packed, uint16_t type);

// Turns a value into what an item of the type holds; false when it doesn't fit. A new text lies in `buffer`.
bool fit(Value&, const ItemType&, std::u16string& buffer);
// Reads a text that was typed or imported as a value of the type. A value that is a text refers to the one given. False
// when the text is no value of the type, or when it is too long. A decimal is rounded to the places that it can have.
bool parse(Text, const ItemType&, Value&);
std::u16string type_words(const ItemType&);  // "a date", for messages

inline bool is_same(Text a, Text b) {  // in every character; sorting takes some different texts for equal
  return a.size() == b.size() && (a.empty() || !std::memcmp(a.data(), b.data(), a.size() * sizeof(char16_t)));
}
// Whether two values of one type are the same. Null is the same as null, and texts must agree in every character.
bool same_payload(const Value&, const Value&);
inline bool same(const Value& a, const Value& b) {
  if (a.index() != b.index()) return false;
  if (const auto* number = std::get_if<double>(&a)) return *number == std::get<double>(b);
  if (const auto* whole = std::get_if<int64_t>(&a)) return *whole == std::get<int64_t>(b);
  return same_payload(a, b);
}
// Negative, 0 or positive, as sorting has it; null is lowest.
int compare(const Value&, const Value&);

// The one form in which values are written, whatever the user's settings: -1234.50, 2024-02-29 10:15:00. Null and blobs
// give no text.
void append_plain(std::u16string& text, const Value&, uint16_t type);
std::u16string plain_text(const Value&, uint16_t type);
std::u16string equality_text(const Value&, uint16_t type);  // for looking values up: equal numbers give the same text

// A text that SQLite has among blobs stays one in a copy of its row there. Anybody else gets its bytes, in `buffer`.
Value without_text(const Value&, uint16_t type, std::u16string& buffer);

// Script values as items, and back. The value of a text refers to the node's own text, that of a character to `buffer`.
Value value_of(const OBDATA&, std::u16string& buffer);
OBDATA node_of(ObThis*, const Value&, uint16_t type);

}  // namespace kx::ravelin
