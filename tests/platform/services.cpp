// The debug trace, events and clocks, external libraries, started programs, identifiers.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "platform/date/date.h"
#include "platform/library/modules.h"
#include "platform/text/guid.h"
#include "platform/thread/new_process.h"
#include "platform/thread/thread.h"
#include "platform/trace/log.h"
#include "platform/trace/trace.h"
#include "tests/platform/temp_folder.h"

namespace kx {
namespace {

using DebugTraceTest = TempFolder;
// A line is written only when a file is open, the trace is switched on and its level is on. Level
// 31 is turned on and off again, so its line must be missing, as must the one written before
// switch_on.
TEST_F(DebugTraceTest, WritesTheLevelsThatAreOn) {
  const std::string path = folder + "/trace.dbg";
  DebugTrace trace;
  trace.set_level(30, true);
  trace.set_level(91, true);
  trace.set_level(31, true);
  trace.set_level(31, false);
  trace.set_level(200, true);
  EXPECT_FALSE(trace.on(30)) << "no file";
  ASSERT_TRUE(trace.open(path));
  trace.write(30, u"too early");
  trace.switch_on(true);
  {
    // Writes its name and indents what follows by two spaces until the block ends, so "end" stands
    // at the margin again. A line gets its line break whether or not the text has one.
    TraceScope scope(trace, 30, u"routine");
    trace.write(91, u"%ld '%s'\n", 5, u"Größe");
    trace.write(31, u"not this");
  }
  trace.write(30, u"end");
  // An empty path closes the file, so that all of it can be read below.
  EXPECT_TRUE(trace.open(""));
  EXPECT_FALSE(trace.on(30));
  std::ifstream file(path);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "routine\n  5 'Größe'\nend\n");
  EXPECT_FALSE(trace.open(folder + "/no folder/trace.dbg"));
}

TEST(EventTest, ThreadsWakeEachOther) {
  using std::chrono::milliseconds;
  // A manual event stays set for every wait until it is reset. One made with true lets a single
  // waiter through for each set.
  Event manual, automatic(true);
  EXPECT_FALSE(manual.wait(milliseconds(0)));
  manual.set();
  manual.set();
  EXPECT_TRUE(manual.wait() && manual.wait());
  manual.reset();
  EXPECT_FALSE(manual.wait(milliseconds(1)));

  // Each call of an automatic event wakes one waiter.
  std::atomic<int> woken = 0;
  Event answer(true);
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
      threads.push_back(start_thread("waiter", [&](std::stop_token) {
        Event* const both[] = {&manual, &automatic};
        // wait_any gives the index of the event that came: 1 is the automatic one, and 0, the
        // manual one, ends the thread.
        while (wait_any(both) == 1) {
          ++woken;
          answer.set();
        }
      }));
    }
    for (int i = 0; i < 100; ++i) {
      automatic.set();
      // Waits for the answer before the next set, so that each of the 100 calls is taken up by
      // itself.
      ASSERT_TRUE(answer.wait());
    }
    // Must come before the end of the block, where the threads are joined: they leave their loops
    // only for this event.
    manual.set();
  }
  EXPECT_EQ(woken, 100);
}

TEST(ClockTest, CanBeSet) {
  struct Still final : Clock {
    int64_t utc_micro() const override { return 0; }
    // 2^32 milliseconds and 7 more, in nanoseconds. tick_count has 32 bits for milliseconds, so
    // only the 7 remain.
    int64_t elapsed_nano() const override { return (int64_t(1) << 32) * 1'000'000 + 7'000'000; }
  } const still;
  const int64_t before = current_clock().utc_micro();
  set_clock(&still);
  EXPECT_EQ(tick_count(), 7u) << "wrapped";
  EXPECT_EQ(current_clock().utc_micro(), 0);
  // Time 0 is the start of 1970, year 70, but west of Greenwich it is still 69.
  EXPECT_LE(datetime_now().year, 70);
  // Null brings back the usual clock, before the local one goes out of scope.
  set_clock(nullptr);
  EXPECT_GE(current_clock().utc_micro(), before);
}

