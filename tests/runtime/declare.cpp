// Declaring classes: slots, fields, overloads, inheritance over several groups, and the same after writing and reading.
#include "runtime/classes/declare.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/values/values.h"

using namespace kx;

// Builds class groups in memory and checks what the declaring functions make of them: slots,
// instance images, overload choice, access, events, enumerations and session variables. The
// fixture Declaring owns a session and its groups and starts with a small set of built-in classes;
// Inheriting adds a chain of three windows, each in a group of its own. Ancestors have to be
// declared and processed before their descendants, because slots and fields carry on from them.
// When a fixture ends, its groups are emptied and the session must hold no more values, so tests
// have to free the nodes they make.
std::vector<uint8_t> demo_application();  // groups.cpp

namespace {

// A session whose groups are made here, beginning with the built-in classes that others descend from.
class Declaring : public testing::Test {
 protected:
  Declaring() { declare_built_in(); }
  ~Declaring() override {
    // The slots are emptied first, since the groups hold values of this session in their images
    // and variables. Whatever is still counted afterwards was left over by the test itself.
    for (size_t id = 0; id < s->group_table.size(); ++id) empty_group_slot(s, uint16_t(id));
    EXPECT_EQ(s->lvalue_subpool->stats().blocks, 0u) << "leaked values";
  }

  // The id is the index that the group is about to get in the session's table, so it is read
  // before the table grows: with three groups present the new one is 3. The table only points at
  // the group; groups_ owns it, and through the unique_ptr its address stays the same when more
  // are added.
  OB_GROUP_DATA& new_group(std::u16string_view name) {
    OB_GROUP_DATA& group = *groups_.emplace_back(std::make_unique<OB_GROUP_DATA>());
    group.name = add_text(group.constants, name);
    group.id = uint16_t(s->group_table.size());
    s->group_table.emplace_back().data = &group;
    return group;
  }
  // The group as another session gets it: written, read and completed.
  OB_GROUP_DATA& reload(OB_GROUP_DATA& group) {
    // The fresh group takes over id and table entry of the old one, so handles in other groups
    // that name this id now lead to it. The old group stays in groups_ until the fixture ends, so
    // references to it that a test still has do not dangle. Vtables and images are then made anew
    // for the classes that were read.
    GroupResult result = ob_group_read(ob_group_write(group), SessionMode::deployed);
    EXPECT_EQ(result.code, group_read);
    OB_GROUP_DATA& fresh = *groups_.emplace_back(std::move(result.group));
    fresh.id = group.id;
    s->group_table[group.id].data = &fresh;
    for (const auto& type : fresh.types.classes) {
      if (type->descriptor.kind() != OB_TYPE_DESCRIPT::a_class) continue;
      EXPECT_TRUE(ob_build_class_vtab(s, fresh, *type));
      load_instance_image(s, fresh, *type);
    }
    return fresh;
  }

  // The name is resolved from the view of the given group. The same name can therefore give
  // different classes: tab_1 asked of main and of last are two classes, one the parent of the
  // other.
  ClassPlace place(OB_GROUP_DATA& group, std::u16string_view name) {
    return class_place(s, &group, ob_type_reference(group, name));
  }
  // An empty ancestor or enclosing name becomes no_class. An ancestor from another group must have
  // been made known with mention before, or the lookup by name has nothing to find.
  ClassPlace declare(OB_GROUP_DATA& group, std::u16string_view name, std::u16string_view ancestor,
                     std::u16string_view enclosing = {}) {
    const uint16_t above = ancestor.empty() ? no_class : ob_get_local_class(s, group, ancestor, GlobalSymbol::ancestor);
    const uint16_t around = enclosing.empty() ? no_class : ob_type_reference(group, enclosing);
    return class_place(s, &group, ob_class_declare(s, group, name, above, around));
  }
  // What a library list would find: classes of other groups that this one may name.
  void mention(OB_GROUP_DATA& group, const ClassPlace& type) {
    EXPECT_NE(ob_add_external_class_ref(s, group, type.name(), type.handle(), GlobalSymbol::ancestor), no_class);
  }
  // Prototypes are processed before the image of the same class is built. The loop goes by index
  // and asks for the size each time, because a growing vector would invalidate iterators and
  // classes added at the end have to be completed too.
  void complete(OB_GROUP_DATA& group) {
    for (size_t i = 0; i < group.types.classes.size(); ++i) {  // images can declare more
      const ClassPlace type{&group, group.types.classes[i].get()};
      if (!type.is_object()) continue;
      EXPECT_TRUE(ob_type_process_protos(s, type));
      EXPECT_TRUE(ob_build_instance_image(s, group, type.id()));
    }
  }
  // With a script.
  uint16_t function(const ClassPlace& type, std::u16string_view name, uint16_t result,
                    std::vector<ParameterDeclaration> parameters = {}, uint8_t access = access_public) {
    // The result is the index of the prototype in its class, not its slot. Slots are settled later
    // by ob_type_process_protos, so tests look up prototypes[index].slot after that.
    const uint16_t p = ob_type_proto_decl(
        s, type, {.name = name, .return_type = result, .parameters = std::move(parameters), .access = access});
    EXPECT_NE(ob_rout_declare(type, p), nullptr);
    return p;
  }
  // An empty list is passed on as parameters not given, which is different from an event declared
  // to have none. That way ue_done of w_main, declared without parameters, still replaces
  // ue_done(long) of w_base. Without a script only the prototype exists.
  uint16_t event(const ClassPlace& type, std::u16string_view name, std::vector<ParameterDeclaration> parameters = {},
                 bool script = true) {
    const bool given = !parameters.empty();
    const uint16_t p = ob_new_event(s, type, {.name = name, .parameters = std::move(parameters)}, {}, given);
    if (script) ob_rout_declare(type, p);
    return p;
  }
  // Gives "class.function" for the class whose routine a slot runs, which may be an ancestor of
  // the type asked about, or an empty string if there is none.
  std::string slot_text(const ClassPlace& type, uint16_t slot) {
    const PrototypePlace p = ob_type_vtable_module_srch(s, type, slot);
    return p ? to_utf8(p.owner.name()) + "." + to_utf8(prototype_name(*p.owner.group, *p.prototype)) : "";
  }

