// What scripts can't show of traces: their bytes, damage, the largest size, and depth.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <sstream>

#include "features/inspect/profile/model.h"
#include "features/inspect/profile/profile.h"
#include "features/inspect/profile/tree.h"
#include "hosts/application/application.h"
#include "platform/text/text.h"
#include "runtime/trace/trace.h"

namespace kx::inspect {
namespace {

using namespace std::string_literals;
using enum TraceCategory;

class Traces : public testing::Test {
 protected:
  void begin(TraceTimer timer = OB_TIMER_NONE) {
    ASSERT_EQ(ob_open_trace(s, to_utf16(path), timer), TraceResult::success);
    ob_begin_trace(s, u"t");
  }
  std::string small_trace() {
    begin();
    ob_trace_event(s, Activity::routine, entry, {0x406D0000, 2, 0xABCD});
    ob_trace_event(s, Activity::user, atomic, {9}, u"hi");
    ob_close_trace(s);
    return (std::stringstream() << std::ifstream(path).rdbuf()).str();
  }

  const TemporaryFolder folder;
  const std::string path = to_utf8(folder.file("trace"));
  const ApplicationSession session{{}};
  ObThis* const s = session.get();
  TraceFile file;
};

TEST_F(Traces, HaveTheirBytesAndTheirListing) {
  const std::string bytes = small_trace();
  EXPECT_EQ(bytes.substr(196, 16), "\x2E\x01\0\0\x50\x01\0\0\0\0\0\0\1\0\0\0"s);
  EXPECT_EQ(bytes.substr(232, 8), "\1\0\0\0\4\0\0\0"s);
  EXPECT_EQ(bytes.substr(264, 38), "\x09\1\1\0\0\0t\0"
                                   "\1\1\0\0\x6D\x40\2\0\0\0\xCD\xAB\0\0"
                                   "\7\3\x09\0\0\0\2\0\0\0h\0i\0"
                                   "\x09\2"s);
  char listing[2000] = {};
  std::FILE* const to = fmemopen(listing, sizeof listing, "w");
  ASSERT_EQ(file.open(path), TraceResult::success);
  EXPECT_EQ(dump_trace(file, to), TraceResult::success);
  std::fclose(to);
  EXPECT_THAT(listing, testing::EndsWith("Name: _typedef.grp\n\n\n\n\n"
                                         "Begin Entry       00000001 t\n"
                                         "Routine Entry     406D0000 00000002 0000ABCD \n"
                                         "User              00000009 hi\n"
                                         "Begin Exit        \n"));
}

TEST_F(Traces, ThatAreDamagedAreRefused) {
  const std::string whole = small_trace();
  const auto is_refused = [&](const std::string& bytes) {
    std::ofstream(path) << bytes;
    TraceFile one;
    if (one.open(path) == TraceResult::invalid_format) return true;
    for (TraceActivity a; one.next(a);) continue;
    return one.damaged();
  };
  EXPECT_FALSE(is_refused(whole));
  for (size_t length = 0; length < whole.size(); ++length) EXPECT_TRUE(is_refused(whole.substr(0, length))) << length;
  // Magic, version, offsets and counts; a kind, a category and a text's length; the length of a group's name.
  for (const size_t at : {0, 64, 199, 203, 207, 211, 272, 273, 295, 311})
    EXPECT_TRUE(is_refused(std::string(whole).replace(at, 1, "\x7F"))) << at;
}

TEST_F(Traces, AreClosedWholeBeforeTheyGetTooLarge) {
  begin(OB_TIMER_CLOCK);
  s->trace->largest = 200'000;
  uint32_t written = 0, read = 0;
  while (ob_trace_event(s, Activity::line, atomic, {1}) == TraceResult::success) ++written;
  EXPECT_EQ(ob_close_trace(s), TraceResult::not_open);
  ASSERT_EQ(file.open(path), TraceResult::success);
  for (TraceActivity a; file.next(a);) ++read;
  EXPECT_EQ(read, written + 2);
}

// Whether an event meets the full disk or only the closing does, it is told, and what is left is refused.
TEST_F(Traces, EndWhenTheDiskIsFull) {
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit small{270, before.rlim_max};
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  begin();
  const TraceResult closed = ob_close_trace(s);
  begin();
  const TraceResult ended = ob_end_trace(s);
  begin();
  TraceResult written = TraceResult::success;
  for (int i = 0; i < 100'000 && written == TraceResult::success; ++i)
    written = ob_trace_event(s, Activity::line, atomic, {1});
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(closed, TraceResult::close_error);
  EXPECT_EQ(ended, TraceResult::write_error);
  EXPECT_EQ(written, TraceResult::write_error);
  EXPECT_EQ(ob_close_trace(s), TraceResult::not_open);
  EXPECT_EQ(file.open(path), TraceResult::invalid_format);
}

TEST_F(Traces, ShowInTheDebugTraceWhileAModelIsBuilt) {
  struct Model : TraceModel {
    bool can_be_cancelled() const override { return false; }
    void begin() override {}
    bool add(const TraceActivity&) override { return true; }
    bool finish() override { return true; }
  } model;
  begin();
  ob_trace_event(s, Activity::routine, entry, {0x80010003, 2, 0xF000ABCD});
  ob_trace_event(s, Activity::line, atomic, {12});
  ob_trace_event(s, Activity::destroy, exit, {0x406D0000, 5});
  ob_trace_event(s, Activity::error, atomic, {uint32_t(-1)}, u"100%d");
  ob_close_trace(s);
  s->debug_trace.open(path + ".dbg");
  s->debug_trace.set_level(400, true);
  s->debug_trace.switch_on(true);
  model.name = to_utf16(path);
  ASSERT_EQ(model.build(s, nullptr), TraceResult::success);
  EXPECT_EQ((std::stringstream() << std::ifstream(path + ".dbg").rdbuf()).str(),
            "Begin Entry 0000000000000000 t\n"
            "Routine Entry 0000000000000000 3 8001 2 F000ABCD\n"
            "Line  0000000000000000 12\n"
            "Object Destroy Exit 0000000000000000 0 406D 00000005 Destroy\n"
            "Error  0000000000000000 -1 100%d\n"
            "Begin Exit 0000000000000000\n");
}

TEST_F(Traces, CanBeAMillionCallsDeep) {
  constexpr uint32_t depth = 1'000'000;
  begin();
  for (const TraceCategory category : {entry, exit})
    for (uint32_t i = 0; i < depth; ++i) ob_trace_event(s, Activity::routine, category, {0x406D0000, 2, 0});
  ob_close_trace(s);
  ASSERT_EQ(file.open(path), TraceResult::success);
  Profile profile(file.groups());
  TraceTree tree;
  for (TraceActivity a; file.next(a);) ASSERT_TRUE(profile.add(a) && tree.add(a));
  EXPECT_EQ(profile.finish() && tree.finish(), true);
  EXPECT_EQ(profile.routines().back()->hits, depth);
  uint32_t levels = 0;
  for (const TraceTreeNode* node = tree.root().last_child; node; node = node->last_child) ++levels;
  EXPECT_EQ(levels, depth);
}

TEST(Profiles, GiveEveryTickToOneRoutine) {
  const TraceGroup groups[] = {{.id = 1, .edit_time = 0, .name = u"a"}};
  Profile profile(groups);
  const auto routine = [&](TraceCategory category, int64_t time, uint32_t slot, uint32_t group = 1) {
    return profile.add({Activity::routine, category, time, {group, slot, 0}, {}});
  };
  routine(entry, 0, 1);
  routine(entry, 10, 2);
  routine(entry, 15, 2);
  routine(exit, 18, 2);
  routine(exit, 30, 2);
  routine(entry, 40, 3, 77);
  routine(exit, 50, 3, 77);  // of a group that the trace doesn't tell
  routine(exit, 100, 1);
  routine(entry, 100, 1);
  EXPECT_FALSE(routine(exit, 900, 2));
  profile.finish();
  ASSERT_EQ(profile.routines().size(), 3u);
  const ProfileRoutine &outer = *profile.routines()[1], &inner = *profile.routines()[2];
  EXPECT_EQ(std::tuple(profile.total(), outer.hits, outer.self.sum), std::tuple(100u, 1u, 80u));
  EXPECT_EQ(std::tuple(inner.self.sum, inner.total.sum, inner.self.least, inner.self.most),
            std::tuple(20u, 20u, 3u, 17u));
}

}  // namespace
}  // namespace kx::inspect
