// Applications from source to exit value: compiled into a library, run from there.
#include <gtest/gtest.h>

#include <filesystem>

#include "compiler/compiler.h"
#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"
#include "runtime/events/dialogs.h"

using namespace kx;

namespace {

class Application : public testing::Test {
 protected:
  Application() : library_(to_utf16(testing::TempDir() + "kx_application_" + std::to_string(getpid()) + ".kxl")) {
    set_dialog_responder([this](ObThis*, std::u16string_view, std::u16string_view text, uint32_t) {
      boxes += to_utf8(text) + "\n";
      return id_ok;
    });
  }
  ~Application() override {
    set_dialog_responder({});
    std::filesystem::remove(to_utf8(library_));
  }

  // The exit value of the application "demo" of the bundle.
  int32_t run(std::u16string_view bundle) {
    compile(bundle);
    const std::vector<std::u16string> libraries = {library_};
    ObThis* const s = FN_RuntimeCreate({.application = u"demo", .libraries = libraries});
    if (!s) {
      ADD_FAILURE() << "no runtime";
      return -1;
    }
    boxes.clear();
    const std::optional<int32_t> value = FN_RunApplication(s, {.library = library_, .application = u"demo"});
    FN_RuntimeDestroy(s);
    return value.value_or(-1);
  }

  std::string boxes;

 private:
  // Types can refer to files after theirs, so declarations are read twice before the scripts.
  void compile(std::u16string_view bundle) {
    const std::unique_ptr<ObThis> s(ob_mgr_init());
    std::filesystem::remove(to_utf8(library_));
    Library::create(to_utf8(library_));
    ASSERT_TRUE(ob_set_liblist(s.get(), {&library_, 1}) && ob_open_typedef_group(s.get()));
    const std::vector<BundleFile> files = split_bundle_text(bundle);
    const std::lock_guard lock(compile_lock());
    std::vector<std::vector<SourceBlock>> blocks;
    for (const BundleFile& file : files) blocks.push_back(scn_source(file.text));
    std::vector<std::unique_ptr<DeclaredSource>> sources(files.size());
    for (int round = 0; round < 3; ++round) {
      for (size_t i = 0; i < files.size(); ++i) {
        sources[i].reset();
        const OB_GROUP_DATA* group = ob_new_group(s.get(), library_, entry_of(files[i].name));
        sources[i] = cm_declare_source(s.get(), group->id, files[i].name, files[i].text, blocks[i]);
      }
    }
    for (const auto& source : sources) source->write_scripts();
    for (const CompileError& e : last_compile_errors(s.get()))
      ADD_FAILURE() << to_utf8(e.file) << ":" << e.line << ": " << to_utf8(e.text);
    Library out(to_utf8(library_), Library::read_write);
    for (const BundleFile& file : files) {
      const uint16_t group = ob_find_group_id(s.get(), library_, entry_of(file.name));
      const std::vector<uint8_t> bytes = ob_group_write(*s->group_table[group].data);
      out.write(entry_of(file.name), std::as_bytes(std::span(bytes)));
    }
    out.commit();
  }
  static std::u16string entry_of(std::u16string_view file) {
    return std::u16string(file.substr(0, file.size() - 4)) + (file.ends_with(u".sra") ? u".apl" : u".udo");
  }

  const std::u16string library_;
};

constexpr std::u16string_view counter = uR"(
-- n_counter.sru --
global type n_counter from nonvisualobject
public:
   long total
   n_counter other
end type

public function long add (long by)
   total += by
   return total
end function
)";

