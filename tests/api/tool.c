/* A development tool: it asks about classes, edits and compiles sources, and builds a program. */
#include <kx/build.h>
#include <kx/classes.h>
#include <kx/values.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "check.h"

static const OBSource sources[] = {
    {"app.kxl", "demo.sra",
     "global type demo from application\nend type\nglobal variables\n n_child g_child\nend variables\n"
     "event close\n g_child = create n_child\n message.longparm = g_child.size('ab') + g_child.size(1)\nend event\n"},
    {"app.kxl", "n_base.sru",
     "global type n_base from nonvisualobject\n private long hidden\n event type long full (ref string s[])\nend type\n"
     "external prototypes\nfunction int getpid () library 'libc.so.6'\nend prototypes\n"
     "function long size (string s) throws exception\n return len(s)\nend function\n"
     "function long size (long n)\n return 10\nend function\n"},
    {"app.kxl", "n_child.sru",
     "global type n_child from n_base\n string name = 'child'\nend type\nshared variables\n long made\nend variables\n"
     "type n_inner from nonvisualobject within n_child\nend type\n"}};

static const char* const library = "app.kxl";
static FNRuntime* tool;

static OBClass type(const char* name) { return ob_global_reference(tool, name); }
static const char* name_of(OBClass handle) {
  return handle ? ((const OBClassInfo*)kept(rtGetClassDescrip(tool, handle)))->name : "";
}

static void classes(void) {
  size_t count = 0, all = 0;
  const OBClassInfo* child = kept(rtGetClassDescrip(tool, type("N_Child")));
  note("%s %s %s %s", child->library, child->source, name_of(child->ancestor), name_of(child->system_class));
  const OBPrototype* p = kept(ob_get_type_proto_names(tool, type("n_base"), OB_FUNCTIONS, 0, &count));
  for (size_t i = 0; i < count; ++i)
    note("%s %s(%s)%s%s", p[i].return_type, p[i].name, p[i].argument_count ? p[i].arguments->type : "", p[i].library,
         p[i].exception_count ? name_of(*p[i].exceptions) : "");
  p = kept(ob_lookup_routine_by_name(tool, type("n_child"), "full", OB_EVENTS, &count));
  note("%s %d %s %d", name_of(p->owner), p->arguments->passing, p->arguments->bounds, p->has_script);
  SAME(notes(), "app.kxl n_child.sru n_base nonvisualobject; integer getpid()libc.so.6; long size(string)exception; "
                "long size(long); n_base 1 [] 0");
  kept(ob_get_function_vtable_ids(tool, type("n_base"), 0, 0, &count));
  kept(ob_get_function_vtable_ids(tool, type("n_base"), 1, 0, &all));
  CHECK(count == 2 && all == 3);
  FAILS(ob_find_method_by_signature(tool, type("n_base"), "size", NULL) != -1, "overloaded");
  FAILS(rtGetClassDescrip(tool, 0x9234FFF0), "no such class");
  FAILS(ob_get_proto_info(tool, type("n_base"), 9999), "nothing in that slot");
  FAILS(ob_get_objnames_of_class(tool, 7, NULL, &count), "no such kind");
  SAME(name_of(ob_find_common_ancestor(tool, type("n_child"), type("n_child"))), "n_base");
  SAME(name_of(ob_find_common_ancestor(tool, type("n_child"), type("demo"))), "fluxobject");
  CHECK(kept(ob_get_orphaned_classes(tool, type("n_child"), &count)) && count == 0);
  const uint16_t* events = kept(ob_get_event_vtable_ids(tool, type("n_base"), 0, &count));
  CHECK(count && kept(ob_get_proto_info(tool, type("n_base"), *events)));
  const char* const* known = kept(FN_SysEvtNameSorted(&count));
  for (size_t i = 0; i < count; ++i)
    if (!strncmp(known[i], "kxm_custom0", 11)) note("%s", known[i] + 10);
  SAME(notes(), "01; 02; 03; 04; 05; 06; 07; 08; 09");
}

