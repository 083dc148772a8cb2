// Chooses the kind of an edit mask. Those for texts, numbers and dates are in files of their own. Here are the two
// simple ones: any text, and a code table.
#include <algorithm>
#include <vector>

#include "platform/format/mask_kinds.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace kx {
namespace {

using masks::View;

// No mask: a text in which anything may be typed anywhere.
class AnyText : public EditMask {
 public:
  std::u16string show(View text) const override { return std::u16string(text); }
  std::optional<std::u16string> value(View shown, View /*before*/) const override { return std::u16string(shown); }

  std::optional<Text> type(View shown, size_t start, size_t end, View typed) const override {
    return Text{std::u16string(shown).replace(start, end - start, typed), start + typed.size()};
  }
};

class CodeTable : public EditMask {
 public:
  struct Entry {
    std::u16string value;
    std::u16string label;
  };
  explicit CodeTable(std::vector<Entry> entries) : entries_(std::move(entries)) {}

  // The text is a label already, or a value. A value that the table lacks is shown as it is, so that nothing is lost.
  std::u16string show(View text) const override {
    if (index_of(text) >= 0) return std::u16string(text);
    const auto entry = std::ranges::find(entries_, text, &Entry::value);
    if (entry == entries_.end()) return std::u16string(text);
    return entry->label;
  }

  std::optional<std::u16string> value(View shown, View /*before*/) const override {
    const int index = index_of(shown);
    if (index < 0) return std::u16string(shown);
    return entries_[size_t(index)].value;
  }

  // Typing goes to the next label that begins with these keys. After the last label comes the first, and the current
  // one is looked at last.
  std::optional<Text> type(View shown, size_t, size_t, View typed) const override {
    if (typed.empty()) return Text{};     // something was only taken out, which empties the edit
    const int current = index_of(shown);  // -1, and so in front of the first, for a text that is no label
    for (int step = 1; step <= count(); ++step) {
      const std::u16string& label = entries_[size_t((current + step) % count())].label;
      if (same_letters(View(label).substr(0, typed.size()), typed)) return Text{label, label.size()};
    }
    return std::nullopt;
  }

  // Goes round: after the last label comes the first. A text that is no label counts as lying between the last and the
  // first.
  Text spin(View shown, size_t, int direction, const Spin&) const override {
    const int current = index_of(shown);
    int next = direction > 0 ? 0 : count() - 1;
    if (current >= 0) next = (current + direction + count()) % count();
    const std::u16string& label = entries_[size_t(next)].label;
    return {label, label.size()};
  }

 private:
  int count() const { return int(entries_.size()); }
  int index_of(View label) const {
    const auto entry = std::ranges::find(entries_, label, &Entry::label);
    if (entry == entries_.end()) return -1;
    return int(entry - entries_.begin());
  }

  std::vector<Entry> entries_;
};

}  // namespace

std::shared_ptr<const EditMask> EditMask::compile(MaskType type, View given, bool has_thousandths) {
  // `vacant` is shown where nothing has been typed yet, so the mask's own characters must not contain it.
  std::u16string mask(given);
  std::ranges::replace(mask, vacant, u' ');
  switch (type) {
    case MaskType::string:
      if (mask.empty()) return std::make_shared<AnyText>();
      return masks::text_mask(mask);
    case MaskType::numeric:
    case MaskType::decimal: return masks::number_mask(mask, has_thousandths);
    case MaskType::date:
    case MaskType::time:
    case MaskType::datetime: return masks::date_mask(type, mask);
  }
  return nullptr;
}

std::optional<EditMask::Text> EditMask::type_on(const Text& now, char16_t key) const {
  if (!now.open) return type(now.shown, now.caret, now.caret, {&key, 1});
  return type(now.open->shown, now.open->start, now.open->end, now.open->keys + key);
}

EditMask::Text EditMask::erase(View shown, size_t caret, int direction) const {
  size_t start = caret;
  size_t end = caret;
  if (direction < 0 && caret > 0) --start;
  if (direction > 0 && caret < shown.size()) ++end;
  const auto inside_pair = [&](size_t at) { return at > 0 && at < shown.size() && ends_pair(shown[at]); };
  if (inside_pair(start)) --start;
  if (inside_pair(end)) ++end;
  return *type(shown, start, end, u"");
}

EditMask::Text EditMask::spin(View shown, size_t caret, int, const Spin&) const {
  return {std::u16string(shown), caret};
}

// Blanks around the parts don't count, and empty entries are left out.
std::shared_ptr<const EditMask> EditMask::code_table(View text) {
  std::vector<CodeTable::Entry> entries;
  while (!text.empty()) {
    const auto [entry, rest] = masks::split(text, u';');
    text = rest;
    if (masks::trimmed(entry).empty()) continue;
    const auto [value, label] = masks::split(entry, u'=');
    const View shown = label.empty() ? value : label;
    entries.push_back({std::u16string(masks::trimmed(value)), std::u16string(masks::trimmed(shown))});
  }
  if (entries.empty()) return nullptr;
  return std::make_shared<CodeTable>(std::move(entries));
}

}  // namespace kx
