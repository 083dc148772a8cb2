#include "runtime/events/file_dialogs.h"

#include <cstdio>
#include <mutex>

#include "platform/text/text.h"
#include "runtime/events/desktop_services.h"

namespace kx {
namespace {

std::mutex choosing;
FileResponder file_responder;

}  // namespace

void set_file_responder(FileResponder r) {
  std::lock_guard lock(choosing);
  file_responder = std::move(r);
}

FileAnswer FN_AskForFiles(ObThis* s, const FileQuestion& question) {
  FileResponder answer;
  {
    std::lock_guard lock(choosing);
    answer = file_responder;
  }
  if (answer) return answer(s, question);
  DesktopServices* const desktop = desktop_in_use(s);
  if (desktop && desktop->has_display()) return desktop->choose_files(question);
  std::fprintf(stderr, "[%s] nobody is there to choose a file\n", to_utf8(question.title).c_str());
  return {};
}

}  // namespace kx
