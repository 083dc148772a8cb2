// Sizes of paper, and ranges of pages.
#include "platform/format/country.h"
#include "platform/print/print.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::print {
namespace {

constexpr Paper millimetres(double width, double height) { return {width * 96 / 25.4, height * 96 / 25.4}; }
constexpr Paper inches(double width, double height) { return {width * 96, height * 96}; }

constexpr NamedPaper known[] = {{u"A3", millimetres(297, 420)}, {u"A4", millimetres(210, 297)},
                                {u"A5", millimetres(148, 210)}, {u"A6", millimetres(105, 148)},
                                {u"B4", millimetres(250, 353)}, {u"B5", millimetres(176, 250)},
                                {u"Letter", inches(8.5, 11)},   {u"Legal", inches(8.5, 14)},
                                {u"Tabloid", inches(11, 17)},   {u"Executive", inches(7.25, 10.5)}};

// Reads a text from its beginning: takes numbers and signs off, and skips blanks.
class RangeReader {
 public:
  explicit RangeReader(std::u16string_view text) : rest_(text) {}
  bool at_end() {
    skip_blanks();
    return rest_.empty();
  }
  bool take(char16_t c) {
    if (at_end() || rest_[0] != c) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::optional<int32_t> number() {
    if (at_end() || !is_digit(rest_[0])) return {};
    size_t used = 0;
    const int64_t value = parse_longlong(rest_, &used);
    rest_.remove_prefix(used);
    return int32_t(std::min<int64_t>(value, INT32_MAX));
  }

 private:
  void skip_blanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(u' '), rest_.size())); }
  std::u16string_view rest_;
};

}  // namespace

std::span<const NamedPaper> papers() { return known; }

std::optional<Paper> paper_named(std::u16string_view name) {
  for (const NamedPaper& each : known)
    if (same_name(each.name, name)) return each.paper;
  return {};
}

Paper usual_paper() {
  if (!country_uses_letter()) return Paper();  // A4
  return inches(8.5, 11);
}

// Nothing if the text has another form.
std::optional<PageRange> PageRange::read(std::u16string_view text) {
  PageRange range;
  RangeReader reader(text);
  if (reader.at_end()) return range;  // a range without parts stands for all pages
  do {
    const std::optional<int32_t> first = reader.number();
    std::optional<int32_t> last = first;
    if (reader.take(u'-')) last = reader.number();
    if (!first && !last) return {};
    const int32_t from = first.value_or(1);
    const int32_t to = last.value_or(INT32_MAX);
    if (from < 1 || to < from) return {};
    range.parts_.emplace_back(from, to);
  } while (reader.take(u','));
  if (!reader.at_end()) return {};
  return range;
}

bool PageRange::has(int32_t page) const {
  const auto has_page = [page](const auto& part) { return page >= part.first && page <= part.second; };
  return parts_.empty() || std::ranges::any_of(parts_, has_page);
}

}  // namespace kx::print
