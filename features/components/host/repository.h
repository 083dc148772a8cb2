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

// The settings that make a script class a component begin with this: com.heltrix.tamrix.component.kx.class=n_order.
inline constexpr std::u16string_view settings_prefix = u"com.heltrix.tamrix.component.kx.";

struct ComponentSettings {
  std::u16string full_name, package, name;  // the package is all before the last "/", or the whole name without one
  std::u16string application;
  std::u16string class_name;
  std::vector<std::u16string> libraries;
  bool machine_code = false;
  bool live_edit = false;      // each object reads the libraries anew
  bool transactional = false;  // calls run in a transaction
  bool debug = false;          // a library that debugs components is told of each object
  std::vector<std::pair<std::u16string, std::u16string>> properties;  // as the file has them
  std::vector<std::u16string> unknown;                                // names that begin like ours, but mean nothing

  bool operator==(const ComponentSettings&) const = default;
  const std::u16string* property(std::u16string_view name) const;  // capitals don't matter; the last one counts
};

struct User {
  std::u16string name;
  std::vector<std::u16string> roles;
};

class Repository {
 public:
  explicit Repository(std::filesystem::path folder) : folder_(std::move(folder)) {}

  // The settings of a component. Nothing if it isn't there or is incomplete, and then `why` tells the reason.
  std::optional<ComponentSettings> load(std::u16string_view full_name, std::u16string& why) const;
  // Only the names and the list `properties`, which has all lines of the file; nothing when there is no file. Names
  // come from clients, and can't lead to any other file.
  std::optional<ComponentSettings> read_file(std::u16string_view full_name) const;
  // The user with this password, or nothing. An unknown name takes as long as a wrong password. The file is read anew
  // each time.
  std::optional<User> login(std::string_view name, const std::string& password) const;
  // The same, but quick, and only for users whose password login() has found right before.
  std::optional<User> recognise(std::string_view name, const std::string& password) const;
  bool has_users() const;

 private:
  // Where a component's files are, without ".props" or "/C3"; empty for a name that no component can have.
  std::filesystem::path path_of(std::u16string_view full_name) const;
  struct Entry {
    User user;
    std::string hash;  // of the password
  };
  std::optional<Entry> find(std::string_view user) const;

  const std::filesystem::path folder_;
  mutable std::mutex mutex_;                   // guards `known_marks_`
  mutable std::set<std::string> known_marks_;  // of passwords that have been right (mark_of)
};

}  // namespace kx::components
