// Groups in libraries: found by name and number, shared by sessions, replaced, linked.
#include "runtime/objmgr/loader.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/entries.h"
#include "runtime/objmgr/objects.h"
#include "runtime/objmgr/sessions.h"
#include "runtime/values/values.h"

using namespace kx;

namespace {

using Declare = std::function<void(ObThis*, const ClassPlace&)>;

// Libraries in a folder of their own, with a few built-in classes.
class Libraries : public testing::Test {
 protected:
  Libraries() : folder_(testing::TempDir() + "kx_loader_" + std::to_string(getpid())) {
    std::filesystem::create_directories(folder_);
    system = path("system.dll");
    make_built_in();
  }
  ~Libraries() override { std::filesystem::remove_all(folder_); }

  std::u16string path(const std::string& name) const { return to_utf16(folder_ + "/" + name); }

  std::unique_ptr<ObThis> session(std::vector<std::u16string> libraries, SessionMode mode = SessionMode::deployed) {
    auto s = std::make_unique<ObThis>(system);
    s->mode = mode;
    EXPECT_TRUE(ob_set_liblist(s.get(), libraries) && ob_open_typedef_group(s.get()));
    return s;
  }

  static void write(const std::u16string& library, std::u16string_view entry, const OB_GROUP_DATA& group) {
    if (!std::filesystem::exists(to_utf8(library))) Library::create(to_utf8(library));
    Library file(to_utf8(library), Library::read_write);
    const std::vector<uint8_t> bytes = write_group(group);
    file.write(entry, std::as_bytes(std::span(bytes)));
    file.commit();
  }

  // An object that other objects can name, with a global variable of its name.
  OB_GROUP_DATA& declare(ObThis* s, const std::u16string& library, std::u16string_view entry,
                         std::u16string_view ancestor, const Declare& members = {}) {
    OB_GROUP_DATA& group = *ob_new_group(s, library, entry);
    const std::u16string_view name = object_name(entry);
    const uint16_t above = ob_get_local_class(s, group, ancestor, 0);
    const ClassPlace type = ob_find_class(s, &group, ob_class_declare(s, group, name, above, no_class));
    ob_add_glbsym_class(group, name, true, 3, no_group, type.id(), above);
    const uint16_t variable = ob_global_var_declare(s, group, {.name = name, .type = type.id()});
    ob_add_glbsym_var(group, name, true, type.id(), variable);
    if (members) members(s, type);
    EXPECT_TRUE(ob_type_process_protos(s, type) && ob_build_instance_image(s, group, type.id()));
    group.compile_time = group.edit_time;
    return group;
  }
  void add(const std::u16string& library, std::u16string_view entry, std::u16string_view ancestor,
           const Declare& members = {}, std::vector<std::u16string> others = {}, uint32_t later = 0) {
    others.insert(others.begin(), library);
    const auto s = session(others, SessionMode::idle);
    OB_GROUP_DATA& group = declare(s.get(), library, entry, ancestor, members);
    group.edit_time += later;
    group.compile_time += later;
    write(library, entry, group);
  }

  std::u16string system;

