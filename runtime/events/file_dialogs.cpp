#include "runtime/events/file_dialogs.h"

#include <cstdio>
#include <mutex>

#include "platform/text/text.h"
#include "runtime/events/desktop_services.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {
namespace {

std::mutex file_responder_guard;
FileResponder file_responder;

}  // namespace

void set_file_responder(FileResponder responder) {
  std::lock_guard lock(file_responder_guard);
  file_responder = std::move(responder);
}

FileAnswer ask_for_files(ObThis* s, const FileQuestion& question) {
  FileResponder responder;  // a copy, since another thread may set a new one while this one is asked
  {
    std::lock_guard lock(file_responder_guard);
    responder = file_responder;
  }
  if (responder) return responder(s, question);
  DesktopServices* const desktop = desktop_in_use(s);
  if (desktop && desktop->has_display()) {
    const ReentryMark mark(s);  // what events throw meanwhile doesn't reach the script
    return desktop->choose_files(question);
  }
  std::fprintf(stderr, "[%s] nobody is there to choose a file\n", to_utf8(question.title).c_str());
  return {};
}

}  // namespace kx
