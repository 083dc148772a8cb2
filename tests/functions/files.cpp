// What scripts leave on the disk, what they make of others' files, and files that others have or that can't grow.
#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <barrier>
#include <csignal>
#include <thread>

#include "platform/file/claims.h"
#include "platform/file/shared_file.h"
#include "runtime/sysfuncs/files/script_file.h"
#include "tests/functions/script.h"

namespace kx {
namespace {

using namespace std::string_literals;
using Files = Script;

TEST_F(Files, HaveTheBytesOfTheirEncodingAndMode) {
  // The literals with zero bytes need the suffix s; without it they would end at the first zero.
  const struct {
    std::string encoding, mark, text, line_end;
  } encodings[] = {{"encodingansi", "", "a\xC3\xA9", "\r\n"},
                   {"encodingutf16le", "\xFF\xFE", "a\0\xE9\0"s, "\r\0\n\0"s},
                   {"encodingutf8", "\xEF\xBB\xBF", "a\xC3\xA9", "\r\n"},
                   {"encodingutf16be", "\xFE\xFF", "\0a\0\xE9"s, "\0\r\0\n"s}};
  for (const auto& [encoding, mark, text, end] : encodings) {
    // Counts are bytes in the file's encoding without the mark: "aé" is 3 in UTF-8 and 4 in
    // UTF-16.
    const std::string n = std::to_string(text.size()), twice = std::to_string(2 * text.size());
    const struct {
      // Line mode takes text from both functions, ends each with a line end and refuses blobs.
      // Stream mode refuses text from FileWriteEx, and text mode refuses all from FileWrite. The
      // last two read the whole rest at once, in UTF-8 stream mode 3 + 4 = 7 bytes, and then
      // answer -100 for the end.
      std::string mode, answers, bytes, read;
    } modes[] = {
        {"linemode", n + " " + n + " -1 -1", mark + text + end + text + end, n + " aé " + n + " aé -1"},
        {"streammode", n + " -1 2 2", mark + text + "xyxy", std::to_string(text.size() + 4) + " * -1 * -100"},
        {"textmode", "-1 " + n + " -1 2", mark + text + "xy", "-1 * " + std::to_string(text.size() + 2) + " * -100"}};
    for (const auto& m : modes) {
      SCOPED_TRACE(encoding + " " + m.mode);
      std::filesystem::remove("f");
      EXPECT_EQ(run("f = fileopen('f', " + m.mode + ", write, lockwrite, replace, " + encoding +
                    ")\n b = toutf8('xy')\n"
                    "say(filewrite(f, 'aé')); say(filewriteex(f, 'aé')); say(filewrite(f, b)); say(filewriteex(f, b))"),
                m.answers);
      EXPECT_EQ(file_text("f"), m.bytes);
      // The blob's bytes "xy" are written as they are, and in UTF-16 they make one odd character.
      // So outside line mode just the beginning is compared, and a star printed.
      const std::string show = m.mode == "linemode" ? "say(s)\n" : "if s = '' or left(s, 2) = 'aé' then say('*')\n";
      EXPECT_EQ(run("f = fileopen('f', " + m.mode + ")\n say(fileread(f, s))\n" + show + "say(filereadex(f, s))\n" +
                    show + "say(filereadex(f, b))"),
                m.read);
    }
  }
}

TEST_F(Files, AreReadLineByLineWhateverTheyHold) {
  const auto times = [](const std::string& part, size_t count) {
    std::string all;
    while (count--) all += part;
    return all;
  };
  // FileRead gives at most 32765 characters of a line and goes on with the rest: 65535 makes
  // 32765, 32765 and 5. A line of exactly 32765 isn't followed by an empty one. Its byte count
  // also stops at 32765, while the rest of 7235 euro signs counts 3 * 7235 = 21705. A lone \r ends
  // a line, the byte 0x0A inside a UTF-16 character doesn't, and half a character at the end is
  // dropped. 104 is the number of the error raised.
  const struct {
    std::string bytes, older, newer;  // bytes:characters of each line, by FileRead and by FileReadEx
  } cases[] = {
      {"ab\r\ncd", "2:2 2:2", "2:2 2:2"},
      {"a\rb\n\nc\r\r\n", "1:1 1:1 0:0 1:1 0:0", "1:1 1:1 0:0 1:1 0:0"},
      {"\xEF\xBB\xBF", "", ""},
      {"\xFF\xFE\x0A\x01\n\0b"s, "2:1", "2:1"},
      {times("a", 40000) + "\nb", "32765:32765 7235:7235 1:1", "40000:40000 1:1"},
      {times("a", 32765) + "\r\nb", "32765:32765 1:1", "32765:32765 1:1"},
      {times("a", 65535) + "\r\nb", "32765:32765 32765:32765 5:5 1:1", "65535:65535 1:1"},
      {"\xEF\xBB\xBF" + times("€", 40000) + "\nb", "32765:32765 21705:7235 1:1", "120000:40000 1:1"},
      {"\xFE\xFF" + times("\0a"s, 40000) + "\0\n\0b"s, "32765:32765 14470:7235 2:1", "80000:40000 2:1"},
      {times("a\xE9", 20000) + "\nb", "104", "104"},  // not in the file's encoding
      {"\xEF\xBB\xBF"
       "a\xE9",
       "104", "104"},
  };
  // Prints bytes:characters for each line until -100 marks the end, or the number of the error
  // that stopped it.
  const auto lines = [&](const std::string& read, const std::string& lock) {
    return run("f = fileopen('f', linemode, read, " + lock + ")\n try\n while true\n n = " + read +
               "(f, s)\n"
               "if n = -100 then exit\n say(string(n) + ':' + string(len(s)))\n end while\n"
               "catch (runtimeerror e)\n say(e.number)\n end try");
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    save("f", c.bytes);
    EXPECT_EQ(lines("fileread", "lockwrite"), c.older);
    EXPECT_EQ(lines("filereadex", "lockwrite"), c.newer);
    EXPECT_EQ(lines("filereadex", "shared"), c.newer);
  }
}

// A log goes on where it ends, whatever others have made of it, and nobody waits for a pipe.
TEST_F(Files, GoOnAtTheirEnd) {
  // The substr below cuts off the line break, so that the call can stand inside fileclose().
  const std::string open = "fileopen('f', linemode, write, shared, append, encodingutf16le)\n";
  EXPECT_EQ(
      run("fileclose(" + open.substr(0, open.size() - 1) + ")\n f = " + open +
          "say(filewrite(f, 'long')); fileclose(fileopen('f', streammode, write, shared, replace, encodingutf16le))\n"
          "say(filewrite(f, 'a'))"),
      "8 2");
  // 'long' had brought the file to 14 bytes when the second handle emptied it. Had the first kept
  // its old position, a gap of zeros would stand before the 'a'.
  EXPECT_EQ(file_text("f"), "\xFF\xFE"
                            "a\0\r\0\n\0"s);
  // Opening a pipe normally waits for the other end, and nobody is there, so a script that tried
  // would hang here.
  ASSERT_EQ(mkfifo("pipe", 0600), 0);
  EXPECT_EQ(run("s = 'pipe'\n say(filelength(s)); say(fileopen(s)); say(filecopy(s, 'copy'))"), "-1 -1 -2");
}

TEST_F(Files, AreCutBetweenCharacters) {
  // One call moves at most 32765 bytes in this mode. That would cut a euro sign of 3 bytes, so
  // 10921 of them are written, 32763 bytes, and the read stops at the same place.
  EXPECT_EQ(run("f = fileopen('f', streammode, write)\n say(filewrite(f, fill('€', 20000) + fill('a', 20000)))\n"
                "say(filewrite(f, fill('€', 3))); fileclose(f)\n f = fileopen('f', streammode)\n"
                "say(fileread(f, s)); say(fileread(f, s)); say(s); fileseek(f, 0); say(filereadex(f, b, 0))"),
            "32763 9 32763 9 €€€ 0");
}

TEST_F(Files, WithoutAMarkAreInTheCodePageOfTheSettings) {
  // In code page 1252 the é is the byte E9 and the euro sign 80, so the six characters are six
  // bytes, both when read and when written to a.ini.
  save("settings.ini", "[intl]\nsCodePage=1252\n");
  save("f", "caf\xE9 \x80\r\n");
  save("a.ini", "[a]\n");
  setenv("KX_SETTINGS", "settings.ini", 1);
  EXPECT_EQ(run("say(fileread(fileopen('f'), s)); say(s); setprofilestring('a.ini', 'a', 'k', s)"), "6 café €");
  // The environment and the code page belong to the whole process, so later tests would inherit
  // them.
  setenv("KX_SETTINGS", "/dev/null", 1);
  set_ansi_code_page("UTF-8");
  EXPECT_EQ(file_text("a.ini"), "[a]\nk=caf\xE9 \x80\n");
}

TEST_F(Files, ThatAnotherProcessHoldsAreLeftAlone) {
  save("held.ini", "[a]\nk=1\n");
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  // The child claims the file, reports by one byte and sleeps with the file open. The parent's
  // read waits for that byte, so the script can't run before the claim is made.
  const pid_t holder = fork();
  if (!holder) {
    const FileDescriptor file = open_shared("held.ini", {.others_read = false, .others_write = false});
    if (write(ready[1], "", 1) == 1) pause();
    _exit(0);
  }
  char byte;
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  const std::string lines = "s = 'held.ini'\n say(fileexists(s)); say(filelength(s)); say(fileencoding(s))\n"
                            "f = fileopen(s, linemode, read, shared); say(f); fileclose(f)\n"
                            "say(setprofilestring(s, 'a', 'k', '2')); say(profileint(s, 'a', 'k', 7))\n"
                            "say(filecopy(s, 'copy')); say(filemove(s, 'moved')); say(filedelete(s))";
  // The refused replace must not have emptied the file: its length is 8 later on. The setting can
  // still be read, as 1 and not the default 7, while the file is held.
  EXPECT_EQ(run("say(fileopen('held.ini', linemode, write, shared, replace))\n" + lines),
            "-1 true -1 null -1 -1 1 -2 -2 false");
  // The claim goes with the process. waitpid makes sure that it has ended before the script tries
  // again; the last answer is false because the file was moved away just before.
  kill(holder, SIGKILL);
  waitpid(holder, nullptr, 0);
  EXPECT_EQ(run(lines), "true 8 0 1 1 2 1 1 false");
}

// A program that reads fifty settings doesn't wait a second for each, while another one keeps the file for itself.
TEST_F(Files, ThatNobodyChangesAreReadAtOnce) {
  save("held.ini", "[a]\nk=1\n");
  const FileDescriptor holder = open_shared("held.ini", {.write = true, .others_read = false, .others_write = false});
  ASSERT_TRUE(holder);
  // An old modification time makes the file look as if nobody were writing it now.
  const timespec long_ago[] = {{.tv_sec = 1'700'000'000}, {.tv_sec = 1'700'000'000}};
  ASSERT_EQ(futimens(holder.get(), long_ago), 0);
  const auto start = std::chrono::steady_clock::now();
  // Fifty times the stored 1 makes 50; the default 7 would give 350. A wait of one second for each
  // read would exceed the limit below.
  EXPECT_EQ(run("for f = 1 to 50\n n += profileint('held.ini', 'a', 'k', 7)\n end for\n say(n)"), "50");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

// Who may write a file, but not read it, keeps others out and is kept out like anybody else.
TEST_F(Files, ThatCanOnlyBeWrittenAreClaimedLikeOthers) {
  save("drop", "");
  const FileDescriptor reader = open_file("drop", O_RDONLY);
  FileDescriptor one = open_file("drop", O_WRONLY), two = open_file("drop", O_WRONLY);
  make_claim(one.get(), Claim::writes);
  // A descriptor's own claim doesn't count as another's. Several writers may claim together, and
  // the claim is seen until the last of them is closed.
  EXPECT_FALSE(claimed_by_others(one.get(), Claim::writes));
  make_claim(two.get(), Claim::writes);  // together with the first
  one = FileDescriptor();
  EXPECT_TRUE(claimed_by_others(reader.get(), Claim::writes));
  EXPECT_FALSE(claimed_by_others(reader.get(), Claim::keeps_writers_out));
  two = FileDescriptor();
  EXPECT_FALSE(claimed_by_others(reader.get(), Claim::writes));
  make_claim(reader.get(), Claim::keeps_writers_out);
  EXPECT_TRUE(claimed_by_others(open_file("drop", O_WRONLY).get(), Claim::keeps_writers_out));
}

// As programs do that shall run only once.
TEST_F(Files, ThatSeveralOpenAtTheSameTimeGoToOneOfThem) {
  constexpr int people = 4, rounds = 200;
  std::barrier together(people);
  std::atomic<int> winners = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < people; i++) {
    threads.emplace_back([&] {
      for (int round = 0; round < rounds; round++) {
        // Lets all four threads try at the same moment. One winner in each of the 200 rounds is
        // expected; a higher total means that two had the file together, a lower one that they
        // shut each other out.
        together.arrive_and_wait();
        const FileDescriptor file =
            open_shared("running", {.write = true, .create = true, .others_read = false, .others_write = false});
        if (file) winners++;
        together.arrive_and_wait();  // all have tried before the file is free again
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(winners, rounds);
}

// As with a log that several programs share.
TEST_F(Files, ThatSeveralBeginHaveTheirMarkOnce) {
  constexpr int people = 4, rounds = 100;
  std::barrier together(people);
  std::vector<std::thread> threads;
  for (int i = 0; i < people; i++) {
    threads.emplace_back([&] {
      for (int round = 0; round < rounds; round++) {
        together.arrive_and_wait();
        ScriptFile log;
        // All four open the same new file, named after the round. The mark must be written by one
        // of them, and no line may be lost or overwritten.
        if (log.open(std::to_string(round), {.write = 1, .lock = ScriptFile::shared, .encoding = Encoding::utf8}))
          log.write_text("x");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (int round = 0; round < rounds; round++)
    EXPECT_EQ(file_text(std::to_string(round)), "\xEF\xBB\xBFx\r\nx\r\nx\r\nx\r\n");

  // Once it has begun, nobody waits for a program that was stopped while it wrote.
  const FileDescriptor stopped = open_shared("0", {.write = true, .others_read = true, .others_write = true});
  // Keeps the turn to write, as the stopped program would, while the log below is opened and
  // written. It is declared after its descriptor and so ends before it.
  const WriteTurn turn(stopped.get());
  ScriptFile log;
  ASSERT_TRUE(log.open("0", {.write = 1, .lock = ScriptFile::shared, .replace = 1}));
  log.write_text("y");
  EXPECT_EQ(file_text("0"), "\xEF\xBB\xBFy\r\n");
}

TEST_F(Files, KeepNoHalfOfWhatDoesNotFit) {
  save("large", std::string(200, 'x'));
  save("a.ini", "[a]\nk=1\n");
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // By default this signal ends the process; ignored, it lets the write fail with an error
  // instead.
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  const std::string said =
      run("host()\n f = fileopen('f', linemode, write)\n say(filewrite(f, 'first'))\n"
          "say(filewrite(f, space(200))); say(filewrite(f, 'last')); say(filecopy('large', 'copy'))\n"
          "say(filecopy('large', 'a.ini', true)); say(setprofilestring('a.ini', 'a', 'k', fill('x', 200)))",
          [&](ObThis*) {
            // Set from inside the script, after the 200 bytes of large were saved. Only the soft
            // limit sinks, so it can be raised again afterwards.
            const rlimit small{100, before.rlim_max};
            setrlimit(RLIMIT_FSIZE, &small);
          });
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, handler);
  // The first line takes 7 bytes, so part of the 200 blanks would still fit under 100. That part
  // must be taken back, or 'last' wouldn't follow directly.
  EXPECT_EQ(said, "5 -1 4 -2 -2 -1");
  EXPECT_EQ(file_text("f"), "first\r\nlast\r\n");
  EXPECT_EQ(file_text("a.ini"), "[a]\nk=1\n");
  EXPECT_FALSE(std::filesystem::exists("copy"));
}

TEST_F(Files, HavePathsOfAtMost259Characters) {
  // With the two slashes the path comes to exactly 300 characters, whatever the length of folder.
  const size_t rest = 298 - to_utf16(folder).size();  // the limit falls into the last name
  const std::string deep = folder + "/" + std::string(rest / 4, 'd') + "/" + std::string(rest - rest / 4, 'e');
  ASSERT_EQ(to_utf16(deep).size(), 300u);
  std::filesystem::create_directories(deep + "/inner");
  save(deep + "f", "x");
  save("a", "x");
  // File and directory really exist, so their length alone makes the calls fail. A source that is
  // too long gives -1 and a target -2. At the end a path of 259 characters opens and one of 260
  // doesn't.
  EXPECT_EQ(run("s = '" + deep +
                "f'\n say(fileopen(s)); say(fileexists(s)); say(filelength(s)); say(filedelete(s))\n"
                "say(filecopy(s, 'b')); say(filecopy('a', s + '2')); say(filemove('a', s + '2')); s = '" +
                deep +
                "'\n"
                "say(directoryexists(s)); say(createdirectory(s + '2')); say(changedirectory(s))\n"
                "say(fileopen(left(s, 259), linemode, write)); say(fileopen(left(s, 260), linemode, write))"),
            "-1 false -1 false -1 -2 -2 false -1 -1 1 -1");
}

// As two jobs at night do, which publish the same report.
TEST_F(Files, AreReplacedByAllWhoCopyAtTheSameTime) {
  save("report", "x");
  std::atomic<int> copied = 0;
  std::vector<std::jthread> jobs;
  for (int job = 0; job < 4; ++job)
    jobs.emplace_back([&] {
      for (int i = 0; i < 25; ++i) copied += kx::copy_file("report", "published", true);
    });
  // Joins the threads, so that the count is complete: 4 * 25 copies, all of them successful.
  jobs.clear();
  EXPECT_EQ(copied, 100);

  // Whoever reads or goes on writing meanwhile has one version, in its own encoding.
  save("wide", std::string("\xFF\xFEx\0", 4));
  // Swaps the file between two encodings until the test ends, when the destructor asks it to stop
  // and joins it.
  const std::jthread job([](std::stop_token end) {
    for (int i = 0; !end.stop_requested(); ++i) kx::copy_file(i % 2 ? "report" : "wide", "published", true);
  });
  for (int i = 0; i < 3000; ++i) {
    ScriptFile reader;
    ASSERT_TRUE(reader.open("published", {.lock = ScriptFile::shared}));
    const std::string line(reader.next_line(9).value_or(""));
    // Bytes of one version decoded with the encoding of the other wouldn't give "x".
    ASSERT_EQ(text_of_bytes(line, reader.encoding), u"x") << i;
  }
  for (int i = 0; i < 3000; ++i) {
    ScriptFile writer;
    ASSERT_TRUE(writer.open("published", {.write = 1, .lock = ScriptFile::shared}));
    // Looks the file up by its path while writer still has it open: the path must lead to a
    // version in the encoding that writer found.
    ASSERT_EQ(writer.encoding, detect_encoding(open_file("published", O_RDONLY))) << i;
  }
}

// Permissions that are set after a file has been made come too late for whoever has opened it meanwhile.
TEST_F(Files, ThatArePrivateAreSoFromTheStartWhenCopied) {
  save("secret", "x");
  std::filesystem::permissions("secret", std::filesystem::perms(0600));
  const FileDescriptor changes(inotify_init1(IN_NONBLOCK));
  // Reports any change of attributes in the folder. The permissions of the original were set
  // before, so an event could only come from the copy.
  ASSERT_GE(inotify_add_watch(changes.get(), ".", IN_ATTRIB), 0);
  ASSERT_TRUE(kx::copy_file("secret", "copy", false));
  char event[512];
  // Without an event the non-blocking read fails, so the copy had its permissions from its
  // creation.
  EXPECT_LT(read(changes.get(), event, sizeof event), 0);
  EXPECT_EQ(std::filesystem::status("copy").permissions(), std::filesystem::perms(0600));
}

TEST_F(Files, WithXmlAreCheckedByGrammarsOfThisMachineOnly) {
  save("Order.XSD", "<schema xmlns='http://www.w3.org/2001/XMLSchema'><element name='n' type='int'/></schema>");
  save("secret.txt", "<wrong");
  std::string laughs = "<!DOCTYPE a [<!ENTITY e0 'ha'>";
  // Each entity is three times the one before, so e29 would grow to 3^29 times 'ha', more than
  // 10^14 characters.
  for (int i = 1; i < 30; ++i)
    laughs += to_utf8(format_text(u"<!ENTITY e%d '&e%d;&e%d;&e%d;'>", i, i - 1, i - 1, i - 1));
  const auto number = [](const std::string& schema, const std::string& value) {
    return "<n xmlns:x='http://www.w3.org/2001/XMLSchema-instance' x:noNamespaceSchemaLocation='" + schema + "'>" +
           value + "</n>";
  };
  // The first schema is found in spite of the backslash and the other case. The file secret.txt
  // isn't well-formed, so the answer 0 shows that it wasn't pulled in. The last document uses a
  // prefix that was never declared.
  const std::pair<std::string, std::string> cases[] = {
      {number(".\\order.xsd", "17"), "0"},
      {number("Order.XSD", "many"), "-1"},
      {number("missing.xsd", "17"), "-1"},
      {number("http://127.0.0.1:1/order.xsd", "17"), "-1"},
      {"<!DOCTYPE a [<!ELEMENT a ANY><!ENTITY x SYSTEM 'secret.txt'>]><a>&x;</a>", "0"},
      {laughs + "<!ELEMENT a ANY>]><a>&e29;</a>", "-1"},
      {"<a:b/>", "-1"},
  };
  for (const auto& [document, answer] : cases) {
    save("d.xml", document);
    EXPECT_EQ(run("say(xmlparsefile('d.xml', valauto, s, true, true))"), answer) << document;
  }
}

TEST_F(Files, AreOpenedOnlyIfTheDesktopKnowsHow) {
  // A copy, because the text that getenv returns may change with the setenv below.
  const std::string usual_path = getenv("PATH");
  setenv("PATH", (folder + ":" + usual_path).c_str(), 1);
  setenv("DISPLAY", ":nowhere", 1);
  for (const std::string status : {"0", "3"}) {  // 3: no program is known for such files
    // Stands first in PATH, so it is run in place of the real one, and its exit status decides the
    // script's answer.
    save("xdg-open", "#!/bin/sh\nexit " + status + "\n");
    ASSERT_EQ(chmod("xdg-open", 0700), 0);
    EXPECT_EQ(run("inet web\n getcontextservice('Internet', web)\n say(web.hyperlinktourl('file:///a.pdf'))"),
              status == "0" ? "1" : "-1");
  }
  unsetenv("DISPLAY");
  setenv("PATH", usual_path.c_str(), 1);
}

}  // namespace
}  // namespace kx
