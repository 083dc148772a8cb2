// Library files: what killed writers, full disks, damaged bytes and writers side by side must not break.
#include <gtest/gtest.h>

#include "platform/library/library.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <random>
#include <thread>

#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "tests/platform/temp_folder.h"

namespace kx {
namespace {

struct LibraryTest : TempFolder {
  const std::string path = folder + "/app.kxl";
};

std::span<const std::byte> bytes(const std::string& text) { return std::as_bytes(std::span(text)); }

std::string text(const LibraryData& data) {
  return {reinterpret_cast<const char*>(data.bytes.data()), data.bytes.size()};
}

LibraryStatus failure(const std::function<void()>& action) {
  try {
    action();
  } catch (const LibraryError& error) {
    return error.status;
  }
  return LibraryStatus::ok;
}

TEST_F(LibraryTest, KeepsEntriesWithCommentsAndTimes) {
  Library::create(path, u"Orders");
  EXPECT_EQ(failure([&] { Library::create(path); }), LibraryStatus::exists);
  {
    Library library(path, Library::read_write);
    library.write(u"w_main.win", bytes("window"), u"Größe", 1000);
    library.write(u"Äpfel.apl", bytes(std::string(100000, 'x')));
    library.write(u"gone.fun", {});
    library.commit();
  }
  Library before(path);
  {
    Library library(path, Library::read_write);
    library.write(u"W_MAIN.WIN", bytes("window 2"), u"new", 2000);
    EXPECT_TRUE(library.remove(u"GONE.fun"));
    EXPECT_FALSE(library.remove(u"gone.fun"));
    EXPECT_EQ(text(library.read(u"w_main.win")), "window 2");
    EXPECT_EQ(library.open_entry(u"pieces.str", Library::read_write, u"two"), LibraryStatus::ok);
    EXPECT_EQ(library.write_entry(bytes("one, ")) + library.write_entry(bytes("two")), 8u);
    library.close_entry();
    library.commit();
  }
  // Who had it open keeps the old state.
  EXPECT_EQ(text(before.read(u"w_main.win")), "window");
  EXPECT_TRUE(before.find(u"gone.fun"));

  Library library(path);
  EXPECT_EQ(library.comment(), u"Orders");
  std::u16string list;
  for (const LibraryEntry& entry : library.entries()) list.append(entry.name).append(u" ");
  EXPECT_EQ(list, u"pieces.str w_main.win Äpfel.apl ");
  const LibraryEntry* entry = library.find(u"w_Main.Win");
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->comment, u"new");
  EXPECT_EQ(entry->time, 2000);
  EXPECT_EQ(entry->length, 8u);
  EXPECT_EQ(library.read(u"äPFEL.apl").bytes.size(), 100000u);
  EXPECT_EQ(library.open_entry(u"gone.fun", Library::read_only), LibraryStatus::missing);
  EXPECT_EQ(library.open_entry(u"pieces.str", Library::read_only), LibraryStatus::ok);
  std::string piece(6, ' ');
  EXPECT_EQ(library.read_entry(std::as_writable_bytes(std::span(piece))), 6u);
  EXPECT_EQ(library.read_entry(std::as_writable_bytes(std::span(piece))), 2u);
  EXPECT_EQ(piece, "woe, t");
}

TEST_F(LibraryTest, RidesAtTheEndOfAProgram) {
  const std::string stub = folder + "/stub";
  std::ofstream(stub) << "#!/bin/sh\necho started\nexit\n";
  std::filesystem::permissions(stub, std::filesystem::perms(0755));
  Library::create(path, {}, stub);
  for (int round = 0; round < 3; ++round) {
    Library library(path, Library::read_write);
    library.write(u"ob.exe", bytes("round " + std::to_string(round)));
    library.commit();
  }
  EXPECT_EQ(text(Library(path).read(u"ob.exe")), "round 2");
  EXPECT_TRUE(file_text(path).starts_with(file_text(stub)));
  EXPECT_EQ(std::system(("test \"$('" + path + "')\" = started").c_str()), 0);
  EXPECT_EQ(failure([&] { Library library(stub); }), LibraryStatus::failed);
  EXPECT_FALSE(delete_library(stub));
  EXPECT_TRUE(delete_library(path));
}

TEST_F(LibraryTest, CopiesEntriesBetweenOpenLibraries) {
  const std::string other = folder + "/other.kxl";
  Library::create(path);
  Library::create(other);
  Library from(path, Library::read_write), to(other, Library::read_write);
  from.write(u"a.win", bytes("a"), u"first", 7);
  from.write(u"b.win", bytes("b"));
  const std::vector<std::u16string> good = {u"A.WIN"}, bad = {u"c.win"};
  to.copy(from, good);
  EXPECT_EQ(failure([&] { to.copy(from, bad); }), LibraryStatus::missing);
  to.commit();
  const Library copy(other);
  ASSERT_EQ(copy.entries().size(), 1u);
  EXPECT_EQ(copy.entries()[0].comment, u"first");
  EXPECT_EQ(copy.entries()[0].time, 7);
}

TEST_F(LibraryTest, DropsDeadBytes) {
  Library::create(path);
  for (int round = 0; round < 50; ++round) {
    Library library(path, Library::read_write);
    library.write(u"big", bytes(std::string(50000, char('a' + round % 26))));
    library.commit();
  }
  EXPECT_LT(std::filesystem::file_size(path), 300000u);
  EXPECT_EQ(text(Library(path).read(u"big")), std::string(50000, 'x'));
}

// Whatever byte is wrong, wherever the file is cut: the right contents or an error.
TEST_F(LibraryTest, RefusesDamagedFiles) {
  Library::create(path, u"c");
  for (const char* value : {"old", "value"}) {
    Library library(path, Library::read_write);
    library.write(u"name", bytes(value), u"comment");
    library.commit();
  }
  const std::string good = file_text(path);
  const auto contents = [](std::string image) {
    try {
      std::vector<std::max_align_t> aligned(image.size() / sizeof(std::max_align_t) + 1);
      std::memcpy(aligned.data(), image.data(), image.size());
      const Library library(std::as_bytes(std::span(aligned)).first(image.size()));
      std::string all;
      for (const LibraryEntry& entry : library.entries()) all += text(library.read(entry.name));
      return all;
    } catch (const LibraryError&) {
      return std::string("refused");
    }
  };
  ASSERT_EQ(contents(good), "value");
  int refused = 0;
  for (size_t at = 0; at < good.size(); ++at) {
    std::string bad = good;
    bad[at] ^= 0x41;
    const std::string found = contents(bad);
    // The older state shows when the newer root record is hurt, as after a torn write.
    ASSERT_TRUE(found == "value" || found == "refused" || (found == "old" && at < 8192)) << at << found;
    refused += found == "refused";
    if (at % 7 == 0) {
      ASSERT_NE(contents(good.substr(0, at)), "value") << at;
    }
  }
  EXPECT_GT(refused, 50);
}

// A writer is killed at random moments. Each state is numbered: all entries must show the same one, and no state
// that was committed may be lost.
TEST_F(LibraryTest, SurvivesKilledWriters) {
  Library::create(path);
  auto* committed =
      static_cast<std::atomic<int>*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::minstd_rand random(1);
#ifdef KX_SANITIZED
  const int kills = 10;  // a fork takes long then
#else
  const int kills = getenv("KX_KILLS") ? atoi(getenv("KX_KILLS")) : 50;
#endif
  for (int kill = 0; kill < kills || !*committed; ++kill) {
    const pid_t writer = fork();
    if (writer == 0) {
      for (int state = *committed + 1;; ++state) {
        Library library(path, Library::read_write);
        const std::string value = std::to_string(state) + "/";
        const std::string data = value + std::string(size_t(state) * 7919 % 60000, '.');
        for (const char16_t* name : {u"a", u"b", u"c"}) library.write(name, bytes(data));
        library.write(u"n" + std::u16string(1, char16_t('0' + state % 10)), bytes(value));
        library.remove(u"n" + std::u16string(1, char16_t('0' + (state + 5) % 10)));
        library.commit();
        *committed = state;
      }
    }
    usleep(useconds_t(random() % unsigned(12000 + kill * 100)));
    ::kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    const Library library(path);
    if (library.entries().empty()) continue;
    const int state = std::stoi(text(library.read(u"a")));
    EXPECT_TRUE(state == *committed || state == *committed + 1) << state << " after " << *committed;
    *committed = state;
    for (const LibraryEntry& entry : library.entries()) {
      const int found = std::stoi(text(library.read(entry.name)));
      EXPECT_TRUE(found == state || (entry.name[0] == 'n' && found < state && found > state - 10)) << found;
    }
  }
  EXPECT_GT(*committed, 0);
  munmap(committed, 4096);
}

TEST_F(LibraryTest, DraftsAreTheirWritersOwnAndGoWithThem) {
  const auto left = [&] { return std::distance(std::filesystem::directory_iterator(folder), {}); };
  {
    const FileReplacement first(path);
    const FileReplacement second = FileReplacement::made_by_others(path);
    EXPECT_NE(first.path(), second.path());
    for (int i = 0; i < 3; ++i) {
      const pid_t writer = fork();
      if (writer == 0) {
        const FileReplacement abandoned(path);
        write_at(abandoned.fd(), bytes("half"), 0);
        ::kill(getpid(), SIGKILL);
      }
      waitpid(writer, nullptr, 0);
    }
    EXPECT_EQ(left(), 3) << "each writer takes away what the one before has left";
  }
  EXPECT_EQ(left(), 1);
  write_at(FileReplacement(folder + "/other").fd(), bytes("never committed"), 0);
  EXPECT_EQ(left(), 0);
}

TEST_F(LibraryTest, TwoWhoMakeOneFileBothSucceed) {
  const std::string file = folder + "/export.csv";
  int times = 0;
  replace_or_make(file, [&](FileReplacement& version) {
    if (++times == 1) replace_file(file, "another program's");
    write_at(version.fd(), bytes("ours"), 0);
  });
  EXPECT_EQ(read_whole_file(file), "ours");
  EXPECT_EQ(times, 2);
  ASSERT_EQ(symlink("nowhere", (folder + "/link").c_str()), 0);
  EXPECT_FALSE(replace_file(folder + "/link", "x"));
}

TEST_F(LibraryTest, WhoMayWriteAFileNeedNotWriteItsFolder) {
  const std::string file = folder + "/till.ini";
  ASSERT_TRUE(replace_file(file, std::string(5000, 'a')));
  chmod(file.c_str(), 0666);
  chmod(folder.c_str(), 0555);
  const uid_t user = getuid();
  ASSERT_EQ(seteuid(user ? user : 65534), 0);  // to root no folder is closed
  for (const std::string& text : {std::string(9000, 'b'), std::string("short")}) {
    EXPECT_TRUE(replace_file(file, text));
    EXPECT_EQ(read_whole_file(file), text);
  }
  EXPECT_FALSE(replace_file(folder + "/new.ini", "x"));
  ASSERT_EQ(seteuid(user), 0);
  chmod(folder.c_str(), 0755);
}

TEST_F(LibraryTest, SurvivesAFullDisk) {
  Library::create(path);
  {
    Library library(path, Library::read_write);
    library.write(u"kept", bytes(std::string(200000, 'k')));
    library.write(u"also", bytes("old"));
    library.commit();
  }
  const pid_t writer = fork();
  if (writer == 0) {
    signal(SIGXFSZ, SIG_IGN);
    int failures = 0;
    rlimit size;
    getrlimit(RLIMIT_FSIZE, &size);
    for (size.rlim_cur = 4096; size.rlim_cur <= 400000; size.rlim_cur += 10000) {
      setrlimit(RLIMIT_FSIZE, &size);
      failures += failure([&] {
                    Library library(path, Library::read_write);
                    library.write(u"kept", bytes(std::string(100000, 'n')));
                    library.write(u"also", bytes("new"));
                    library.commit();
                  }) == LibraryStatus::failed;
      const Library library(path);
      const bool changed = text(library.read(u"also")) == "new";
      if (text(library.read(u"kept"))[0] != (changed ? 'n' : 'k')) _exit(1);
      if (changed) _exit(failures > 5 ? 0 : 2);
    }
    _exit(3);
  }
  int status;
  waitpid(writer, &status, 0);
  EXPECT_EQ(WEXITSTATUS(status), 0);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1) << "a draft was left behind";
}

TEST_F(LibraryTest, ThreadsReadWhileOthersWrite) {
  Library::create(path);
  std::atomic<int> refused = 0;
  std::vector<std::jthread> readers;
  for (int thread = 0; thread < 4; ++thread) {
    readers.emplace_back([&](std::stop_token stop) {
      while (!stop.stop_requested()) refused += failure([&] { Library library(path); }) != LibraryStatus::ok;
    });
  }
  for (int i = 0; i < 100; ++i) {
    Library library(path, Library::read_write);
    library.write(u"name", {});
    library.commit();
  }
  readers.clear();
  EXPECT_EQ(refused, 0);
}

TEST_F(LibraryTest, ThreadsWriteOneAfterTheOther) {
  Library::create(path);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      for (int i = 0; i < 10; ++i) {
        Library library(path, Library::read_write);
        const int count = library.find(u"count") ? std::stoi(text(library.read(u"count"))) : 0;
        library.write(u"count", bytes(std::to_string(count + 1)));
        library.write(u"fill", bytes(std::string(30000, ' ')));
        library.commit();
      }
    });
  }
  threads.clear();
  EXPECT_EQ(text(Library(path).read(u"count")), "40");
}

}  // namespace
}  // namespace kx
