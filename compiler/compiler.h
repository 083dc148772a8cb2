// libkxcmp100 turns script source into classes and p-code. Programs that compile call these functions. The runtime
// reaches the same functions through hooks.compiler. docs/language.md describes the language.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/model/compile.h"
#include "compiler/errors.h"

namespace kx {

// Cuts a source text into pieces. Each piece reaches from the end of the piece before it to its own `end` line, so
// comments belong to the piece below them. The last piece has the rest of the text.
std::vector<SourceBlock> scn_source(std::u16string_view text);

// Declares a source in an empty group of the session: its types, fields and the headers of its scripts. Sources that
// refer to each other are declared twice, since the first ones don't find what the last ones declare. Errors are told
// when the scripts are written.
std::unique_ptr<DeclaredSource> cm_declare_source(ObThis*, uint16_t group, std::u16string_view file,
                                                  std::u16string_view text, std::span<const SourceBlock> blocks);

// Computes an expression in the routine that the debugger has stopped. Answers 0 when there is no value.
int32_t cm_evaluate_expression(ObThis*, std::u16string_view expression, OBDATA& result);

// Adds an error of the runtime (`message`) about the file being compiled.
void add_compile_error(ObThis*, uint32_t message, std::u16string_view argument = {});
void report_compile_error(ObThis*, CompileError);  // adds an error that the caller has found
const std::vector<CompileError>& last_compile_errors(ObThis*);
void cm_free_error_list(ObThis*);
void replace_compile_errors(ObThis*, compiler::Errors&);  // by the errors in a debugger's expression

bool cm_is_word_reserved(std::u16string_view word);

// Whoever compiles holds this lock during all passes, since all sessions of the process share the lists of
// declarations.
std::recursive_mutex& compile_lock();

// Splits a text that holds several source files (BundleFile).
std::vector<BundleFile> split_bundle_text(std::u16string_view text);

}  // namespace kx
