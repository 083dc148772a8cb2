// kx dump: prints an entry of a library or a trace as text.
#include <cstdio>

#include "hosts/kx/commands.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/groups.h"
#include "runtime/model/ravelin.h"
#include "runtime/model/session.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/trace/format.h"
#include "runtime/typedef/typedef.h"

namespace kx {
namespace {

// Prints a trace, a file in which an application has noted where its time went.
int dump_trace_file(const std::string& path) {
  const auto dump =
      reinterpret_cast<TraceResult (*)(const char*, std::FILE*)>(needed_function(u"libkxinspect.so", "kx_dump_trace"));
  switch (dump(path.c_str(), stdout)) {
    case TraceResult::success: return 0;
    case TraceResult::open_error: throw CommandError(path + " can't be read");
    case TraceResult::invalid_format:
      throw CommandError(path + " isn't a trace; for a library, also give the name of an entry");
    case TraceResult::read_error: throw CommandError(path + " is damaged");
    default: return 1;
  }
}

// The text of a source, or of the definition of a data store; nothing for entries of other kinds.
std::optional<std::u16string> text_of(const Library& library, std::u16string_view entry) {
  const std::u16string extension = to_lower(entry_extension(entry));
  if (extension.starts_with(u".sr")) return ob_read_source_entry(library, entry);
  if (extension != u".zqo") return {};
  RavelinEngine* const engine = FN_ZQBindEngine();
  if (!engine) throw CommandError("libkxzqe100.so, which reads definitions, can't be loaded");
  return engine->text_of(library.read(entry).bytes);
}

}  // namespace

int dump_command(Words words) {
  if (words.size() == 1) return dump_trace_file(words[0]);
  if (words.size() != 2) throw CommandError("kx dump: a library and the name of an entry are needed, or a trace");
  publish_builtin_library();  // from now on, the built-in classes can be read like a library
  const Library library(words[0]);
  const std::u16string entry = to_utf16(words[1]);

  // If the name was mistyped, the message tells the names that there are.
  if (!library.find(entry)) {
    std::string names;
    for (const LibraryEntry& one : library.entries()) names += "\n  " + to_utf8(one.name);
    throw CommandError(std::string(words[0]) + " has no entry " + words[1] + (names.empty() ? "" : ", but:") + names);
  }

  if (const auto text = text_of(library, entry)) {
    std::puts(to_utf8(*text).c_str());
    return 0;
  }

  constexpr SessionMode as_for_a_run = SessionMode::deployed;
  const GroupResult group = ob_read_group(library, entry, as_for_a_run);
  if (!group.group) throw CommandError(std::string(words[1]) + " isn't a compiled entry, or it is damaged");
  // Code mentions the built-in classes only by their numbers. Their own group has the names.
  const GroupResult builtin = ob_read_group(Library(to_utf8(builtin_library)), builtin_group, as_for_a_run);
  std::fputs(dump_group(*group.group, DumpLevel::code, builtin.group.get()).c_str(), stdout);
  return 0;
}

}  // namespace kx
