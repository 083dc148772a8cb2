// libkxcmp100 turns script source into classes and p-code. Hosts call these functions; the runtime reaches the same
// ones through hooks.compiler. docs/language.md describes the language.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/h/compile.h"
#include "compiler/errors.h"

namespace kx {

// Cuts a source text into its pieces. Each runs from the end of the piece before it to its own `end` line, so comments
// belong to what they stand above; the last piece takes the rest.
std::vector<SourceBlock> scn_source(std::u16string_view text);

// Compiles pieces of a source text into an empty group of the session: its types, fields and the headers of its
// scripts (declarations), the scripts, or both. Files that refer to each other take two passes of declarations over
// all of them, then the full pass. Answers 1 when there was no error, else cm_errors has them. A pass of declarations
// answers 1 whenever the object's own type is declared, since what it misses may still come.
int32_t cm_src_block_compile(ObThis*, uint16_t group, std::u16string_view file, std::u16string_view text,
                             std::span<const SourceBlock> blocks, CompilePass pass);

// Computes an expression in the routine that the debugger has stopped. Answers 0 when there is no value.
int32_t cm_evaluate_expression(ObThis*, std::u16string_view expression, OBDATA& result);

// Records a message of the runtime against the file being compiled.
void cm_compiler_error(ObThis*, uint32_t message, std::u16string_view argument = {});
void cm_report_error(ObThis*, CompileError);  // one that somebody else has found
const std::vector<CompileError>& cm_errors(ObThis*);
void cm_free_error_list(ObThis*);
void cm_replace_errors(ObThis*, compiler::Errors&);  // by those of a debugger's expression

bool cm_is_word_reserved(std::u16string_view word);

// Whoever compiles holds this lock over all passes, since declarations collect in lists that the process has once.
std::recursive_mutex& cm_compile_lock();

// The source files that one text holds; see BundleFile.
std::vector<BundleFile> cm_split_bundle(std::u16string_view text);

}  // namespace kx
