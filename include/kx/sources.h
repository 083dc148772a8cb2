/* Sources: reading, editing and compiling them, and moving objects between libraries. The rules are in run.h.
 *
 * The runtime is one of ob_mgr_init. An object has a source entry, "w_main.srw", and a compiled one, "w_main.win". */
#ifndef KX_SOURCES_H
#define KX_SOURCES_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
typedef uint32_t OBClass; /* classes.h, which has the kinds of objects, too */

/* ---- Libraries */

typedef struct OBEntry {
  const char *name, *comment;
  int64_t time; /* of its last change, in seconds since 1970 */
  uint64_t size;
} OBEntry;

const OBEntry* ob_scan_lib_directory(const char* library, size_t* count);
const char* ob_read_source_entry(const char* library, const char* source);

enum OBFormat { OB_OLD_FORMAT = 1, OB_PARTIALLY_BUILT = 2, OB_CURRENT_FORMAT = 3, OB_NEWER_FORMAT = 4 };
int ob_is_vers2_obj(const char* library, const char* entry);
int ob_convert_to_ver2_source(const char* library, const char* entry); /* of a very old global function */
/* Whether its built-in ancestor is or descends from that class. */
int ob_entryInheritsFromClass(FNRuntime*, const char* library, const char* class_name, const char* entry);

/* ---- Compiling */

typedef struct OBSource {
  const char *library, *source;
  const char* text; /* null: the text in the library */
} OBSource;

typedef struct OBCompileError {
  const char* source;
  uint32_t line; /* 0: the source as a whole */
  int is_warning;
  const char* text;
} OBCompileError;

/* Sources that may refer to each other, together with what depends on them. A missing library is created. After a
 * failure, the libraries are as before, and the error is the first one in ob_get_compile_errors. */
int ob_compile_sources(FNRuntime*, const OBSource*, size_t count);
int ob_compile_lib_entries(FNRuntime*, const OBSource*, size_t count);  /* as they are in their libraries */
const OBCompileError* ob_get_compile_errors(FNRuntime*, size_t* count); /* of the last compile */
/* What is out of date, or everything: ancestors first, without texts. */
const OBSource* ob_build_ordered_compile_list(FNRuntime*, int everything, size_t* count);

/* ---- A source text piece by piece. The rest stays as it was written. */

enum OBBlockKind {
  OB_FORWARD = 0,
  OB_VARIABLES = 1, /* named "global" or "shared" */
  OB_TYPE = 3,
  OB_SCRIPT = 5,
  OB_EXTERNAL_PROTOTYPES = 7,
  OB_INSTANCE_VARIABLES = 8,
  OB_FORWARD_PROTOTYPES = 9
};

typedef struct OBBlock {
  int kind;
  const char* owner; /* the type above a script, prototypes or instance variables */
  const char* name;
  int is_event;
  uint32_t overload; /* its number among the scripts of that name */
  const char* text;  /* with the comments above it */
  uint32_t first_line, last_line;
} OBBlock;

const OBBlock* ob_scan_source_blocks(const char* text, size_t* count);
/* These return the new text. A piece replaces the one that its first five fields name, or is added to its owner, which
 * the text declares. Without a text, it is removed. */
const char* ob_store_source(const char* text, const OBBlock* piece);
/* Only the declaration changes: compiling shows which scripts use the field. */
const char* ob_type_field_rename(const char* text, const char* type, const char* field, const char* name);
const char* ob_type_field_delete(const char* text, const char* type, const char* field);

/* ---- The scripts of a compiled class, by slot. Getting or storing one makes it the last edited. */

const OBBlock* ob_get_routine_src(FNRuntime*, OBClass, uint16_t slot); /* the class's own */
/* Compiles the object with that script, from its first line to its `end`; without a text the script is deleted. */
int ob_store_routine_src(FNRuntime*, OBClass, uint16_t slot, const char* text);
int32_t ob_get_curr_routine(FNRuntime*, OBClass);  /* the last edited slot, or -1 */
int32_t ob_get_curr_function(FNRuntime*, OBClass); /* the slot of the function that was declared last, or -1 */
/* Notes it in the library, as storing does, until the object is compiled again. */
int obUpdateSrcLastEdit(FNRuntime*, OBClass, uint16_t slot);

/* ---- Named texts that tools attach to a class, its fields and functions, and the arguments of those
 *
 * They are kept in its library until the object is compiled again. */

enum OBPropertyOf { OB_OF_CLASS = 0, OB_OF_FIELD = 1, OB_OF_ROUTINE = 2, OB_OF_ARGUMENT = 3 };
typedef struct OBPropertyOwner {
  OBClass type;
  int of;
  const char* field; /* that the class declares itself */
  uint16_t slot;     /* of the function or event, also for its arguments */
  uint32_t argument; /* from 0 */
} OBPropertyOwner;

typedef struct OBProperty {
  const char *name, *value;
} OBProperty;

/* Except for fields, this includes those of the ancestors, the topmost first. A name can occur several times. */
const OBProperty* ob_get_property_set(FNRuntime*, const OBPropertyOwner*, size_t* count);
int ob_add_property(FNRuntime*, const OBPropertyOwner*, const char* name, const char* value);

/* ---- Whole objects, with all their entries: after a failure nothing has changed. `entry` is the compiled one or the
 * source. An object that `to` already has is replaced, and a missing library is created. */

int ob_copy_group_with_name(FNRuntime*, const char* entry, const char* from, const char* to);
int ob_move_group_with_name(FNRuntime*, const char* entry, const char* from, const char* to);
int ob_delete_group_with_name(FNRuntime*, const char* library, const char* name, int kind);
int ob_copy_group(FNRuntime*, OBClass, const char* name, const char* library); /* under another name */
/* Changes and compiles whatever mentions the object, in all libraries of the runtime; after a failure they are as
 * before. Names in SQL stay, and so do quoted texts, unless they are for open, create using, menuname or the like. */
int ob_rename_group(FNRuntime*, OBClass, const char* name);

/* Whether a menu changes items that its ancestor no longer has: 0 no, 1 yes, 2 the ancestor does so, too. */
int ob_find_orphan_class(FNRuntime*, const char* library, const char* entry, int check_ancestor);
int ob_nuke_orphan_class(FNRuntime*, const char* library, const char* entry);

/* The first creates a proxy of that name for the class, the second classes with the public members of others. `renew`
 * empties the library first. */
int ob_create_interface_class(FNRuntime*, OBClass, const char* name, const char* library, const char* proxy_name);
int ob_create_interface_in_library(FNRuntime*, const OBClass*, size_t count, const char* library, int renew);

#ifdef __cplusplus
}
#endif
#endif
