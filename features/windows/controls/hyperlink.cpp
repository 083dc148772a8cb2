#include "features/windows/controls/hyperlink.h"

#include "features/windows/sheets.h"
#include "platform/display/display.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"

namespace kx {
namespace {

// Without a scheme it is a path, or else a site.
std::string uri_of(std::u16string_view address) {
  const std::string text = to_utf8(address);
  const size_t end = text.find_first_of(":/.");
  if (end != std::string::npos && text[end] == ':') return text;
  return (end == 0 && text[0] == '/' ? "file://" : "https://") + text;
}

}  // namespace

int32_t LinkRecord::notified(const ui::Notice& notice, const Message& m) {
  const int32_t result = CtlData::notified(notice, m);
  if (notice.code != button_code::clicked || !live || runtime->restrictions) return result;
  const std::u16string address = text(url_field_);
  display::Display* const display = address.empty() ? nullptr : ui::desktop().display();
  if (!display) return result;
  display->open_link(uri_of(address));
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