TEST_F(Application, RunsWhatWasPostedAndGivesItsExitValue) {
  EXPECT_EQ(run(std::u16string(uR"(
-- demo.sra --
global type demo from application
end type

global variables
   n_counter g_counter
end variables

public subroutine of_end ()
   halt close
end subroutine

event open (string commandline)
   g_counter = create n_counter
   g_counter.other = g_counter
   g_counter.post add(20)
   this.post of_end()
   g_counter.add(1)
end event

event close
   message.longparm = g_counter.total * 2
end event
)") + std::u16string(counter)),
            42);
}

TEST_F(Application, EndsWithTheErrorThatNobodyHandles) {
  EXPECT_EQ(run(std::u16string(uR"(
-- demo.sra --
global type demo from application
end type

event open (string commandline)
   n_counter none
   none.add(1)
end event

event close
   message.longparm = 5
end event
)") + std::u16string(counter)),
            1);
  EXPECT_NE(boxes.find("Error: Null object reference at line 3 in open event of object demo.\n"), boxes.npos) << boxes;
}

TEST_F(Application, GoesOnAfterItsErrorEvent) {
  EXPECT_EQ(run(std::u16string(uR"(
-- demo.sra --
global type demo from application
end type

public subroutine of_end ()
   halt close
end subroutine

event open (string commandline)
   n_counter none
   this.post of_end()
   none.add(1)
end event

event systemerror
   message.wordparm = error.number * 10 + error.line
end event

event close
   message.longparm = message.wordparm
end event
)") + std::u16string(counter)),
            24);
}

// The boxes name expressions, which are evaluated where the script stands.
TEST_F(Application, EvaluatesExpressionsWhileAScriptStands) {
  std::string values;
  set_dialog_responder([&](ObThis* s, std::u16string_view, std::u16string_view text, uint32_t) {
    OBDATA value;
    if (!cm_evaluate_expression(s, text, value)) {
      values += "none\n";
      return id_ok;
    }
    values += (value.type == type_string ? to_utf8(value.text) : std::to_string(ot_get_long_value(value))) + "\n";
    ot_free_out_node(s, value);
    return id_ok;
  });
  run(std::u16string(uR"script(
-- demo.sra --
global type demo from application
   long field = 30
end type

event open (string commandline)
   long a = 5, list[] = {4, 6}
   string s = "text"
   n_counter c
   c = create n_counter
   c.total = 100
   messagebox("", "a * 2 + list[2] + field")
   messagebox("", "s + '!'")
   messagebox("", "c.add(a)")
   messagebox("", "c.total")
   messagebox("", "1 +")
   messagebox("", "nothing")
   messagebox("", "len(s)")
   messagebox("", "list[a]")
   messagebox("", "a")
   halt close
end event
)script") +
      std::u16string(counter));
  EXPECT_EQ(values, "46\ntext!\n105\n105\nnone\nnone\n4\nnone\n5\n");
}

// Natives of libraries that may be absent: the error names what is missing, and a library that comes later is used.
TEST_F(Application, FindsNativesWhenTheyAreCalled) {
  constexpr std::u16string_view demo = uR"(
-- demo.sra --
global type demo from application
end type

event open (string commandline)
   graph g
   g = create graph
   message.wordparm = g.seriescount() + 8   // it is in no window, and so gives -1
   halt close
end event

event close
   message.longparm = message.wordparm
end event
)";
  hide_module(u"kxzqe100.dll", true);
  run(demo);
  EXPECT_NE(boxes.find("Error opening DLL library kxzqe100.dll"), boxes.npos) << boxes;
  hide_module(u"kxzqe100.dll", false);
  EXPECT_EQ(run(demo), 7);
}

TEST_F(Application, RunsTheScriptsOfBuiltInClasses) {
  EXPECT_EQ(run(uR"(
-- demo.sra --
global type demo from application
end type

event open (string commandline)
   throwable t
   corbaunion u
   t = create throwable
   t.setmessage("a")
   u = create corbaunion
   u.setvalue(12.50)
   u.setdiscriminatortype(3)
   decimal d
   d = u.getvalue()
   if t.getmessage() = "a" and d = 12.5 then message.wordparm = 40 + u.getdiscriminatortype()
   halt close
end event

event close
   message.longparm = message.wordparm
end event
)"),
            43);
}

// Every application has these objects, also the one that runs when none is named.
TEST_F(Application, RunsWithoutAName) {
  ObThis* const s = FN_RuntimeCreate({});
  ASSERT_TRUE(s);
  OBDATA name;
  s->appl_object.object->getField(ids::application::appname, name);
  EXPECT_EQ(to_utf8(text_of(name)), "__kx_default_application");
  const std::pair<std::u16string_view, uint16_t> objects[] = {{u"sqlca", ids::type::transaction},
                                                              {u"sqlda", ids::type::dynamicdescriptionarea},
                                                              {u"sqlsa", ids::type::dynamicstagingarea},
                                                              {u"error", ids::type::error},
                                                              {u"message", ids::type::message}};
  for (const auto& [variable, type] : objects) {
    const OBDATA* value = ob_get_global_var_data(s, variable);
    ASSERT_TRUE(value && value->object) << to_utf8(variable);
    EXPECT_EQ(value->object->getClassInfo()->id, type);
  }
  FN_RuntimeDestroy(s);
}

}  // namespace
