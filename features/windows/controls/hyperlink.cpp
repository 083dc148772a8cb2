#include "features/windows/controls/hyperlink.h"

#include <filesystem>

#include "features/windows/sheets.h"
#include "platform/display/display.h"
#include "platform/file/paths.h"
#include "platform/file/shared_file.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "runtime/sysfuncs/process.h"

namespace kx {
namespace {

// An address without a scheme such as "https:" is a path if that file exists, or else a site. The answer is empty for
// an address that would do more than show something.
std::string uri_of(std::u16string_view address) {
  address = trimmed(address);  // many come from a database or a field, with blanks around them
  std::string text = to_utf8(address);
  if (address.empty()) return text;
  if (scripts_may_open(address)) return text;  // it has a scheme that only shows something, such as "https:"
  std::error_code error;
  const auto path = full_path(address);
  if (path && std::filesystem::is_regular_file(*path, error)) text = *path;
  if (text[0] == '/') return file_uri(text);
  const size_t end_of_word = text.find_first_of(":/.");
  const bool has_scheme = end_of_word != text.npos && text[end_of_word] == ':';
  if (has_scheme) return "";
  return "https://" + text;
}

}  // namespace

// The script's own event comes first. A restricted session opens no links.
int32_t LinkRecord::notified(const ui::Notice& notice, const Message& m) {
  const int32_t result = CtlData::notified(notice, m);
  if (notice.code != button_code::clicked || !live) return result;
  if (runtime->restrictions) return result;
  const std::string uri = uri_of(text(url_field_));
  if (uri.empty()) return result;
  display::Display* const display = ui::desktop().display();
  if (!display) return result;
  display->open_link(uri);
  return 1;
}

int32_t LinkRecord::procedure(const Message& m) {
  if (m.message == WM_MOUSEMOVE || m.message == WM_MOUSELEAVE) show_address(m.message == WM_MOUSEMOVE);
  return CtlData::procedure(m);
}

// Another text that a script has put into the micro-help stays.
void LinkRecord::show_address(bool on) {
  const std::u16string address = on ? text(url_field_) : u"";
  const Ref<WindowRecord> own = window();
  if (!own || address == shown_) return;
  const std::u16string before = std::exchange(shown_, address);
  const Ref<WindowRecord> frame = frame_of(*own);
  // The line has only the beginning of a long address.
  const bool still_ours = before.starts_with(micro_help(*frame));
  if (on || still_ours) FN_SetMicroHelp(*frame, address);
}

}  // namespace kx
