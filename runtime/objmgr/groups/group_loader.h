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
#include <unordered_set>
#include <vector>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/faces.h"
#include "runtime/h/session.h"

namespace kx {

// The state of a file, to notice changes.
struct FileState {
  uint64_t device = 0;
  uint64_t number = 0;
  uint64_t size = 0;
  int64_t changed = 0;
  bool operator==(const FileState&) const = default;
  static FileState of(const std::string& path);  // all 0: there is none
};

struct GroupLibrary {
  explicit GroupLibrary(std::u16string path);
  const Library* open();                        // null when it can't be read
  bool is_pending() const { return !opened_; }  // after open(): for want of a descriptor; it is tried again
  bool changed() const;                         // since it was opened
  void refresh();                               // opened anew if it has changed

  const std::u16string path;  // as the first session has it
  std::string file_path;      // absolute: scripts can change the working directory
  std::unordered_map<std::u16string, uint16_t, NameHash, NameEqual> numbers;  // of its groups, by entry name

 private:
  std::unique_ptr<Library> file_;
  FileState state_;
  bool opened_ = false;
};

struct GroupInfo {
  std::u16string name;  // of the entry
  GroupLibrary* library = nullptr;
  std::weak_ptr<OB_GROUP_DATA> data;  // complete
};

class GroupLoader {
 public:
  using Names = std::vector<std::u16string>;
  // `libraries` begins with the one that has the built-in classes.
  // Routines are decoded for all sessions of a loader, so those that run machine code have loaders of their own.
  static std::shared_ptr<GroupLoader> getLoader(const Names& libraries, bool machine_code);
  GroupLoader(const Names& libraries, bool common, bool machine_code = false);

  GroupLibrary& library(std::u16string_view path);  // takes it in when it's new
  GroupLibrary* findLibrary(std::u16string_view path);
  uint16_t find(const GroupLibrary&, std::u16string_view entry) const;
  uint16_t number(GroupLibrary&, std::u16string_view entry);  // no_group when there are too many
  void take_over(GroupLoader& old);                           // its libraries and numbers, without the groups
  // Others may use the group from now on. It is complete, and so are those that its classes descend from.
  void publish(const std::shared_ptr<OB_GROUP_DATA>&);
  GroupInfo* info(uint16_t group);
  void refresh();  // libraries may have changed; without effect on a common one

  std::recursive_mutex mutex;

 private:
  bool serves(const Names& libraries);
  const Names names_;
  const bool common_;  // other sessions can have it, too
  const bool machine_code_;
  std::vector<std::unique_ptr<GroupLibrary>> libraries_;
  std::vector<GroupInfo> groups_;
  // Groups whose classes descend from each other would keep each other for ever: the last loader to know them parts
  // them.
  std::vector<std::shared_ptr<void>> rings_;
};

// The group itself, then all in which its classes have ancestors.
std::vector<std::shared_ptr<OB_GROUP_DATA>> with_ancestors(const std::shared_ptr<OB_GROUP_DATA>&);

// A session's library list.
struct LibraryNode {
  enum Kind { listed, system, found };  // found: a group came from there, but nobody listed it
  Kind kind;
  std::u16string path;
  GroupLibrary* library;  // of the session's loader
};
// What lies beside a compiled object.
struct Belongings {
  std::u16string source;
  std::vector<uint8_t> binary;
};
struct LibraryList {
  std::vector<LibraryNode> nodes;                       // the system library first
  std::unordered_set<uint16_t> making;                  // groups that exist in this session only
  FacesMet faces;                                       // by the groups of this session
  std::unordered_map<uint16_t, Belongings> belongings;  // of those that are copies, until they are saved
  class Completion* completion = nullptr;               // of the groups that have just been read
  std::vector<uint16_t> arrived;                        // not yet offered to others, and without variables
  std::vector<uint16_t> fresh;                          // their variables may wait for objects
  int loading = 0;                                      // loads in progress, one within the other
  std::u16string appl_library;
  std::u16string appl_entry;

  // What linking knows and finds.
  size_t program_groups = 0;  // so many have their numbers from the running program
  bool linking = false;
  std::vector<std::u16string> separate_libraries;
};

// The session's list and loader, made with the built-in classes alone when it has none.
LibraryList& library_list(ObThis*);
// The library's node in the session's list, added at its end when it isn't there.
LibraryNode& library_node(ObThis*, std::u16string_view path);
GroupSlot& group_slot(ObThis*, uint16_t group);

// Also true while the library is pending: a search must not go on to a namesake in a later one.
bool has_entry(ObThis*, GroupLibrary&, std::u16string_view entry);
OB_GROUP_DATA* find_own_group(ObThis*, const GroupLibrary&, std::u16string_view entry);  // one that is in the making
// The group of an entry, loaded if need be; null when it can't be had.
OB_GROUP_DATA* open_entry(ObThis*, GroupLibrary&, std::u16string_view entry);
// What a group in the session's slot lacks when it has just been read; false, and the slot is empty, when it can't be
// used. One that is read for the sake of another is complete when that one is.
bool ob_group_complete(ObThis*, OB_GROUP_DATA&);

}  // namespace kx
