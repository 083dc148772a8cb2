// Applications whose objects come from several libraries, which are exchanged and compiled apart from each other.
#include <gtest/gtest.h>

#include <thread>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/classes.h"
#include "runtime/build/edit.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/events/dialogs.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

thread_local std::string printed;

// Libraries are named as in the working directory.
class Loading : public testing::Test {
 protected:
  Loading() {
    std::filesystem::current_path(folder_.file(""));
    set_dialog_responder([](ObThis*, std::u16string_view, std::u16string_view text, uint32_t) {
      printed += to_utf8(text) + "|";
      return default_button;
    });
  }
  ~Loading() override {
    set_dialog_responder({});
    std::filesystem::current_path(before_);
  }

  // Into the first of the libraries.
  static void compile(const char* libraries, const std::string& bundle) {
    compile_bundle(library_names(libraries), bundle);
  }
  static std::string application(const std::string& script) {
    return "-- demo.sra --\nglobal type demo from application\nend type\nevent open\n" + script + "\nend event\n";
  }
  static std::string object(const std::string& name, const std::string& ancestor, const std::string& fields = "") {
    return "-- " + name + ".sru --\nglobal type " + name + " from " + ancestor + "\n" + fields + "\nend type\n";
  }
  static std::string function(const std::string& head, const std::string& result) {
    return "function string " + head + "\nreturn " + result + "\nend function\n";
  }
  static std::string run(const char* libraries) {
    printed.clear();
    run_application(library_names(libraries), u"demo", {});
    return printed;
  }

 private:
  const std::filesystem::path before_ = std::filesystem::current_path();
  const TemporaryFolder folder_;
};

// Completing a class leads to its descendant, and two files have each other's objects for ancestors.
TEST_F(Loading, ThreadsShareClassesThatLeadToEachOther) {
  compile("app.kxl", application("n_base b\nb = create using \"n_base\"\nb.kids[1] = create n_child\n"
                                 "b = b.kids[1]\nmessagebox(\"\", b.who())") +
                         object("n_base", "nonvisualobject", "n_child kids[]") +
                         "shared variables\nlong calls\nend variables\n" +
                         "function string who ()\ncalls++\nreturn classname() + string(calls)\nend function\n" +
                         "type n_small from nonvisualobject within n_base\nend type\n"
                         "type n_part from n_other within n_base\nend type\n" +
                         object("n_child", "n_base") + object("n_other", "nonvisualobject") +
                         "type n_piece from n_base`n_small within n_other\nend type\n");
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([i] {
      for (int round = 0; round < 10; ++round) EXPECT_EQ(run(i % 2 ? "app.kxl" : "APP.KXL"), "n_child1|");
    });
  threads.clear();

  const LibraryNames lower{u"app.kxl"}, upper{u"APP.KXL"};
  ObThis* const first = FN_RuntimeCreate({.application = u"demo", .libraries = lower});
  ObThis* const second = FN_RuntimeCreate({.application = u"demo", .libraries = upper});
  for (const std::u16string_view name : {u"n_base", u"n_child", u"n_other"}) {
    const ClassPlace type = class_place(first, name);
    EXPECT_TRUE(type && type == class_place(second, name)) << to_utf8(name);
  }
  FN_RuntimeDestroy(second);
  FN_RuntimeDestroy(first);
}

// Its slots are made anew, and one of its functions names a class that descends from it.
TEST_F(Loading, ClassesFollowAnAncestorThatWasCompiledAlone) {
  const std::string take = function("take (n_leaf l)", "\"root\""), leaf = object("n_leaf", "n_middle");
  compile("old.kxl", object("n_root", "nonvisualobject", "long a = 1") + take + leaf +
                         object("n_middle", "n_root", "string b = \"b\"") +
                         function("take (n_leaf l)", "b + string(a)") + function("more ()", "\"more\""));
  compile("app.kxl:old.kxl", application("n_middle m\nm = create n_middle\nm = create n_leaf\n"
                                         "messagebox(\"\", m.take(m) + m.more() + m.b)"));
  EXPECT_EQ(run("app.kxl:old.kxl"), "b1moreb|");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  compile("new.kxl", object("n_root", "nonvisualobject", "string first[2]\nlong a = 2") +
                         function("before ()", "\"\"") + take + object("n_leaf", "n_root"));
  ApplicationSession editor({u"new.kxl"});
  ASSERT_TRUE(ob_delete_group_with_name(editor.get(), u"new.kxl", u"n_leaf", kind_user_object));
  EXPECT_EQ(run("app.kxl:new.kxl:old.kxl"), "b2moreb|");
  ASSERT_TRUE(ob_delete_group_with_name(editor.get(), u"old.kxl", u"n_root", kind_user_object));
  EXPECT_NE(run("app.kxl:old.kxl").find("Unresolvable external n_root "), std::string::npos) << printed;
  std::filesystem::remove("old.kxl");
  EXPECT_NE(run("app.kxl:old.kxl").find("the library old.kxl is missing"), std::string::npos) << printed;
}

