/* Values, objects, calls and variables of a runtime. The rules are in run.h. */
#ifndef KX_VALUES_H
#define KX_VALUES_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
typedef uint32_t OBClass; /* classes.h */

/* ---- Values
 *
 * A value is a variable of the host: it has a type, and keeps its object alive until a script destroys that. Each one
 * that a function returns lasts until rtDataFree, or as long as its runtime. */

typedef struct OBValue OBValue;

OBValue* rt_value_of_number(FNRuntime*, int64_t); /* a long, or a longlong if it takes that */
OBValue* rt_value_of_double(FNRuntime*, double);
OBValue* rt_value_of_string(FNRuntime*, const char*);
OBValue* rt_value_of_blob(FNRuntime*, const void* bytes, size_t size);
/* Of any simple type or enumeration, as rt_value_text writes it: ("decimal", "1.50"), ("date", "2004-03-05"),
 * ("boolean", "true"). Without a text it is null: ("n_order", NULL) is a variable without an object. Here and below, a
 * type within the file of n_order is called "n_order`s_row". */
OBValue* rt_value_parse(FNRuntime*, const char* type, const char* text);
OBValue* rt_value_of_array(FNRuntime*, const char* item_type, OBValue* const* items, size_t count);
OBValue* rt_create_obinst(FNRuntime*, const char* class_name); /* a new object or structure */
int rtDataCopy(FNRuntime*, OBValue* to, const OBValue* from);  /* as a script assigns */
void rtDataFree(FNRuntime*, OBValue*);                         /* null is allowed */

int rt_value_is_null(FNRuntime*, const OBValue*);      /* also when it has no object */
const char* rt_value_type(FNRuntime*, const OBValue*); /* "long", "string[]"; of an object its own class */
const char* rt_value_text(FNRuntime*, const OBValue*); /* "" for null; objects, arrays and blobs are described */
int64_t rt_value_number(FNRuntime*, const OBValue*);   /* of numbers, booleans and enumerated values; null is 0 */
double rt_value_double(FNRuntime*, const OBValue*);
const void* rt_value_bytes(FNRuntime*, const OBValue*, size_t* size);
size_t rt_value_count(FNRuntime*, const OBValue*); /* of an array's items */
/* From 0, whatever the bounds are; the first subscript varies fastest. */
OBValue* rt_value_item(FNRuntime*, const OBValue*, size_t index);

/* ---- Objects and calls */

OBClass ob_get_obinst_class_hndl(FNRuntime*, const OBValue* object);
int ob_destroy_obinst(FNRuntime*, const OBValue* object);
/* The live objects of all classes of that class's source file. The list and each value are to be freed. */
OBValue* const* ob_get_group_instlist_as_shlist(FNRuntime*, OBClass, size_t* count);

enum RTCallFlags { RT_EVENT = 1, RT_POST = 2 };
/* A function or event of the object, or without one a global function: an external one of the application, one of a
 * script, or a built-in one. `ref` parameters change the values that are passed. If there is no result, it returns a
 * value that is null. A null pointer is a failure, such as an exception that no script has caught. The application goes
 * on. */
OBValue* rtRoutineExecByName(FNRuntime*, const OBValue* object, const char* name, OBValue* const* arguments,
                             size_t count, int flags);

/* ---- Variables and fields
 *
 * Listing them runs no script. An object whose fields are in a list that hasn't been freed outlasts its last variable
 * until the next collection. */

enum OBVariableFlags {
  OB_CONSTANT = 1,
  OB_INDIRECT = 2, /* read and written through functions; `text` is "" */
  OB_INHERITED = 4,
  OB_BUILT_IN = 8,
  OB_NULL = 16,
  OB_ARRAY = 32,
  OB_OBJECT = 64, /* it has one, whose fields can be listed */
  OB_READ_ONLY = 128
};

typedef struct OBVariable {
  const char *name, *type;
  const char* bounds; /* as declared: "[]", "[0 TO 9]", or "" */
  const char* text;   /* its value when it was listed */
  uint32_t flags;
  uint8_t access, read_access, write_access; /* 0 public, 1 private, 2 protected, 3 system */
  int32_t watchpoint;                        /* the id of one that is set on it, or 0 */
  const struct OBPlace* place;               /* where it is; that of a local is valid until its script goes on */
} OBVariable;

enum OBScope { OB_SHARED = 1, OB_GLOBAL = 2 }; /* or both */

const OBVariable* ob_get_local_var_info(FNRuntime*, size_t* count); /* of the script that a debugger has stopped */
/* Of the class's source file. Global variables are those of the application's class. */
const OBVariable* ob_get_shared_var_info(FNRuntime*, OBClass, int scope, size_t* count);
const OBVariable* ob_get_obinst_field_info(FNRuntime*, const OBValue* object, size_t* count);
/* With their first values, which can be read but not set. The second leaves out inner objects and what is private to
 * ancestors. */
const OBVariable* ob_get_class_field_info(FNRuntime*, OBClass, size_t* count);
const OBVariable* ob_get_instance_field_info(FNRuntime*, OBClass, size_t* count);
/* What is in a variable: the fields of its object, or the items of its array, named "[1]". At most `most` of them, from
 * the one with index `first` on. */
const OBVariable* ob_get_member_info(FNRuntime*, const OBVariable*, size_t first, size_t most, size_t* count);

const OBVariable* ob_named_local_var_info(FNRuntime*, const char* name); /* "this" and "parent", too */
const OBVariable* ob_named_shared_var_info(FNRuntime*, OBClass, const char* name);
const OBVariable* ob_named_global_var_info(FNRuntime*, const char* name);
const OBVariable* ob_named_field_info(FNRuntime*, const OBValue* object, const char* name);

/* What it has now. For an indirect field these two run its functions; a control shows what is set. */
OBValue* ob_get_variable_value(FNRuntime*, const OBVariable*);
int ob_set_variable_value(FNRuntime*, const OBVariable*, const OBValue*);

#ifdef __cplusplus
}
#endif
#endif
