// Programs that embed the machine, and the order of the operations that they and extensions are compiled against.
#include <gmock/gmock.h>
#include <kx/extension.h>
#include <kx/run.h>
#include <kx/values.h>

#include <chrono>
#include <cstring>
#include <thread>

#include "support.h"
#include "tests/places.h"

namespace {

template <class Member>
size_t slot(Member member) {
  uintptr_t offset;
  std::memcpy(&offset, &member, sizeof offset);
  return offset / sizeof(void*);
}

TEST(ExtensionInterface, SlotsStayWhereTheyAre) {
  using S = IKX_Session;
  using V = IKX_Value;
  // clang-format off
  const std::pair<size_t, size_t> slots[] = {
      {slot(&S::InitCallInfo), 6}, {slot(&S::AddIntArgument), 14}, {slot(&S::AddStringTextArgument), 20},
      {slot(&S::InvokeClassFunction), 32}, {slot(&S::NewObject), 47}, {slot(&S::GetIntField), 57},
      {slot(&S::SetStringTextField), 80}, {slot(&S::GetSharedVarID), 92}, {slot(&S::SetIntSharedVar), 115},
      {slot(&S::GetGlobalVarID), 133}, {slot(&S::IsNativeObject), 174}, {slot(&S::GetIntArrayItem), 186},
      {slot(&S::SetObjectArrayItem), 218}, {slot(&S::NewDate), 227}, {slot(&S::NewProxyObject), 247},
      {slot(&S::SetProp), 255}, {slot(&S::CreateResultSet), 265}, {slot(&S::ReleaseDateTime), 276},
      {slot(&V::GetInt), 8}, {slot(&V::GetObject), 18}, {slot(&V::SetInt), 25}, {slot(&V::SetStringText), 35},
      {slot(&V::IsReadOnly), 43}, {slot(&IKX_VM::RunApplication), 4}, {slot(&IKX_VisualObject::GetEventID), 5}};
  // clang-format on
  for (const auto& [is, was] : slots) EXPECT_EQ(is, was);
}

class Host : public InFolder {
 protected:
  void SetUp() override {
    InFolder::SetUp();
    ASSERT_EQ(KX_GetVM(&vm), KXR_OK);
    name = wide(library);
    libraries[0] = name.c_str();
  }
  IKX_VM* vm = nullptr;
  std::u16string name;
  const char16_t* libraries[1];
};

TEST_F(Host, DrivesAnImportedClassOfEitherTextMode) {
  for (const std::string module : {"sample", "sample_multibyte"}) {
    const std::string file = binaries + "/lib" + module + ".so";
    ASSERT_EQ(import(module), "Adding file: " + file + " into KXD:" + library + " ... Succeeded!\n");
    IKX_Session* s = nullptr;
    ASSERT_EQ(vm->CreateSession(u"__kx_default_application", libraries, 1, &s), KXR_OK);
    std::string notices;
    s->SetProp(u"notices", &notices);
    KXClass* const type = s->FindClass(s->FindGroup(u"n_calc", KXG_USER_OBJECT), u"n_calc");
    KXObject* const calc = s->NewObject(type);
    ASSERT_TRUE(calc && s->NewObject(type));

    KXCallInfo call;
    const auto run = [&](const char16_t* method, auto prepare) {
      s->FreeCallInfo(&call);
      const KXId id = s->GetMethodID(type, method, false, u"", true);
      ASSERT_EQ(s->InitCallInfo(type, id, &call), KXR_OK);
      prepare(call.args);
      EXPECT_EQ(s->InvokeObjectFunction(calc, id, &call), KXR_OK);
    };
    run(u"of_add", [](IKX_ValueList* a) {
      a->GetAt(0)->SetLong(2);
      a->GetAt(1)->SetLong(3);
    });
    EXPECT_EQ(call.result->GetLong(), 5);
    run(u"of_twice", [](IKX_ValueList* a) { a->GetAt(0)->SetLong(21); });
    EXPECT_EQ(call.args->GetAt(0)->GetLong(), 42);
    run(u"quoted", [](IKX_ValueList* a) { a->GetAt(0)->SetStringText(u"ä"); });
    EXPECT_TRUE(s->GetString(call.result->GetString()) == std::u16string(u"«ä»"));

    run(u"of_fail", [](IKX_ValueList*) {});
    KXObject* const error = s->GetException();
    ASSERT_TRUE(error);
    s->ClearException();
    std::u16string told = s->GetClassName(s->GetClass(error));
    for (const KXId field : {1, 3, 4, 7}) told.append(u"|").append(s->GetString(s->GetStringField(error, field)));
    EXPECT_TRUE(told == u"kxxruntimeerror|Error calling method of a KXNI object|n_calc|of_fail|" + wide(file));
    EXPECT_EQ(notices, "1");
    s->Release();
    EXPECT_EQ(notices, "12");
  }
}

TEST_F(Host, WhatItKeepsOfAnEndedSessionRefuses) {
  ASSERT_THAT(import("sample"), testing::HasSubstr("Succeeded"));
  const auto begin = [this](KXCallInfo& call) {
    IKX_Session* s = nullptr;
    EXPECT_EQ(vm->CreateSession(nullptr, libraries, 1, &s), KXR_OK);
    KXClass* const type = s->FindClass(s->FindGroup(u"n_calc", KXG_USER_OBJECT), u"n_calc");
    EXPECT_EQ(s->InitCallInfo(type, s->GetMethodID(type, u"of_add", false, u"", true), &call), KXR_OK);
    call.args->GetAt(0)->SetLong(7);
    return s;
  };
  KXCallInfo old, call;
  IKX_Session* s = begin(old);
  IKX_Value* const argument = old.args->GetAt(0);
  IKX_Value* const acquired = s->AcquireValue(argument);
  argument->SetLong(7);
  s->Release();
  s = begin(call);  // takes nothing over that the first session has had
  const auto use = [&] {
    EXPECT_EQ(old.args->GetCount(), 0);
    EXPECT_EQ(old.args->GetAt(0), nullptr);
    for (IKX_Value* const value : {argument, acquired, old.result}) {
      EXPECT_EQ(value->GetLong() + value->GetType() + value->IsByRef(), 0);
      EXPECT_EQ(value->GetString(), nullptr);
      EXPECT_EQ(value->GetClass(), nullptr);
      EXPECT_LT(value->SetLong(1), 0);
      EXPECT_LT(value->SetStringText(u"late"), 0);
      EXPECT_LT(value->SetToNull(), 0);
    }
  };
  use();
  std::thread(use).join();
  EXPECT_EQ(call.args->GetAt(0)->GetLong(), 7);
  s->Release();
}

// The fault happens in one of the session's own operations, which reads a wild text.
TEST_F(InFolder, AFaultLeavesTheRuntimeToOthers) {
  import("faulty");
  compile("-- f_fault.srf --\nglobal function string f_fault ()\nn_faulty f\nf = create n_faulty\n"
          "try\nf.misbehave(6)\ncatch (kxxruntimeerror e)\nreturn 'caught'\nend try\nreturn ''\nend function\n");
  const char* const names[] = {library.c_str()};
  const FNOptions options = {.libraries = names, .library_count = 1, .application = nullptr, .machine_code = 0};
  FNRuntime* const runtime = FN_RuntimeCreate(&options);
  const auto run = [&] {
    OBValue* const outcome = rtRoutineExecByName(runtime, nullptr, "f_fault", nullptr, 0, 0);
    ASSERT_TRUE(outcome) << FN_GetLastError()->text;
    EXPECT_STREQ(rt_value_text(runtime, outcome), "caught");
    rtDataFree(runtime, outcome);
  };
  run();
  std::thread(run).join();
  FN_RuntimeDestroy(runtime);
}

TEST_F(Host, RunsAnApplicationAndWhatItPosts) {
  compile("-- demo.sra --\nglobal type demo from application\nend type\n"
          "global variables\nstring heard\nend variables\n"
          "event open (string line)\nheard = line\nthis.post more()\nend event\n"
          "subroutine more ()\nheard += '!'\nend subroutine\n"
          "event systemerror\nheard = string(error.number)\nend event\n"
          "subroutine fail ()\nlong a[1]\na[len(heard)] = 1\nend subroutine\n");
  const std::string line(400, 'x');
  const char* const names[] = {library.c_str()};
  IKX_SessionAnsi* s = nullptr;
  ASSERT_EQ(vm->RunApplicationAnsi("Demo", names, 1, line.c_str(), &s), KXR_OK);
  KXString* const heard = s->GetStringGlobalVar(s->GetGlobalVarID("heard"));
  EXPECT_EQ(s->GetString(heard), line);
  EXPECT_TRUE(s->ProcessMessage());
  EXPECT_FALSE(s->ProcessMessage());
  EXPECT_EQ(s->GetString(heard), line + "!");

  // Another session takes none of this one's handles.
  IKX_Session* other = nullptr;
  EXPECT_EQ(vm->CreateSession(u"missing", libraries, 1, &other), KXR_NO_RUNTIME);
  const char16_t* const misspelt[] = {u"missing.kxl"};
  EXPECT_EQ(vm->CreateSession(nullptr, misspelt, 1, &other), KXR_NO_RUNTIME);
  ASSERT_EQ(vm->RunApplication(nullptr, libraries, 1, u"", &other), KXR_NO_APPLICATION);
  other->NewString(u"a");
  other->NewString(u"b");
  EXPECT_EQ(other->GetString(heard), nullptr);
  other->Release();
  EXPECT_EQ(other->FindGroup(u"demo", KXG_APPLICATION), nullptr);  // nor does one that has ended
  other->Release();

  // An exception that the host leaves pending is one that nobody has caught.
  KXObject* const application = s->GetObjectGlobalVar(s->GetGlobalVarID("demo"));
  const KXId fail = s->GetMethodID(s->GetClass(application), "fail", false, "", true);
  KXCallInfo call;
  s->PushLocalFrame();
  s->InitCallInfo(s->GetClass(application), fail, &call);
  s->InvokeObjectFunction(application, fail, &call);
  EXPECT_TRUE(s->HasExceptionThrown());
  s->PopLocalFrame();
  EXPECT_STREQ(s->GetString(heard), "3");
  s->Release();
  EXPECT_FALSE(s->ProcessMessage());
}

TEST_F(Host, HasAVisualClassDrawnWithoutAnObject) {
  import("gauge_multibyte");
  compile("-- u_mine.sru --\nglobal type u_mine from u_gauge\nend type\n");
  IKX_Session* s = nullptr;
  ASSERT_EQ(vm->CreateSession(nullptr, libraries, 1, &s), KXR_OK);
  KXGroup* const group = s->FindGroup(u"u_mine", KXG_USER_OBJECT);
  KXArrayInfo* const info = s->GetArrayInfo(s->NewUnboundedObjectArray(s->FindClass(group, u"u_mine")));
  EXPECT_EQ(DrawZorvObject(s, nullptr, 0, 0, 30, 0, info->itemGroup, info->itemType, 0, 0, 200, 7, 0, 0), 231);
  EXPECT_EQ(DrawZorvObject(s, nullptr, 0, 0, 30, 0, group, 0x8777, 0, 0, 200, 7, 0, 0), 0);
  s->Release();
}

TEST_F(Host, ShowsAChangedFieldAndRunsItsWindows) {
  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  compile("-- demo.sra --\nglobal type demo from application\nend type\n"
          "global variables\nwindow shown\nstring heard\nend variables\n"
          "event open (string line)\nopen(w_main)\nshown = w_main\nend event\n"
          "-- w_main.srw --\nglobal type w_main from window\nwidth = 1000\nheight = 500\nend type\n"
          "event resize (ulong kind, integer w, integer h)\nheard = string(width)\nend event\n"
          "event timer\nheard = 'timer'\nend event\n"
          "event open\ntimer(0.01)\nend event\n");
  const char* const names[] = {library.c_str()};
  IKX_SessionAnsi* s = nullptr;
  ASSERT_EQ(vm->RunApplicationAnsi("demo", names, 1, "", &s), KXR_OK);
  const auto hears = [s](const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    for (; std::chrono::steady_clock::now() < end; s->ProcessMessage())
      if (s->GetString(s->GetStringGlobalVar(s->GetGlobalVarID("heard"))) == text) return true;
    return false;
  };
  EXPECT_TRUE(hears("timer"));
  KXObject* const window = s->GetObjectGlobalVar(s->GetGlobalVarID("shown"));
  const KXId width = s->GetFieldID(s->GetClass(window), "width");
  EXPECT_EQ(s->SetIntField(window, width, 2048) + s->UpdateField(window, width), KXR_OK);
  EXPECT_TRUE(hears("2048"));
  s->Release();
}

// ---- kx import

using Import = InFolder;

TEST_F(Import, TheExampleRunsWhereverItsFolderGoes) {
  std::filesystem::create_directory(folder + "/first");
  std::filesystem::copy(binaries + "/libwordcount.so", folder + "/first");
  EXPECT_THAT(kx("import -o first/words.kxl 'first/lib*.so'"), testing::EndsWith("Succeeded!\n"));
  EXPECT_EQ(kx("compile -o first/words.kxl " KX_SOURCE "/examples/extension/words.kxs"), "");
  std::filesystem::rename(folder + "/first", folder + "/second");
  EXPECT_EQ(kx("run second/words.kxl words"), "new: to\nnew: be\nnew: or\nnew: not\n'be' came 2 times\n");
}

TEST_F(Import, WithoutThePlusReplacesALibraryAndNoOtherFile) {
  const std::u16string module = wide(binaries + "/libwordcount.so"), target = wide(library);
  const char16_t* const words[] = {u"", target.c_str(), module.c_str()};
  std::ofstream(library) << "a letter";
  EXPECT_EQ(ob_save_dll_to_kxd(3, words), 0);
  EXPECT_EQ(std::filesystem::file_size(library), 8u);
  std::filesystem::remove(library);
  import("gauge");
  EXPECT_THAT(kx("dump test.kxl u_gauge.udo"), testing::Not(testing::EndsWith("status 1")));
  EXPECT_EQ(ob_save_dll_to_kxd(3, words), 1);
  EXPECT_THAT(kx("dump test.kxl u_gauge.udo"), testing::EndsWith("status 1"));
}

TEST_F(Import, TellsWhatIsWrongAndWritesNothing) {
  const std::string head = "class n_a from nonvisualobject\n";
  const std::pair<std::string, std::string> cases[] = {
      {"\n\nfunction long f()", "line 3. Found 'function', expected '<class or globalfunctions or forward>'"},
      {head + " \n", "line 2. Found '<EOL>', expected '<start of command>'"},
      {"class n_a from nonvisualobject\r\n", "expected '<super class>'"},
      {"class " + std::string(41, 'n') + " from structure", "expected '<word>'"},
      {head + "function long f(long a[5 to 2])", "Found '2', expected '<greater number>'"},
      {head + "function long f(long a[1,])", "Found '<]>', expected '<number>'"},
      {head + "function long f(long a long b)", "Found 'long', expected '<,or)>'"},
      {head + "end forward", "Found 'forward', expected 'class'"},
      {head + "globalfunctions", "expected 'globalfunctons'"},
      {"globalfunctions\nsubroutine f()", "Found subroutine in line:2, Not in correct status"},
      {"globalfunctions\nfunction int f()\nfunction int F(int a)", "Duplicate global function:f in line:3"},
      {head + "subroutine e()\nevent e kxm_clicked", "Duplicate event:e in line:3"},
      {head + "event e kxm_nothing", "Invalid event token name:kxm_nothing in line:2"},
      {head + "subroutine f(int a)\nfunction int f(int b)", "Duplicate routine:f in class:n_a"},
      {head + "function n_none f()", "Undeclared type: n_none \nAn exception throwed"},
      {head + "end class\nclass n_b from n_none", "Can not find parent class:n_none"},
      {"class n_a from n_a", "Can not find parent class:n_a"},
      {"class window from nonvisualobject", "Can not declare class:window"}};
  for (const auto& [description, message] : cases) {
    setenv("KX_TEST_DESCRIPTION", description.c_str(), true);
    EXPECT_THAT(import("described"),
                testing::AllOf(testing::HasSubstr(message), testing::EndsWith("Failed!\nstatus 1")));
  }
  EXPECT_THAT(kx("dump test.kxl n_a.udo"), testing::EndsWith("status 1"));
  setenv("KX_TEST_DESCRIPTION", "", true);
  EXPECT_THAT(import("described"), testing::EndsWith("Succeeded!\n")) << "a module may describe nothing yet";
  EXPECT_THAT(import("kxvm100"), testing::StartsWith("Can not get function(KXX_GetDescription) entry point.\n"));
  EXPECT_EQ(kx("import -o test.kxl none.so"), "File: none.so was not found.\nstatus 1");
}

TEST_F(Import, AMissingModuleIsAnErrorOfTheScript) {
  setenv("KX_TEST_DESCRIPTION", "globalfunctions\nfunction long f_gone()", true);
  std::filesystem::copy(binaries + "/libdescribed.so", folder + "/libgone.so");
  kx("import -o test.kxl libgone.so");
  compile(
      "-- demo.sra --\nglobal type demo from application\nend type\nevent open (string line)\nf_gone()\nend event\n");
  std::filesystem::remove(folder + "/libgone.so");
  EXPECT_THAT(kx("run test.kxl demo"), testing::ContainsRegex("libgone.so.*status 1"));
}

}  // namespace
