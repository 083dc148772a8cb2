// The texts and formats of the user's country, and what the settings file has in their place.
#include <algorithm>
#include <atomic>
#include <forward_list>
#include <mutex>

#include "platform/format/country.h"
#include "platform/format/format.h"
#include "platform/settings/settings.h"

namespace kx {
namespace {

// Null as long as the settings with which the program has begun are in use.
std::atomic<const DisplaySettings*> settings_in_use;

DisplaySettings read_settings() {
  DisplaySettings result = country_settings();
  const struct Setting {
    std::u16string_view key;
    std::u16string& value;
    // clang-format off
  } settings[] = {
      {u"sDecimal", result.decimal_separator}, {u"sThousand", result.group_separator},
      {u"sGrouping", result.grouping},
      {u"sCurrency", result.currency},         {u"sShortDate", result.short_date},
      {u"sLongDate", result.long_date},        {u"sTimeFormat", result.time},
      {u"s1159", result.am},                   {u"s2359", result.pm},
  };
  // clang-format on
  const auto entries = ini_section(settings_path(), u"intl");
  for (const Setting& setting : settings) {
    const auto has_key = [&](const auto& entry) { return same_name(entry.first, setting.key); };
    const auto found = std::ranges::find_if(entries, has_key);
    if (found == entries.end()) continue;
    const std::u16string& text = found->second;
    // Only the separator of thousands may be empty. Without a decimal separator 12.50 would read as 1250; without AM
    // and PM, 10 in the evening would read as 10 in the morning.
    const bool may_be_empty = &setting.value == &result.group_separator;
    if (!text.empty() || may_be_empty) setting.value = text;
  }

  // If the file sets only one of the two separators, that may be the same character as the country's other one.
  if (result.group_separator == result.decimal_separator) {
    const bool has_comma = result.decimal_separator == u",";
    result.group_separator = has_comma ? u"." : u",";
  }
  return result;
}

}  // namespace

const DisplaySettings& display_settings() {
  if (const DisplaySettings* settings = settings_in_use.load(std::memory_order_acquire)) return *settings;
  static const DisplaySettings from_file = read_settings();
  return from_file;
}

void set_display_settings(DisplaySettings settings) {
  static std::mutex mutex;
  static std::forward_list<DisplaySettings> all;  // the old ones stay, since other threads may still be reading them
  const std::lock_guard lock(mutex);
  all.push_front(std::move(settings));
  settings_in_use.store(&all.front(), std::memory_order_release);
}

void read_display_settings() {
  DisplaySettings settings = read_settings();
  if (settings != display_settings()) set_display_settings(std::move(settings));
}

}  // namespace kx