  ObThis* const s = &session_;
  OB_GROUP_DATA* built_in = nullptr;

 private:
  // The root has two events and the functions native2 to native18, together 19 entries for slots 0
  // to 18. The first function or event that a test declares below it thus gets slot 19, a number
  // that slots() and the event test rely on. The root is processed before the others descend from
  // it.
  void declare_built_in() {
    built_in = s->typedef_group = &new_group(u"_typedef");
    const ClassPlace root = declare(*built_in, u"fluxobject", u"");
    event(root, u"create", {}, false);
    event(root, u"destroy", {}, false);
    for (int i = 2; i < 19; ++i) function(root, to_utf16("native" + std::to_string(i)), type_long);
    ob_type_process_protos(s, root);
    for (std::u16string_view name :
         {u"function_object", u"structure", u"nonvisualobject", u"graphicobject", u"windowobject", u"dragobject",
          u"drawobject", u"grdispattr", u"userobject", u"application"})
      declare(*built_in, name, u"fluxobject");
    place(*built_in, u"structure").entry->descriptor.flags |= 0x100;
    complete(*built_in);
  }

  // Members are destroyed in reverse order, so the session goes first while the groups that its
  // table points at still exist.
  std::vector<std::unique_ptr<OB_GROUP_DATA>> groups_;
  ObThis session_;
};

// An application known byte by byte, declared anew below the real built-in classes.
TEST(DeclaringApplications, MakesTheGroupThatIsStored) {
  // This test uses a session of its own with the real typedef group, not the small one of the
  // fixture, as the stored application descends from the real class.
  ObThis session;
  ObThis* const s = &session;
  ASSERT_TRUE(ob_set_liblist(s, {}) && ob_open_typedef_group(s));
  OB_GROUP_DATA& group = *ob_new_group(s, u"demo.kxd", u"demo.apl");
  const uint16_t application = ob_get_local_class(s, group, u"application");
  const ClassPlace demo = class_place(s, &group, ob_class_declare(s, group, u"demo", application));
  ASSERT_TRUE(demo);
  ob_add_glbsym_class(group, u"demo", GlobalSymbol::declared, no_group, demo.id(), application);
  ob_global_var_declare(s, group, {.name = u"gl_result", .type = type_long});
  ob_rout_declare(demo, ob_new_event(s, demo, {.name = u"open", .parameters = {{.type = type_string}}}, {}, true));
  ob_rout_declare(demo, ob_type_proto_decl(s, demo,
                                           {.name = u"of_add",
                                            .return_type = type_long,
                                            .parameters = {{.type = type_long}, {.type = type_long}},
                                            .local = false}));
  // The image exists only after this step, so single fields of it can be changed no earlier.
  ASSERT_TRUE(ob_type_process_protos(s, demo) && ob_build_instance_image(s, group, demo.id()));

  // The stored one has these two switched off.
  for (const uint16_t field : {kx::ids::application::toolbartips, kx::ids::application::toolbarusercontrol})
    demo.entry->image[field].u = 0;

  const GroupResult known = ob_group_read(demo_application(), SessionMode::deployed);
  ASSERT_TRUE(known.group);
  // Id and entry name are taken over from the group made here, so that the dumps cannot differ in
  // them and the comparison is about what was declared.
  known.group->id = group.id;
  known.group->entry_name = group.entry_name;
  EXPECT_EQ(dump_group(group, DumpLevel::classes, s->typedef_group),
            dump_group(*known.group, DumpLevel::classes, s->typedef_group));
}

// ---- A window, its descendant in another file, and a descendant of that

class Inheriting : public Declaring {
 protected:
  // The order is fixed: w_main looks up w_base, and w_last looks up w_main, while they are being
  // declared. The last window adds nothing new and only gives ue_done another script.
  Inheriting() {
    declare_base();
    declare_main();
    last = &new_group(u"w_last");
    mention(*last, place(*main, u"w_main"));
    const ClassPlace w_last = declare(*last, u"w_last", u"w_main");
    event(w_last, u"ue_done");
    ob_type_process_protos(s, w_last);
    ob_build_instance_image(s, *last, w_last.id());
  }

