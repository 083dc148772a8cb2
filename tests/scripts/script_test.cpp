// Reads a script's expectations, compiles it, has it run and compares.
#include "tests/scripts/script_test.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/groups.h"
#include "tests/places.h"

namespace kx {
namespace {

thread_local ScriptTest* running_test = nullptr;

std::string trim(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r"), last = text.find_last_not_of(" \t\r");
  return first == text.npos ? std::string() : std::string(text.substr(first, last - first + 1));
}

std::string escaped(std::u16string_view text) {
  std::string line;
  for (const char c : to_utf8(text)) line += c == '\n' ? "~n" : c == '\r' ? "~r" : c == '\t' ? "~t" : std::string(1, c);
  return trim(line);
}

std::vector<std::string> split(std::string_view list) {
  std::vector<std::string> texts;
  for (size_t at = 0; at != list.npos;) {
    const size_t stop = list.find(" | ", at);
    texts.push_back(trim(list.substr(at, stop == list.npos ? stop : stop - at)));
    at = stop == list.npos ? stop : stop + 3;
  }
  return texts;
}

// A file; or the sources in a folder, but for their application.
std::set<std::string> sources_named(const std::string& path) {
  if (!std::filesystem::is_directory(path)) return {path};
  std::set<std::string> paths;
  for (const auto& file : std::filesystem::directory_iterator(path))
    if (const std::string kind = file.path().extension(); kind.starts_with(".sr") && kind != ".sra")
      paths.insert(file.path());
  return paths;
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

// KX_TEST_MODULES chooses another build of the modules.
bool import_extension(const std::string& name, const std::u16string& library) {
  const char* const build = std::getenv("KX_TEST_MODULES");
  const std::u16string module = to_utf16(runtime_folder() + "lib" + name + (build ? build : "") + ".so");
  const char16_t* const words[] = {u"", u"+", library.c_str(), module.c_str()};
  void* const import = lasting_function(u"libkxextension.so", "ob_save_dll_to_kxd");
  return import && reinterpret_cast<int32_t (*)(int32_t, const char16_t* const*)>(import)(4, words);
}

}  // namespace

// ---- What the file says

ScriptTest::ScriptTest(std::string path, const Way& way) : path_(std::move(path)), way_(way) {
  std::stringstream text;
  text << std::ifstream(path_).rdbuf();
  for (std::string line; std::getline(text, line);) lines_.push_back(line);
  read_notes();
  find_scripts(text.str());
}

void ScriptTest::read_notes() {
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
    if (const auto value = alone ? note("with") : std::nullopt) further_sources_.push_back(trim(*value));
    if (const auto value = alone ? note("extension") : std::nullopt) extensions_.push_back(trim(*value));
    if (const auto value = alone ? note("not") : std::nullopt)
      left_out_ |= value->substr(0, value->find('(')).find(way_.name) != std::string::npos;
  }
}

void ScriptTest::find_scripts(const std::string& bytes) {
  const CompilerEntries& compiler = *load_compiler();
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

ScriptTest* ScriptTest::running() { return running_test; }

void ScriptTest::printed(ObThis* s, std::u16string_view text) {
  uint32_t line = 0;
  for (uint32_t depth = 0;; ++depth) {
    const std::optional<CodePlace> place = code_place(s, depth);
    if (!place) break;
    const uint32_t here = line_of(*place);
    if (!line) line = here;
    if (!here || !expected_.contains(here)) continue;
    line = here;
    break;
  }
  seen_[line].push_back(escaped(text));
}

void ScriptTest::compare(const TextsByLine& expected, const TextsByLine& seen) {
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

void ScriptTest::differ(uint32_t line, const std::string& what) {
  differences_ += path_ + ":" + std::to_string(line) + ": (" + std::string(way_.name) + ") " + what + "\n";
}

bool ScriptTest::compile(SourceFiles& files, const std::u16string& library) {
  for (const std::string& name : extensions_)
    if (!import_extension(name, library)) differ(1, "can't import " + name);
  files.add(path_, library);
  for (const std::string& name : further_sources_)
    for (const std::string& path : sources_named(KX_SOURCE "/tests/scripts/" + name)) files.add(path, library);
  const bool compiled = files.compile({library}, way_.built_in);
  TextsByLine errors;
  for (const SourceFiles::Error& error : files.errors()) errors[error.line].push_back(escaped(error.text));
  compare(expected_errors_, errors);
  if (!compiled && expected_errors_.empty()) differ(1, "doesn't compile");
  return compiled;
}

// From the sources in the library, in another order: the code must be the same.
void ScriptTest::compile_again(const std::u16string& library) {
  const auto before = compiled_objects(library);
  const ApplicationSession session({library});
  const CompileList list = ob_build_ordered_compile_list(session.get(), CompileExtent::everything);
  std::vector<LibraryObject> objects(list.entries.begin(), list.entries.end());
  if (!ob_compile_lib_entries(session.get(), objects)) differ(1, "can't be compiled again from the library");
  const auto after = compiled_objects(library);
  for (const auto& [name, bytes] : before)
    if (after.at(name) != bytes) differ(1, to_utf8(name) + " differs when it is compiled again");
}

void ScriptTest::run() {
  if (left_out_) return;
  running_test = this;
  try {
    const TemporaryFolder folder;
    const std::u16string library = folder.file("test.kxl");
    if (SourceFiles files; compile(files, library)) {
      if (&way_ == &ways().front()) compile_again(library);
      const std::optional<int> status = way_.run({folder, library, files.application(), to_utf16(arguments_)});
      if (!status) differ(1, "the application didn't start");
      else if (*status != status_)
        differ(1, "exit status " + std::to_string(*status) + ", expected " + std::to_string(status_));
      if (!way_.only_survives) compare(expected_, seen_);
    }
  } catch (const std::exception& error) {
    differ(1, error.what());
  }
  running_test = nullptr;
}

}  // namespace kx
