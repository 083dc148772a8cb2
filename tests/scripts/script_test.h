// One script of the tests: what its comments expect, and how a run differs from that.
//
//   messagebox("", 7 / 2)            // expect: 3.5
//   messagebox("", i)                // expect: 1 | 2 | 3        a line that prints several times
//   n = "text"                       // error: what the compiler says about this line
//   // expect: ...                   on a line of its own: printed when no script runs, such as an unhandled error
//   // status: 3                     the exit status, if not 0
//   // arguments: a b                the command line
//   // extension: sample             a module of tests/extension, imported first
//   // with: windows/n_user.sru      a further source, named from tests/scripts; of a folder, all but the application
//   // not: built kxd (why)          ways of running that make no sense for this script
//
// A text printed by a called script may also be expected at the call. Line ends stand in the comments as ~n, as in
// scripts.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "runtime/engine/engine.h"
#include "tests/scripts/ways.h"

namespace kx {

class ScriptTest {
 public:
  ScriptTest(std::string path, const Way&);
  void run();
  const std::string& differences() const { return differences_; }

  static ScriptTest* running();  // on this thread, or null
  void printed(ObThis*, std::u16string_view text);

 private:
  using Texts = std::vector<std::string>;
  using TextsByLine = std::map<uint32_t, Texts>;  // line 0: without a running script
  struct Script {
    std::u16string owner, name;
    bool is_event;
    uint32_t first_line, last_line;
  };

  void read_notes();
  void find_scripts(const std::string& text);
  bool compile(SourceFiles&, const std::u16string& library);
  void compile_again(const std::u16string& library);
  uint32_t line_of(const CodePlace&) const;  // in the file; 0: none of its scripts
  void compare(const TextsByLine& expected, const TextsByLine& seen);
  void differ(uint32_t line, const std::string& what);

  const std::string path_;
  const Way& way_;
  Texts lines_, further_sources_, extensions_;
  std::vector<Script> scripts_;
  TextsByLine expected_, expected_errors_, seen_;
  std::string differences_, arguments_;
  int status_ = 0;
  bool left_out_ = false;
};

}  // namespace kx
