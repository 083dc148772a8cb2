// INI files and the registry: forms that must survive, and writers side by side.
#include <gtest/gtest.h>

#include "platform/settings/settings.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "tests/platform/temp_folder.h"

namespace kx {
namespace {

// Checks that INI files and the registry give back what was stored and leave everything else in
// the file alone. Tests put text in place with save or store values with ini_set, set and import,
// then read them through the getters or compare the whole file with saved. Each test has its own
// temporary folder, and path in it serves as an INI file in some tests and as the registry's file
// in others. The last test lets several processes write to both kinds at once.
struct SettingsTest : TempFolder {
  void save(const std::string& text) const { std::ofstream(path, std::ios::binary) << text; }
  std::string saved() const { return file_text(path); }
  const std::string path = folder + "/app.ini";
};

TEST_F(SettingsTest, ReadsIniFiles) {
  // Names are compared without case or surrounding spaces. The first key and the first section of
  // a name count, so "second" and "late" are never found. A pair of quotes is removed and keeps
  // the spaces inside, while a single quote is part of the value.
  save("; c\n[Other]\nkey=wrong\n [ App ] x\n;key=no\n  KEY = ' a b ' \nkey=second\nnumber=-12 apples\nempty=\n"
       "quote=\"\n[app]\nlate=1\n");
  EXPECT_EQ(ini_get(path, u"app", u"key"), u" a b ");
  EXPECT_EQ(ini_get(path, u"APP", u"empty"), u"");
  EXPECT_EQ(ini_get(path, u"app", u"quote"), u"\"");
  EXPECT_EQ(ini_get(path, u"app", u"late"), std::nullopt);
  EXPECT_EQ(ini_get_int(path, u"app", u"number", 5), -12);
  // A key without a value counts as 0; the default is only for a missing key. Text behind a number
  // is ignored.
  EXPECT_EQ(ini_get_int(path, u"app", u"empty", 5), 0);
  EXPECT_EQ(ini_get_int(path, u"app", u"missing", 5), 5);
  EXPECT_EQ(ini_get(folder + "/none.ini", u"app", u"key"), std::nullopt);
}

TEST_F(SettingsTest, ChangesOneLineOfAnIniFile) {
  const auto wide = [](std::u16string_view text) {
    return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  };
  // A file keeps its encoding and line breaks. The byte FC alone is not UTF-8, so that file has
  // one byte per letter: € can be written as 80, but Ω has no byte and the change is refused. With
  // a UTF-8 or UTF-16 mark at the start Ω is possible.
  const struct {
    std::string before;
    std::u16string_view section, key, value;
    std::string after;  // "" when it must fail
  } cases[] = {
      {"[a]\r\nk = 1 ; x\r\n\r\n[b]\r\nz=9", u"A", u"K", u"2", "[a]\r\nk =2\r\n\r\n[b]\r\nz=9\r\n"},
      {"[a]\nk=1\n\n[b]\nz=9\n", u"a", u"new", u"é", "[a]\nk=1\nnew=é\n\n[b]\nz=9\n"},
      {"[a]\nk=1\n", u"c", u"k", u"2", "[a]\nk=1\n[c]\nk=2\n"},
      {"[a]\nk=\xFC\n", u"a", u"k2", u"ä€", "[a]\nk=\xFC\nk2=\xE4\x80\n"},
      {"[a]\nk=\xFC\n", u"a", u"k", u"Ω", ""},
      {"\xEF\xBB\xBF[a]\nk=1\n", u"a", u"k", u"Ω", "\xEF\xBB\xBF[a]\nk=Ω\n"},
      {wide(u"\uFEFF[a]\r\nk=Ω\r\n"), u"a", u"k", u"2", wide(u"\uFEFF[a]\r\nk=2\r\n")},
      {"", u"a", u"k", u"2", "[a]\nk=2\n"},
      {"[a]\nk=1\n", u"a", u"k", u"x\n[b]\nadmin=1", ""},
      {"[a]\nk=1\n", u"a", u"k=2", u"x", ""},
      {"[a]\nk=1\n", u"a]b", u"k", u"x", ""},
  };
  for (const auto& c : cases) {
    save(c.before);
    // A line break in a value, = in a key or ] in a section would be read back as something else,
    // so they are refused and the file must keep every byte.
    EXPECT_EQ(ini_set(path, c.section, c.key, c.value), !c.after.empty());
    EXPECT_EQ(saved(), c.after.empty() ? c.before : c.after);
  }
  // An empty file can be filled, as a case above shows, but a missing one is not created.
  EXPECT_FALSE(ini_set(folder + "/none.ini", u"a", u"k", u"2"));
  EXPECT_FALSE(std::filesystem::exists(folder + "/none.ini"));
  const std::string pipe = folder + "/pipe";  // a device, to those who may replace one
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  // Replacing the file would turn the pipe into a plain one, and opening it for reading in the
  // usual way would wait for a writer.
  EXPECT_FALSE(ini_set(pipe, u"a", u"k", u"2"));
  EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}

TEST_F(SettingsTest, KeepsRegistryValuesAsTheyWere) {
  const std::u16string key = u"HKEY_CURRENT_USER\\Software\\Größe [x]";
  // Values with zero bytes are given with their length, as a plain literal would end at the first
  // zero. "no end" has an odd number of bytes and no closing zero, and must come back just so.
  const std::pair<std::u16string, RegistryValue> values[] = {
      {u"", registry_value(u"default")},
      {u"a \"b\" \\ =", registry_value(u"c:\\dir \"x\"")},
      {u"lines", registry_value(u"a\r\nb")},
      {u"no end", {RegistryType::string, std::string("a\0b", 3)}},
      {u"expand", {RegistryType::expand_string, registry_value(u"%PATH%").bytes}},
      {u"bytes", {RegistryType::binary, std::string("\0\xFF\x80", 3)}},
      {u"number", {RegistryType::number, "\x01\x02\x03\x04"}},
      {u"several", {RegistryType::multi_string, std::string("a\0\0\0b\0c\0\0\0\0\0", 12)}},
      {u"empty", {RegistryType::binary, ""}},
  };
  // A new Registry for each value, so each set must find the earlier ones in the file and keep
  // them.
  for (const auto& [name, value] : values) EXPECT_TRUE(Registry(path).set(key, name, value));
  Registry registry(path);
  for (const auto& [name, value] : values) {
    // Keys are found whatever their case, also beyond ASCII, and with a backslash at the end.
    const auto found = registry.get(u"hkey_current_user\\SOFTWARE\\größe [x]\\", name);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->type, value.type);
    EXPECT_EQ(found->bytes, value.bytes);
  }
  EXPECT_EQ(registry.values(key)->size(), std::size(values));
  EXPECT_EQ(registry.get(key, u"none"), std::nullopt);
  EXPECT_FALSE(registry.set(key, u"x", {RegistryType(8), ""}));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
  const std::string pipe = folder + "/pipe";  // like /dev/null, which all others need, too
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0644), 0);
  // The pipe must be neither replaced nor given the 0600 that the registry's own file has.
  EXPECT_FALSE(Registry(pipe).set(key, u"x", values[0].second));
  EXPECT_EQ(std::filesystem::status(pipe).permissions(), std::filesystem::perms(0644));
}

