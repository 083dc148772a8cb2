/* A class browser for the terminal: cc browser.c $(pkg-config --cflags --libs kx)
 *
 *   ./a.out app.kxl                  all classes, each below its ancestor
 *   ./a.out app.kxl n_order          what one is made of
 *   ./a.out app.kxl n_order n_sale   gives it another name, wherever it is mentioned */
#include <kx/classes.h>
#include <kx/run.h>
#include <kx/sources.h>
#include <kx/values.h>
#include <stdio.h>
#include <string.h>

static FNRuntime* tool;

static int failure(void) {
  fprintf(stderr, "%s\n", FN_GetLastError()->text);
  return 1;
}

/* The descendants of the class with that index, each with its own ones below it. */
static void show_below(const OBHierarchyEntry* all, size_t count, int32_t parent, int depth) {
  for (size_t i = 0; i < count; ++i) {
    if (all[i].parent != parent) continue;
    printf("%*s%s\n", 2 * depth, "", all[i].name);
    show_below(all, count, (int32_t)i, depth + 1);
  }
}

static int show_all(void) {
  static const int kinds[] = {OB_APPLICATION, OB_WINDOW, OB_MENU, OB_USER_OBJECT};
  static const char* const titles[] = {"Applications", "Windows", "Menus", "User objects"};
  for (int i = 0; i < 4; ++i) {
    size_t count;
    const OBHierarchyEntry* all = ob_build_hierarchy_list(tool, kinds[i], &count);
    if (!all) return failure();
    if (count) puts(titles[i]);
    show_below(all, count, -1, 1);
    ob_free_memory(all);
  }
  return 0;
}

static void show_function(const OBPrototype* function) {
  printf("  ");
  if (function->is_event) printf("event ");
  if (*function->return_type) printf("%s ", function->return_type);
  printf("%s (", function->name);
  for (size_t i = 0; i < function->argument_count; ++i) {
    const OBArgument* argument = &function->arguments[i];
    if (i > 0) printf(", ");
    if (argument->passing == OB_BY_REFERENCE) printf("ref ");
    printf("%s %s%s", argument->type, argument->name, argument->bounds);
  }
  puts(")");
}

static int show_class(OBClass type) {
  /* The class and its ancestors, up to the first built-in one, in a line. */
  OBClass next = type;
  while (next) {
    const OBClassInfo* info = rtGetClassDescrip(tool, next);
    if (!info) return failure();
    if (next != type) printf(" from ");
    printf("%s", info->name);
    if (!info->is_built_in) printf(" in %s", info->source);
    next = info->is_built_in ? 0 : info->ancestor;
    ob_free_memory(info);
  }
  puts("");

  /* Its own fields and functions. */
  size_t count;
  const OBVariable* fields = ob_get_instance_field_info(tool, type, &count);
  if (!fields) return failure();
  for (size_t i = 0; i < count; ++i) {
    if (fields[i].flags & (OB_INHERITED | OB_BUILT_IN)) continue;
    printf("  %s %s%s\n", fields[i].type, fields[i].name, fields[i].bounds);
  }
  ob_free_memory(fields);

  const OBPrototype* functions = ob_get_type_proto_names(tool, type, OB_FUNCTIONS_AND_EVENTS, 0, &count);
  if (!functions) return failure();
  for (size_t i = 0; i < count; ++i) show_function(&functions[i]);
  ob_free_memory(functions);
  return 0;
}

/* Scripts can also put the names of classes together as texts, which only their author can rename. So this shows which
 * sources still have the old name. */
static int rename_class(const char* library, OBClass type, const char* old, const char* name) {
  if (!ob_rename_group(tool, type, name)) return failure();
  size_t count;
  const OBEntry* entries = ob_scan_lib_directory(library, &count);
  if (!entries) return failure();
  for (size_t i = 0; i < count; ++i) {
    const char* extension = strrchr(entries[i].name, '.');
    const int is_source = extension && !strncmp(extension, ".sr", 3);
    if (!is_source) continue;
    const char* text = ob_read_source_entry(library, entries[i].name);
    if (text && strstr(text, old)) printf("%s still has the old name\n", entries[i].name);
    ob_free_memory(text);
  }
  ob_free_memory(entries);
  return 0;
}

int main(int count, char** words) {
  if (count < 2 || count > 4) {
    fprintf(stderr, "%s LIBRARY [CLASS [NEW_NAME]]\n", words[0]);
    return 2;
  }
  const char* library = words[1];
  tool = ob_mgr_init(&library, 1);
  if (!tool) return failure();

  /* For a tool, a library that isn't there is one that it may make. Only reading it shows that it is missing. */
  size_t entries;
  const OBEntry* directory = ob_scan_lib_directory(library, &entries);
  if (!directory) return failure();
  ob_free_memory(directory);

  if (count == 2) return show_all();
  const OBClass type = ob_global_reference(tool, words[2]);
  if (!type) return failure();
  if (count == 3) return show_class(type);
  return rename_class(library, type, words[2], words[3]);
}
