// Asks by the desktop's own dialogs, and adds what these can't do: default extensions, names that must exist, and lists
// of colours that an application keeps.
#include "features/windows/desktop_dialogs.h"

#include <filesystem>

#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "platform/toolkit/services.h"
#include "runtime/engine/engine.h"
#include "runtime/events/dialogs.h"

namespace kx {
namespace {

using display::Display, display::FileRequest, display::WindowId;
namespace fs = std::filesystem;

// The patterns in a list such as "*.bmp; *.png".
std::vector<std::string> patterns_in(std::u16string_view list) {
  std::vector<std::string> patterns;
  size_t start = list.find_first_not_of(u"; ");
  while (start != list.npos) {
    list.remove_prefix(start);
    const std::u16string_view pattern = list.substr(0, list.find(u';'));
    patterns.push_back(to_utf8(pattern.substr(0, pattern.find_last_not_of(u' ') + 1)));
    list.remove_prefix(pattern.size());
    start = list.find_first_not_of(u"; ");
  }
  return patterns;
}

FileRequest::Kind request_kind(const FileQuestion& question) {
  switch (question.kind) {
    case FileQuestion::folder: return FileRequest::folder;
    case FileQuestion::save: return FileRequest::save;
    default: return question.multiple ? FileRequest::open_several : FileRequest::open;
  }
}

FileRequest request_for(const FileQuestion& question) {
  FileRequest request{.kind = request_kind(question),
                      .title = to_utf8(question.title),
                      .start_folder = native_path(question.start_folder),
                      .name = native_path(question.name),
                      .confirm_overwrite = bool(question.flags & ask_overwrite)};
  for (const auto& [name, patterns] : question.filters)
    request.filters.push_back({to_utf8(name), patterns_in(patterns)});
  return request;
}

bool exists(const std::string& path) {
  std::error_code ignored;
  return fs::exists(path, ignored);
}

// Adds the application's usual extension to a name without an extension, unless an existing file of exactly that name
// is to be opened. True when the name has changed.
bool complete(std::string& path, const FileQuestion& question) {
  const std::u16string_view extension = question.extension;
  const size_t start = extension.find_first_not_of(u"*.");
  const bool has_extension = fs::path(path).filename().string().find('.') != std::string::npos;
  if (start == extension.npos || has_extension) return false;
  if (question.kind != FileQuestion::save && exists(path)) return false;
  path += '.' + to_utf8(extension.substr(start));
  return true;
}

MessageBoxButton show_box(const FileQuestion& question, const std::string& about, std::u16string_view text,
                          uint32_t style) {
  return open_message_box(rt_get_current_this(), question.title, to_utf16(about).append(u"\n").append(text),
                          box_task_modal | style);
}

// Whether the person may choose this path. If not, the person has been told why, or has refused to create the file, and
// has to choose again.
bool may_be_chosen(const FileQuestion& question, const std::string& path) {
  const bool offers_to_create = question.flags & ask_create;
  const bool takes_any_name = !(question.flags & (ask_create | file_must_exist | path_must_exist));
  if (exists(path) || takes_any_name) return true;
  const fs::path folder = fs::path(path).parent_path();
  const fs::path name = fs::path(path).filename();
  if (!exists(folder)) {
    show_box(question, folder, u"This folder doesn't exist. Please check the name.", box_exclamation);
    return false;
  }
  if (offers_to_create)
    return show_box(question, name, u"This file doesn't exist. Create it?", box_question | box_yes_no) == id_yes;
  if (question.kind == FileQuestion::save || !(question.flags & file_must_exist)) return true;
  show_box(question, name, u"This file doesn't exist. Please check the name.", box_exclamation);
  return false;
}

}  // namespace

// Asks until all of the chosen files may be chosen, or the person cancels.
FileAnswer choose_files_on_desktop(const FileQuestion& question) {
  FileRequest request = request_for(question);
  for (;;) {
    std::optional<display::Event::Choice> choice =
        ui::ask_desktop([&](Display& display, int32_t request_number, WindowId owner) {
          display.choose_file(request_number, owner, request);
        });
    if (!choice || !choice->accepted || choice->paths.empty()) return {};
    std::vector<std::u16string> paths;
    for (std::string& path : choice->paths) {
      // If the extension was added here and a file of that name exists, the desktop hasn't warned that it will be
      // overwritten. So the dialog is shown again with the complete name.
      const bool completed = complete(path, question);
      const bool warns = request.kind == FileRequest::save && request.confirm_overwrite;
      const bool surprises = completed && warns && exists(path);
      if (surprises || !may_be_chosen(question, path)) break;
      paths.push_back(to_utf16(path));
    }
    if (paths.size() == choice->paths.size()) return paths;
    request.name = choice->paths[paths.size()];  // the path that can't be chosen
  }
}

// White marks a free place in the application's list of colours. A new colour goes into the first free place.
bool choose_color_on_desktop(ColorChoice& wanted) {
  constexpr int32_t white = 0xFFFFFF;
  std::vector<ui::Color> custom;
  for (const int32_t color : wanted.custom)
    if (color != white) custom.push_back(ui::Color::from_number(uint32_t(color)));
  const auto choice = ui::ask_desktop([&](Display& display, int32_t request_number, WindowId owner) {
    display.choose_color(request_number, owner, ui::Color::from_number(uint32_t(wanted.color)), custom);
  });
  if (!choice || !choice->accepted) return false;
  wanted.color = int32_t(choice->color.number());
  const auto free = std::ranges::find(wanted.custom, white);
  if (free != wanted.custom.end() && !std::ranges::count(wanted.custom, wanted.color)) *free = wanted.color;
  return true;
}

}  // namespace kx
