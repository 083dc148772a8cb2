// The library of built-in types that is part of the machine.
#include <gtest/gtest.h>

#include <set>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/model/native.h"
#include "runtime/model/session.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/typedef.h"

using namespace kx;

namespace {

// Checks the published built-in library by reading groups out of it in deployed mode. One test
// walks the classes of the large type group and counts prototypes, bindings and distinct functions
// against lower bounds, so growth passes and loss fails. The other reads single objects and
// compares ancestor and slots exactly. Either way publish_builtin_library has to run before a
// Library is opened on that name.
std::unique_ptr<OB_GROUP_DATA> read_builtin_types() {
  publish_builtin_library();
  GroupResult result = ob_read_group(Library(to_utf8(builtin_library)), builtin_group, SessionMode::deployed);
  EXPECT_EQ(result.code, group_read);
  return std::move(result.group);
}

// They may grow. What gets lost would be missed by applications.
TEST(BuiltinTypes, AreComplete) {
  const auto group = read_builtin_types();
  ASSERT_TRUE(group);
  size_t classes = 0, with_natives = 0, bindings = 0;
  std::set<std::string> functions;
  for (const auto& type : group->types.classes) {
    if (type->descriptor.kind() != OB_TYPE_DESCRIPT::a_class) continue;
    ++classes;
    size_t own = 0;
    for (const OB_PROTOTYPE& p : type->prototypes) {
      // A prototype that is not native and whose routine is 0xFFFF has nothing bound to it, so it
      // does not count.
      if (p.kind() != OB_PROTOTYPE::native && p.routine == 0xFFFF) continue;
      ++own;
      const std::u16string_view library = group->types.names.text(p.library);
      const bool shared = p.kind() == OB_PROTOTYPE::native && same_name(library, builtin_library);
      // Natives of the built-in library count once per alias, however many prototypes share it.
      // Anything else gets a running number as its key: with 10 bindings in earlier classes, the
      // third of this class becomes "13".
      functions.insert(shared ? to_utf8(group->types.names.text(p.alias)) : std::to_string(bindings + own));
    }
    bindings += own;
    with_natives += own != 0;
  }
  EXPECT_GE(group->types.classes.size(), 302u);
  EXPECT_GE(classes, 179u);
  EXPECT_GE(with_natives, 88u);
  EXPECT_GE(bindings, 2543u);
  EXPECT_GE(functions.size(), 1682u);
  // Type ids of this group start at 0x4000, so the difference is the index in the class table.
  const OB_CLASS_ENTRY& ravelin = *group->types.classes[ids::type::ravelin - 0x4000];
  EXPECT_GE(ravelin.header.slots, 436);
  EXPECT_GE(ravelin.image.size(), 31u);
}

// Objects that come with the classes, each with its ancestor and the functions that it replaces.
TEST(BuiltinTypes, ComeWithObjects) {
  publish_builtin_library();
  const Library library(to_utf8(builtin_library));
  const struct {
    std::u16string_view entry;
    uint16_t ancestor;
    std::vector<uint16_t> slots;
  } objects[] = {{default_application, ids::type::application, {0, 1}},
                 {u"plugincontextinformation.udo", ids::type::contextinformation, {22, 23}},
                 {u"rtxcontextinformation.udo", ids::type::contextinformation, {22, 23}},
                 {u"plugincontextkeyword.udo", ids::type::contextkeyword, {22}}};
  for (const auto& object : objects) {
    const GroupResult result = ob_read_group(library, object.entry, SessionMode::deployed);
    ASSERT_EQ(result.code, group_read) << to_utf8(object.entry);
    const OB_CLASS_ENTRY& type = *result.group->types.classes[0];
    EXPECT_EQ(type.header.ancestor, object.ancestor);
    std::vector<uint16_t> slots;
    // Slots are kept in prototype order, so a changed order fails as well.
    for (const OB_PROTOTYPE& p : type.prototypes) slots.push_back(p.slot);
    EXPECT_EQ(slots, object.slots) << to_utf8(object.entry);
  }
}

}  // namespace