// FC alone is ü in a one-byte encoding, C3 BC is the same letter in UTF-8, and a mark at the start
// is not part of the text. All three must read alike.
TEST_F(SettingsTest, FilesOfOlderMachinesKeepTheirLetters) {
  for (const char* file : {"@=\"M\xFCller\"\r\n", "@=\"M\xC3\xBCller\"\r\n", "\xEF\xBB\xBF@=\"M\xC3\xBCller\"\r\n"})
    EXPECT_EQ(settings_text(file), u"@=\"Müller\"\r\n");
}

TEST_F(SettingsTest, FindsAndRemovesRegistryKeys) {
  Registry registry(path);
  EXPECT_TRUE(registry.import(u"REGEDIT4\r\n; text\r\n\r\n[HKEY_CLASSES_ROOT\\Orders.1\\CLSID]\r\n@=\"{1}\"\r\n"
                              u"\"Model\"=\"Apartment\"\r\n\"n\"=dword:0000000a\r\n[HKEY_CLASSES_ROOT\\Orders-2]\r\n"));
  // HKEY_C is another name for HKEY_CLASSES_ROOT.
  EXPECT_EQ(registry_text(*registry.get(u"HKEY_C\\orders.1\\clsid", u"")), u"{1}");
  // A dword is stored with its lowest byte first, so 0000000a becomes 0A 00 00 00.
  EXPECT_EQ(registry.get(u"HKEY_C\\orders.1\\clsid", u"N")->bytes, std::string("\x0A\0\0\0", 4));
  // Only the keys directly below are listed, in order, and CLSID lies one level deeper.
  EXPECT_EQ(registry.keys(u"HKEY_CLASSES_ROOT"), (std::vector<std::u16string>{u"Orders-2", u"Orders.1"}));
  EXPECT_TRUE(registry.has_key(u"HKEY_LOCAL_MACHINE"));
  // A backslash at the end of a line continues the bytes on the next. The b in brackets is the
  // type in hex, 11, which is kept.
  EXPECT_TRUE(registry.import(u"[HKEY_USERS\\a]\r\n\"long\"=hex(b):01,02,\\\r\n  03,\\\r\n  ff\r\n\"next\"=\"x\"\r\n"));
  EXPECT_EQ(registry.get(u"HKEY_USERS\\a", u"long")->bytes, "\x01\x02\x03\xFF");
  EXPECT_EQ(registry.get(u"HKEY_USERS\\a", u"long")->type, RegistryType(11));
  EXPECT_FALSE(registry.import(u"[HKEY_USERS\\a]\n\"cut\"=hex:01,\\"));
  // The text breaks off inside a name. Nothing of it may be stored, not even the key whose line
  // was complete.
  EXPECT_FALSE(registry.import(u"[HKEY_CLASSES_ROOT\\New]\n\"half"));
  EXPECT_FALSE(registry.has_key(u"HKEY_CLASSES_ROOT\\New"));
  EXPECT_FALSE(registry.remove_key(u"HKEY_CLASSES_ROOT\\Orders.1")) << "it has keys below it";
  EXPECT_TRUE(registry.remove_key(u"HKEY_CLASSES_ROOT\\Orders.1\\CLSID"));
  EXPECT_TRUE(registry.remove_key(u"HKEY_CLASSES_ROOT\\Orders.1"));
  EXPECT_FALSE(registry.keys(u"HKEY_CLASSES_ROOT\\Orders.1"));
  // Names that would hit a whole root, or none.
  for (const char16_t* name : {u"", u"HKEY_CLASSES_ROOT", u"\\Orders-2", u"HKLM\\x"}) {
    EXPECT_FALSE(registry.remove_key(name));
    EXPECT_FALSE(registry.get(name, u"x"));
  }
}

