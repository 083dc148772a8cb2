// What the sessions with one library list share: the open libraries, a number for each group, and one copy of each
// group that is in use.
//
// A running application keeps the libraries as they were when its first session began. What is written to them after
// that is seen only by sessions that start later, and these have another loader. A session that edits or builds has a
// loader of its own and sees every change.
//
// Locks are taken in this order: the one of the list of loaders, then that of a loader, which is held while a group is
// read and completed. Nobody takes the lock of a session while holding one of these.
#pragma once
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "platform/file/file_state.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/faces.h"
#include "runtime/model/session.h"

namespace kx {

// A library of a loader. Its file is opened when a group is first sought there.
struct GroupLibrary {
  explicit GroupLibrary(std::u16string path);
  const Library* open();  // null when it can't be read
  // After open(): no file descriptor was free, so the next open() tries again.
  bool is_pending() const { return !opened_; }
  bool changed() const;  // whether the file has changed since it was opened
  void refresh();        // a file that has changed will be opened anew

  const std::u16string path;  // as the first session has spelled it
  std::string file_path;      // absolute: scripts can change the working directory
  std::unordered_map<std::u16string, uint16_t, NameHash, NameEqual> numbers;  // of its groups, by entry name

 private:
  std::unique_ptr<Library> file_;
  FileState state_;      // of the file when it was opened
  bool opened_ = false;  // also true for a file that can't be read
};

// What a loader knows of a group by its number.
struct GroupInfo {
  std::u16string name;  // of the entry
  GroupLibrary* library;
  std::weak_ptr<OB_GROUP_DATA> data;  // for all sessions, as long as one of them uses it
};

// The session's last_error, besides the values of GroupCode, when all numbers are given out.
constexpr uint32_t group_without_number = 16;

// Whoever uses a loader holds its `mutex`.
class GroupLoader {
 public:
  using Names = std::vector<std::u16string>;
  // The loader that sessions with this library list share; it is made for the first of them. `libraries` begins with
  // the library of the built-in classes. Routines are decoded for all sessions of a loader, so sessions that run
  // machine code have loaders of their own.
  static std::shared_ptr<GroupLoader> getLoader(const Names& libraries, bool machine_code);
  GroupLoader(const Names& libraries, bool common, bool machine_code = false);

  GroupLibrary& library(std::u16string_view path);  // adds a library that the loader doesn't know yet
  GroupLibrary* findLibrary(std::u16string_view path);
  uint16_t find(const GroupLibrary&, std::u16string_view entry) const;  // the group's number; no_group when it has none
  uint16_t number(GroupLibrary&, std::u16string_view entry);  // gives the group a number if need be; no_group: too many
  void take_over(GroupLoader& old);                           // takes its libraries and numbers, but not its groups
  // Other sessions may use the group from now on. The group is complete, and so are those that its classes descend
  // from.
  void publish(const std::shared_ptr<OB_GROUP_DATA>&);
  GroupInfo* info(uint16_t group);  // null when no group has that number
  void refresh();                   // looks for changed libraries; a common loader keeps what it has

  std::recursive_mutex mutex;
  // For what code refers to (runtime/engine/links.h). A loader that has taken over another one's numbers of groups goes
  // on with these, too, since the code of the groups has them.
  std::shared_ptr<class LinkNumbers> links;

 private:
  bool serves(const Names& libraries);
  const Names names_;
  const bool common_;  // other sessions can use this loader, too
  const bool machine_code_;
  std::vector<std::unique_ptr<GroupLibrary>> libraries_;
  std::vector<GroupInfo> groups_;  // by number
  // Groups whose classes descend from each other would keep each other in memory for ever. An element of this list
  // parts such groups when the last loader that has the element ends.
  std::vector<std::shared_ptr<void>> rings_;
};

// The group itself, then all groups in which its classes have ancestors.
std::vector<std::shared_ptr<OB_GROUP_DATA>> with_ancestors(const std::shared_ptr<OB_GROUP_DATA>&);

struct LibraryNode {
  enum Kind { listed, system, found };  // found: a group came from there, but nobody listed it
  Kind kind;
  std::u16string path;
  GroupLibrary* library;  // of the session's loader
};

// What lies beside a compiled object in its library: its source and, for some objects, the binary part of the source.
struct Belongings {
  std::u16string source;
  std::vector<uint8_t> binary;
};

// A session's library list, with what the session keeps in mind of its groups while it loads or edits them. Groups are
// named by number.
struct LibraryList {
  std::vector<LibraryNode> nodes;       // the system library first
  std::unordered_set<uint16_t> making;  // groups that exist in this session only
  // The versions of groups that the session's groups have, or were compiled against. Groups that have gone still count.
  FacesMet faces;
  std::unordered_map<uint16_t, Belongings> belongings;  // of groups that this session has copied, until they are saved
  class Completion* completion = nullptr;  // at work on the groups that have just been read; see complete.cpp
  std::vector<uint16_t> arrived;           // groups that have just been loaded, and are still without variables
  std::vector<uint16_t> fresh;             // groups whose variables still lack the objects they begin with
  int loading = 0;                         // loads in progress, one within the other
  std::u16string appl_library;             // where the application lies, which has the global variables
  std::u16string appl_entry;

  // What linking knows and finds.
  size_t program_groups = 0;                       // the running program has given numbers to so many groups, from 0 on
  bool linking = false;                            // while ob_link_project runs: names that are missing raise no errors
  std::vector<std::u16string> separate_libraries;  // will stand beside the program that is built
};

// ---- liblist.cpp

// The session's list and loader, made with the built-in classes alone when it has none.
LibraryList& library_list(ObThis*);
// The library's node in the session's list, added at its end when it isn't there.
LibraryNode& library_node(ObThis*, std::u16string_view path);

// ---- groups.cpp

GroupSlot& group_slot(ObThis*, uint16_t group);  // the session's own record of the group, made if need be

// Whether the library has the entry. Also true while no file descriptor is free to open the library: a search must not
// go on to an entry of the same name in a later library.
bool has_entry(ObThis*, GroupLibrary&, std::u16string_view entry);
// A group in the making, which only this session has; null when there is none for that entry.
OB_GROUP_DATA* find_own_group(ObThis*, const GroupLibrary&, std::u16string_view entry);
// The group of an entry, loaded if need be; null when it can't be had.
OB_GROUP_DATA* open_entry(ObThis*, GroupLibrary&, std::u16string_view entry);

// ---- complete.cpp

// Gives a group that has just been read, and lies in the session's slot, what its classes need of their ancestors:
// slots, fields and first values. False, and the slot is empty, when the group can't be used. A group that is read only
// because another group needs it is completed together with that other group.
bool ob_group_complete(ObThis*, OB_GROUP_DATA&);

}  // namespace kx
