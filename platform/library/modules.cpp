// Finds the shared objects of external libraries, which applications name in their own way ("foo.dll"), and loads them.
#include "platform/library/modules.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "platform/file/program.h"
#include "platform/file/descriptor.h"
#include "platform/text/text.h"

namespace kx {
namespace {

using Functions = std::map<std::string, void*, std::less<>>;  // addresses by name

struct State {
  std::mutex mutex;                                                  // guards all that follows
  std::map<std::u16string, std::weak_ptr<Module>, NameLess> loaded;  // by folder and name
  std::map<std::u16string, Functions, NameLess> provided;            // by name without folder and ".dll"
  std::set<std::u16string, NameLess> hidden;  // by the same names: libraries that count as missing
  std::set<std::shared_ptr<Module>> kept;     // modules that stay loaded until the process ends
};

State& state() {
  static State* const the_state = new State;  // never deleted: modules may be used until the very end
  return *the_state;
}

// A library's name as an application has it, in its parts.
struct Name {
  std::string folder;  // with a slash at the end; may be empty
  std::string stem;
  bool exact;  // the stem is already the name of a shared object
};

// The parts of "C:\apps\foo.dll" and of "/opt/libfoo.so.2".
Name split_name(std::u16string_view name) {
  std::string path = to_utf8(name);
  std::ranges::replace(path, '\\', '/');
  const bool has_drive = path.size() > 1 && path[1] == ':';
  if (has_drive) path.erase(0, 2);
  const size_t slash = path.rfind('/');
  Name result;
  // Without a slash, `slash + 1` is 0: there is no folder, and the stem is the whole path.
  result.folder = path.substr(0, slash + 1);
  result.stem = path.substr(slash + 1);
  result.exact = result.stem.ends_with(".so") || result.stem.find(".so.") != path.npos;
  if (result.exact) return result;
  const size_t dot = result.stem.rfind('.');
  const bool is_dll = dot != path.npos && same_name(to_utf16(result.stem.substr(dot)), u".dll");
  if (is_dll) result.stem.resize(dot);
  return result;
}

// The name without folder and ".dll", by which `provided` and `hidden` know a library.
std::u16string key_of(std::u16string_view name) { return to_utf16(split_name(name).stem); }

// A shared object, functions of the host, or both.
class LoadedModule final : public Module {
 public:
  LoadedModule(std::u16string key, void* library) : key_(std::move(key)), library_(library) {}
  ~LoadedModule() override {
    if (library_) ::dlclose(library_);
  }
  void* find(std::string_view function) const override {
    {
      const std::lock_guard lock(state().mutex);
      const auto library = state().provided.find(key_);
      if (library != state().provided.end()) {
        const auto found = library->second.find(function);
        if (found != library->second.end()) return found->second;  // null hides the library's own function
      }
    }
    if (!library_) return nullptr;
    return ::dlsym(library_, std::string(function).c_str());
  }

