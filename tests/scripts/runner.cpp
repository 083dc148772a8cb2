// Compiles and runs the scripts below tests/scripts, many at once, and shows where they print something else than their
// comments expect (script_test.h).
//
//   test_scripts [--WAY ... | --all-ways] [NAME ...]
//
// A name is a script or a folder: a path, or named from tests/scripts, with or without ".kxs". The ways are those of
// ways.cpp: --plain, which is taken when none is given, --machine-code, --built, --kxd, --debugger; --generated, which
// compiles each script to machine code and takes a while; --hostile, for the sanitizers; and --updated and
// --updated-program, for which another version of the machine compiles the script (tests/updates).
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/events/dialogs.h"
#include "tests/places.h"
#include "tests/scripts/script_test.h"

using namespace kx;
namespace fs = std::filesystem;

namespace {

// ---- What is asked for

struct Options {
  std::vector<const Way*> ways;
  std::vector<std::string> scripts;
};

void add_scripts(std::vector<std::string>& scripts, const std::string& name) {
  const std::string below = KX_SOURCE "/tests/scripts/" + name;
  const size_t before = scripts.size();
  for (const std::string& path : {below, below + ".kxs", name}) {
    if (fs::is_regular_file(path) && path.ends_with(".kxs")) scripts.push_back(fs::absolute(path));
    if (fs::is_directory(path))
      for (const auto& file : fs::recursive_directory_iterator(path))
        if (file.path().extension() == ".kxs") scripts.push_back(fs::absolute(file.path()));
    if (scripts.size() > before) return;
  }
  throw CommandError("there is no script or folder of scripts '" + name + "'");
}

void add_ways(std::vector<const Way*>& chosen, const std::string& name) {
  const size_t before = chosen.size();
  for (const Way& way : ways())
    if (name == way.name || (name == "all-ways" && !way.takes_long)) chosen.push_back(&way);
  if (chosen.size() == before) throw CommandError("there is no option --" + name);
}

Options read_options(std::span<char*> words) {
  Options options;
  for (const std::string word : words) {
    if (word.starts_with("--")) add_ways(options.ways, word.substr(2));
    else add_scripts(options.scripts, word);
  }
  if (options.ways.empty()) options.ways.push_back(&ways().front());
  if (options.scripts.empty()) add_scripts(options.scripts, "");
#ifdef __SANITIZE_THREAD__
  // It can't follow processor faults.
  for (const char* faulting : {"/external.kxs", "/faults.kxs", "/automation/client.kxs"})
    std::erase_if(options.scripts, [&](const std::string& path) { return path.ends_with(faulting); });
#endif
  std::ranges::sort(options.scripts);
  return options;
}

// ---- Running

// Nothing of the user's own may change what scripts print.
void set_environment() {
  const char* const language = std::getenv("KX_TEST_LANGUAGE");
  ::setenv("LC_ALL", language ? language : "C.UTF-8", 1);
  ::unsetenv("DISPLAY");
  ::unsetenv("WAYLAND_DISPLAY");
  ::setenv("no_proxy", "*", 1);
  ::setenv("KX_SOURCE", KX_SOURCE, 1);  // for scripts that read files of the project

#ifdef __SANITIZE_THREAD__
  // It remembers the whole stack of every allocation: endless recursion through 8 MB of stack takes 18 GB.
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 2 << 20);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
#endif
}

MessageBoxButton note_message(ObThis* s, std::u16string_view title, std::u16string_view text, uint32_t) {
  if (title.ends_with(u'?')) return ask_person;  // a real box, for the test's user to answer
  if (ScriptTest* test = ScriptTest::running())
    test->printed(s, title.empty() ? text : u"[" + std::u16string(title) + u"] " + std::u16string(text));
  return default_button;
}

// Whether all do as they should.
bool run_scripts(const std::vector<std::string>& paths, const Way& way) {
  const TemporaryFolder settings;
  ::setenv("KX_SETTINGS", to_utf8(settings.file("settings.ini")).c_str(), 1);
  ::setenv("KX_REGISTRY", to_utf8(settings.file("registry")).c_str(), 1);
  std::atomic<size_t> next = 0, failed = 0;
  std::mutex output;
  const auto work = [&] {
    for (size_t i; (i = next++) < paths.size();) {
      ScriptTest test(paths[i], way);
      std::jthread(&ScriptTest::run, &test).join();  // a thread has a desktop, keys and a clock of its own
      if (test.differences().empty()) continue;
      ++failed;
      const std::lock_guard lock(output);
      std::fputs(test.differences().c_str(), stdout);
      std::fflush(stdout);
    }
  };
  std::vector<std::jthread> threads;
  for (size_t i = std::min<size_t>(paths.size(), std::max(2u, std::thread::hardware_concurrency())); i > 0; --i)
    threads.emplace_back(work);
  threads.clear();
  std::printf("%s: %zu of %zu scripts do as they should\n", way.name.data(), paths.size() - failed, paths.size());
  std::fflush(stdout);
  return !failed;
}

// Scripts leave things in the process, such as the clipboard, so each way gets a new one.
bool run_in_own_process(const std::vector<std::string>& paths, const Way& way) {
  const pid_t child = ::fork();
  if (!child) std::exit(!run_scripts(paths, way));
  int status = -1;
  if (child > 0) ::waitpid(child, &status, 0);
  if (WIFSIGNALED(status)) std::printf("%s: ended by signal %d\n", way.name.data(), WTERMSIG(status));
  std::fflush(stdout);
  return !status;
}

}  // namespace

int main(int count, char** words) try {
  const Options options = read_options({words + 1, words + count});
  set_environment();
  if (!load_compiler()) throw CommandError("the compiler can't be loaded");
  set_dialog_responder(note_message);
  bool all = true;
  for (const Way* way : options.ways)
    all &= (options.ways.size() == 1 ? run_scripts : run_in_own_process)(options.scripts, *way);
  return !all;
} catch (const CommandError& error) {
  std::puts(error.what());
  return 2;
}
