// The commands of the program kx. Each gets the words after its name and answers the exit status.
#pragma once
#include <span>

#include "hosts/application/application.h"

namespace kx {

using Words = std::span<const char* const>;

// Tells all errors on standard error.
bool compile_files(SourceFiles&, const LibraryNames& libraries);

// Whether they were built as machine code, which lies beside them; they then get whole paths.
bool has_machine_code(LibraryNames& libraries);

// What one of the system's libraries exports. It is opened only now, so that the other commands don't pay for it.
void* needed_function(std::u16string_view library, std::string_view name);

// For servers: as long as this lives, nobody need read what their scripts print.
class UnreadOutput {
 public:
  UnreadOutput();
  ~UnreadOutput();
  UnreadOutput(const UnreadOutput&) = delete;
};

int compile_command(Words);
int run_command(Words);
int import_command(Words);
int dump_command(Words);
int build_command(Words);
int proxy_command(Words);
int register_command(Words);
int members_command(Words);
int serve_command(Words);      // a class for components, or an application
int serve_application(Words);  // ADDRESS, ...
int host_command(Words);

}  // namespace kx