 private:
  const std::u16string key_;
  void* const library_;  // null: there are only functions of the host
};

// What the file may be called, the most likely name first.
std::vector<std::string> file_names(const Name& name) {
  if (name.exact) return {name.stem};
  const std::string lower = to_utf8(to_lower(to_utf16(name.stem)));
  std::vector<std::string> names = {"lib" + name.stem + ".so", name.stem + ".so"};
  if (lower != name.stem) names.insert(names.end(), {"lib" + lower + ".so", lower + ".so"});
  return names;
}

// Where a library is looked for first: beside the program, then beside this system's own libraries.
std::vector<std::string> module_folders() {
  std::vector<std::string> folders = {std::filesystem::path(program_path()).parent_path()};
  const std::string own = runtime_folder();
  if (!own.empty()) folders.push_back(own);
  return folders;
}

// The files that the library may be in, the most likely one first. If the name has a folder, only that folder is
// searched.
std::vector<std::string> existing_files(const Name& name) {
  const std::vector<std::string> folders = name.folder.empty() ? module_folders() : std::vector{name.folder};
  std::vector<std::string> paths;
  for (const std::string& folder : folders) {
    for (const std::string& file : file_names(name)) {
      const std::string path = folder + (folder.ends_with('/') ? "" : "/") + file;
      std::error_code ignored;
      if (std::filesystem::exists(path, ignored)) paths.push_back(path);
    }
  }
  return paths;
}

// Looks beside the program and this system's own libraries, then where the system looks by itself. `why` gets the
// reason why a file that is there can't be loaded, and stays empty when there is none.
void* open_library(const Name& name, std::string& why) {
  for (const std::string& path : existing_files(name)) {
    if (void* library = ::dlopen(path.c_str(), RTLD_NOW)) return library;
    const char* reason = ::dlerror();
    if (why.empty()) why = reason;
  }
  if (!name.folder.empty()) return nullptr;
  for (const std::string& file : file_names(name)) {
    if (void* library = ::dlopen(file.c_str(), RTLD_NOW)) return library;
    const std::string reason = ::dlerror();
    // The reason begins with the file that it is about, which may also be a library that this one needs.
    const bool is_missing = reason.starts_with(file + ":") && reason.ends_with(std::strerror(ENOENT));
    if (why.empty() && !is_missing) why = reason;
  }
  return nullptr;
}

// False when the file isn't open, or ends too early.
bool read_exactly(const FileDescriptor& file, void* to, size_t size, uint64_t at) {
  return file && ::pread(file.get(), to, size, off_t(at)) == ssize_t(size);
}

// Looks through the notes in the `size` bytes at the offset `at`. Answers the text of the first note of that owner;
// empty when there is none. A note is a header, the owner's name, and the text.
std::string find_note(const FileDescriptor& file, uint64_t at, uint64_t size, std::string_view owner) {
  constexpr uint32_t longest = 4096;                                       // bytes of a text
  const auto padded = [](uint64_t bytes) { return (bytes + 3) / 4 * 4; };  // each part fills whole words of 4
  const uint64_t end = at + size;
  while (at < end) {
    ElfW(Nhdr) note;
    if (!read_exactly(file, &note, sizeof note, at)) break;
    const uint64_t name_size = padded(note.n_namesz);
    const bool may_fit = note.n_namesz == owner.size() + 1;  // the name ends in a zero byte
    if (may_fit && note.n_descsz <= longest) {
      std::string text(name_size + note.n_descsz, 0);
      const bool is_read = read_exactly(file, text.data(), text.size(), at + sizeof note);
      if (is_read && text.starts_with(owner)) return text.substr(name_size);
    }
    at += sizeof note + name_size + padded(note.n_descsz);
  }
  return "";
}

// Null when the library can't be loaded. Then `why` gets the reason, or stays empty if there is no such library.
std::shared_ptr<Module> find_or_load(std::u16string_view name, std::string& why) {
  const Name parts = split_name(name);
  const std::u16string key = to_utf16(parts.stem);
  const std::u16string full = to_utf16(parts.folder) + key;
  State& s = state();
  bool is_provided = false;
  {
    const std::lock_guard lock(s.mutex);
    if (parts.stem.empty() || s.hidden.contains(key)) return nullptr;
    const auto found = s.loaded.find(full);
    const std::shared_ptr<Module> known = found == s.loaded.end() ? nullptr : found->second.lock();
    if (known) return known;
    is_provided = s.provided.contains(key);
  }

  // The lock isn't held here, since the constructors of a library may call this function again.
  void* library = open_library(parts, why);
  if (!library && !is_provided) {
    // An application may name a file that is there, such as a real "foo.dll". Only names in .so have been tried.
    std::error_code ignored;
    const bool exists = std::filesystem::is_regular_file(to_utf8(name), ignored);
    if (why.empty() && exists) why = "the name of a library ends in .so";
    return nullptr;
  }

  // Another thread may have loaded the library meanwhile. Then everybody uses the module of that thread.
  auto module = std::make_shared<LoadedModule>(key, library);
  const std::lock_guard lock(s.mutex);
  std::weak_ptr<Module>& slot = s.loaded[full];
  if (std::shared_ptr<Module> other = slot.lock()) return other;
  slot = module;
  return module;
}

}  // namespace

// The library with this very function is in that folder.
std::string runtime_folder() {
  Dl_info info;
  if (!::dladdr(reinterpret_cast<const void*>(&runtime_folder), &info) || !info.dli_fname) return "";
  const std::string_view path = info.dli_fname;
  return std::string(path.substr(0, path.rfind('/') + 1));
}

void* load_own_library(const std::string& file) { return ::dlopen((runtime_folder() + file).c_str(), RTLD_NOW); }

std::shared_ptr<Module> load_module(std::u16string_view name, std::string* why) {
  std::string reason;
  std::shared_ptr<Module> module = find_or_load(name, reason);
  if (!module && why) *why = reason.empty() ? "there is no such library" : reason;
  return module;
}

std::string read_module_note(std::u16string_view name, std::string_view owner) {
  const std::vector<std::string> paths = existing_files(split_name(name));
  // This isn't a std::ifstream, since making the first one in a program takes longer than the rest of this function.
  const FileDescriptor file(paths.empty() ? -1 : ::open(paths[0].c_str(), O_RDONLY | O_CLOEXEC));
  ElfW(Ehdr) header;
  if (!read_exactly(file, &header, sizeof header, 0)) return "";
  if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return "";

  // The header says where the list of the file's parts begins. Some of these parts hold notes.
  for (uint32_t i = 0; i < header.e_phnum; ++i) {
    ElfW(Phdr) part;
    if (!read_exactly(file, &part, sizeof part, header.e_phoff + uint64_t(i) * header.e_phentsize)) return "";
    if (part.p_type != PT_NOTE) continue;
    std::string note = find_note(file, part.p_offset, part.p_filesz, owner);
    if (!note.empty()) return note;
  }
  return "";
}

std::u16string missing_library(std::u16string_view name) {
  std::string why;
  find_or_load(name, why);
  if (why.empty()) return std::u16string(name);
  return std::u16string(name) + u" (" + to_utf16(why) + u")";
}

void keep_loaded(const std::shared_ptr<Module>& module) {
  const std::lock_guard lock(state().mutex);
  state().kept.insert(module);
}

void* lasting_function(std::u16string_view library, std::string_view function) {
  const std::shared_ptr<Module> module = load_module(library);
  void* const address = module ? module->find(function) : nullptr;
  if (address) keep_loaded(module);
  return address;
}

void provide_function(std::u16string_view library, const std::string& function, void* address) {
  const std::lock_guard lock(state().mutex);
  state().provided[key_of(library)][function] = address;
}

void hide_module(std::u16string_view name, bool hidden) {
  const std::lock_guard lock(state().mutex);
  if (hidden) state().hidden.insert(key_of(name));
  else state().hidden.erase(key_of(name));
}

}  // namespace kx
