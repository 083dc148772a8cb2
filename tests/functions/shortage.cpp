// Applications that have used up their descriptors, or can't have another thread. Much is opened once in the life of a
// process, so each case has a `kx` of its own.
#include <gtest/gtest.h>

#include <fcntl.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>

#include "platform/library/library.h"
#include "tests/functions/script.h"
#include "tests/places.h"

namespace kx {
namespace {

struct Shortage : Script {
  // What it prints, in one line. It inherits the standard descriptors only, and can have a few more. Errors
  // show in its status: the sanitizer's check of types needs a pipe, and without one complains of sound objects. What
  // it has allocated for that may be left at the end.
  static std::string kx(std::vector<const char*> words) {
    words.insert(words.begin(), KX_BINARIES "/kx");
    words.push_back(nullptr);
    const char* const environment[] = {"TZ=:/proc/self/cwd/zone", "KX_SETTINGS=settings.ini",    "KX_REGISTRY=registry",
                                       "PATH=/usr/bin:/bin",      "ASAN_OPTIONS=detect_leaks=0", nullptr};
    const pid_t child = ::fork();
    if (!child) {
      const int said = ::open("said", O_WRONLY | O_CREAT | O_TRUNC, 0600);
      const rlimit few{40, 40};
      ::dup2(said, STDOUT_FILENO);
      ::closefrom(STDERR_FILENO + 1);
      ::setrlimit(RLIMIT_NOFILE, &few);
      ::execve(words[0], const_cast<char**>(words.data()), const_cast<char**>(environment));
      ::_exit(127);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    std::string said = file_text("said");
    std::ranges::replace(said, '\n', ' ');
    return status ? said + "status " + std::to_string(status) : said;
  }
};

// Runs the lines with a full table, then again with room.
std::string application(const std::string& lines) {
  return R"(-- t.sra --
global type t from application
end type
external prototypes
function long abs_of (long n) library "libc.so.6" alias for "abs"
function real half (real n) library "kxtest.dll"
end prototypes
subroutine say (any v)
   messagebox("", string(v))
end subroutine
subroutine descend ()
   descend()
end subroutine
subroutine attempt ()
   string s
   double x = 2
   inet net
   internetresult answer
   nonvisualobject o
   try
)" + lines +
         R"(
   catch (runtimeerror e)
      say("error")
   end try
end subroutine
event open
   integer last, f
   while fileopen("held", streammode, read, shared) > 0
      last++
   end while
   attempt()
   for f = 2 to last
      fileclose(f)
   end for
   say("|")
   attempt()
end event
)";
}

std::string named_class(const std::string& name, const std::string& word) {
  return "-- " + name + ".sru --\nglobal type " + name +
         " from nonvisualobject\nend type\n"
         "function string word ()\n return '" +
         word + "'\nend function\n";
}

TEST_F(Shortage, OfDescriptorsIsToldOrOvercomeAndThenForgotten) {
  using namespace std::string_literals;
  save("held", "x");
  save("Mixed.ini", "[a]\nold=1\n");
  save("settings.ini", "[intl]\nsDecimal=;\n");
  save("registry", "REGEDIT4\n\n[HKEY_USERS\\a]\n\"old\"=\"1\"\n");
  // Always five and a half hours ahead of UTC.
  save("zone", "TZif" + std::string(35, 0) + "\1\0\0\0\4\0\0\x4D\x58\0\0ABC\0"s);
  Library::create("dated.kxl");
  Library dated("dated.kxl", Library::read_write);
  dated.write(u"a.sra", {}, {}, 86400);
  dated.commit();
  for (const std::string library : {"first", "second"}) {
    save("n.kxs", named_class("n_late", library) + named_class("n_" + library, library));
    ASSERT_EQ(kx({"compile", "-o", (library + ".kxl").c_str(), "n.kxs"}), "");
  }
  // clang-format off
  const std::pair<std::string, std::string> cases[] = {
      {"say(x ^ 10); say(cos(x - 2))", "1024 1 | 1024 1"},
      {"s = 'é'; say(upper(s)); say(s < 'f')", "É true | É true"},
      {"descend()", "error | error"},
      {"say(string(x, '0.0'))", "2;0 | 2;0"},
      {"now(); say(mid(librarydirectory('dated.kxl', dirall), 12, 5))", " | 05:30"},
      {"say(fileexists('MIXED.INI')); say(filelength('held')); say(fileopen('held', streammode, read, shared))", "true -1 -1 | true 1 2"},
      {"say(filedelete('held')); say(filemove('held', 'moved')); say(filecopy('held', 'copy'))", "false -2 -2 | false -2 1"},
      {"say(setprofilestring('mixed.ini', 'a', 'new', '2')); say(profilestring('mixed.ini', 'a', 'old', 'none'))", "-1 1 | 1 1"},
      {"say(registryset('HKEY_USERS\\a', 'new', '2')); say(registryget('HKEY_USERS\\a', 'old', s))", "-1 -1 | 1 1"},
      {"say(librarycreate('new.kxl'))", "-1 | 1"},
      {"say(xmlparsestring('<a/>', s))", "-1 | 0"},
      {"getcontextservice('Internet', net); answer = create internetresult; say(net.geturl('http://a b:c/', answer))", "-1 | -2"},
      {"sqlca.dbms = 'sqlite'; sqlca.database = ':memory:'\n connect;\n say(sqlca.sqlcode)", "-1 | 0"},
      {"say(abs_of(-3)); say(half(4))", "3 error | 3 2"},
      {"say(run('true'))", "1 | 1"},
      {"o = create using 'n_second'; say(o.dynamic word())", "second | second"},
      {"addtolibrarylist('first.kxl'); o = create using 'n_first'; say(o.dynamic word())", "error | first"},
      {"setlibrarylist('t.kxl,first.kxl,second.kxl'); o = create using 'n_late'; say(o.dynamic word())", "error | first"},
      {"s = string(fileopen('held', streammode, read, shared)); say(sharedobjectregister('n_second', s) = success)\n"
       "sharedobjectget(s, o); say(o.dynamic word())", "true second | true second"},
  };
  // clang-format on
  for (const auto& [lines, said] : cases) {
    save("t.kxs", application(lines));
    ASSERT_EQ(kx({"compile", "-o", "t.kxl", "t.kxs"}), "") << lines;
    EXPECT_EQ(kx({"run", "t.kxl:second.kxl", "t"}), said + " ") << lines;
  }
}

TEST_F(Shortage, OfThreadsIsToldAndThenForgotten) {
  pthread_attr_t usual, impossible;
  ::pthread_getattr_default_np(&usual);
  ::pthread_attr_init(&impossible);
  ::pthread_attr_setstacksize(&impossible, size_t(1) << 60);
  bool scarce = false;
  const std::string lines = "host(); say(sharedobjectregister('nonvisualobject', 'a') = success); say(run('true'))\n";
  EXPECT_EQ(
      run(lines + lines, [&](ObThis*) { ::pthread_setattr_default_np((scarce = !scarce) ? &impossible : &usual); }),
      "false 1 true 1");
  ::pthread_setattr_default_np(&usual);
  ::pthread_attr_destroy(&usual);
  ::pthread_attr_destroy(&impossible);
}

}  // namespace
}  // namespace kx
