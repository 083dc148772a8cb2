// The module of machine code that goes with a program or a library that is being built.
#pragma once
#include <span>
#include <string>

#include "platform/file/safe_update.h"
#include "runtime/build/deliver.h"
#include "runtime/model/compile.h"

namespace kx {

struct Cancelled {};  // thrown out of a build that its caller has cancelled, so no error is reported

// A module of machine code in the making. First the scripts are added, then compile() writes a draft, and commit() puts
// the draft into its place.
class MachineCode {
 public:
  // `output` is the program or library; the module will lie beside it. Throws when the compiler can't make any machine
  // code here.
  MachineCode(ObThis*, const OB_BUILD_REQUEST&, const std::string& output);
  ~MachineCode();
  MachineCode(const MachineCode&) = delete;

  const std::string& file_name() const { return name_; }
  // Adds all scripts of a program or library, which has been written already: machine code must fit exactly the objects
  // that are there. `libraries` are the other libraries to which these objects may refer.
  void add_program(const std::string& path, const std::vector<std::u16string>& libraries);
  void add_library(const std::string& path, std::vector<std::u16string> libraries);
  void compile();
  void commit() { draft_.commit(); }

 private:
  class Session;
  void add_groups(ObThis*, const std::string& path);
  void check(bool succeeded);

  ObThis* const session_;
  const CompilerEntries& compiler_;
  const std::string name_;
  FileReplacement draft_;
  MachineCodeBuild build_;
};

}  // namespace kx
