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

static void show_function(const OBPrototype* f) {
  printf("  %s%s%s%s (", f->is_event ? "event " : "", f->return_type, *f->return_type ? " " : "", f->name);
  for (size_t i = 0; i < f->argument_count; ++i)
    printf("%s%s%s %s%s", i ? ", " : "", f->arguments[i].passing == OB_BY_REFERENCE ? "ref " : "", f->arguments[i].type,
           f->arguments[i].name, f->arguments[i].bounds);
  puts(")");
}

static int show_class(OBClass type) {
  for (OBClass next = type; next;) {
    const OBClassInfo* info = rtGetClassDescrip(tool, next);
    if (!info) return failure();
    printf("%s%s%s%s", next == type ? "" : " from ", info->name, info->is_built_in ? "" : " in ", info->source);
    next = info->is_built_in ? 0 : info->ancestor;
    ob_free_memory(info);
  }
  puts("");

  size_t count;
  const OBVariable* fields = ob_get_instance_field_info(tool, type, &count);
  if (!fields) return failure();
  for (size_t i = 0; i < count; ++i)
    if (!(fields[i].flags & (OB_INHERITED | OB_BUILT_IN)))
      printf("  %s %s%s\n", fields[i].type, fields[i].name, fields[i].bounds);
  ob_free_memory(fields);

  const OBPrototype* functions = ob_get_type_proto_names(tool, type, OB_FUNCTIONS_AND_EVENTS, 0, &count);
  if (!functions) return failure();
  for (size_t i = 0; i < count; ++i) show_function(&functions[i]);
  ob_free_memory(functions);
  return 0;
}

/* Scripts can also put the names of classes together as texts, which nobody but their author can rename. */
static int rename_class(const char* library, OBClass type, const char* old, const char* name) {
  if (!ob_rename_group(tool, type, name)) return failure();
  size_t count;
  const OBEntry* entries = ob_scan_lib_directory(library, &count);
  if (!entries) return failure();
  for (size_t i = 0; i < count; ++i) {
    const char* extension = strrchr(entries[i].name, '.');
    const char* text =
        extension && !strncmp(extension, ".sr", 3) ? ob_read_source_entry(library, entries[i].name) : NULL;
    if (text && strstr(text, old)) printf("%s still has the old name\n", entries[i].name);
    ob_free_memory(text);
  }
  ob_free_memory(entries);
  return 0;
}

int main(int count, char** words) {
  if (count < 2 || count > 4) return fprintf(stderr, "%s LIBRARY [CLASS [NEW_NAME]]\n", words[0]), 2;
  const char* library = words[1];
  tool = ob_mgr_init(&library, 1);
  size_t entries;
  const OBEntry* directory = tool ? ob_scan_lib_directory(library, &entries) : NULL;
  if (!directory) return failure(); /* for a tool, a library that isn't there is one that it may make */
  ob_free_memory(directory);
  if (count == 2) return show_all();
  const OBClass type = ob_global_reference(tool, words[2]);
  if (!type) return failure();
  return count == 3 ? show_class(type) : rename_class(library, type, words[2], words[3]);
}
