// Built-in functions that let a person choose files and folders; and conversions between pixels and units.
#include <algorithm>

#include "platform/file/shared_file.h"
#include "runtime/events/dialogs.h"
#include "runtime/events/units.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

constexpr size_t longest_name = 255;

// What the bits of a script's flags stand for, from the lowest on.
constexpr uint32_t flag_bits[] = {ask_create,     explorer_style, other_extension, file_must_exist,
                                  hide_read_only, long_names,     keep_directory,  no_links,
                                  no_long_names,  no_network,     no_read_only,    no_test_file,
                                  no_validation,  ask_overwrite,  path_must_exist, ask_read_only};
uint32_t dialog_flags(uint32_t bits) {
  uint32_t flags = use_hook;  // this flag is always set, and has no effect
  for (size_t i = 0; i < std::size(flag_bits); ++i) {
    if (bits >> i & 1) flags |= flag_bits[i];
  }
  return flags;
}

std::u16string file_name(std::u16string_view path) {
  return std::u16string(path.substr(path.find_last_of(u"/\\") + 1));  // npos + 1 is 0
}
std::u16string folder_name(std::u16string_view path) {
  return std::u16string(path.substr(0, std::max<size_t>(path.find_last_of(u"/\\"), 1)));  // the root keeps its slash
}

// The pairs of a name and a pattern in "Text Files,*.txt,All Files,*.*"; a text without a comma filters nothing.
std::vector<std::pair<std::u16string, std::u16string>> filters_in(std::u16string_view list) {
  std::vector<std::pair<std::u16string, std::u16string>> filters;
  const auto next = [&list] {
    const std::u16string_view part = list.substr(0, list.find(u','));
    list.remove_prefix(std::min(list.size(), part.size() + 1));
    return std::u16string(part);
  };
  if (list.find(u',') == list.npos) return filters;
  while (!list.empty()) {
    std::u16string name = next();
    filters.emplace_back(std::move(name), next());
  }
  return filters;
}

// The text that a variable holds; empty when it holds something else.
std::u16string text_at(ObThis* s, RefPackage* ref) {
  const OBDATA* place = ref ? referred_place(s, *ref) : nullptr;
  if (!place || place->type != type_string || place->is_array()) return {};
  return std::u16string(text_of(*place));
}

// Stores what the person has chosen into the script's variables: `path` gets the path of a single file, or the folder
// of several. `file` gets the name without the folder, or a list of names if it is an array (`multiple`).
bool store_answer(ObThis* s, RefPackage* path, RefPackage* file, bool multiple,
                  const std::vector<std::u16string>& chosen) {
  const std::u16string first = chosen.size() > 1 ? folder_name(chosen[0]) : chosen[0];
  if (!ot_assign_ref_string(s, path, first)) return false;
  if (!multiple) return ot_assign_ref_string(s, file, file_name(chosen[0]));
  std::vector<std::u16string> names;
  for (const std::u16string& path_of_one : chosen) names.push_back(file_name(path_of_one));
  return assign_texts(s, file, names);
}

// (title, path, file or files [, extension] [, filter] [, folder] [, flags])
int32_t answer_chosen(ObThis* s, uint32_t count, FileQuestion::Kind kind) {
  Arguments arguments(s, count);
  FileQuestion question{
      .kind = kind, .title = std::u16string(arguments.text()), .filters = {{u"All Files (*.*)", u"*.*"}}};
  RefPackage* path = arguments.variable();
  RefPackage* file = arguments.variable();
  const OBDATA* files = file ? referred_place(s, *file) : nullptr;
  if (!path || !files) return 1;  // a variable's object is gone; 1, since the error has been raised already
  question.multiple = files->is_array();
  if (kind == FileQuestion::save) question.name = text_at(s, path).substr(0, longest_name);
  if (arguments.more()) question.extension = arguments.text();
  if (arguments.more()) question.filters = filters_in(arguments.text());
  if (arguments.more()) question.start_folder = arguments.text();
  else if (question.name.empty()) question.start_folder = current_folder();
  question.flags = file_must_exist | other_extension | use_hook | hide_read_only | explorer_style;
  if (arguments.more()) question.flags = dialog_flags(uint32_t(arguments.longlong()));
  if (question.multiple) question.flags |= several_files;
  FileAnswer chosen;
  if (!arguments.null) chosen = ask_for_files(s, question);
  const bool is_cancelled = !chosen || chosen->empty();
  return arguments.answer(node_integer(!is_cancelled && store_answer(s, path, file, question.multiple, *chosen)));
}

// (value, converttype). The second argument says whether pixels become units or units become pixels, so both natives
// that call this function do the same.
int32_t answer_units(ObThis* s) {
  Arguments arguments(s);
  const int16_t value = arguments.integer();
  return arguments.answer(node_integer(int16_t(FN_ConvertUnits(value, arguments.choice()))));
}

}  // namespace

int32_t fnGetFileOpenName(ObThis* s, uint32_t count) { return answer_chosen(s, count, FileQuestion::open); }
int32_t fnGetFileSaveName(ObThis* s, uint32_t count) { return answer_chosen(s, count, FileQuestion::save); }

int32_t fnGetFolder(ObThis* s, uint32_t) {
  Arguments arguments(s);
  FileQuestion question{.kind = FileQuestion::folder, .title = std::u16string(arguments.text())};
  RefPackage* folder = arguments.variable();
  const std::u16string start = text_at(s, folder);
  question.start_folder = start.substr(std::min(start.find_first_not_of(u' '), start.size()));
  FileAnswer chosen;
  if (!arguments.null && folder) chosen = ask_for_files(s, question);
  const bool is_cancelled = !chosen || chosen->empty();
  return arguments.answer(node_integer(!is_cancelled && ot_assign_ref_string(s, folder, chosen->front())));
}

int32_t fnPixelsToUnits(ObThis* s, uint32_t) { return answer_units(s); }
int32_t fnUnitsToPixels(ObThis* s, uint32_t) { return answer_units(s); }

}  // namespace kx
