// Compiles and runs scripts, all at once, and compares what they print with what stands beside the printing lines:
//
//   messagebox("", 7 / 2)            // expect: 3.5
//   messagebox("", i)                // expect: 1 | 2 | 3        a line that prints several times
//   n = "text"                       // error: what the compiler says about this line
//   // expect: ...                   on a line of its own: printed when no script runs, such as an unhandled error
//   // status: 3                     the exit status, if not 0
//   // arguments: a b                the command line
//
// A text printed by a called script may also be expected at the call. Line ends stand in the comments as ~n, as in
// scripts. Usage: test_scripts [--machine-code] [FILE.kxs ...]
//
// With --machine-code the built-in classes run through their tables of functions, and all must print the same.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>
#include <thread>

#include "hosts/application/application.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/groups.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/events/dialogs.h"

using namespace kx;

namespace {

using Texts = std::vector<std::string>;

std::string trim(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r"), last = text.find_last_not_of(" \t\r");
  return first == text.npos ? std::string() : std::string(text.substr(first, last - first + 1));
}

std::string escaped(std::u16string_view text) {
  std::string line;
  for (const char c : to_utf8(text)) line += c == '\n' ? "~n" : c == '\r' ? "~r" : c == '\t' ? "~t" : std::string(1, c);
  return trim(line);
}

class ScriptTest {
 public:
  explicit ScriptTest(std::string path) : path_(std::move(path)) { read(); }
  void run();
  void printed(ObThis*, std::u16string_view text);  // by the running script
  const std::string& differences() const { return differences_; }

 private:
  struct Script {
    std::u16string owner, name;
    bool is_event;
    uint32_t first_line, last_line;
  };
  void read();
  void find_scripts(const std::string& text);
  void compile_again(const LibraryNames&);
  uint32_t line_of(const CodePlace&) const;  // in the file; 0: none of its scripts
  void compare(const std::map<uint32_t, Texts>& expected, const std::map<uint32_t, Texts>& seen);
  void differ(uint32_t line, const std::string& what) {
    differences_ += path_ + ":" + std::to_string(line) + ": " + what + "\n";
  }

