/* Building programs and libraries for delivery, and finding what uses what. The rules are in run.h; the runtime is one
 * of ob_mgr_init. A new output replaces the old one only when it is complete. */
#ifndef KX_BUILD_H
#define KX_BUILD_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;

typedef struct OBBuildRequest {
  const char* output;          /* null only if all inputs are OB_SEPARATE */
  const char* application;     /* null: the last one named or compiled, otherwise the first */
  const char* launcher;        /* the program before the objects; null: the default */
  const char* const* separate; /* libraries of the runtime's list that are delivered beside the program */
  size_t separate_count;
  const char* const* objects; /* that scripts name only by a text, as in open(w, "w_orders") */
  size_t object_count;
  int (*progress)(const char* entry, const char* library, void* context); /* may be null; 0 cancels */
  void* context;
  int machine_code; /* scripts also become machine code, in a module beside the output: docs/machine-code.md */
  int (*compiling)(size_t done, size_t of, void* context); /* its progress, now and then; may be null; 0 cancels */
} OBBuildRequest;

/* On failure, the error's text has a line for each message. */
int ob_create_executable(FNRuntime*, const OBBuildRequest*); /* with every object that the application leads to */
/* A copy without the sources, but with the files that its objects name. */
int ob_create_library(FNRuntime*, const OBBuildRequest*, const char* library);

enum OBTake {
  OB_SEPARATE = 0, /* built as a library of its own: app.kxd for app.kxl */
  OB_USED = 1,     /* the objects that the application leads to */
  OB_USED_AND_DATA_OBJECTS = 2,
  OB_EVERYTHING = 3
};
typedef struct OBInput {
  const char* library;
  int take;
} OBInput;
/* Combines several libraries into one; `files` are added unchanged. Of objects with the same name, the first is
 * taken. */
int ob_create_consolidated_library(FNRuntime*, const OBBuildRequest*, const OBInput*, size_t count,
                                   const char* const* files, size_t file_count);

const char* const* ob_get_build_messages(FNRuntime*, size_t* count); /* of the last build; also warnings */

typedef struct OBReport {
  const char *library, *name;      /* no library: it is missing */
  int kind;                        /* classes.h */
  const struct OBReport* children; /* the objects that it mentions */
  size_t child_count;
} OBReport;

/* Every object that the application leads to, each explained where it is first mentioned. */
const OBReport* ob_create_appl_report(FNRuntime*, const char* application);
const OBReport* ob_create_object_report(FNRuntime*, const char* library, const char* name, int kind);

#ifdef __cplusplus
}
#endif
#endif
