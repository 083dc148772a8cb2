// The properties that configure a connection or a server. A property has a name and a text. Letter case doesn't matter
// in names.
#pragma once
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "include/kx/transport.h"
#include "platform/text/text.h"

namespace kx {

class SMI_TRACE;

// Reads `Name=value, Other='its value'` and calls `found` for each setting. Answers false if the text is wrong. Then
// `found` was called for the settings before the fault.
bool parse_settings(std::u16string_view, const std::function<void(std::u16string_view name, const TextToken&)>& found);

// The names of a server's settings, grouped by the kind of their values.
struct KnownSettings {
  std::initializer_list<std::u16string_view> counts;  // numbers that are never 0
  std::initializer_list<std::u16string_view> numbers;
  std::initializer_list<std::u16string_view> texts;
};
// Answers the first setting with an unknown name, or with a text where a number belongs; empty when all settings are
// right. For the program that starts a server.
std::u16string find_wrong_setting(std::u16string_view settings, const KnownSettings&);

// The properties of a connection or listener, which several threads may use at once.
class SmiProperties final : public SMI_SETTINGS {
 public:
  SmiProperties() = default;
  SmiProperties(const SmiProperties&);
  SmiProperties& operator=(const SmiProperties&) = delete;

  std::optional<std::u16string> find(std::u16string_view name) const;
  std::u16string getString(std::u16string_view name) const { return find(name).value_or(u""); }
  int32_t getLong(std::u16string_view name, int32_t otherwise) const;
  void set(std::u16string_view name, std::u16string_view value);
  // The value is itself a list of settings such as `BufSize=4096, TimeOut=3000`. Each of them becomes a property, too.
  // The properties that came from the old value are removed. Answers false if the text is wrong; then the settings
  // before the fault are set.
  bool setList(std::u16string_view name, std::u16string_view value);
  void trace(SMI_TRACE&) const;
  // "-ORBName", "value" for each property "ORBName": the settings of the library for CORBA.
  std::vector<std::u16string> getOrbArguments() const;

  // Drivers call these two functions. The text exists only until the property changes, so each driver gets a copy of
  // the properties.
  const char16_t* getProperty(const char16_t* name) const override;
  int32_t getPropertyLong(const char16_t* name, int32_t otherwise) const override { return getLong(name, otherwise); }

 private:
  using Pair = std::pair<std::u16string, std::u16string>;
  // The caller of these functions has locked the mutex.
  const std::u16string* at(std::u16string_view name) const;
  void put(std::u16string_view name, std::u16string_view value);
  void remove(std::u16string_view name);

  mutable std::mutex mutex_;
  std::list<Pair> pairs_;  // in the order in which they were first set
};

}  // namespace kx
