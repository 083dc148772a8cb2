// The scripts among the built-in groups, translated by the compiler of the script language.
#pragma once
#include <string>

#include "runtime/classes/declare.h"

namespace kx::typedefs {

// Gives a declared function or event its code. For a function, `text` is the whole script, from its header to its end.
// For an event, `text` has only the statements, since the language has no names for the events that make and end
// objects. Every class of the group has its slots by then. Throws a std::runtime_error with the compiler's message.
void compile_script(ObThis*, const ClassPlace&, uint16_t prototype, const std::u16string& text);

// The object of a source file, compiled into an empty group of the session.
void compile_object(ObThis*, OB_GROUP_DATA& group, const std::string& path);

}  // namespace kx::typedefs
