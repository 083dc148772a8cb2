#include "features/windows/controls/hyperlink.h"

#include <filesystem>

#include "features/windows/sheets.h"
#include "platform/display/display.h"
#include "platform/file/paths.h"
#include "platform/file/shared_file.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "runtime/sysfuncs/process.h"

namespace kx {
namespace {

// Without a scheme it is a path if that file exists, or else a site. Empty for an address that would do more than show
// something.
std::string uri_of(std::u16string_view address) {
  std::string text = to_utf8(address);
  if (address.empty() || only_shows(address)) return text;
  std::error_code error;
  if (const auto path = full_path(address); path && std::filesystem::is_regular_file(*path, error)) text = *path;
  if (text[0] != '/') return text[std::min(text.find_first_of(":/."), text.size() - 1)] == ':' ? "" : "https://" + text;
  return file_uri(text);
}

}  // namespace

int32_t LinkRecord::notified(const ui::Notice& notice, const Message& m) {
  const int32_t result = CtlData::notified(notice, m);
  if (notice.code != button_code::clicked || !live || runtime->restrictions) return result;
  const std::string uri = uri_of(text(url_field_));
  display::Display* const display = uri.empty() ? nullptr : ui::desktop().display();
  if (!display) return result;
  display->open_link(uri);
  return 1;
}

int32_t LinkRecord::procedure(const Message& m) {
  if (m.message == WM_MOUSEMOVE || m.message == WM_MOUSELEAVE) show_address(m.message == WM_MOUSEMOVE);
  return CtlData::procedure(m);
}

// It takes back only its own text.
void LinkRecord::show_address(bool on) {
  const std::u16string address = on ? text(url_field_) : u"";
  const Ref<WindowRecord> own = window();
  if (!own || address == shown_) return;
  const std::u16string before = std::exchange(shown_, address);
  const Ref<WindowRecord> frame = frame_of(*own);
  if (on || before.starts_with(FN_GetMicroHelp(*frame))) FN_SetMicroHelp(*frame, address);
}

}  // namespace kx
