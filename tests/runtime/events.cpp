// The table of system events.
#include "runtime/events/events.h"

#include <gtest/gtest.h>

#include "runtime/model/value.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"

using namespace kx;

// Checks the system event table in both directions, the arguments that events declare, and the
// slot a class has for an enumerated event. Searching for the name of every index must give that
// index back, so no two events share a name. Lookup ignores case, and the name at 673 is empty.
TEST(SystemEvents, AreFoundByName) {
  for (uint16_t i = 0; i < FN_SysEvtCount(); ++i) EXPECT_EQ(FN_SysEvtSrch(FN_SysEvtName(i)), i);
  EXPECT_EQ(FN_SysEvtSrch(u"KXM_Activate"), 0);
  EXPECT_EQ(FN_SysEvtSrch(u"kxm_inkpgesture"), 672);
  EXPECT_EQ(FN_SysEvtSrch(u"kxm_none"), no_system_event);
  EXPECT_EQ(FN_SysEvtName(673), u"");
}

TEST(SystemEvents, DeclareTheirArguments) {
  const auto size = FN_LookupEventDecl(FN_SysEvtSrch(u"kxm_size"));
  ASSERT_EQ(size.size(), 3u);
  EXPECT_EQ(size[0].name, u"sizetype");
  EXPECT_EQ(size[0].type, type_ulong);
  EXPECT_EQ(size[2].type, type_integer);
  const auto text = FN_LookupEventDecl(FN_SysEvtSrch(u"kxm_gettext"));
  ASSERT_EQ(text.size(), 1u);
  EXPECT_TRUE(text[0].by_reference);
  EXPECT_EQ(FN_LookupEventDecl(672).size(), 1);  // the gesture
  EXPECT_EQ(FN_LookupEventDecl(561).back().name, u"handle2");
}

TEST(SystemEvents, AreNamedByEnumeratedValues) {
  EXPECT_EQ(posted_event_slot(ids::type::window, ids::trigevent::resize), ids::window::event::resize);
  EXPECT_EQ(posted_event_slot(ids::type::commandbutton, ids::trigevent::rbuttondown), 44);
  // This class has no slot for the event, which 0xFFFF says.
  EXPECT_EQ(posted_event_slot(ids::type::nonvisualobject, ids::trigevent::resize), 0xFFFF);
}