static void symbols(void) {
  static const struct {
    const char *type, *name;
    int flags;
  } cases[] = {{"n_child", "made", 0},   {"n_child", "made", OB_FIELDS_ONLY},   {"n_child", "g_child", 0},
               {"n_child", "hidden", 0}, {"n_child", "name", OB_FROM_ANCESTOR}, {"n_child`n_inner", "name", 0}};
  for (size_t i = 0; i < COUNT(cases); ++i) {
    OBSymbol s = {0};
    ob_symbol_search(tool, type(cases[i].type), cases[i].name, cases[i].flags, &s);
    note("%d%s%s%s", s.scope, name_of(s.owner), s.is_private ? " private" : "", s.is_object ? " object" : "");
  }
  SAME(notes(), "2; 0; 1 object; 3n_base private; 0; 4n_child");
}

#define TYPE(fields) "global type t from nonvisualobject\n" fields "end type\n"

static void fields_in_a_text(void) {
  static const char* const cases[][3] = {/* the source; with `a` renamed; with it deleted */
                                         {TYPE(" long a\n long c\n"), TYPE(" long z\n long c\n"), TYPE(" long c\n")},
                                         {TYPE("private: decimal(2) A[2, 3], b\n"),
                                          TYPE("private: decimal(2) z[2, 3], b\n"), TYPE("private: decimal(2) b\n")},
                                         {TYPE(" a b = 'a, a', &\n a = {1, 2} // a\n"),
                                          TYPE(" a b = 'a, a', &\n z = {1, 2} // a\n"), TYPE(" a b = 'a, a' // a\n")}};
  for (size_t i = 0; i < COUNT(cases); ++i) {
    SAME(kept(ob_type_field_rename(cases[i][0], "t", "a", "z")), cases[i][1]);
    SAME(kept(ob_type_field_delete(cases[i][0], "t", "a")), cases[i][2]);
  }
  FAILS(ob_type_field_delete(TYPE(" a = 1\n event a (long a)\n"), "t", "a"), "no field");
}

/* An event with its declaration, put into a source that is then compiled. */
static void pieces(void) {
  size_t count = 0;
  const char* source = kept(ob_read_source_entry(library, "n_child.sru"));
  const OBBlock* blocks = kept(ob_scan_source_blocks(source, &count));
  for (size_t i = 0; i < count; ++i) note("%d %s", blocks[i].kind, blocks[i].name);
  SAME(notes(), "3 n_child; 1 shared; 3 n_inner");
  const OBBlock event = {OB_SCRIPT, "n_child", "made", 1, 0, "event made ()\n made++\nend event\n", 0, 0};
  CHECK(ob_compile_sources(tool, &(OBSource){library, "n_child.sru", kept(ob_store_source(source, &event))}, 1));
  FAILS(ob_store_source(source, &(OBBlock){OB_SCRIPT, "n_nobody", "made", .text = event.text}), "n_nobody");
  const OBPrototype* made = kept(ob_lookup_routine_by_name(tool, type("n_child"), "made", OB_EVENTS, &count));
  CHECK(count == 1 && obUpdateSrcLastEdit(tool, type("n_child"), made->slot));
  CHECK(ob_get_curr_routine(tool, type("n_child")) == made->slot && ob_get_curr_function(tool, type("n_base")) >= 0);
  CHECK(ob_compile_sources(tool, &(OBSource){library, "n_child.sru", source}, 1));
}

