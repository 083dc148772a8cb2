// What depends on what among the objects of a session's libraries. Whatever a change touches is found here.
//
// Each compiled object has a face, a hash of all that it declares, and notes the faces of the objects that it has used
// (runtime/classes/faces.h). It has to be compiled again when one of these has another face. A change within scripts
// leaves the face as it is.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/text/text.h"
#include "runtime/build/compile_list.h"
#include "runtime/model/group.h"

namespace kx {

class Dependents {
 public:
  struct Object : LibraryObject {
    std::u16string entry;  // the compiled one: "w_main.win"
    bool has_source;
    std::unique_ptr<OB_GROUP_DATA> head;  // the beginning of that entry; null: the source has never been compiled
  };
  // The definition of a data store, such as "d_names.srd".
  struct Definition : LibraryObject {
    std::u16string uses;  // what uses_of() said of it when it was compiled
  };

  explicit Dependents(ObThis*);  // reads the heads of all entries
  const std::deque<Object>& objects() const { return objects_; }
  const std::vector<Definition>& definitions() const { return definitions_; }
  // The first object of that name along the library list, which is the one that others use. Classes within an object
  // belong to the object.
  const Object* find(std::u16string_view name) const;
  // The application whose global variables the object uses. If it uses none yet, the answer is `otherwise`, or the
  // application of most others.
  std::u16string_view application_of(std::u16string_view name, std::u16string_view otherwise = {}) const;

  // From now on, others use this form of the object. The group has its face.
  void declare(const LibraryObject&, const OB_GROUP_DATA&);
  // An object that is used, but has another face than when `user` was compiled; else an empty text.
  std::u16string_view changed_for(const OB_GROUP_DATA& user) const;
  // All with sources that descend from one of these.
  std::vector<LibraryObject> descendants(std::span<const LibraryObject>) const;

  // The global functions that a definition calls, each with its face, as a text that is stored with the definition.
  std::u16string uses_of(std::span<const std::u16string> functions) const;
  // One of them that now declares something else, or is gone; else an empty text.
  std::u16string changed_for(const Definition&) const;

 private:
  // Who gives others a name.
  struct Provider {
    size_t library;  // its place in the list
    std::u16string name;
    uint64_t face;
  };
  void add_library(const std::u16string& path);
  std::u16string face_text(std::u16string_view function) const;
  void provide(size_t library, std::u16string_view name, const Face&);

  std::vector<std::u16string> libraries_;
  std::deque<Object> objects_;
  std::vector<const Object*> applications_;  // the one whose global variables most objects use comes first
  std::vector<Definition> definitions_;
  std::unordered_map<std::u16string, const Object*, NameHash, NameEqual> by_name_;
  std::unordered_map<uint64_t, Provider> providers_;  // by the keys of their faces
};

}  // namespace kx
