// Runs a few lines of script in a folder of their own, for tests that look at what lies outside of the script.
#pragma once
#include <functional>

#include "hosts/application/application.h"
#include "platform/text/text.h"
#include "runtime/events/dialogs.h"
#include "tests/platform/temp_folder.h"

namespace kx {

struct Script : TempFolder {
  Script() { std::filesystem::current_path(folder); }
  ~Script() override {
    set_dialog_responder({});
    std::filesystem::current_path("/");
  }

  // What the lines pass to say(), separated by blanks. At host() the test's function runs.
  std::string run(const std::string& lines, const std::function<void(ObThis*)>& host = {}) {
    save("t.kxs", "-- t.sra --\nglobal type t from application\nend type\n"
                  "subroutine say (any v)\n string s = 'null'\n if not isnull(v) then s = string(v)\n"
                  "messagebox('', s)\nend subroutine\n"
                  "subroutine host ()\n messagebox('host', '')\nend subroutine\n"
                  "event open\n string s\n blob b\n integer f\n long n\n" +
                      lines + "\nend event\n");
    const LibraryNames libraries{to_utf16(folder + "/t.kxl")};
    SourceFiles files;
    files.add("t.kxs", libraries.front());
    if (!files.compile(libraries)) return files.errors().front().message();
    std::string said;
    set_dialog_responder([&](ObThis* s, std::u16string_view title, std::u16string_view text, uint32_t style) {
      if (title == u"host") host(s);
      else said += (said.empty() ? "" : " ") + to_utf8(text);
      last_style = style;
      return default_button;
    });
    run_application(libraries, u"t", u"");
    return said;
  }
  static void save(const std::string& path, const std::string& bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
  }

  uint32_t last_style = 0;
};

}  // namespace kx
