// What the sessions with one library list share: the open libraries, a number for each group, and one copy of each
// group that is in use.
//
// A running application keeps the libraries as they were when its first session began: whatever is written to them
// meanwhile is seen by later sessions, with a loader of their own. A session that develops has its loader alone and
// sees every change.
//
// Locks: the list of loaders, then a loader's own lock, held while a group is read and completed. Nobody takes the lock
// of a session while holding one of them.
#pragma once
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/h/session.h"

namespace kx {

// The state of a file, to notice changes.
struct FileState {
  uint64_t device = 0, number = 0, size = 0;
  int64_t changed = 0;
  bool operator==(const FileState&) const = default;
  static FileState of(const std::string& path);          // all 0: there is none
};

struct GroupLibrary {
  explicit GroupLibrary(std::u16string path) : path(std::move(path)) {}
  const Library* open();                                 // null when it can't be read
  bool changed() const;                                  // since it was opened
  void refresh();                                        // opened anew if it has changed

  const std::u16string path;                             // as the first session has it
  std::unordered_map<std::u16string, uint16_t, NameHash, NameEqual> numbers;   // of its groups, by entry name

 private:
  std::unique_ptr<Library> file_;
  std::string file_path_;
  FileState state_;
  bool opened_ = false;
};

struct GroupInfo {
  std::u16string name;                                   // of the entry
  GroupLibrary* library = nullptr;
  std::weak_ptr<OB_GROUP_DATA> data;                     // complete
};

class GroupLoader {
 public:
  using Names = std::vector<std::u16string>;
  // `libraries` begins with the one that has the built-in classes.
  static std::shared_ptr<GroupLoader> shared(const Names& libraries);
  GroupLoader(const Names& libraries, bool common);
  ~GroupLoader();

  GroupLibrary& library(std::u16string_view path);       // takes it in when it's new
  GroupLibrary* find_library(std::u16string_view path);
  uint16_t find(const GroupLibrary&, std::u16string_view entry) const;
  uint16_t number(GroupLibrary&, std::u16string_view entry);   // no_group when there are too many
  // Gives a group the number that it had with another loader.
  void take_over(uint16_t number, GroupLibrary&, std::u16string_view entry, const std::shared_ptr<OB_GROUP_DATA>&);
  GroupInfo* info(uint16_t group);
  void refresh();                                        // libraries may have changed; without effect on a common one
  void hand_over() { handed_over_ = true; }              // its groups live on with another loader

  std::recursive_mutex mutex;
  std::vector<const OB_GROUP_DATA*> unfinished;          // being completed just now, one for the other

 private:
  bool serves(const Names& libraries);
  const Names names_;
  const bool common_;                                    // other sessions can have it, too
  std::vector<std::unique_ptr<GroupLibrary>> libraries_;
  std::vector<GroupInfo> groups_;
  bool handed_over_ = false;
};

// A session's library list.
struct LibraryNode {
  enum Kind { listed, system, found };                   // found: a group came from there, but nobody listed it
  Kind kind;
  std::u16string path;
  GroupLibrary* library;                                 // of the session's loader
};
struct LibraryList {
  std::vector<LibraryNode> nodes;                        // the system library first
  std::vector<uint16_t> making;                          // groups that exist in this session only
  std::shared_ptr<OB_GROUP_DATA> working;                // a version that was set aside
  std::vector<uint16_t> fresh;                           // their variables may wait for objects
  int loading = 0;                                       // loads in progress, one within the other
  std::u16string appl_library, appl_entry;

  // What linking knows and finds.
  size_t program_groups = 0;                             // so many have their numbers from the running program
  bool linking = false;
  std::vector<std::u16string> link_errors, separate_libraries;
};

// The session's list and loader, made with the built-in classes alone when it has none.
LibraryList& library_list(ObThis*);
// The library's node in the session's list, added at its end when it isn't there.
LibraryNode& library_node(ObThis*, std::u16string_view path);
GroupSlot& group_slot(ObThis*, uint16_t group);

bool has_entry(ObThis*, GroupLibrary&, std::u16string_view entry);
OB_GROUP_DATA* find_own_group(ObThis*, const GroupLibrary&, std::u16string_view entry);   // one that is in the making
// The group of an entry, loaded if need be; null when it can't be had.
OB_GROUP_DATA* open_entry(ObThis*, GroupLibrary&, std::u16string_view entry);
// What a group that was just read lacks; false when it can't be used. It lies in the session's slot.
bool complete_group(ObThis*, OB_GROUP_DATA&);

}  // namespace kx
