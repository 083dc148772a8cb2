// Applications from source to exit value: compiled into a library, run from there.
#include <gtest/gtest.h>

#include <filesystem>

#include "compiler/compiler.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/windows/dialogs.h"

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
    if (!s) return ADD_FAILURE() << "no runtime", -1;
    boxes.clear();
    const std::optional<int32_t> value = FN_RunApplication(s, {.library = library_, .application = u"demo"});
    FN_RuntimeDestroy(s);
    return value.value_or(-1);
  }

  std::string boxes;

 private:
  // Types can refer to files behind theirs, so declarations are read twice before the scripts.
  void compile(std::u16string_view bundle) {
    const std::unique_ptr<ObThis> s(ob_mgr_init());
    Library::create(to_utf8(library_));
    ASSERT_TRUE(ob_set_liblist(s.get(), {&library_, 1}) && ob_open_typedef_group(s.get()));
    const std::vector<BundleFile> files = cm_split_bundle(bundle);
    const std::lock_guard lock(cm_compile_lock());
    for (const CompilePass pass : {CompilePass::declarations, CompilePass::declarations, CompilePass::full}) {
      cm_free_error_list(s.get());
      for (const BundleFile& file : files) {
        const OB_GROUP_DATA* group = ob_new_group(s.get(), library_, entry_of(file.name));
        cm_src_block_compile(s.get(), group->id, file.name, file.text, scn_source(file.text), pass);
      }
    }
    for (const CompileError& e : cm_errors(s.get())) ADD_FAILURE() << to_utf8(e.file) << ":" << e.line << ": " << to_utf8(e.text);
    Library out(to_utf8(library_), Library::read_write);
    for (const BundleFile& file : files) {
      const uint16_t group = ob_find_group_id(s.get(), library_, entry_of(file.name));
      const std::vector<uint8_t> bytes = write_group(*s->group_table[group].data);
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
)") + std::u16string(counter)), 42);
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
)") + std::u16string(counter)), 1);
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
)") + std::u16string(counter)), 24);
}

}  // namespace
