// A feature's library is loaded by the first call of one of its natives, and no earlier.
#include <gmock/gmock.h>

#include "platform/file/whole_file.h"
#include "platform/library/modules.h"
#include "tests/functions/script.h"

namespace kx {
namespace {

using Features = Script;

TEST_F(Features, AreNotLoadedForCallsThatNeverRun) {
  std::string maps;
  EXPECT_EQ(run("window w\n if n = 1 then open(w)\n say(1)\n host()",
                [&](ObThis*) { maps = *read_whole_file("/proc/self/maps"); }),
            "1");
  for (const char* library : {"libkxwindows", "libkxzqe", "libcairo"})
    EXPECT_THAT(maps, testing::Not(testing::HasSubstr(library)));
}

TEST_F(Features, AMissingLibraryIsNamed) {
  hide_module(u"kxwindows", true);
  EXPECT_THAT(run("try\n getfocus()\n catch (runtimeerror e)\n say(e.number)\n say(e.text)\n end try"),
              testing::StartsWith("14 Error opening DLL library libkxwindows.so"));
  hide_module(u"kxwindows", false);
}

}  // namespace
}  // namespace kx