/* Whatever means the class follows, also in another library; what only looks like it stays. */
static void renaming(void) {
  static const char* const user =
      "// n_child\nglobal type n_user from n_child\nend type\nfunction long n_children (n_child o)\n"
      " string n = 'n_child'\n nonvisualobject made\n made = create using 'n_child'\n"
      " if false then select n_child into :n from n_child where n_child = :n;\n"
      " return len(n + made.classname()) + o.size(1)\nend function\n";
  static const char* const changed =
      "// n_child\nglobal type n_user from n_kid\nend type\nfunction long n_children (n_kid o)\n"
      " string n = 'n_child'\n nonvisualobject made\n made = create using 'n_kid'\n"
      " if false then select n_child into :n from n_child where n_child = :n;\n"
      " return len(n + made.classname()) + o.size(1)\nend function\n";
  const char* const both[] = {library, "other.kxl", "later.kxl"}; /* the last one isn't there yet */
  CHECK(FN_RuntimeDestroy(tool) && (tool = ob_mgr_init(both, 3)));
  CHECK(ob_compile_sources(tool, &(OBSource){both[1], "n_user.sru", user}, 1));
  FAILS(ob_rename_group(tool, type("n_child"), "g_child"), "in use");
  FAILS(ob_rename_group(tool, type("n_child"), "n_base"), "in use");
  FAILS(ob_rename_group(tool, type("n_child"), "end"), "valid name");
  CHECK(ob_rename_group(tool, type("n_child"), "n_kid"));
  SAME(kept(ob_read_source_entry(both[1], "n_user.sru")), changed);
  SAME(name_of(((const OBClassInfo*)kept(rtGetClassDescrip(tool, type("n_user"))))->ancestor), "n_kid");
  FAILS(type("n_child"), "no class");
  FNRuntime* run = FN_RuntimeCreate(&(FNOptions){both, 2, "demo", 0});
  int32_t status = 0;
  CHECK(FN_RunApplication(run, "demo", NULL, &status) && status == 12);
  CHECK(FN_RuntimeDestroy(run));
  CHECK(ob_rename_group(tool, type("n_kid"), "n_child"));
  CHECK(ob_compile_sources(
      tool, &(OBSource){both[1], "e_side.srs", "global type e_side from enumerated\n left\nend type\n"}, 1));
  CHECK(ob_rename_group(tool, type("e_side"), "e_edge"));
  SAME(kept(ob_read_source_entry(both[1], "e_edge.srs")), "global type e_edge from enumerated\n left\nend type\n");
  SAME(kept(ob_read_source_entry(both[1], "n_user.sru")), user);
  CHECK(access(both[2], F_OK) && ob_move_group_with_name(tool, "n_user.sru", both[1], both[2]));
  SAME(kept(ob_read_source_entry(both[2], "n_user.sru")), user);
  CHECK(FN_RuntimeDestroy(tool) && (tool = ob_mgr_init(&library, 1)));
}

static void editing(void) {
  size_t count = 0;
  const uint16_t slot = (uint16_t)ob_find_method_by_signature(tool, type("n_base"), "size", "LL");
  const char* before = kept(ob_read_source_entry(library, "n_child.sru"));
  SAME(((const OBBlock*)kept(ob_get_routine_src(tool, type("n_base"), slot)))->text,
       "function long size (long n)\n return 10\nend function\n");
  FAILS(ob_store_routine_src(tool, type("n_child"), slot, "function long size (long n)\n return m\nend function"),
        "n_child.sru:5: ");
  const OBCompileError* errors = kept(ob_get_compile_errors(tool, &count));
  CHECK(count == 1 && errors->line == 5);
  SAME(kept(ob_read_source_entry(library, "n_child.sru")), before);
  CHECK(ob_store_routine_src(tool, type("n_child"), slot, "function long size (long n)\n return 40\nend function"));
  CHECK(FN_RuntimeDestroy(tool) && (tool = ob_mgr_init(&library, 1)));
  CHECK(ob_get_curr_routine(tool, type("n_child")) == slot && ob_get_curr_routine(tool, type("n_base")) == -1);
  CHECK(kept(ob_build_ordered_compile_list(tool, 0, &count)) && count == 0);

  /* An inner class that is only inherited is declared with its first script. */
  CHECK(ob_compile_sources(
      tool,
      &(OBSource){library, "n_heir.sru", "global type n_heir from n_child\nend type\nevent destructor\nend event\n"},
      1));
  const OBClass inner = type("n_heir`n_inner");
  const uint16_t last =
      ((const OBPrototype*)kept(ob_lookup_routine_by_name(tool, inner, "destructor", 1, &count)))->slot;
  FAILS(ob_store_routine_src(tool, inner, last, "event constructor\nend event\n"), "isn't a script of 'destructor'");
  CHECK(ob_store_routine_src(tool, inner, last, "event destructor\n halt\nend event\n"));
  SAME(kept(ob_read_source_entry(library, "n_heir.sru")),
       "global type n_heir from n_child\nend type\nevent destructor\nend event\n"
       "type n_inner from n_child`n_inner within n_heir\nend type\nevent destructor\n halt\nend event\n");
  CHECK(ob_store_routine_src(tool, inner, last, "\n")); /* what an editor may have left */
  CHECK(ob_delete_group_with_name(tool, library, "n_heir", OB_USER_OBJECT));

  FAILS(ob_copy_group(tool, type("n_child"), "demo x", library), "valid name");
  CHECK(ob_copy_group(tool, type("n_child"), "n_copy", library));
  FAILS(ob_rename_group(tool, type("n_copy"), "n_child"), "already");
  CHECK(ob_rename_group(tool, type("n_copy"), "n_other"));
  const char* const* names = kept(ob_get_objnames_of_class(tool, OB_USER_OBJECT, NULL, &count));
  for (size_t i = 0; i < count; ++i) note("%s", names[i]);
  SAME(notes(), "n_base; n_child; n_other");
  CHECK(ob_delete_group_with_name(tool, library, "n_other", OB_USER_OBJECT));
  FAILS(type("n_other"), "no class");
}