TEST_F(Loading, LibrariesStayWhileTheyAreNeeded) {
  for (const std::string name : {"one", "two"})
    compile((name + ".kxl").c_str(), object("n_base", "nonvisualobject") + function("who ()", "\"" + name + "\"") +
                                         "-- f_drop.srf --\nglobal " +
                                         function("f_drop ()", "string(setlibrarylist(\"app.kxl\"))"));
  const std::string kid = "n_kid k\nk = create n_kid\n", who = "messagebox(\"\", k.who())\n";
  const auto set = [](const std::string& list) { return "messagebox(\"\", setlibrarylist(\"" + list + "\"))\n"; };
  // clang-format off
  const struct { const char* what; std::string script; const char* printed; } cases[] = {
      {"running function", "messagebox(\"\", f_drop())", "-2|"},
      {"ancestor of an object", kid + set("app.kxl,two.kxl") + who, "-2|one|"},
      {"other ancestor", kid + "destroy k\n" + set("app.kxl,two.kxl") + "k = create n_kid\n" + who, "1|two|"},
      {"hidden ancestor", kid + set("app.kxl,two.kxl,one.kxl") + "messagebox(\"\", string(k.dynamic who()))\n", "1|one|"},
      {"other directory", "changedirectory(\"/\")\n" + kid + who, "one|"},
      {"both", "changedirectory(\"/\")\n" + set("app.kxl,one.kxl") + kid + who, "1|one|"},
  };
  // clang-format on
  const std::filesystem::path here = std::filesystem::current_path();
  for (const auto& c : cases) {
    compile("app.kxl:one.kxl", application(c.script) + object("n_kid", "n_base"));
    EXPECT_EQ(run("app.kxl:one.kxl"), c.printed) << c.what;
    std::filesystem::current_path(here);
  }
  compile("app.kxl:one.kxl",
          application(kid + "messagebox(\"\", setlibrarylist(getlibrarylist()))\n" + who) + object("n_kid", "n_base"));
  EXPECT_EQ(run("./app.kxl:one.kxl"), "1|one|");
}

// Two libraries were compiled apart, so nobody has seen that their structures hold each other.
TEST_F(Loading, AnObjectThatCannotBeMadeLeavesItsClassWhole) {
  const std::string whole = "nonvisualobject autoinstantiate";
  compile("old.kxl", object("n_inner", whole));
  compile("app.kxl:old.kxl", object("n_outer", whole, "n_inner inner\nstring words[] = {\"a\", \"b\"}") +
                                 object("n_holder", "nonvisualobject", "n_outer outer") +
                                 application("n_holder h\nlong i\nfor i = 1 to 3\ntry\nh = create n_holder\n"
                                             "catch (runtimeerror e)\nmessagebox(\"\", i)\nend try\nend for"));
  compile("stub.kxl", object("n_outer", whole));
  compile("new.kxl:stub.kxl", object("n_inner", whole, "n_outer outer"));
  EXPECT_EQ(run("app.kxl:new.kxl"), "1|2|3|");
}

TEST_F(Loading, MenusLoseItemsThatTheirAncestorHasLost) {
  const auto menu = [](const std::string& name, const std::string& ancestor) {
    return "-- " + name + ".srm --\nglobal type " + name + " from " + ancestor + "\nend type\n";
  };
  const auto item = [](const std::string& name, const std::string& ancestor, const std::string& within) {
    return "type " + name + " from " + ancestor + " within " + within + "\ntext = \"" + name + "\"\nend type\n";
  };
  const std::string base = menu("m_base", "menu") + item("m_file", "m_common", "m_base");
  compile("base.kxl", menu("m_common", "menu") + base + item("m_edit", "menu", "m_base"));
  compile("app.kxl:base.kxl", menu("m_main", "m_base") + item("m_file", "m_base`m_file", "m_main") +
                                  item("m_edit", "m_base`m_edit", "m_main") + item("m_cut", "menu", "m_edit"));
  compile("base.kxl", base);
  const ApplicationSession editor({u"app.kxl", u"base.kxl"});
  ObThis* const s = editor.get();
  EXPECT_EQ(ob_get_objnames_of_class(s, kind_menu), (LibraryNames{u"m_main", u"m_base", u"m_common"}));
  EXPECT_FALSE(class_place(s, u"m_main"));
  EXPECT_EQ(ob_find_orphan_class(s, u"app.kxl", u"m_main.men", true), Orphans::own);
  ASSERT_TRUE(ob_nuke_orphan_class(s, u"app.kxl", u"m_main.men"));
  EXPECT_EQ(ob_find_orphan_class(s, u"app.kxl", u"m_main.men", true), Orphans::none);
  const ClassPlace main = class_place(s, u"m_main");
  ASSERT_TRUE(main);
  EXPECT_EQ(ob_type_reference(*main.group, u"m_cut"), no_class);
}

TEST_F(Loading, CopiesUnderAnotherNameKeepTheirSource) {
  const auto source = [](const std::string& name) {
    return object(name, "n_base", name + " next, n_old-er // n_old's") + function("who ()", "\"~\"n_old\"");
  };
  compile("one.kxl", object("n_base", "nonvisualobject") + source("n_old"));
  Library::create("two.kxl");
  const ApplicationSession editor({u"one.kxl", u"two.kxl"});
  ObThis* const s = editor.get();
  const uint16_t group = class_place(s, u"n_old").group->id;
  const OB_GROUP_DATA* copy = ob_copy_group(s, group, u"n_new", u"two.kxl");
  ASSERT_TRUE(copy && ob_group_save(s, copy->id, u"two.kxl"));
  const std::string expected = source("n_new");
  EXPECT_EQ(to_utf8(ob_read_source_entry(Library("two.kxl"), u"n_new.sru").value()),
            expected.substr(expected.find('\n') + 1));
}

}  // namespace
