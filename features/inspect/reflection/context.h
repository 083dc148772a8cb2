// Scripts can ask what a class or type looks like. The answer depends on the list of libraries in which names are
// looked up: a context describes types by the session's own list, or by another list, for which the context has a
// private session.
#pragma once
#include <map>

#include "features/inspect/reflection/definitions.h"

namespace kx::inspect {

// What all definitions of one class share. Classes belong to all sessions, so these lists can't be kept in the class
// itself.
struct ClassLists {
  // Keeps the class in memory, so that no other class gets its address, by which these lists are found.
  ClassReference type;
  std::shared_ptr<ClassDefinition> ancestor;
  std::shared_ptr<ClassDefinition> parent;
  std::optional<List<VariableDefinition>> variables;
  std::optional<List<ScriptDefinition>> scripts;
  std::optional<List<ClassDefinition>> nested;
};

// A context. It makes the definitions of its classes and types.
class TypeInfoContext : public std::enable_shared_from_this<TypeInfoContext> {
 public:
  TypeInfoContext(ObThis* owner, Libraries);

  // The session that has the classes; null if it couldn't be made, and after close()
  ObThis* session() const { return session_; }
  std::shared_ptr<ClassLists> lists_of(const ClassPlace&);
  std::shared_ptr<ClassDefinition> describe_class(const ClassPlace&);  // null unless it is a class or structure
  std::shared_ptr<TypeDefinition> describe_type(const ClassPlace&);
  // Describes a type by its number in the group.
  std::shared_ptr<TypeDefinition> describe_declared(OB_GROUP_DATA&, uint16_t type);
  // Definitions refer to each other in rings. This function breaks these rings.
  void close();

 private:
  ObThis* session_;
  std::optional<PrivateSession> own_;  // only for libraries other than the owner's
  std::map<const OB_CLASS_ENTRY*, std::shared_ptr<ClassLists>> classes_;
};

// The context for a list of libraries. The same list gives the same context until the run ends. Null when it can't be
// made.
std::shared_ptr<TypeInfoContext> OBGetTypeInfoContext(ObThis*, Libraries);

bool descends_from(ObThis*, const ClassPlace&, uint16_t system_class);
Access access_of(int code);  // from an AccessCode

// A hidden name is empty, or begins with the character that marks such names.
inline bool is_hidden_from_scripts(std::u16string_view name) { return name.empty() || name.front() == u'\1'; }

}  // namespace kx::inspect
