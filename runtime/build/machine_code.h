// The module of machine code that goes with a program or a library that is being built.
#pragma once
#include <span>
#include <string>

#include "platform/file/safe_update.h"
#include "runtime/build/deliver.h"
#include "runtime/h/compile.h"

namespace kx {

struct Cancelled {};  // thrown out of a build; whoever cancelled it knows

class MachineCode {
 public:
  // For `output`, beside which it is going to lie. Throws when there is nothing to make it with.
  MachineCode(ObThis*, const OB_BUILD_REQUEST&, const std::string& output);
  ~MachineCode();
  MachineCode(const MachineCode&) = delete;

  const std::string& file_name() const { return name_; }
  // The scripts of a program, or of a library that others go with: as they have been written, since this is what the
  // functions must fit when it runs.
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
