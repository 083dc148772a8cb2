// Whether code can still use the numbers with which it was compiled.
//
// Libraries are compiled and delivered apart from each other, so an object can meet another version of a class than
// the one it has seen: a newer one, or an older one. Times can't tell that safely. Each group therefore has a face, a
// hash of all that it declares, and remembers the faces of the groups that it uses. A change within scripts leaves the
// face as it is.
#pragma once
#include <unordered_map>
#include <unordered_set>

#include "runtime/model/group.h"

namespace kx {

// Every application has these global variables, and may give them any classes. A group that uses no other global
// variables runs in any application.
inline constexpr std::u16string_view globals_of_every_application[] = {u"sqlca", u"sqlda", u"sqlsa", u"error",
                                                                       u"message"};
bool is_global_of_every_application(std::u16string_view name);

// ---- When a group is compiled: first all groups of one compile get their faces, then each group notes the faces of
// the others

void make_face(OB_GROUP_DATA&);
uint64_t ob_face_key(std::u16string_view group_name);  // under which others note the group's face
uint32_t face_of_class(const OB_GROUP_DATA&, const OB_CLASS_ENTRY&, uint32_t ancestor_face);  // of a built-in class
// `consulted`: further groups that were looked at, to which the group has no symbol.
void note_known_faces(ObThis*, OB_GROUP_DATA&, const std::unordered_set<uint16_t>& consulted = {});

// ---- Afterwards

// Whether `user` was compiled with some version of `used`.
bool group_knows(const OB_GROUP_DATA& user, const OB_GROUP_DATA& used);
// Whether `user` was compiled against another version of `used`. If one of them has no face, since no compile has made
// it, their times decide.
bool has_changed_for(const OB_GROUP_DATA& used, const OB_GROUP_DATA& user);
// Whether the variable's type is another one than when `user` was compiled.
bool has_variable_changed_for(const OB_GROUP_DATA& declaring, uint16_t variable, const OB_GROUP_DATA& user);

// All faces that the groups of a session have or know. While they agree on a class, nobody needs to ask each group
// whether it was compiled against another version. Groups that have gone still count, so the faces may disagree though
// those of today's groups agree.
class FacesMet {
 public:
  void add(const OB_GROUP_DATA&);
  bool agree_on(const Face&) const;             // of a group that was added
  bool agree_with(const OB_GROUP_DATA&) const;  // on all faces that the group knows

 private:
  std::unordered_map<uint64_t, uint64_t> hashes_;  // by the key of a face, which stands for a name; 0: several hashes
  bool only_times_ = false;                        // some group has no face, so its version shows only in its times
};

// A hash of the type of a field or variable, array bounds included. It is the same in every group.
uint32_t shape_of_entry(const OB_GROUP_DATA&, const SymbolTable&, const LookupEntry&);

}  // namespace kx
