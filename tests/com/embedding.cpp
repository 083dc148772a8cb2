// Objects that live in a window, without the window: what their storage keeps, links, and what is copied.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <bit>
#include <fstream>
#include <thread>

#include "platform/com/embedding/embedding.h"
#include "platform/file/whole_file.h"
#include "platform/text/text.h"
#include "tests/platform/temp_folder.h"

using namespace kx;
using namespace kx::com;

namespace {

struct Embedding : TempFolder {};

// The tests need this to be a class that no component has registered.
const CLSID absent = {0x12345678, 1, 2, {3}};

// The stream is a temporary, so the file is closed and its text written out by the end of the
// statement, before a test looks at it.
void write(const std::string& path, std::string_view text) { std::ofstream(path, std::ios::binary) << text; }

// Gives "none" when the object offers no text, so a comparison fails with a readable value instead
// of reading an empty optional.
std::string contents(IOleObject* object) {
  const Ref data = query<IDataObject>(object);
  return data_of(data.get(), text_type).value_or("none");
}

// Turns a whole tree into file bytes, so that one comparison covers names, data, class ids and
// state bits together.
std::string bytes_in(const std::shared_ptr<Element>& tree) {
  const std::vector<std::byte> file = compound_bytes(*tree);
  return {reinterpret_cast<const char*>(file.data()), file.size()};
}

}  // namespace

// A document, and a control with its class one storage further in.
TEST_F(Embedding, AnUnknownClassKeepsEveryStream) {
  // Without control, the class id is on the outer storage and the inner one is just a nested part.
  // With it, the outer storage has no class id and the inner one carries it.
  for (const bool control : {false, true}) {
    const auto tree = std::make_shared<Element>(), inner = std::make_shared<Element>();
    (control ? inner : tree)->class_id = std::bit_cast<std::array<uint8_t, 16>>(absent);
    inner->state_bits = 7;
    write_stream(*inner, u"\x03Part", std::string(5000, 'x'));
    write_stream(*tree, control ? u"KXOCXSTREAM" : u"Pages", "properties");
    tree->add(u"KXOCXSTORAGE", inner);

    Ref<IOleObject> object;
    ASSERT_EQ(OleLoad(storage_on(tree).get(), nullptr, object.out()), S_OK);
    CLSID id;
    OLEVERB verb;
    EXPECT_EQ(object->GetUserClassID(&id), S_OK);
    EXPECT_TRUE(id == absent);
    // S_FALSE for the first index means that the list of verbs is empty, which fits the refusal of
    // the primary verb below.
    EXPECT_EQ(object->GetVerb(0, &verb), S_FALSE);
    EXPECT_EQ(object->DoVerb(OLEIVERB_PRIMARY, nullptr), OLEOBJ_E_NOVERBS);

    const auto saved = std::make_shared<Element>();
    ASSERT_EQ(OleSave(object.get(), storage_on(saved).get(), 1), S_OK);
    // The saved tree must match byte for byte, so the class id, the state bits and the stream
    // whose name starts with a control character all have to survive.
    EXPECT_EQ(bytes_in(saved), bytes_in(tree)) << control;
  }
}

TEST_F(Embedding, ALinkFollowsItsFileAndOutlivesIt) {
  // In display names "!" usually separates a file from an item inside it, so this name checks that
  // an existing file with that character is still found.
  const std::string path = folder + "/plan!.txt";
  write(path, "first");
  Ref<IMoniker> source;
  Ref<IOleObject> link, embedded, again;
  ASSERT_EQ(MkParseDisplayName(to_utf16(path).c_str(), source.out()), S_OK);
  ASSERT_EQ(OleCreateLink(source.get(), nullptr, link.out()), S_OK);
  ASSERT_EQ(OleCreateFromFile(to_utf16(path).c_str(), nullptr, embedded.out()), S_OK);
  const Ref as_link = query<IOleLink>(link.get());
  EXPECT_EQ(as_link->IsUpToDate(), S_OK);
  // The new text is 10 bytes against 5, so the file changes in size as well as in content.
  write(path, "second one");
  EXPECT_EQ(as_link->IsUpToDate(), S_FALSE);
  EXPECT_EQ(as_link->Update(), S_OK);
  EXPECT_EQ(contents(link.get()), "second one");
  // The embedded object took its copy when it was created, so updating the link must not touch it.
  EXPECT_EQ(contents(embedded.get()), "first");

  const auto saved = std::make_shared<Element>();
  ASSERT_EQ(OleSave(link.get(), storage_on(saved).get(), 1), S_OK);
  // The file goes only after the link was saved, so the reloaded link has nothing but its storage
  // to take the text from.
  ASSERT_EQ(unlink(path.c_str()), 0);
  ASSERT_EQ(OleLoad(storage_on(saved).get(), nullptr, again.out()), S_OK);
  EXPECT_EQ(query<IOleLink>(again.get())->IsUpToDate(), OLE_E_CANT_BINDTOSOURCE);
  EXPECT_EQ(contents(again.get()), "second one");
}

