/*
 * These tests write a small tree of elements as a compound file in memory, damage each byte in
 * turn and read it back, and then let two documents opened on the same path save one after the
 * other. In the first test a reader may either refuse the file or return the whole tree. In the
 * second the later writer must get an error instead of overwriting what the earlier one saved.
 */
#include "platform/com/compound/compound.h"

#include <gtest/gtest.h>

#include "tests/platform/temp_folder.h"

namespace kx::com {
namespace {

std::shared_ptr<Element> stream(size_t size) {
  const auto made = std::make_shared<Element>(Element{.is_storage = false});
  made->data.resize(size);
  return made;
}

// Counts the element itself and everything below it. The data is read in full although the total
// doesn't need it, so the walk touches each stream's content too.
size_t count_members(const Element& element) {
  std::vector<std::byte> all(element.data.size());
  element.data.read(0, all);
  size_t count = 1;
  for (const auto& [name, member] : element.members) count += count_members(*member);
  return count;
}

// A file that opened without some of its members would lose them when it is written back.
TEST(CompoundFile, IsRefusedOrWholeWhateverByteIsDamaged) {
  Element root;
  const auto folder = std::make_shared<Element>();
  for (const size_t size : {0, 1, 64, 700, 4096})
    folder->add(u"s" + std::u16string(size % 9 + 1, u'a' + size % 7), stream(size));
  root.add(u"folder", folder);
  const std::vector<std::byte> bytes = compound_bytes(root);
  for (size_t at = 0; at < bytes.size(); ++at)
    for (const int bits : {1, 0xFF}) {
      std::vector<std::byte> damaged = bytes;
      damaged[at] ^= std::byte(bits);
      try {
        // Only DamagedFile counts as a refusal; an exception of another type leaves the try block
        // and fails the test.
        ASSERT_EQ(count_members(*read_compound(std::make_shared<Source>(damaged))), count_members(root)) << at;
      } catch (const DamagedFile&) {}
    }
}

using CompoundDocument = TempFolder;

TEST_F(CompoundDocument, KeepsWhatAnotherWriterHasSavedFirst) {
  const FileUse shared{.write = true, .create = true};
  const auto first = Document::open(folder + "/a", shared), second = Document::open(folder + "/a", shared);
  first->changed = first->root->add(u"one", stream(1));
  second->changed = second->root->add(u"two", stream(1));
  first->flush();
  EXPECT_THROW(second->flush(), std::system_error);
  // The name was added as "one", so this lookup also relies on names matching without regard to
  // case.
  EXPECT_TRUE(Document::open(folder + "/a", {})->root->find(u"ONE"));
}

}  // namespace
}  // namespace kx::com