  const std::string path_;
  std::vector<std::string> lines_;
  std::vector<Script> scripts_;
  std::map<uint32_t, Texts> expected_, expected_errors_, seen_;  // line 0: without a running script
  std::string differences_, arguments_;
  int status_ = 0;
};

thread_local ScriptTest* running = nullptr;
bool machine_code = false;

// ---- What the file says

Texts split(std::string_view list) {
  Texts texts;
  for (size_t at = 0; at != list.npos;) {
    const size_t stop = list.find(" | ", at);
    texts.push_back(trim(list.substr(at, stop == list.npos ? stop : stop - at)));
    at = stop == list.npos ? stop : stop + 3;
  }
  return texts;
}

void ScriptTest::read() {
  std::ifstream in(path_);
  std::stringstream text;
  text << in.rdbuf();
  for (std::string line; std::getline(text, line);) lines_.push_back(line);
  for (uint32_t i = 0; i < lines_.size(); ++i) {
    const auto note = [&](std::string_view word) -> std::optional<std::string> {
      const size_t at = lines_[i].find("// " + std::string(word) + ":");
      return at == std::string::npos ? std::nullopt : std::optional(lines_[i].substr(at + word.size() + 4));
    };
    const bool alone = trim(lines_[i]).starts_with("//");
    if (const auto value = note("expect")) {
      Texts& texts = expected_[alone ? 0 : i + 1];
      for (std::string& one : split(*value)) texts.push_back(std::move(one));
    }
    if (const auto value = note("error")) expected_errors_[i + 1].push_back(trim(*value));
    if (const auto value = note("status")) status_ = std::atoi(value->c_str());
    if (const auto value = note("arguments")) arguments_ = trim(*value);
  }
  find_scripts(text.str());
}

void ScriptTest::find_scripts(const std::string& bytes) {
  const CompilerEntries& compiler = *ob_load_compiler();
  const std::u16string text = to_utf16(bytes);
  for (const BundleFile& file : compiler.split_bundle(text)) {
    for (const SourceBlock& block : compiler.source_blocks(file.text)) {
      if (block.kind != SourceKind::script) continue;
      uint32_t first = block.first_line + file.first_line - 1;
      const uint32_t last = block.last_line + file.first_line - 1;
      while (first < last && (trim(lines_[first - 1]).empty() || trim(lines_[first - 1]).starts_with("//"))) ++first;
      scripts_.push_back({block.owner.empty() ? block.name : block.owner, block.name, block.is_event, first, last});
    }
  }
}

// Scripts may share a name; then the one with something to expect there is meant.
uint32_t ScriptTest::line_of(const CodePlace& place) const {
  uint32_t found = 0;
  for (const Script& script : scripts_) {
    const uint32_t line = script.first_line + place.line - 1;
    if (!place.line || line > script.last_line || script.is_event != place.is_event) continue;
    if (!same_name(script.name, place.routine_name()) || !same_name(script.owner, place.class_name())) continue;
    if (expected_.contains(line)) return line;
    if (!found) found = line;
  }
  return found;
}

// ---- What happens

void ScriptTest::printed(ObThis* s, std::u16string_view text) {
  uint32_t line = 0;
  for (uint32_t depth = 0;; ++depth) {
    const std::optional<CodePlace> place = rt_code_place(s, depth);
    if (!place) break;
    const uint32_t here = line_of(*place);
    if (!line) line = here;
    if (!here || !expected_.contains(here)) continue;
    line = here;
    break;
  }
  seen_[line].push_back(escaped(text));
}

void ScriptTest::compare(const std::map<uint32_t, Texts>& expected, const std::map<uint32_t, Texts>& seen) {
  std::map<uint32_t, std::pair<Texts, Texts>> lines;
  for (const auto& [line, texts] : expected) lines[line].first = texts;
  for (const auto& [line, texts] : seen) lines[line].second = texts;
  const auto join = [](const Texts& texts) {
    std::string list;
    for (const std::string& text : texts) list += (list.empty() ? "" : " | ") + text;
    return texts.empty() ? "nothing" : "'" + list + "'";
  };
  for (const auto& [line, texts] : lines)
    if (texts.first != texts.second) differ(line, join(texts.second) + ", expected " + join(texts.first));
}

// Compiled objects by name, without their times.
std::map<std::u16string, std::vector<uint8_t>> compiled_objects(const std::u16string& library) {
  std::map<std::u16string, std::vector<uint8_t>> objects;
  const Library file(to_utf8(library));
  for (const LibraryEntry& entry : file.entries()) {
    const GroupResult read = ob_read_group(file, entry.name, SessionMode::deployed);
    if (!read.group) continue;
    read.group->edit_time = read.group->compile_time = 0;
    objects.emplace(entry.name, ob_group_write(*read.group));
  }
  return objects;
}

// From the sources in the library, in another order: the code must be the same.
void ScriptTest::compile_again(const LibraryNames& libraries) {
  const auto before = compiled_objects(libraries.front());
  ObThis* const s = ob_mgr_init();
  ob_set_liblist(s, libraries);
  ob_open_typedef_group(s);
  const CompileList list = ob_build_ordered_compile_list(s, CompileExtent::everything);
  if (!ob_compile_lib_entries(s, std::vector<LibraryObject>(list.entries.begin(), list.entries.end())))
    differ(1, "can't be compiled again from the library");
  ob_mgr_terminate(s);
  const auto after = compiled_objects(libraries.front());
  for (const auto& [name, bytes] : before)
    if (after.at(name) != bytes) differ(1, to_utf8(name) + " differs when it is compiled again");
}

void ScriptTest::run() {
  running = this;
  try {
    const TemporaryFolder folder;
    const LibraryNames libraries{folder.file("test.kxl")};
    SourceFiles files;
    files.add(path_, libraries.front());
    const bool compiled = files.compile(libraries);
    std::map<uint32_t, Texts> errors;
    for (const SourceFiles::Error& error : files.errors()) errors[error.line].push_back(escaped(error.text));
    compare(expected_errors_, errors);
    if (compiled) {
      if (!machine_code) compile_again(libraries);
      const std::optional<int> status =
          run_application(libraries, files.application(), to_utf16(arguments_), machine_code);
      if (!status) differ(1, "the application didn't start");
      else if (*status != status_)
        differ(1, "exit status " + std::to_string(*status) + ", expected " + std::to_string(status_));
      compare(expected_, seen_);
    } else if (expected_errors_.empty()) {
      differ(1, "doesn't compile");
    }
  } catch (const std::exception& error) {
    differ(1, error.what());
  }
  running = nullptr;
}

std::vector<std::string> scripts_to_run(int count, char** words) {
  std::vector<std::string> paths(words + 1, words + count);
  machine_code = std::erase(paths, "--machine-code");
  if (paths.empty())
    for (const auto& file : std::filesystem::directory_iterator(KX_SOURCE "/tests/scripts"))
      if (file.path().extension() == ".kxs") paths.push_back(file.path());
#ifdef __SANITIZE_THREAD__
  std::erase_if(paths,
                [](const std::string& path) { return path.ends_with("external.kxs"); });  // it can't follow faults
#endif
  std::ranges::sort(paths);
  return paths;
}

}  // namespace

int main(int count, char** words) {
  ::setenv("LC_ALL", "C.UTF-8", 1);  // nothing of the user's own may change what scripts print
  ::setenv("no_proxy", "*", 1);
  if (!ob_load_compiler()) return std::puts("the compiler can't be loaded"), 1;
  const TemporaryFolder settings;
  ::setenv("KX_SETTINGS", to_utf8(settings.file("settings.ini")).c_str(), 1);
  ::setenv("KX_REGISTRY", to_utf8(settings.file("registry")).c_str(), 1);
  set_dialog_responder([](ObThis* s, std::u16string_view title, std::u16string_view text, uint32_t) {
    if (running)
      running->printed(s, title.empty() ? text : u"[" + std::u16string(title) + u"] " + std::u16string(text));
    return default_button;
  });
#ifdef __SANITIZE_THREAD__
  // It remembers the whole stack of every allocation: endless recursion through 8 MB of stack takes 18 GB.
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 2 << 20);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
#endif
  const std::vector<std::string> paths = scripts_to_run(count, words);
  std::atomic<size_t> next = 0, failed = 0;
  std::mutex output;
  const auto work = [&] {
    for (size_t i; (i = next++) < paths.size();) {
      ScriptTest test(paths[i]);
      test.run();
      if (test.differences().empty()) continue;
      ++failed;
      const std::lock_guard lock(output);
      std::fputs(test.differences().c_str(), stdout);
    }
  };
  std::vector<std::thread> threads;
  for (size_t i = std::min<size_t>(paths.size(), std::max(2u, std::thread::hardware_concurrency())); i > 0; --i)
    threads.emplace_back(work);
  for (std::thread& thread : threads) thread.join();
  std::printf("%zu of %zu scripts do as they should\n", paths.size() - failed, paths.size());
  return failed != 0;
}
