// The compiler as the runtime sees it. It is a library of its own, loaded when first needed; then hooks.compiler points
// at the table of its functions.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "runtime/model/value.h"

namespace kx {

// What a piece of an object's source is. Tools get these numbers, see include/kx/sources.h.
enum class SourceKind : int32_t {
  forward = 0,       // forward ... end forward: types to come
  variables = 1,     // global variables, shared variables
  continuation = 2,  // goes on with the declaration before it; the compiler makes none
  type = 3,
  script = 5,
  external_prototypes = 7,
  instance_variables = 8,
  forward_prototypes = 9
};

// One piece of a source text. The pieces stand in the order of the text, and only blank lines lie between them.
// Names are in lower case.
struct SourceBlock {
  SourceKind kind = SourceKind::type;
  uint32_t first_line = 1;
  uint32_t last_line = 1;
  uint32_t start = 0, length = 0;  // characters of the text, the last line's end included
  std::u16string name;             // of the type, function or event; "global" or "shared" for variables
  std::u16string owner;            // the type above a script, prototypes or instance variables
  bool is_event = false;
};

struct CompileError {
  std::u16string library;  // two libraries may have sources of the same name
  std::u16string file;     // source entry or file name
  uint32_t line = 0;       // 0: the file as a whole
  uint32_t number = 0;     // a message number, 0 for the compiler's own messages
  bool warning = false;
  std::u16string text;
};

// A source whose types, members and headers of scripts are declared in a group of the session. Sources that use each
// other are all declared first, more than once if need be, each time in new groups. Then their scripts are written.
class DeclaredSource {
 public:
  virtual ~DeclaredSource() = default;
  virtual bool is_declared() const = 0;  // whether others can refer to the source's own type
  virtual size_t error_count() const = 0;
  // Writes the code of the scripts. Now the session gets to know all errors of the source; false when there are any.
  virtual bool write_scripts() = 0;
  // The groups whose classes the compiler has looked at, whether or not the code names them.
  virtual const std::unordered_set<uint16_t>& consulted() const = 0;
  // The objects of other groups whose constants were taken, until now by declarations only.
  virtual const std::unordered_set<std::u16string>& constants_from() const = 0;
};

// Messages of those who call the compiler, which has the texts of these messages.
enum CompileMessage : uint32_t {
  compile_overflow = 627,
  compile_no_file = 718,
  compile_no_scan = 719,
  compile_reference_argument = 793,
  compile_not_declared = 814
};

// A bundle holds several source files in one text, each begun by a line `-- NAME --` that stands alone. `first_line` is
// the place of a file's first line in the bundle, counted from 1.
struct BundleFile {
  std::u16string name;
  std::u16string_view text;
  uint32_t first_line;
};

// A build of machine code (docs/machine-code.md) in three steps, which are the last functions of CompilerEntries. The
// first step tells whether the compiler can make machine code. The second one takes one group after the other, as the
// groups will be when the application runs. The last step compiles them all, and also ends a build that has failed.
// Each step answers whether it has succeeded; `error` is empty if the build was cancelled.
struct MachineCodeBuild {
  std::string output;                                    // the module
  std::function<bool(size_t done, size_t of)> progress;  // called in the last step; false cancels
  std::u16string error;
  std::shared_ptr<struct MachineCodeWork> work;  // what the compiler keeps for the build
};

// The functions of the compiler, which the runtime calls through this table. Errors are listed for each session.
struct CompilerEntries {
  // One compile at a time in a process: whoever compiles holds this lock for all passes.
  std::recursive_mutex& (*lock)();
  std::vector<BundleFile> (*split_bundle)(std::u16string_view text);
  // Never fails: text that is no source becomes pieces that don't compile.
  std::vector<SourceBlock> (*source_blocks)(std::u16string_view text);
  // Declares what stands in the pieces of a text in the new group of that id. `file` names the source in messages. Text
  // and pieces must stay for as long as the answer.
  std::unique_ptr<DeclaredSource> (*declare_source)(ObThis*, uint16_t group, std::u16string_view file,
                                                    std::u16string_view text, std::span<const SourceBlock> blocks);
  int32_t (*evaluate)(ObThis*, std::u16string_view expression, OBDATA& result);
  void (*error)(ObThis*, uint32_t message, std::u16string_view argument);  // lists a CompileMessage
  const std::vector<CompileError>& (*errors)(ObThis*);
  void (*free_error_list)(ObThis*);
  bool (*is_word_reserved)(std::u16string_view word);
  void (*report)(ObThis*, CompileError);  // lists an error that somebody else has found, in a source that is no script
  // The steps of a MachineCodeBuild.
  bool (*gen_exe_setup)(ObThis*, MachineCodeBuild&);
  bool (*gen_group_code)(ObThis*, MachineCodeBuild&, uint16_t group);
  bool (*gen_finish_up)(ObThis*, MachineCodeBuild&, bool failed);
};

}  // namespace kx
