// Dialogs in which a person chooses files or a folder. A test can set a responder, which chooses instead. Without a
// display and a responder nobody can choose, which counts as cancelled.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

struct FileQuestion {
  enum Kind { folder, open, save } kind = open;
  std::u16string title;
  std::u16string name;  // the file that is suggested
  std::u16string start_folder;
  std::u16string extension;                                        // for names without one
  std::vector<std::pair<std::u16string, std::u16string>> filters;  // {"All Files (*.*)", "*.*"}
  bool multiple = false;                                           // several files may be chosen
  uint32_t flags = 0;                                              // FileDialogFlag

  bool operator==(const FileQuestion&) const = default;
};
// What scripts can say about a dialog. A responder gets all of it; our own dialogs heed only `ask_overwrite`,
// `path_must_exist`, `file_must_exist` and `ask_create`.
// clang-format off
enum FileDialogFlag : uint32_t {
  ask_read_only = 0x1, ask_overwrite = 0x2, hide_read_only = 0x4, keep_directory = 0x8, use_hook = 0x20,
  no_validation = 0x100, several_files = 0x200, other_extension = 0x400, path_must_exist = 0x800,
  file_must_exist = 0x1000, ask_create = 0x2000, no_read_only = 0x8000, no_test_file = 0x10000,
  no_network = 0x20000, no_long_names = 0x40000, explorer_style = 0x80000, no_links = 0x100000, long_names = 0x200000
};
// clang-format on

// Full paths; several only if the question allows it. Nothing: cancelled.
using FileAnswer = std::optional<std::vector<std::u16string>>;
FileAnswer ask_for_files(ObThis*, const FileQuestion&);

// Chooses in place of a person, for tests and programs that drive others. An empty function removes the responder.
using FileResponder = std::function<FileAnswer(ObThis*, const FileQuestion&)>;
void set_file_responder(FileResponder);

}  // namespace kx