  void declare_base() {
    base = &new_group(u"w_base");
    const ClassPlace w_base = declare(*base, u"w_base", u"userobject");
    const ClassPlace point = declare(*base, u"s_point", u"structure");
    ob_type_field_decl(s, point, {.name = u"x", .type = type_long});
    // The classes are nested two deep, page_1 in tab_1 in w_base. In the expected field list tab_1
    // comes first, ahead of the declared fields, while page_1 is missing there because it belongs
    // to tab_1.
    const ClassPlace tab = declare(*base, u"tab_1", u"userobject", u"w_base");
    const ClassPlace page = declare(*base, u"page_1", u"userobject", u"tab_1");
    EXPECT_TRUE(tab && page);
    // A value without a type means that the field gets no initial value. The index returned is the
    // position among the declared fields, which is not the slot in the image.
    const auto field = [&](const FieldDeclaration& d, const OBDATA& value = {}) {
      const uint16_t index = ob_type_field_decl(s, w_base, d);
      EXPECT_NE(index, 0xFFFF) << to_utf8(d.name);
      EXPECT_TRUE(!value.type || ob_set_field_init_value(w_base, index, value));
      return index;
    };
    OBDATA name = node_string(s, u"base"), list = array(type_string, {u"a", u"b"});
    field({.name = u"il_count", .type = type_long, .access = access_private}, node_long(5));
    field({.name = u"is_name", .type = type_string, .access = access_protected}, name);
    // Constants take no slot in the image, so the expected list goes from is_name straight to
    // is_list.
    field({.name = u"most", .type = type_long, .constant = true}, node_long(7));
    const FieldFunction functions[] = {{u"of_size", 0, FieldFunction::get}, {u"of_set_size", 1, FieldFunction::set}};
    // The field is reached through a pair of functions and has no slot either; its slot reads
    // 0xFFFF in the test of access.
    ob_field_decl_indattr_funcs(w_base, field({.name = u"size", .type = type_string}), functions);
    field({.name = u"is_list", .type = type_string, .bounds = ArrayBounds()}, list);
    // The bounds 0 to 2 and 1 to 2 make 3 times 2 items, hence "6[fixed]" in the expected list.
    // The default bounds of is_list above mean an array without a limit.
    field({.name = u"il_grid", .type = type_long, .bounds = ArrayBounds{false, 0, {{0, 2}, {1, 2}}}});
    field({.name = u"idc_rate", .type = type_decimal, .places = 2});
    field({.name = u"ib_key", .type = type_blob, .length = 16});
    field({.name = u"ip_at", .type = point.id()});
    field({.name = u"ip_path", .type = point.id(), .bounds = ArrayBounds{false, 0, {{1, 2}}}});
    // Setting an initial value leaves the node with the caller, so both are freed here. Otherwise
    // the check at the end of the fixture would count them.
    ot_free_out_node(s, name);
    ot_free_out_node(s, list);
    // Two functions of one name with different parameters take two slots, 19 and 20. Then of_move
    // gets 21 and ue_done 22.
    function(w_base, u"of_go", type_long, {{u"count", type_long}});
    function(w_base, u"of_go", type_long, {{u"name", type_string}});
    function(w_base, u"of_move", type_void, {{u"to", point.id(), Parameter::by_reference}, {u"tab", tab.id()}});
    event(w_base, u"ue_done", {{u"how", type_long}});
    complete(*base);
  }

  void declare_main() {
    main = &new_group(u"w_main");
    mention(*main, place(*base, u"w_base"));
    const ClassPlace w_main = declare(*main, u"w_main", u"w_base");
    // This gives w_main its own entry for the inherited field, so the new initial value leaves
    // 'base' in w_base alone. The field keeps its place in the list, and w_last inherits 'main'.
    const uint16_t again = redeclared_field(s, w_main, u"is_name");
    OBDATA name = node_string(s, u"main");
    EXPECT_TRUE(ob_set_field_init_value(w_main, again, name));
    ot_free_out_node(s, name);
    ob_type_field_decl(s, w_main, {.name = u"id_own", .type = type_double});
    // Type ids hold only within their group, so the structure of w_base needs an id in this group
    // before a parameter can have it as its type.
    const uint16_t point = ob_get_local_class(s, *main, place(*base, u"s_point"));
    const uint16_t tab = ob_type_reference(*main, u"tab_1");
    // Parameter names do not matter for replacing: of_go(total) takes slot 19 from of_go(count),
    // as both have one long. The version with a double matches nothing inherited and gets a new
    // slot, 23, after the 19 to 22 of w_base. The version with a string stays that of w_base.
    function(w_main, u"of_go", type_long, {{u"total", type_long}});
    function(w_main, u"of_go", type_long, {{u"part", type_double}});
    function(w_main, u"of_move", type_void, {{u"to", point, Parameter::by_reference}, {u"tab", tab}});
    event(w_main, u"ue_done");
    complete(*main);
  }