// The desktop's program is a stand-in that tells what it got and changes it.
TEST_F(Embedding, AnOpenedFileIsPrivateAndItsChangesComeBack) {
  // The script first notes the mode and path of the file it was given, then overwrites that file.
  // The report gets its final name by mv as the last step, so once it can be seen it is complete
  // and the edit is done.
  const std::string program = folder + "/xdg-open", report = folder + "/report";
  write(program, "#!/bin/sh\nstat -c '%a %n' \"$1\" > " + report + ".new\necho edited > \"$1\"\nmv " + report +
                     ".new " + report + "\n");
  ASSERT_EQ(chmod(program.c_str(), 0700), 0);
  const std::string usual_path = getenv("PATH");
  // With this PATH no program can be found, so the first DoVerb below has to report failure.
  setenv("PATH", "/nowhere", 1);
  // The last argument 0 keeps a DISPLAY that is already set; the made-up one only fills a gap.
  setenv("DISPLAY", ":nowhere", 0);

  const auto tree = std::make_shared<Element>();
  tree->class_id = std::bit_cast<std::array<uint8_t, 16>>(CLSID_EmbeddedFile);
  // The name tries to climb out of its folder. The checks on the report expect a path that ends in
  // "/profile" and has no ".." in it.
  write_stream(*tree, u"Name", "../../.profile");
  write_stream(*tree, u"Contents", "before");
  Ref<IOleObject> object;
  ASSERT_EQ(OleLoad(storage_on(tree).get(), nullptr, object.out()), S_OK);
  EXPECT_EQ(object->DoVerb(OLEIVERB_PRIMARY, nullptr), E_FAIL);
  setenv("PATH", (folder + ":" + usual_path).c_str(), 1);
  ASSERT_EQ(object->DoVerb(OLEIVERB_PRIMARY, nullptr), S_OK);
  std::optional<std::string> told;
  while (!(told = read_whole_file(report))) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // Mode 600 lets only the owner read and write, and the slash shows that the program got an
  // absolute path.
  EXPECT_TRUE(told->starts_with("600 /")) << *told;
  EXPECT_TRUE(told->ends_with("/profile\n")) << *told;
  EXPECT_EQ(told->find(".."), told->npos);
  EXPECT_EQ(contents(object.get()), "edited\n");
  // S_OK means changed: the edit made by the program has to be saved with the document.
  EXPECT_EQ(query<IPersistStorage>(object.get())->IsDirty(), S_OK);

  // New contents also reach the copy that the program has open.
  const Variant bytes(byte_array("from a script"));
  ASSERT_EQ(query<IDataObject>(object.get())->SetData(text_type, bytes.parray), S_OK);
  EXPECT_EQ(read_whole_file(file_of(object.get())), "from a script");
  object = {};
  // Cuts "600 " from the front and the newline from the end, 5 characters in all, which leaves the
  // path. The file must be gone once the last reference to the object is dropped.
  EXPECT_NE(access(told->substr(4, told->size() - 5).c_str(), F_OK), 0);
}

TEST_F(Embedding, ALongNameKeepsItsEnding) {
  std::string path = folder + "/";
  // Each "ä" takes two bytes in UTF-8, so the file name is 110 * 2 + 5 = 225 bytes long but only
  // 115 characters. A cut by bytes could split a letter or lose the ".txt".
  for (int i = 0; i < 110; ++i) path += "ä";
  path += "x.txt";
  write(path, "text");
  Ref<IOleObject> object;
  ASSERT_EQ(OleCreateFromFile(to_utf16(path).c_str(), nullptr, object.out()), S_OK);
  EXPECT_TRUE(file_of(object.get()).ends_with("ääx.txt")) << file_of(object.get());
}

TEST_F(Embedding, DataOfCopiesBecomesObjects) {
  const std::string path = folder + "/a b.txt";
  write(path, "text");
  // A URI list escapes the space as %20 and ends each entry with CR LF; the file is found only if
  // both are undone.
  const std::string uri = "file://" + folder + "/a%20b.txt" + "\r\n";
  // One local file can be embedded or linked. Two files, a web address and plain text can be
  // neither.
  const struct {
    std::vector<DataItem> items;
    HRESULT whole, link;
  } cases[] = {{{{files_type, uri}}, S_OK, S_OK},
               {{{files_type, uri + uri}}, S_FALSE, S_FALSE},
               {{{files_type, "http://example.org/a"}}, S_FALSE, S_FALSE},
               {{{text_type, "text"}}, S_FALSE, S_FALSE}};
  for (const auto& c : cases) {
    const Ref data = data_object(c.items);
    EXPECT_EQ(OleQueryCreateFromData(data.get(), 0), c.whole) << &c - cases;
    EXPECT_EQ(OleQueryCreateFromData(data.get(), 1), c.link) << &c - cases;
    for (const int link : {0, 1}) {
      Ref<IOleObject> made;
      // Creation has to agree with the query: where the query said S_FALSE nothing is made, and
      // the rest of the round is skipped.
      ASSERT_EQ(OleCreateFromData(data.get(), link, nullptr, made.out()) == S_OK, c.whole == S_OK) << &c - cases;
      if (!made) continue;
      Ref<IDataObject> copy;
      Ref<IOleObject> pasted;
      ASSERT_EQ(OleGetData(made.get(), u"Test", copy.out()), S_OK);
      ASSERT_EQ(OleCreateFromData(copy.get(), link, nullptr, pasted.out()), S_OK);
      EXPECT_EQ(contents(pasted.get()), "text");
      // An object copied and pasted stays what it was: a link comes back as a link, an embedded
      // file as an embedded one.
      EXPECT_EQ(bool(query<IOleLink>(pasted.get())), link);
    }
  }
  Ref<IOleObject> none;
  EXPECT_TRUE(FAILED(OleCreateFromData(data_object({{object_type, "damaged"}}).get(), 0, nullptr, none.out())));
}
