// Reads, checks and keeps settings.
#include "features/network/transport/properties.h"

#include <algorithm>

#include "features/network/transport/trace.h"

namespace kx {

bool parse_settings(std::u16string_view text,
                    const std::function<void(std::u16string_view name, const TextToken&)>& found) {
  TextScanner scanner(text);
  for (TextToken name = scanner.next(); name.kind != TextToken::end; name = scanner.next()) {
    if (name.kind != TextToken::word || scanner.next().text != u"=") return false;
    const TextToken value = scanner.next();
    if (value.kind == TextToken::end || value.kind == TextToken::symbol) return false;
    found(name.text, value);
    const TextToken next = scanner.next();
    if (next.kind == TextToken::end) return true;
    if (next.text != u",") return false;
  }
  return true;
}

std::u16string find_wrong_setting(std::u16string_view settings, const KnownSettings& known) {
  std::u16string wrong;
  const bool readable = parse_settings(settings, [&](std::u16string_view name, const TextToken& value) {
    const auto is_in = [name](const auto& names) {
      return std::ranges::any_of(names, [name](std::u16string_view one) { return same_name(one, name); });
    };
    const bool is_number = !value.text.empty() && value.text.find_first_not_of(u"0123456789") == value.text.npos;
    const bool is_zero = value.text.find_first_not_of(u'0') == value.text.npos;
    const auto is_right = [&] {
      if (is_in(known.counts)) return is_number && !is_zero;
      if (is_in(known.numbers)) return is_number;
      return is_in(known.texts);
    };
    if (wrong.empty() && !is_right()) wrong = std::u16string(name) + u"=" + std::u16string(value.text);
  });
  if (!readable && wrong.empty()) return std::u16string(settings);
  return wrong;
}

SmiProperties::SmiProperties(const SmiProperties& other) {
  const std::lock_guard lock(other.mutex_);
  pairs_ = other.pairs_;
}

const std::u16string* SmiProperties::at(std::u16string_view name) const {
  const auto found = std::ranges::find_if(pairs_, [&](const Pair& pair) { return same_name(pair.first, name); });
  if (found == pairs_.end()) return nullptr;
  return &found->second;
}

std::optional<std::u16string> SmiProperties::find(std::u16string_view name) const {
  const std::lock_guard lock(mutex_);
  const std::u16string* const value = at(name);
  if (!value) return std::nullopt;
  return *value;
}

const char16_t* SmiProperties::getProperty(const char16_t* name) const {
  const std::lock_guard lock(mutex_);
  const std::u16string* const value = at(name);
  if (!value) return nullptr;
  return value->c_str();
}

int32_t SmiProperties::getLong(std::u16string_view name, int32_t otherwise) const {
  const std::optional<std::u16string> text = find(name);
  if (!text) return otherwise;
  return int32_t(std::clamp<int64_t>(parse_longlong(*text), INT32_MIN, INT32_MAX));
}

void SmiProperties::put(std::u16string_view name, std::u16string_view value) {
  const auto known = std::ranges::find_if(pairs_, [&](const Pair& pair) { return same_name(pair.first, name); });
  if (known != pairs_.end()) known->second = value;
  else pairs_.emplace_back(name, value);
}

void SmiProperties::remove(std::u16string_view name) {
  std::erase_if(pairs_, [&](const Pair& pair) { return same_name(pair.first, name); });
}

void SmiProperties::set(std::u16string_view name, std::u16string_view value) {
  const std::lock_guard lock(mutex_);
  put(name, value);
}

bool SmiProperties::setList(std::u16string_view name, std::u16string_view value) {
  const std::lock_guard lock(mutex_);
  // A setting that the new list leaves out isn't set any more.
  if (const std::u16string* const known = at(name)) {
    const std::u16string old = *known;  // a copy, since the pair with this text may be removed, too
    parse_settings(old, [&](std::u16string_view setting, const TextToken&) { remove(setting); });
  }
  put(name, value);
  return parse_settings(value, [&](std::u16string_view setting, const TextToken& v) { put(setting, v.text); });
}

void SmiProperties::trace(SMI_TRACE& trace) const {
  if (!trace.isOn(SMI_TRACE::smi_properties)) return;
  const std::lock_guard lock(mutex_);
  for (const auto& [name, value] : pairs_) {
    const bool is_secret = same_name(name, u"__Password");
    const std::u16string_view shown = is_secret ? std::u16string_view(u"***") : std::u16string_view(value);
    trace.traceMessage(SMI_TRACE::smi_properties, line_property, name, shown);
  }
}

// The ORB, which connects with application servers over CORBA, takes its settings in the form of a command line.
std::vector<std::u16string> SmiProperties::getOrbArguments() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::u16string> arguments;
  for (const auto& [name, value] : pairs_) {
    if (!same_name(std::u16string_view(name).substr(0, 3), u"ORB")) continue;
    arguments.push_back(u"-ORB" + name.substr(3));
    arguments.push_back(value);
  }
  return arguments;
}

}  // namespace kx
