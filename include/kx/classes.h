/* Information about classes, their functions and events. The rules are in run.h; fields are listed by values.h. */
#ifndef KX_CLASSES_H
#define KX_CLASSES_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
/* A class, structure or enumeration within one runtime; 0 is none. Look it up again after its source has been
 * compiled. */
typedef uint32_t OBClass;

/* ---- What the libraries contain */

enum OBKind {
  OB_FUNCTION = 16494,
  OB_STRUCTURE = 16495,
  OB_USER_OBJECT = 16502,
  OB_APPLICATION = 16503,
  OB_DATA_OBJECT = 16509,
  OB_WINDOW = 16511,
  OB_MENU = 16547,
  OB_PROXY = 16585
};

/* In one library, or without one in all of the runtime's. Nothing is loaded for this. */
const char* const* ob_get_objnames_of_class(FNRuntime*, int kind, const char* library, size_t* count);

typedef struct OBHierarchyEntry {
  const char* name;
  OBClass type;
  int32_t parent; /* its ancestor's index in the list; -1: a built-in class */
} OBHierarchyEntry;
/* All windows, menus, user objects or applications. */
const OBHierarchyEntry* ob_build_hierarchy_list(FNRuntime*, int kind, size_t* count);

/* ---- Classes */

OBClass ob_global_reference(FNRuntime*, const char* name); /* built-in ones, too; an inner one: "w_main`cb_ok" */
OBClass ob_global_reference_in_lib(FNRuntime*, const char* library, const char* name, int kind);

typedef struct OBClassInfo {
  const char* name;
  const char *library, *source; /* where its source is: "app.kxl", "w_main.srw"; "" if it is built in */
  OBClass ancestor, within;
  OBClass system_class; /* the first built-in one, from itself upwards */
  int is_enumeration, is_built_in, autoinstantiate;
  uint16_t slots;
} OBClassInfo;
const OBClassInfo* rtGetClassDescrip(FNRuntime*, OBClass);

int ob_is_an_ancestor(FNRuntime*, OBClass type, OBClass ancestor); /* or the same class */
/* The nearest class that is `a` or above it, and from which `b` descends. */
OBClass ob_find_common_ancestor(FNRuntime*, OBClass a, OBClass b);
/* Those of the class's source file; with an ancestor, only its descendants. */
const OBClass* ob_get_classes_within_group(FNRuntime*, OBClass, OBClass ancestor, size_t* count);
const OBClass* ob_get_orphaned_classes(FNRuntime*, OBClass, size_t* count); /* that lack an ancestor */

typedef struct OBEnumValue {
  const char* name;
  int16_t value;
} OBEnumValue;
const OBEnumValue* ob_get_enum_info(FNRuntime*, OBClass, size_t* count); /* by name */

/* ---- Functions and events. Each has a slot in its class, and the same one in all descendants. */

enum OBPassing { OB_BY_VALUE = 0, OB_BY_REFERENCE = 1, OB_OPEN_LIST = 2, OB_READONLY = 3 };

typedef struct OBArgument {
  const char *name, *type, *bounds;
  int passing;
} OBArgument;

typedef struct OBPrototype {
  const char *name, *return_type; /* "": it returns nothing */
  const char* signature;
  const char* library;      /* of an external function */
  const char* system_event; /* that runs it */
  const OBArgument* arguments;
  size_t argument_count;
  const OBClass* exceptions; /* named after `throws` */
  size_t exception_count;
  OBClass owner; /* the class that implements it */
  uint16_t slot;
  int access; /* 0 public, 1 private, 2 protected, 3 system */
  int is_event, is_obsolete, has_script;
} OBPrototype;

enum OBRoutines { OB_FUNCTIONS = 0, OB_EVENTS = 1, OB_FUNCTIONS_AND_EVENTS = 2 };

const OBPrototype* ob_get_proto_info(FNRuntime*, OBClass, uint16_t slot);
/* In order of declaration, the ancestors' first. Each slot appears once. */
const OBPrototype* ob_get_type_proto_names(FNRuntime*, OBClass, int which, int with_ancestors, size_t* count);
const OBPrototype* ob_lookup_routine_by_name(FNRuntime*, OBClass, const char* name, int which, size_t* count);
/* Returns a slot, or -1. Without a signature, the name must not be overloaded. */
int32_t ob_find_method_by_signature(FNRuntime*, OBClass, const char* name, const char* signature);
int32_t ob_get_global_func_index(FNRuntime*, const char* name, OBClass* type);
/* Slots. Without `all`, external functions and stored procedures are left out. */
const uint16_t* ob_get_function_vtable_ids(FNRuntime*, OBClass, int all, int with_ancestors, size_t* count);
const uint16_t* ob_get_event_vtable_ids(FNRuntime*, OBClass, int all, size_t* count);
/* The system events that can run an event of a class: "kxm_keydown". Whether one ever comes depends on the class. */
const char* const* FN_SysEvtNameSorted(size_t* count);

/* ---- What a name means in a class's scripts, unless it is a local variable */

enum OBSymbolScope { OB_IN_GLOBALS = 1, OB_IN_SHARED = 2, OB_IN_CLASS = 3, OB_IN_ENCLOSING = 4 };
enum OBSearchFlags { OB_FIELDS_ONLY = 1, OB_FROM_ANCESTOR = 2 };

typedef struct OBSymbol {
  int scope;
  OBClass owner; /* of a field: the class that declares it */
  int is_private, is_object;
} OBSymbol;
/* Without a class, only global variables are found. */
int ob_symbol_search(FNRuntime*, OBClass, const char* name, int flags, OBSymbol* found);

#ifdef __cplusplus
}
#endif
#endif
