/* natives LIBRARY WORD CLASS...: a plug-in without services sets all fields of these built-in classes that are texts,
 * and calls all their functions. Each text is WORD. Controls are those of the plug-in's window w_all, named c_CLASS.
 *
 * Before each of these stands an access to a file that is named like it. natives.py sees that, and what is asked of the
 * system. */
#include <kx/classes.h>
#include <kx/run.h>
#include <kx/values.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { most = 300 };
static FNRuntime* rt;
static OBValue* objects[most];
static const char* word;
static char** classes;
static int class_count;

static int answer(FNRuntime* runtime, const FNMessageBox* box, void* context) {
  return (void)runtime, (void)box, (void)context, 0;
}

/* They end the plug-in or its objects, or wait for somebody. */
static int is_left_out(const char* name) {
  static const char* const names[] = {"restart",         "signalerror",     "debugbreak",    "close",
                                      "closewithreturn", "closeuserobject", "destroyobject", "popmenu"};
  for (size_t i = 0; i < sizeof names / sizeof *names; ++i)
    if (!strcmp(name, names[i])) return 1;
  return strstr(name, "destroy") != NULL;
}

static OBValue* object_of(OBClass type) {
  for (int i = 0; i < class_count; ++i)
    if (objects[i] && ob_is_an_ancestor(rt, ob_get_obinst_class_hndl(rt, objects[i]), type)) return objects[i];
  return NULL;
}

static OBValue* value_of(const char* type) {
  char item[100];
  const size_t length = strcspn(type, "[");
  snprintf(item, sizeof item, "%.*s", (int)length, type);
  if (type[length]) {
    OBValue* const one = value_of(item);
    return rt_value_of_array(rt, item, &one, 1);
  }
  if (!strcmp(type, "string") || !strcmp(type, "any")) return rt_value_of_string(rt, word);
  if (!strcmp(type, "blob")) return rt_value_of_blob(rt, word, strlen(word));
  static const char* const others[][2] = {{"character", "a"},
                                          {"boolean", "true"},
                                          {"date", "2024-02-29"},
                                          {"time", "10:15:00"},
                                          {"datetime", "2024-02-29 10:15:00"}};
  for (size_t i = 0; i < sizeof others / sizeof *others; ++i)
    if (!strcmp(type, others[i][0])) return rt_value_parse(rt, type, others[i][1]);
  const OBClass class = ob_global_reference(rt, type);
  if (!class) return rt_value_parse(rt, type, "1");
  size_t count = 0;
  const OBEnumValue* const values = ob_get_enum_info(rt, class, &count);
  if (values && count) return rt_value_parse(rt, type, values->name);
  OBValue* const object = object_of(class);
  return object ? object : rt_value_parse(rt, type, NULL);
}

static void mark(const char* class, const char* member, const char* rest) {
  char text[300];
  snprintf(text, sizeof text, "/call/%s.%s(%s)", class, member, rest);
  access(text, F_OK);
}

static void set_all(const char* class, OBValue* object) {
  size_t count = 0;
  const OBVariable* const fields = ob_get_obinst_field_info(rt, object, &count);
  for (size_t i = 0; i < count; ++i) {
    if (strcmp(fields[i].type, "string") || fields[i].flags & (OB_ARRAY | OB_CONSTANT | OB_READ_ONLY)) continue;
    mark(class, fields[i].name, "=");
    ob_set_variable_value(rt, &fields[i], rt_value_of_string(rt, word));
    if (!strcmp(fields[i].name, "dataobject")) /* without one most functions of grids have nothing to do */
      ob_set_variable_value(rt, &fields[i], rt_value_of_string(rt, "d_rows"));
  }
}

static void call_all(const char* class, OBValue* object) {
  size_t count = 0;
  const OBPrototype* const functions =
      ob_get_type_proto_names(rt, ob_global_reference(rt, class), OB_FUNCTIONS, 1, &count);
  for (size_t i = 0; i < count; ++i) {
    const OBPrototype* const f = &functions[i];
    OBValue* arguments[30] = {0};
    if (is_left_out(f->name)) continue;
    for (size_t k = 0; k < f->argument_count && k < 30; ++k)
      if (f->arguments[k].passing != OB_OPEN_LIST) arguments[k] = value_of(f->arguments[k].type);
    size_t given = f->argument_count;
    if (given && f->arguments[given - 1].passing == OB_OPEN_LIST) --given;
    mark(class, f->name, f->signature);
    rtRoutineExecByName(rt, object, f->name, arguments, given, 0);
  }
}

int main(int count, char** words) {
  const char* const library = words[1];
  OBValue* window = NULL;
  word = words[2];
  classes = words + 3;
  class_count = count - 3;
  if (class_count < 1 || class_count > most) return 2;
  FN_SetMessageBoxHandler(answer, NULL);
  rt = FN_PluginStart(
      &(FNPluginOptions){
          .runtime = {&library, 1, "plugin"}, .object_class = "w_all", .create_window = 1, .width = 900, .height = 900},
      &window);
  if (!rt) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  setenv("DISPLAY", "nowhere:9", 1); /* from now on there seems to be a desktop that could show something */
  for (int i = 0; i < class_count; ++i) {
    char name[100];
    snprintf(name, sizeof name, "c_%s", classes[i]);
    const OBVariable* const control = ob_named_field_info(rt, window, name);
    objects[i] = control                         ? ob_get_variable_value(rt, control)
                 : !strcmp(classes[i], "window") ? window
                                                 : rt_create_obinst(rt, classes[i]);
  }
  for (int i = 0; i < class_count; ++i)
    if (objects[i]) set_all(classes[i], objects[i]);
  for (int i = 0; i < class_count; ++i)
    if (objects[i] || !strcmp(classes[i], "systemfunctions")) call_all(classes[i], objects[i]);
  access("/call/", F_OK); /* whatever follows is none of theirs */
  return !FN_PluginStop(rt);
}
