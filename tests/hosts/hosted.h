// A host that compiles a bundle, runs its application "demo" and notes what it shows.
#pragma once
#include <gtest/gtest.h>

#include "runtime/engine/engine.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/values/values.h"
#include "runtime/events/dialogs.h"
#include "tests/bundle.h"

namespace kx {

class Hosted : public testing::Test {
 protected:
  Hosted() {
    seen.clear();
    set_dialog_responder([](ObThis*, std::u16string_view title, std::u16string_view text, uint32_t) {
      seen += (title.empty() ? "" : "[" + to_utf8(title) + "] ") + to_utf8(text) + "\n";
      return default_button;
    });
  }
  ~Hosted() override {
    if (s) FN_RuntimeDestroy(s);
    set_dialog_responder({});
  }

  // A new runtime; `scripts` are those of the application, and further sources.
  void create(const std::string& scripts) {
    if (s) FN_RuntimeDestroy(s);
    libraries = {folder_.file("demo" + std::to_string(++made_) + ".kxl")};
    compile_bundle(libraries, "-- demo.sra --\nglobal type demo from application\nend type\n" + scripts);
    s = FN_RuntimeCreate({.application = u"demo", .libraries = libraries});
    seen.clear();
  }
  int32_t run(std::u16string_view line = {}) {
    return FN_RunApplication(s, {.application = u"demo", .command_line = line}).value_or(-1);
  }

  static inline std::string seen;
  ObThis* s = nullptr;
  LibraryNames libraries;

 private:
  const TemporaryFolder folder_;
  int made_ = 0;
};

}  // namespace kx
