// What configures a connection or a server: properties, each a name and a text. Letter case doesn't matter in names.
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

// Reads `Name=value, Other='its value'` and calls `found` for each setting. False for a wrong text, of which `found`
// has got what stands before the fault.
bool parse_settings(std::u16string_view, const std::function<void(std::u16string_view name, const TextToken&)>& found);

// The names of the settings that a server has, by what their values are.
struct KnownSettings {
  std::initializer_list<std::u16string_view> counts;  // numbers that are never 0
  std::initializer_list<std::u16string_view> numbers;
  std::initializer_list<std::u16string_view> texts;
};
// For whoever starts a server: the first setting that has another name than these, or no number where one belongs.
// Empty when all are right.
std::u16string find_wrong_setting(std::u16string_view settings, const KnownSettings&);

// The properties of a connection or listener, which all of its threads may use at once.
class SmiProperties final : public SMI_SETTINGS {
 public:
  SmiProperties() = default;
  SmiProperties(const SmiProperties&);
  SmiProperties& operator=(const SmiProperties&) = delete;

  std::optional<std::u16string> find(std::u16string_view name) const;
  std::u16string getString(std::u16string_view name) const { return find(name).value_or(u""); }
  int32_t getLong(std::u16string_view name, int32_t otherwise) const;
  void set(std::u16string_view name, std::u16string_view value);
  // The value is itself a list of settings such as `BufSize=4096, TimeOut=3000`, which become properties, too. Those of
  // the old value go. False for a wrong text; what stands before the fault is set.
  bool setList(std::u16string_view name, std::u16string_view value);
  void trace(SMI_TRACE&) const;
  // "-ORBName", "value" for each property "ORBName": the settings of the library for CORBA.
  std::vector<std::u16string> getOrbArguments() const;

  // What drivers call. The text is good until the property changes, so each driver gets a copy of the properties.
  const char16_t* getProperty(const char16_t* name) const override;
  int32_t getPropertyLong(const char16_t* name, int32_t otherwise) const override { return getLong(name, otherwise); }

 private:
  using Pair = std::pair<std::u16string, std::u16string>;
  // The caller of these has the lock.
  const std::u16string* at(std::u16string_view name) const;
  void put(std::u16string_view name, std::u16string_view value);
  void remove(std::u16string_view name);

  mutable std::mutex mutex_;
  std::list<Pair> pairs_;  // in the order in which they were first set
};

}  // namespace kx
