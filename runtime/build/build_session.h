// The session in which a build looks at an application.
#pragma once
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {

// A session that exists only for the build. It has the libraries and the application of the session that asks for the
// build. The mode says what it is for: a program or a report.
class BuildSession {
 public:
  BuildSession(const ObThis* from, SessionMode mode) : s(ob_mgr_init(from->system_library)) {
    ob_set_mode(s, mode);
    ob_set_liblist(s, ob_get_liblist(from));
    ob_open_typedef_group(s);  // the built-in classes
    if (!from->liblist || from->liblist->appl_entry.empty()) return;
    ob_set_default_appl(s, from->liblist->appl_library, object_name(from->liblist->appl_entry));
  }
  ~BuildSession() { ob_mgr_terminate(s); }
  BuildSession(const BuildSession&) = delete;
  BuildSession& operator=(const BuildSession&) = delete;

  // The number of the application's group; no_group when there is none.
  uint16_t application() const {
    const LibraryList& list = *s->liblist;
    if (list.appl_entry.empty()) return no_group;
    return ob_group_reference(s, list.appl_library, object_name(list.appl_entry), kind_application);
  }
  // Whether the group comes with the runtime, whose library is the first in the list.
  bool is_built_in(uint16_t group) const {
    return same_name(ob_get_group_lib(s, group), s->liblist->nodes.front().path);
  }

  ObThis* const s;
};

}  // namespace kx