// Processes write at the same time, one of them is killed again and again: every value that was set stays.
TEST_F(SettingsTest, LosesNothingBetweenWriters) {
  save("[app]\n");
  const std::string store = folder + "/registry";
  std::vector<pid_t> writers;
  for (int writer = 0; writer < 3; ++writer) {
    writers.push_back(fork());
    // Only the parent goes on with the loop. The child does its work below and leaves through
    // _exit, so it doesn't run the fixture's cleanup on the shared folder.
    if (writers.back() != 0) continue;
    // One Registry for all 15 values while others change the file: writing back what it read at
    // the start would lose their values.
    Registry registry(store);
    for (int i = 0; i < 15; ++i) {
      const std::u16string name = to_utf16(std::to_string(writer) + "." + std::to_string(i));
      if (!ini_set(path, u"app", name, name) || !registry.set(u"HKEY_USERS\\a", name, registry_value(name))) _exit(1);
    }
    _exit(0);
  }
  std::minstd_rand random(1);
  for (int kill = 0; kill < 20; ++kill) {
    const pid_t victim = fork();
    if (victim == 0) {
      // Never ends by itself. The length changes from 0 to 4999, so the files grow and shrink
      // while the others write.
      for (int i = 0;; ++i) {
        const std::u16string value(size_t(i % 5000), u'x');
        ini_set(path, u"app", u"victim", value);
        Registry(store).set(u"HKEY_USERS\\victim", u"", registry_value(value));
      }
    }
    // Up to 5 milliseconds, so the kill can come at any point of a write. What a dead process
    // leaves behind must not block the writers.
    usleep(useconds_t(random() % 5000));
    ::kill(victim, SIGKILL);
    waitpid(victim, nullptr, 0);
  }
  for (const pid_t writer : writers) {
    int status;
    waitpid(writer, &status, 0);
    // 0 means a normal exit with every set reported as done; a writer that failed exits with 1.
    EXPECT_EQ(status, 0);
  }
  // Three writers with 15 values each. The victim writes to a key of its own, which isn't counted
  // here.
  EXPECT_EQ(Registry(store).values(u"HKEY_USERS\\a")->size(), 45u);
  // In the INI file the victim shares the section, so the values are looked up one by one.
  for (int writer = 0; writer < 3; ++writer)
    for (int i = 0; i < 15; ++i)
      EXPECT_TRUE(ini_get(path, u"app", to_utf16(std::to_string(writer) + "." + std::to_string(i))));
}

}  // namespace
}  // namespace kx