 private:
  void make_built_in() {
    ObThis s;
    const auto group = ob_create_group_structure(u"_typedef");
    group->id = 0;
    s.group_table.resize(1);
    s.typedef_group = s.group_table[0].data = group.get();
    uint16_t root = no_class;
    for (std::u16string_view name : {u"fluxobject", u"function_object", u"structure", u"nonvisualobject", u"application"}) {
      const uint16_t id = ob_class_declare(&s, *group, name, root, no_class);
      if (root == no_class) root = id;
      const ClassPlace type = ob_find_class(&s, group.get(), id);
      for (std::u16string_view event : {u"create", u"destroy"})
        if (id == root) ob_new_event(&s, type, {.name = event});
      ob_type_process_protos(&s, type);
      ob_build_instance_image(&s, *group, id);
    }
    write(system, u"_typedef.grp", *group);
    ob_empty_group_slot(&s, 0);
  }
  const std::string folder_;
};

void with_function(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  ob_rout_declare(type, ob_type_proto_decl(s, type, {.name = name, .return_type = type_long}));
}
Declare function(std::u16string_view name) {
  return [name](ObThis* s, const ClassPlace& type) { with_function(s, type, name); };
}

std::string name_of(ObThis* s, OB_CLASS_HNDL type) { return to_utf8(ob_class_name(s, type)); }

TEST_F(Libraries, FindsWhatObjectsDeclareForEachOther) {
  const std::u16string one = path("one.kxl"), two = path("two.kxl");
  add(two, u"n_base.udo", u"nonvisualobject", function(u"of_base"));
  add(one, u"n_child.udo", u"n_base", function(u"of_child"), {two});
  add(one, u"demo.apl", u"application", [](ObThis* s, const ClassPlace& type) {
    const uint16_t index = ob_global_var_declare(s, *type.group, {.name = u"g_total", .type = type_long});
    ob_add_glbsym_var(*type.group, u"g_total", true, type_long, index);
  });
  const auto owner = session({one, two});
  ObThis* const s = owner.get();
  EXPECT_EQ(name_of(s, ob_find_class_in_liblist(s, u"N_BASE")), "n_base");
  EXPECT_EQ(name_of(s, ob_find_class_in_liblist(s, u"structure")), "structure");
  EXPECT_EQ(handle_class(ob_find_class_in_liblist(s, u"demo")), no_class);     // not yet the application
  EXPECT_EQ(handle_class(ob_find_class_in_lib(s, one, u"n_base")), no_class);
  EXPECT_EQ(ob_find_lib_of_group(s, u"n_base.udo"), two);
  const uint16_t group = ob_group_reference(s, {}, u"demo", kind_application);
  ASSERT_TRUE(ob_link_project(s, group));
  EXPECT_EQ(name_of(s, ob_get_appl_info(s)), "demo");
  EXPECT_EQ(name_of(s, ob_find_class_in_liblist(s, u"demo")), "demo");
  EXPECT_EQ(ob_global_decl_search(s, u"g_total").group, group);
  const GlobalDeclaration variable = ob_global_decl_search(s, u"n_child");
  EXPECT_EQ(variable.group, ob_find_group_id(s, one, u"n_child.udo"));
  EXPECT_EQ(ob_global_func_decl_search(s, u"n_child").group, no_group);

  // The ancestor's functions come with the class.
  const ClassPlace child = ob_find_class(s, u"n_child");
  EXPECT_EQ(child.entry->vtable.size(), 4u);
  EXPECT_EQ(to_utf8(ob_get_routine_name(s, child, 2)), "of_base");
  EXPECT_EQ(child.entry->runtime->parent->entry, ob_find_class(s, u"n_base").entry);
  // A group that was dropped is loaded again under its number.
  const OB_CLASS_HNDL type = child.handle();
  const uint16_t id = handle_group(type);
  ob_remove_group(s, id);
  EXPECT_EQ(name_of(s, type), "n_child");
  EXPECT_EQ(ob_get_group_lib(s, id), one);
  EXPECT_EQ(ob_load_group(s, 999), nullptr);
  EXPECT_EQ(s->last_error, group_missing);
}

TEST_F(Libraries, SessionsShareGroupsButNotVariables) {
  const std::u16string library = path("Shop.kxl");
  add(library, u"n_count.udo", u"nonvisualobject", [](ObThis* s, const ClassPlace& type) {
    ob_global_var_declare(s, *type.group, {.name = u"made", .type = type_long});
  });
  const auto first = session({library}), second = session({to_upper(library)});
  const ClassPlace a = ob_find_class(first.get(), u"n_count"), b = ob_find_class(second.get(), u"n_count");
  ASSERT_TRUE(a);
  EXPECT_EQ(a, b);
  const auto made = [&](const auto& s) -> OBDATA& { return s->group_table[a.group->id].shared.at(1).node; };
  made(first) = node_long(5);
  EXPECT_EQ(made(second).u, 0u);
  // Whoever comes after the library has changed gets what it holds now; the others keep theirs.
  add(library, u"n_count.udo", u"nonvisualobject", function(u"of_more"));
  const auto third = session({library});
  EXPECT_EQ(ob_find_class(third.get(), u"n_count").entry->prototypes.size(), 1u);
  ob_remove_group(second.get(), b.group->id);
  EXPECT_EQ(ob_find_class(second.get(), u"n_count"), a);
}

// An ancestor that was compiled again has other slots than its descendant knows.
TEST_F(Libraries, ClassesFollowTheirAncestors) {
  const std::u16string library = path("app.kxl");
  add(library, u"n_base.udo", u"nonvisualobject", function(u"of_one"));
  add(library, u"n_child.udo", u"n_base", function(u"of_child"));
  add(library, u"n_base.udo", u"nonvisualobject", [](ObThis* s, const ClassPlace& type) {
    with_function(s, type, u"of_new");
    with_function(s, type, u"of_one");
  }, {}, 10);
  const auto s = session({library});
  const ClassPlace child = ob_find_class(s.get(), u"n_child");
  ASSERT_EQ(child.entry->vtable.size(), 5u);
  EXPECT_EQ(to_utf8(ob_get_routine_name(s.get(), child, 3)), "of_one");
  EXPECT_EQ(to_utf8(ob_get_routine_name(s.get(), child, 4)), "of_child");
}

TEST_F(Libraries, ThreadsLoadAndUnloadGroups) {
  const std::u16string library = path("app.kxl");
  add(library, u"n_0.udo", u"nonvisualobject", function(u"of_0"));
  for (int i = 1; i < 6; ++i) {
    const std::string name = "n_" + std::to_string(i), above = "n_" + std::to_string((i - 1) / 2);
    add(library, to_utf16(name + ".udo"), to_utf16(above), function(to_utf16("of_" + std::to_string(i))));
  }
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      for (int round = 0; round < 12; ++round) {
        const auto s = session({library});
        for (int i = 0; i < 12; ++i) {
          const int number = (t + i * 5 + round) % 6;
          const ClassPlace type = ob_find_class(s.get(), to_utf16("n_" + std::to_string(number)));
          ASSERT_TRUE(type);
          EXPECT_EQ(to_utf8(ob_get_routine_name(s.get(), type, uint16_t(type.entry->vtable.size() - 1))),
                    "of_" + std::to_string(number));
          OB_OBJECT_BASE* object = ob_create_object(s.get(), type.handle());
          ASSERT_TRUE(object);
          object->destroy(true);
          if (i % 3 == 0) ob_remove_group(s.get(), type.group->id);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
