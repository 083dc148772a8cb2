// The folder that a component host serves: what its components are made of, and who may use them.
//
//   Repository/Component/PACKAGE/NAME.props   settings of the component PACKAGE/NAME, a line "name=value" for each
//   Repository/Component/PACKAGE/NAME/C3/     the libraries of its version 3
//   users                                     lines "name:hash of the password:role,role"
#pragma once
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kx::components {

// What the settings of scripts as components begin with.
inline constexpr std::u16string_view settings_prefix = u"com.heltrix.tamrix.component.kx.";

struct ComponentSettings {
  std::u16string full_name, package, name;  // the package is all before the last "/", or the whole name without one
  std::u16string application;
  std::u16string class_name;
  std::vector<std::u16string> libraries;
  bool machine_code = false;
  bool live_edit = false;
  bool transactional = false;
  bool debug = false;
  std::vector<std::pair<std::u16string, std::u16string>> properties;  // as the file has them

  bool operator==(const ComponentSettings&) const = default;
  const std::u16string* property(std::u16string_view name) const;  // in any case of letters; the last one counts
};

struct User {
  std::u16string name;
  std::vector<std::u16string> roles;
};

class Repository {
 public:
  explicit Repository(std::filesystem::path folder) : folder_(std::move(folder)) {}

  // Nothing, and `why` tells the reason, for a component that isn't there or is incomplete.
  std::optional<ComponentSettings> load(std::u16string_view full_name, std::u16string& why) const;
  // All that the file says; nothing when there is none. Names come from clients, and reach no other file.
  std::optional<ComponentSettings> properties(std::u16string_view full_name) const;
  // Takes as long for a name that isn't known. The file is read anew each time.
  std::optional<User> login(std::string_view name, const std::string& password) const;
  // The same, and quick, for those whose password has been right before.
  std::optional<User> recognise(std::string_view name, const std::string& password) const;
  bool has_users() const;

 private:
  std::filesystem::path component(std::u16string_view full_name) const;  // empty: no such name can exist
  struct Entry {
    User user;
    std::string hash;  // of the password
  };
  std::optional<Entry> find(std::string_view user) const;

  const std::filesystem::path folder_;
  mutable std::mutex mutex_;  // guards the next one
  mutable std::set<std::string> right_;
};

}  // namespace kx::components