  // Makes an unbounded array filled with strings, whatever type is passed. The caller has to free
  // the node that it gets.
  OBDATA array(uint16_t type, std::vector<std::u16string_view> items) {
    ScriptArray* a = ot_array_create_unbounded(s, class_handle(no_group, type), 0, uint32_t(items.size()));
    for (uint32_t i = 0; i < items.size(); ++i) *a->at(i) = node_string(s, items[i]);
    return node_array(a, type);
  }

  // "is_name string main", with the class that a type is in its group
  std::vector<std::string> fields(const ClassPlace& type) {
    std::vector<std::string> lines;
    // The values come from the image of the class, not from an object. A field whose type is a
    // class is described by the class and its group; for other types there is no class to find,
    // and the value is written instead.
    for (const FieldInfo& f : fields_with_slots(s, type)) {
      const OBDATA& n = type.entry->image.at(f.slot);
      const ClassPlace c = class_place(s, class_handle(n.group, n.type));
      std::string line = to_utf8(f.name) + " " + to_utf8(c ? c.name() : ot_get_class_name(s, n.type));
      if (c) line += " of " + to_utf8(c.group->group_name()) + (n.flags & flag_autoinstantiate ? ", made with it" : "");
      else line += " " + value(n);
      lines.push_back(line);
    }
    return lines;
  }
  // Strings are in quotes, and arrays give their count, the items if these are strings, and then
  // the kind of bounds. A decimal is followed by its number of places, so "0.2" means zero with
  // two places. A blob of fixed length holds just that length in the image.
  std::string value(const OBDATA& n) {
    if (n.is_array()) {
      std::string text = std::to_string(n.array->count);
      for (uint32_t i = 0; i < n.array->count && n.type == type_string; ++i) text += "," + value(*n.array->at(i));
      return text + (n.array->unbounded ? "[]" : "[fixed]");
    }
    if (n.type == type_string) return "'" + to_utf8(text_of(n)) + "'";
    if (n.type == type_blob) return std::to_string(n.u) + (n.style() == style_long ? " bytes" : "");
    return std::to_string(ot_get_longlong_value(n)) + (n.type == type_decimal ? "." + std::to_string(n.places()) : "");
  }
  std::vector<std::string> slots(const ClassPlace& type) {
    std::vector<std::string> lines;
    // Slots below 19 belong to the root and are the same for all classes here, so they are left
    // out.
    for (uint16_t slot = 19; slot < type.entry->vtable.size(); ++slot) lines.push_back(slot_text(type, slot));
    return lines;
  }