static void attached_texts(void) {
  const OBClass base = type("n_base");
  const uint16_t slot = (uint16_t)ob_find_method_by_signature(tool, base, "size", "LS");
  const OBPropertyOwner owners[] = {
      {base}, {base, OB_OF_FIELD, "hidden"}, {base, OB_OF_ROUTINE, NULL, slot}, {base, OB_OF_ARGUMENT, NULL, slot, 0}};
  for (size_t i = 0; i < COUNT(owners); ++i) CHECK(ob_add_property(tool, &owners[i], "help", i ? "member" : "class"));
  CHECK(ob_add_property(tool, &(OBPropertyOwner){type("n_child")}, "help", "child"));
  FAILS(ob_add_property(tool, &(OBPropertyOwner){base, OB_OF_FIELD, "size"}, "help", ""), "no field 'size'");
  FAILS(ob_add_property(tool, &(OBPropertyOwner){base, OB_OF_ARGUMENT, NULL, slot, 1}, "help", ""), "no such argument");
  FAILS(ob_add_property(tool, &(OBPropertyOwner){type("window")}, "help", ""), "built-in");
  CHECK(FN_RuntimeDestroy(tool) && (tool = ob_mgr_init(&library, 1)));
  size_t count = 0;
  for (size_t i = 0; i < COUNT(owners); ++i) {
    OBPropertyOwner owner = owners[i];
    owner.type = type(i == 1 ? "n_base" : "n_child");
    const OBProperty* p = kept(ob_get_property_set(tool, &owner, &count));
    for (size_t k = 0; k < count; ++k) note("%s %s", p[k].name, p[k].value);
  }
  SAME(notes(), "help class; help child; help member; help member; help member");
}

static int cancel(const char* entry, const char* from, void* context) {
  (void)entry, (void)from, (void)context;
  FAILS(ob_delete_group_with_name(tool, library, "n_base", OB_USER_OBJECT), "busy");
  return 0;
}

static void building(void) {
  const OBReport* report = kept(ob_create_appl_report(tool, "demo"));
  for (; report; report = report->child_count ? report->children : NULL) note("%s", report->name);
  SAME(notes(), "demo; n_child; n_base");
  CHECK(!ob_create_executable(tool, &(OBBuildRequest){"demo", "demo", .progress = cancel}) && access("demo", F_OK));
  FAILS(ob_create_executable(tool, &(OBBuildRequest){.output = "nowhere/demo"}), "");
  CHECK(ob_create_executable(tool, &(OBBuildRequest){.output = "demo", .application = "demo"}));
  const int status = system("./demo");
  CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 42);
  CHECK(FN_RunExecutable("./demo", NULL) == 42);
  size_t count = 0;
  CHECK(kept(ob_get_build_messages(tool, &count)) && count == 0);
  CHECK(ob_create_library(tool, &(OBBuildRequest){.output = "app.kxd"}, library));
  const OBInput separate = {library, OB_SEPARATE};
  const char* const file = "nowhere.txt";
  CHECK(ob_create_consolidated_library(tool, &(OBBuildRequest){0}, &separate, 1, NULL, 0));
  FAILS(ob_create_consolidated_library(tool, &(OBBuildRequest){0}, &separate, 1, &file, 1), "needs an output");
  FAILS(ob_create_consolidated_library(tool, &(OBBuildRequest){"all.kxd"}, &separate, 1, &file, 1),
        "nowhere.txt can't");
  FAILS(ob_read_source_entry("app.kxd", "demo.sra"), "no source");
}

int main(void) {
  begin(sources, COUNT(sources));
  tool = ob_mgr_init(&library, 1);
  classes();
  symbols();
  fields_in_a_text();
  pieces();
  renaming();
  editing();
  attached_texts();
  building();
  CHECK(FN_RuntimeDestroy(tool));
  return end();
}
