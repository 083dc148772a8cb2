// The commands of the program kx. Each gets the words after its name and answers the exit status.
#pragma once
#include <span>

#include "hosts/application/application.h"

namespace kx {

using Words = std::span<const char* const>;

// Compiles the files into libraries, and tells all errors on standard error. False when there were any. `libraries`
// also has those whose classes the files only use.
bool compile_files(SourceFiles&, const LibraryNames& libraries);

// Whether any of the libraries was built as machine code. The names of such libraries become whole paths, since the
// machine code is looked for in their folder.
bool has_machine_code(LibraryNames& libraries);

// A function that another library of this machine exports, such as libkxnetwork.so. The library is opened only now, so
// that commands which don't need it don't pay for it.
void* needed_function(std::u16string_view library, std::string_view name);

// For servers: as long as this object lives, scripts can print even if whoever read the output has gone.
class UnreadOutput {
 public:
  UnreadOutput();
  ~UnreadOutput();
  UnreadOutput(const UnreadOutput&) = delete;
};

int compile_command(Words);
int run_command(Words);
int import_command(Words);  // the classes of extensions into a library
int dump_command(Words);
int build_command(Words);
int proxy_command(Words);      // a library for clients, with the public faces of classes
int register_command(Words);   // makes components known
int members_command(Words);    // prints what the type library of a component tells
int serve_command(Words);      // offers components of a class, or an application, to other processes
int serve_application(Words);  // the second case of serve_command; the first word is the server's address
int host_command(Words);

}  // namespace kx
