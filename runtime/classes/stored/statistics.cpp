/*
 * Renders the byte counts gathered by `add` as a text table, one string per line, with a share of
 * the total for each part.
 */
#include "runtime/classes/stored/statistics.h"

#include <cstdio>

#include "platform/text/text.h"

namespace kx {

// Even when nothing was read, all 17 lines come out: two of heading, eleven parts and four around
// the total.
std::vector<std::u16string> ReadStatistics::lines() const {
  // Each label is 20 columns wide, where a tab goes on to the next multiple of 4.
  // clang-format off
  static constexpr std::pair<GroupPart, const char*> labels[] = {
      {GroupPart::group,          "Group               "},
      {GroupPart::global_symbols, "Global Symtab       "},
      {GroupPart::constants,      "Conpool\t\t\t\t"},
      {GroupPart::symbols,        "Symbol Table\t\t"},
      {GroupPart::types,          "Typedef             "},
      {GroupPart::classes,        "Class               "},
      {GroupPart::vtables,        "VTable              "},
      {GroupPart::images,         "Instance image      "},
      {GroupPart::routines,       "Routine             "},
      {GroupPart::code,           "Pcode               "},
      {GroupPart::event_lookup,   "Event Lookup        "}};
  // clang-format on
  std::vector<std::u16string> result = {u"IO Source           Count   Size           PCT", u""};
  // The longest text is the total: 20 columns of label, two numbers of up to 20 digits, two spaces
  // and the terminator make 63.
  char figures[64];
  for (const auto& [part, label] : labels) {
    const Part& read = parts[size_t(part)];
    // Rounded down, so 2 of 3 bytes give 66 and the column may add up to less than 100. An empty
    // total would divide by zero.
    const unsigned percent = bytes ? unsigned(read.bytes * 100 / bytes) : 0;
    std::snprintf(figures, sizeof figures, "%6u  %12lu  %2u%%", unsigned(read.count), (unsigned long)read.bytes,
                  percent);
    result.push_back(to_utf16(std::string(label) + figures));
  }
  unsigned long count = 0;
  for (const Part& part : parts) count += part.count;
  std::snprintf(figures, sizeof figures, "Total               %6lu  %12lu", count, (unsigned long)bytes);
  result.insert(result.end(), {u"", to_utf16(figures), u"", u""});
  return result;
}

}  // namespace kx