// Ten lines of a kind in a minute, and then their count; and nothing that a terminal would obey.
TEST(LogTest, ToldOftenByStrangers) {
  struct Hand final : Clock {
    int64_t elapsed_nano() const override { return seconds * 1'000'000'000; }
    int64_t seconds = 1000;
  } clock;
  set_clock(&clock);
  const auto written = [](const auto& work) {
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
  };
  const std::string first = written([] {
    // Ten of the 13 lines are written and three only counted; the minute isn't over, so
    // write_log_counts adds nothing. The literal is split because \x9b would take the digits 3 and
    // 1 into its number. Each control character comes out as a space.
    for (int i = 0; i < 13; ++i)
      write_log_sparingly(u"eve\x9b"
                          u"31m\x85\x1b]\x7f is refused",
                          /*kind=*/u"refused");
    write_log_counts();
  });
  EXPECT_EQ(std::ranges::count(first, '\n'), 10);
  EXPECT_NE(first.find(" eve 31m  ]  is refused\n"), std::string::npos) << first;
  clock.seconds += 61;
  EXPECT_NE(written([] { write_log_counts(); }).find(" 3 more like this: eve"), std::string::npos);
  // The count has been told once and is not told again.
  EXPECT_EQ(written([] { write_all_log_counts(); }), "");
  const std::string last = written([] {
    for (int i = 0; i < 11; ++i) write_log_sparingly(u"refused");
    // Unlike write_log_counts, this doesn't wait for the minute to end: the clock hasn't moved
    // since the 11 calls.
    write_all_log_counts();
  });
  EXPECT_NE(last.find(" 1 more like this: refused"), std::string::npos) << last;
  set_clock(nullptr);
}

TEST(ModuleTest, FindsLibrariesByTheirOldNames) {
  const auto shared = load_module(u"KXSHR100.DLL");
  ASSERT_TRUE(shared);
  // Case and the ending .dll make no difference: both names give the same module.
  EXPECT_EQ(shared, load_module(u"kxshr100"));
  EXPECT_EQ(shared->find("no such function"), nullptr);
  const auto math = load_module(u"libm.so.6");
  ASSERT_TRUE(math && math->find("cos"));
  EXPECT_EQ(reinterpret_cast<double (*)(double)>(math->find("cos"))(0), 1);

  std::string why;
  EXPECT_FALSE(load_module(u"c:\\none\\orders.dll", &why));
  EXPECT_NE(why, "");
  int function;
  // Makes a module of this name loadable though there is no such file. Only the address of
  // function is compared, it is never called.
  provide_function(u"orders.dll", "total", &function);
  ASSERT_TRUE(load_module(u"Orders"));
  EXPECT_EQ(load_module(u"Orders")->find("total"), &function);
  // Null takes the function away, but the module can still be loaded.
  provide_function(u"orders.dll", "total", nullptr);
  EXPECT_EQ(load_module(u"Orders")->find("total"), nullptr);
  hide_module(u"ORDERS.dll", true);
  EXPECT_FALSE(load_module(u"orders.dll"));
  hide_module(u"orders.dll", false);
  EXPECT_TRUE(load_module(u"orders.dll"));
}

// Files that are there, but no libraries. The loader's words depend on the user's language.
TEST_F(TempFolder, ALibraryThatCantBeLoadedIsNamedWithTheReason) {
  // Cuts the name off the message, so that only the reason is left; it is empty for files that
  // don't exist.
  const auto told = [&](const std::string& name) {
    const std::string text = to_utf8(missing_library(to_utf16(name)));
    EXPECT_TRUE(text.starts_with(name)) << text;
    return text.substr(name.size());
  };
  EXPECT_EQ(told("absent.dll"), "");
  EXPECT_EQ(told("libabsent.so.1"), "");
  EXPECT_EQ(told(folder + "/absent.dll"), "");
  std::ofstream(folder + "/libshort.so").put('x');
  // For short.dll the file libshort.so beside it is tried as well, and the reason names the file
  // that failed.
  EXPECT_THAT(told(folder + "/short.dll"), testing::HasSubstr("libshort.so: "));
  std::ofstream(folder + "/real.dll").put('x');
  EXPECT_EQ(told(folder + "/real.dll"), " (the name of a library ends in .so)");
}

TEST(NewProcessTest, HearsSignalsThatItsServerWaitsFor) {
  sigset_t awaited;
  sigset_t before;
  ::sigemptyset(&awaited);
  ::sigaddset(&awaited, SIGTERM);
  ::pthread_sigmask(SIG_BLOCK, &awaited, &before);
  // A signal mask is inherited through fork and exec. If SIGTERM stayed blocked in the child, the
  // shell would outlive its own kill and exit with 3; WIFSIGNALED below tells the two apart.
  const pid_t child = NewProcess().start({"sh", "-c", "kill $$; exit 3"});
  ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
  ASSERT_TRUE(child);
  int status = 0;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  EXPECT_TRUE(WIFSIGNALED(status));
}

TEST(GuidTest, ReadsWhatItPrints) {
  const Guid id = new_guid();
  EXPECT_NE(id, new_guid());
  EXPECT_EQ(parse_guid(guid_text(id)), id);
  const Guid known{0x6B29FC40, 0xCA47, 0x1067, {0xB3, 0x1D, 0, 0xDD, 1, 6, 0x62, 0xDA}};
  EXPECT_EQ(guid_text(known), u"{6B29FC40-CA47-1067-B31D-00DD010662DA}");
  // Spaces in front, small letters and text behind the closing brace are accepted. A tab in front,
  // characters that aren't hex digits or a missing brace are not.
  EXPECT_EQ(parse_guid(u"  {6b29fc40-ca47-1067-b31d-00dd010662da} x"), known);
  EXPECT_EQ(parse_guid(u"{6Bx-----------------------------------"), std::nullopt);
  EXPECT_EQ(parse_guid(u"\t{6B29FC40-CA47-1067-B31D-00DD010662DA}"), std::nullopt);
  EXPECT_EQ(parse_guid(u"{6B29FC40-CA47-1067-B31D-00DD010662DA"), std::nullopt);
  EXPECT_EQ(parse_guid(u"    "), std::nullopt);
}

}  // namespace
}  // namespace kx
