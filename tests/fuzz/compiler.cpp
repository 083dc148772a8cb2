// Any text as a bundle of sources, compiled into a library. Either somebody is told what is wrong, or the interpreter
// takes every script of the result.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>

#include "hosts/application/application.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/code.h"
#include "runtime/engine/opcodes.h"
#include "runtime/objmgr/groups/loader.h"

using namespace kx;

namespace {

// clang-format off
constexpr const char* words[] = {
    "and", "or", "not", "if", "then", "else", "elseif", "end", "for", "to", "step", "while", "exit", "continue", "return",
    "try", "catch", "finally", "throw", "throws", "halt", "create", "using", "destroy", "this", "parent", "super", "post",
    "dynamic", "event", "function", "subroutine", "type", "from", "within", "global", "shared", "variables", "forward",
    "external", "prototypes", "library", "native", "alias", "get", "set", "ref", "readonly", "constant", "private",
    "protectedwrite", "autoinstantiate", "structure", "enumerated", "window", "menu", "graph", "oleobject", "exception",
    "transaction", "function_object", "any", "int", "uint", "ulong", "longlong", "real", "double", "decimal(2)", "char",
    "string", "blob", "blob(4)", "boolean", "date", "time", "datetime", "true", "stopsign", "select", "selectblob", "into",
    "declare", "cursor", "procedure", "fetch", "execute", "immediate", "prepare", "describe", "descriptor", "current of",
    "sqlca", "sqlsa", "upperbound", "isnull", "0", "-1", "32768", "2147483648", "9223372036854775807", "1.5", "1e308", "\"\"",
    "'a'", "{}", "{1, 2}", "[]", "[1]", "[0 to 1, 2]", "()", "...", "`", ":", ".", "^", "/", "+=", "++", "<>", "=", "&\n"};
// clang-format on

[[noreturn]] void fail(std::u16string_view source, const std::string& what) {
  std::fprintf(stderr, "%s: %s\n", to_utf8(source).c_str(), what.c_str());
  __builtin_trap();
}

// Throws BadCode.
void decode_script(ObThis* s, OB_GROUP_DATA& group, OB_CLASS_ENTRY& type, const Routine& script) {
  const std::vector<uint16_t>& code = script.code.code;
  for (size_t at = 0; at < code.size(); at += 1 + opcode_info(code[at])->operands)
    if (opcode_info(code[at])->family == OpFamily::retired) throw BadCode(std::string(opcode_info(code[at])->name));
  DecodedRoutine routine;
  routine.source = &script;
  routine.group = &group;
  routine.type = &type;
  routine.class_id = type.descriptor.id;
  routine.return_type = type.prototypes[script.prototype].return_type;
  routine.parameters = uint16_t(type.prototypes[script.prototype].parameter_count());
  routine.words = code.data();
  if (routine.parameters > script.locals.entries.size()) throw BadCode("parameters without variables");
  decode(s, routine);
}

void load(ObThis* s, const ObjectSource& source) try {
  OB_GROUP_DATA* group = ob_loader_open_group(s, source.library, compiled_entry_name(source.source));
  if (!group) fail(source.source, "can't be loaded");
  for (const ClassSlot& type : group->types.classes)
    for (const Routine& script : type->routines)
      if (script.kind) decode_script(s, *group, *type.get(), script);
} catch (const BadCode& error) {
  fail(source.source, error.what());
}

bool compile(ObThis* s, std::span<const ObjectSource> sources) {
  const CompilerEntries& compiler = *load_compiler();
  const bool compiled = ob_compile_sources(s, sources);
  bool told = false;
  for (const CompileError& error : compiler.errors(s)) {
    if (error.text.empty() || error.text.starts_with(u"internal")) fail(error.file, to_utf8(error.text));
    told |= !error.warning;
  }
  if (told == compiled) fail(u"the bundle", told ? "is compiled with errors" : "is refused without a word");
  compiler.free_error_list(s);
  return compiled;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const TemporaryFolder folder;
  static const LibraryNames libraries{folder.file("fuzz.kxl")};
  static const ApplicationSession& keeps_the_built_in_classes [[maybe_unused]] = *new ApplicationSession({});
  const std::u16string text = to_utf16(std::string_view(reinterpret_cast<const char*>(data), size));
  std::vector<ObjectSource> sources;
  for (const BundleFile& file : load_compiler()->split_bundle(text))
    if (!compiled_entry_name(file.name).empty())
      sources.push_back({{libraries[0], file.name}, std::u16string(file.text)});
  if (sources.empty() || !compile(ApplicationSession(libraries).get(), sources)) return 0;
  const ApplicationSession session(libraries);
  for (const ObjectSource& source : sources) load(session.get(), source);
  std::filesystem::remove(libraries[0]);
  return 0;
}

// Changed bytes seldom get past the parser. Mostly a word or a line takes the place of another one, or a line goes.
// Words also come from the language's own; other inputs give theirs through LLVMFuzzerCustomCrossOver.
extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned seed) {
  std::minstd_rand random(seed);
  const unsigned dice = random() % 10;
  if (!size || dice == 0) return LLVMFuzzerMutate(data, size, room);
  std::string text(reinterpret_cast<const char*>(data), size);
  const auto piece = [&](const char* ends) {
    const size_t at = std::min(text.find_first_not_of(ends, random() % size), size - 1);
    const size_t first = text.find_last_of(ends, at) + 1;
    return std::pair(first, std::max(first, std::min(text.find_first_of(ends, at), size)) - first);
  };
  const char* const ends = dice < 4 ? "\n" : dice < 6 ? " \n," : " \n,.()[]{}:;";
  const auto [to, length] = piece(ends);
  const auto [from, taken] = piece(ends);
  if (dice == 1) text.erase(to, length);
  else if (dice >= 8) text.replace(to, random() % 2 * length, std::string(words[random() % std::size(words)]) + " ");
  else if (dice == 2) text.insert(to, text.substr(from, taken) + "\n");
  else text.replace(to, length, text.substr(from, taken));
  size = std::min(text.size(), room);
  std::memcpy(data, text.data(), size);
  return size;
}

// A few lines of the other input, before a line of this one.
extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* data, size_t size, const uint8_t* other_data,
                                            size_t other_size, uint8_t* out, size_t room, unsigned seed) {
  std::minstd_rand random(seed);
  std::string text(reinterpret_cast<const char*>(data), size);
  std::string_view other(reinterpret_cast<const char*>(other_data), other_size);
  other.remove_prefix(other.rfind('\n', random() % (other_size + 1)) + 1);
  text.insert(text.rfind('\n', random() % (size + 1)) + 1, other.substr(0, other.find('\n', random() % 100) + 1));
  return text.copy(reinterpret_cast<char*>(out), room);
}