  OB_GROUP_DATA *base, *main, *last;
};

// The same expectations are checked before and after the groups are written and read. In the lists
// the position is the slot less 19: w_last changes only the fourth entry, slot 22, and has the
// others from w_main or w_base.
TEST_F(Inheriting, KeepsSlotsAndFieldsOfAncestors) {
  const auto check = [&] {
    EXPECT_EQ(slots(place(*base, u"w_base")),
              (std::vector<std::string>{"w_base.of_go", "w_base.of_go", "w_base.of_move", "w_base.ue_done"}));
    EXPECT_EQ(
        slots(place(*main, u"w_main")),
        (std::vector<std::string>{"w_main.of_go", "w_base.of_go", "w_main.of_move", "w_main.ue_done", "w_main.of_go"}));
    EXPECT_EQ(
        slots(place(*last, u"w_last")),
        (std::vector<std::string>{"w_main.of_go", "w_base.of_go", "w_main.of_move", "w_last.ue_done", "w_main.of_go"}));
    EXPECT_EQ(fields(place(*last, u"w_last")),
              (std::vector<std::string>{"tab_1 tab_1 of w_last", "il_count long 5", "is_name string 'main'",
                                        "is_list string 2,'a','b'[]", "il_grid long 6[fixed]", "idc_rate decimal 0.2",
                                        "ib_key blob 16 bytes", "ip_at s_point of w_base, made with it",
                                        "ip_path s_point of w_base, made with it", "id_own double 0"}));
    // Every file has its own version of the objects within.
    EXPECT_EQ(ob_get_within_class(s, place(*last, u"page_1")), place(*last, u"tab_1"));
    EXPECT_EQ(ob_get_primary_class(s, place(*last, u"page_1")), place(*last, u"w_last"));
    EXPECT_EQ(ob_get_parent_class(s, place(*last, u"tab_1")), place(*main, u"tab_1"));
    EXPECT_TRUE(ob_is_class_inherited(s, place(*last, u"tab_1")));
  };
  check();
  // Ancestors are reloaded first, because completing a descendant looks up its ancestor through
  // the session's table and should find the new group there.
  base = &reload(*base);
  main = &reload(*main);
  last = &reload(*last);
  check();
}

// ---- Which function a call means

struct Call {
  std::u16string_view name;
  std::vector<CallArgument> arguments;
  const char* chosen;  // the parameters of the function found, or why there is none
};

// Declares sets of overloads in one class and compares which of them a call finds. Expected texts
// are either the parameters of the chosen signature or the number of the CallMatch that tells why
// nothing was chosen.
TEST_F(Inheriting, ChoosesAmongFunctionsOfOneName) {
  OB_GROUP_DATA& group = new_group(u"n_calls");
  mention(group, place(*base, u"w_base"));
  mention(group, place(*main, u"w_main"));
  const ClassPlace type = declare(group, u"n_calls", u"nonvisualobject");
  // These are the ids that the two windows have in n_calls, and they can be used only for
  // declarations in this group.
  const uint16_t w_base = ob_type_reference(group, u"w_base"), w_main = ob_type_reference(group, u"w_main");
  const auto add = [&](std::u16string_view name, std::vector<std::pair<uint16_t, Parameter::Mode>> parameters) {
    std::vector<ParameterDeclaration> declared;
    for (const auto& [id, mode] : parameters) declared.push_back({.type = id, .mode = mode});
    function(type, name, type_void, declared);
  };
  constexpr auto value = Parameter::by_value, ref = Parameter::by_reference, list = Parameter::open_list;
  add(u"one", {{type_long, value}});
  add(u"one", {{type_double, value}});
  add(u"two", {{type_integer, value}, {type_string, value}});
  add(u"two", {{type_long, value}, {type_character, value}});
  add(u"mix", {{type_long, value}, {type_string, value}});
  add(u"mix", {{type_integer, value}, {type_character, value}});
  add(u"tie", {{type_string, value}, {type_any, value}});
  add(u"tie", {{type_string, value}, {type_long, value}});
  add(u"open", {{type_string, value}, {type_any, list}});
  add(u"open", {{type_string, value}, {type_long, value}});
  add(u"place", {{type_long, ref}});
  add(u"object", {{w_base, value}});
  add(u"object", {{w_main, value}});
  add(u"objectref", {{w_main, ref}});
  add(u"grid", {{type_long, ref}});
  // The helper add has no way to give bounds, so the version of grid for an array is declared
  // directly. Its bounds 1 to 3 mean three items.
  function(type, u"grid", type_void, {{.type = type_long, .mode = ref, .bounds = ArrayBounds{false, 0, {{1, 3}}}}});
  event(type, u"ue_only", {{.type = type_long}});
  ob_type_process_protos(s, type);

  const auto var = [](uint16_t id) { return CallArgument{.type = id, .assignable = true}; };
  // An argument carries the group together with the id, since each window is named here by the id
  // of its own group.
  const auto object = [](const ClassPlace& c) {
    return CallArgument{.type = c.id(), .group = c.group->id, .assignable = true};
  };
  // The first runs from 0 to 2 and has three items, the second from 1 to 4 and has four. So the
  // first fits the parameter declared as 1 to 3 although its lower bound differs, and the second
  // does not.
  const ArrayBound three[] = {{0, 2}}, four[] = {{1, 4}};
  const auto array = [&](std::span<const ArrayBound> bounds) {
    return CallArgument{.type = type_long, .is_array = true, .assignable = true, .bounds = bounds};
  };
  const ClassPlace base_class = place(*base, u"w_base"), main_class = place(*main, u"w_main"),
                   last_class = place(*last, u"w_last");
  // An open list also accepts no items, so open with one string finds "SV", but with a string and
  // a long the version with exactly these two wins. A parameter by reference wants a variable of
  // its own type: an integer variable is refused where a long is expected. Passing a w_base where
  // a w_main is wanted by reference fails too. The event ue_only gives the same number as an
  // unknown name, because the search is for functions.
  const Call calls[] = {{u"one", {{type_integer}}, "L"},
                        {u"ONE", {{type_real}}, "D"},
                        {u"one", {{type_any}}, "10"},  // both equally
                        {u"one", {{type_string}}, "3"},
                        {u"one", {}, "2"},
                        {u"two", {{type_integer}, {type_string}}, "IS"},
                        {u"mix", {{type_integer}, {type_string}}, "IH"},  // the first argument decides
                        {u"tie", {{type_string}, {type_integer}}, "SL"},
                        {u"open", {{type_string}}, "SV"},
                        {u"open", {{type_string}, {type_long}}, "SL"},
                        {u"open", {{type_string}, {type_long}, {type_date}}, "SV"},
                        {u"place", {var(type_long)}, "RL"},
                        {u"place", {{type_long}}, "5"},  // a constant
                        {u"place", {var(type_integer)}, "7"},
                        {u"object", {object(base_class)}, "Cw_base."},
                        {u"object", {object(last_class)}, "Cw_main."},  // the nearest ancestor
                        {u"objectref", {object(last_class)}, "RCw_main."},
                        {u"objectref", {object(base_class)}, "9"},
                        {u"grid", {array(three)}, "RL[3]"},  // as many items
                        {u"grid", {array(four)}, "7"},
                        {u"ue_only", {{type_long}}, "1"},
                        {u"nothing", {}, "1"}};
  for (const Call& call : calls) {
    CallMatch result;
    // The signature begins with one character ahead of the parameters, which is cut off below.
    // Names are found regardless of case, as ONE shows.
    const PrototypePlace p = ob_type_proto_ref(s, type, call.name, false, MemberAccess::open, call.arguments, result);
    std::string found =
        p ? to_utf8(group.types.arguments.text(p.prototype->signature)).substr(1) : std::to_string(int(result));
    EXPECT_EQ(found, call.chosen) << to_utf8(call.name);
  }
  // A function of an ancestor that differs only in how its argument is passed.
  function(main_class, u"of_step", type_void, {{.type = type_long, .mode = ref}});
  // The ancestor is processed before its descendant again, so that w_last is compared with the
  // of_step that w_main has just got.
  ob_type_process_protos(s, main_class);
  function(last_class, u"of_step", type_void, {{.type = type_long}});
  ob_type_process_protos(s, last_class);
  const CallArgument number{type_long};
  CallMatch result;
  // The number is not assignable, so it could only go to the version by value in w_last. Still the
  // search does not settle for it and reports the conflict with the inherited version.
  EXPECT_FALSE(ob_type_proto_ref(s, last_class, u"of_step", false, MemberAccess::open, {&number, 1}, result));
  EXPECT_EQ(result, CallMatch::conflict);
}

TEST_F(Inheriting, LetsOnlyThoseUseMembersWhoMay) {
  // The page of w_main is used as one who asks: it lies within a descendant of w_base and so may
  // use the protected is_name. Private il_count is open to w_base and to page_1 within it, but not
  // to w_main. Names are compared without case, and a function such as of_go is unknown as a
  // field.
  const ClassPlace w_base = place(*base, u"w_base"), w_main = place(*main, u"w_main"), page = place(*main, u"page_1");
  const ClassPlace stranger = place(*built_in, u"application");
  using Status = FieldPlace::Status;
  // clang-format off
  const struct { ClassPlace type; std::u16string_view name; ClassPlace user; Status status; } cases[] = {
      {w_base, u"il_count", w_base, Status::found},
      {w_base, u"il_count", place(*base, u"page_1"), Status::found},   // within the window
      {w_main, u"il_count", w_main, Status::not_accessible},           // private to the ancestor
      {w_base, u"il_count", stranger, Status::not_accessible},
      {w_main, u"is_name", w_main, Status::found},                     // protected
      {w_base, u"is_name", page, Status::found},
      {w_base, u"is_name", stranger, Status::not_accessible},
      {w_main, u"IP_AT", stranger, Status::found},
      {w_main, u"of_go", w_main, Status::unknown}};
  // clang-format on
  for (const auto& c : cases)
    EXPECT_EQ(ob_type_field_ref(s, c.type, c.name, c.user).status, c.status) << to_utf8(c.name);

  // The field is asked for through w_main but declared in w_base. The index counts within the
  // owner, so owner and index have to be used together.
  const FieldPlace size = ob_type_field_ref(s, w_main, u"size");
  EXPECT_EQ(size.slot, 0xFFFF);
  ASSERT_EQ(ob_field_get_indattr_funcs(*size.owner.group, *size.owner.entry, size.index).size(), 2u);
  EXPECT_EQ(ob_field_get_indattr_funcs(*size.owner.group, *size.owner.entry, size.index)[1].name, u"of_set_size");
  // An inherited name can only be declared again with its own type.
  EXPECT_EQ(ob_type_field_decl(s, w_main, {.name = u"il_grid", .type = type_long}), 0xFFFF);
  // Here the type differs; the field before it lacked the bounds of the inherited one. Both are
  // refused with 0xFFFF.
  EXPECT_EQ(ob_type_field_decl(s, w_main, {.name = u"idc_rate", .type = type_string}), 0xFFFF);
}

// ---- Classes that descend from each other, events bound to system events, values, variables

TEST_F(Declaring, RefusesCircles) {
  OB_GROUP_DATA& group = new_group(u"n_a");
  const ClassPlace a = declare(group, u"n_a", u"nonvisualobject"), b = declare(group, u"n_b", u"n_a");
  // The class n_b already descends from n_a, so putting n_a below it would close a circle. The
  // next line tries the shortest circle, a class below itself.
  EXPECT_EQ(ob_class_declare(s, group, u"n_a", b.id()), no_class);
  EXPECT_EQ(ob_class_declare(s, group, u"n_a", a.id()), no_class);
  EXPECT_TRUE(ob_is_an_ancestor(s, b, a));
  // Writing the header directly goes round the check in ob_class_declare and makes n_a and n_b
  // ancestors of each other. Walks up the ancestors must still end, here with no system class and
  // no parent.
  a.entry->header.ancestor = b.id();  // as damaged files could have it
  EXPECT_FALSE(ob_get_ancestor_system_class(s, a));
  EXPECT_EQ(ob_new_runtime_class(s, group, *a.entry)->parent, nullptr);
}

// Structures of two files can have one name.
TEST_F(Inheriting, TellsClassesOfOneNameApart) {
  OB_GROUP_DATA& group = new_group(u"w_other");
  mention(group, place(*base, u"w_base"));
  // This s_point has the name of the structure in w_base but is a class of its own.
  const ClassPlace w_other = declare(group, u"w_other", u"w_base"), point = declare(group, u"s_point", u"structure");
  const uint16_t tab = ob_type_reference(group, u"tab_1");
  const uint16_t move =
      function(w_other, u"of_move", type_void, {{u"to", point.id(), Parameter::by_reference}, {u"tab", tab}});
  ob_type_process_protos(s, w_other);
  // Since the structures differ, of_move does not replace the inherited one and gets the first
  // slot after those of w_base, 23. In w_main, which uses the structure of w_base itself, the same
  // declaration takes over slot 21.
  EXPECT_EQ(w_other.entry->prototypes[move].slot, place(*base, u"w_base").entry->header.slots);
}

TEST_F(Inheriting, MakesObjects) {
  const ClassPlace w_last = place(*last, u"w_last");
  OB_OBJECT_BASE* object = ob_create_object(s, w_last.handle());
  ASSERT_TRUE(object);
  const auto field = [&](std::u16string_view name) -> OBDATA& {
    return *object->getFieldRef(ob_type_field_ref(s, w_last, name).slot);
  };
  EXPECT_EQ(value(field(u"is_name")), "'main'");
  // The item is changed in the object alone. The image must still say 'b' afterwards, which shows
  // that an object has its own copy of the array.
  assign_as_string(s, *field(u"is_list").array->at(1), node_string(s, u"bc"));
  EXPECT_EQ(value(field(u"is_list")), "2,'a','bc'[]");
  EXPECT_EQ(value(w_last.entry->image[ob_type_field_ref(s, w_last, u"is_list").slot]), "2,'a','b'[]");
  // In the image the blob was just a length; in the object it is real storage that begins with
  // that length.
  EXPECT_EQ(field(u"ib_key").blob[0], 16);
  // Bounds and items count differently: the list runs from 1 to 2, while at() starts at 0, so
  // at(1) above was the second item.
  EXPECT_EQ(ob_get_array_info(*field(u"is_list").array)[0].upper, 2);
  EXPECT_EQ(ob_get_array_info(*field(u"il_grid").array)[0].upper, 2);
  // One structure stands alone and two are items of the array. All have to exist as soon as the
  // object does, and to be of the class from w_base although the object is a w_last.
  for (OB_OBJECT_BASE* point :
       {field(u"ip_at").object, field(u"ip_path").array->at(0)->object, field(u"ip_path").array->at(1)->object}) {
    ASSERT_TRUE(point);
    EXPECT_EQ(ob_get_obinst_class_hndl(point), place(*base, u"s_point"));
  }
  // The object holds strings and arrays of the session, which the fixture would otherwise find
  // left over.
  object->destroy();
}

TEST_F(Declaring, RunsEventsOfAncestorsSystemEvents) {
  OB_GROUP_DATA& group = new_group(u"u_a");
  const ClassPlace a = declare(group, u"u_a", u"userobject"), b = declare(group, u"u_b", u"u_a");
  // No parameters are given, so the signature checked below comes from the system event named by
  // the token.
  const uint16_t resize = ob_new_event(s, a, {.name = u"resize"}, u"kxm_size");
  ob_rout_declare(a, resize);
  EXPECT_EQ(a.group->types.arguments.text(a.entry->prototypes[resize].signature), u"LUII");
  // This event is bound but gets no script in u_a, unlike resize. An unknown token is refused with
  // 0xFFFF.
  ob_new_event(s, a, {.name = u"clicked"}, u"kxm_lbuttonclk");
  EXPECT_EQ(ob_new_event(s, a, {.name = u"none"}, u"kxm_none"), 0xFFFF);
  ob_type_process_protos(s, a);
  // The descendant names no token; it inherits the binding along with the event and adds the
  // script.
  event(b, u"clicked");
  ob_type_process_protos(s, b);
  EXPECT_EQ(ob_get_event_id_from_token(*a.entry, 344), 0xFFFF);  // nothing to run
  // Slots go on from the 19 of the root: resize is 19 and clicked 20. With a script in u_b the
  // system event 344 now leads to clicked, while resize is found through its script in u_a.
  EXPECT_EQ(ob_get_event_id_from_token(*b.entry, 344), 20);
  EXPECT_EQ(ob_get_event_id_from_token(*b.entry, 509), 19);
  EXPECT_EQ(ob_get_event_token_id(s, b, u"Clicked").prototype->event_id, 344);
  EXPECT_TRUE(ob_does_event_script_exist(s, b, 19));
  // The last argument leaves out ancestors, and u_b itself has no script for resize.
  EXPECT_FALSE(ob_does_event_script_exist(s, b, 19, false));
}

TEST_F(Declaring, NamesValuesOfEnumerations) {
  const uint16_t icon = ob_type_declare(s, *built_in, u"icon", OB_TYPE_DESCRIPT::an_enum);
  // An item without a value gets its position in the list, counted from 0: information becomes 1,
  // not 6, although stop before it is 5.
  const EnumItem icons[] = {{u"stop", 5}, {u"information", {}}, {u"question", int16_t(-2)}};
  ASSERT_TRUE(ob_enum_decl_process(*built_in, icon, icons));
  OB_GROUP_DATA& group = new_group(u"colour");
  const uint16_t colour = ob_type_declare(s, group, u"colour", OB_TYPE_DESCRIPT::an_enum);
  const EnumItem colours[] = {{u"Red", {}}, {u"Blue", {}}}, twice[] = {{u"grey", {}}, {u"Grey", {}}};
  // Names that differ only in case count as duplicates, and the whole declaration is refused.
  // Nothing of it may remain, as grey must not be found later and the same type is then declared
  // with other items.
  ASSERT_TRUE(ob_enum_decl_process(group, colour, twice) == false && ob_enum_decl_process(group, colour, colours));
  // The group colour sees its own items and those of the built-in group, but the built-in group
  // does not see blue.
  const auto question = ob_enum_reference(s, group, u"QUESTION"), blue = ob_enum_reference(s, group, u"blue");
  ASSERT_TRUE(question && blue && !ob_enum_reference(s, *built_in, u"blue") && !ob_enum_reference(s, group, u"grey"));
  EXPECT_EQ(std::tuple(question->type, question->value), std::tuple(icon, int16_t(-2)));
  EXPECT_EQ(std::tuple(blue->group, blue->type, blue->value), std::tuple(group.id, colour, int16_t(1)));
  std::string list;
  for (const EnumValueInfo& v : ob_get_enum_info(s, class_handle(0, icon)))
    list += to_utf8(v.name) + std::to_string(v.value) + " ";
  // Items come sorted by name, not by value or in order of declaration, and names are kept in
  // small letters.
  EXPECT_EQ(list, "information1 question-2 stop5 ");
  EXPECT_EQ(ob_get_enum_value_name(s, class_handle(group.id, colour), 0), u"red");
}

TEST_F(Declaring, KeepsVariablesAndReferencesInTheSession) {
  OB_GROUP_DATA &owner = new_group(u"app"), &user = new_group(u"n_user");
  const uint16_t total = ob_global_var_declare(s, owner, {.name = u"gs_title", .type = type_string});
  OBDATA title = node_string(s, u"Orders");
  ASSERT_TRUE(ob_global_set_var(owner, total, title));
  ot_free_out_node(s, title);
  ob_global_var_declare(s, owner, {.name = u"gl_list", .type = type_long, .bounds = ArrayBounds{false, 0, {{1, 4}}}});
  // The reference starts without a known place, with 0xFFFF for the index. What it refers to is
  // entered only in the session's copy of the symbols, made in the next line.
  uint16_t index = ob_add_glbsym_var(user, u"gs_title", GlobalSymbol::reference, type_string, 0xFFFF);
  s->group_table[user.id].globals = user.globals;  // what a search would find
  GlobalSymbol& known = s->group_table[user.id].globals[index];
  known.group = owner.id;
  known.index = total;
  known.flags |= 0x20;
  OB_GROUP_DATA* group = &user;
  // The group goes in as the one that uses the variable and comes back as the one that owns it.
  OBDATA* variable = ob_global_indirect(s, group, index);
  ASSERT_TRUE(variable);
  EXPECT_EQ(group, &owner);
  EXPECT_EQ(text_of(*variable), u"Orders");
  EXPECT_FALSE(user.globals[0].is_resolved());  // others share the group
  // The second variable of the owner has the bounds 1 to 4, so the session's storage has four
  // items.
  EXPECT_EQ(s->group_table[owner.id].shared[1].node.array->count, 4u);

  // A function of another file, called through a symbol of the calling class.
  OB_GROUP_DATA& f_add = new_group(u"f_add");
  const ClassPlace function_class = declare(f_add, u"f_add", u"function_object");
  const uint16_t prototype = function(function_class, u"f_add", type_long);
  ob_type_process_protos(s, function_class);
  const ClassPlace caller = declare(user, u"n_user", u"nonvisualobject");
  // The symbol belongs to the calling class and refers to a global symbol of its group, which does
  // not yet say where the function is.
  uint16_t symbol = declare_outside_routine(
      *caller.entry, u"f_add", ob_add_glbsym_func(user, u"f_add", GlobalSymbol::reference, no_class, 0xFFFF));
  // The session's copy was made before this symbol existed, so it has to be added there too. The
  // reference below is taken afterwards, because growing the vector can move its elements.
  s->group_table[user.id].globals.push_back(user.globals.back());
  GlobalSymbol& called = s->group_table[user.id].globals.back();
  called.group = f_add.id;
  called.type_id = function_class.id();
  called.flags |= 0x20;
  // The index here is the module of the function in its class, not the prototype that function()
  // returned.
  called.index = function_class.entry->prototypes[prototype].module;
  OB_CLASS_ENTRY* type = caller.entry;
  group = &user;
  // Group and class go in as those of the caller, and the class comes back as the one that has the
  // function. After that the symbol is an index into the modules of the class found, whose entry
  // leads to the prototype.
  ASSERT_TRUE(ob_func_indirect(s, group, type, symbol));
  EXPECT_EQ(type, function_class.entry);
  EXPECT_EQ(type->modules.entries[symbol].node.u, prototype);
}

}  // namespace
