// What scripts call that isn't a script: natives, functions of other libraries, stored procedures.
#pragma once
#include "runtime/engine/code.h"
#include "runtime/model/native.h"

namespace kx {

// ---- runtime/engine/links.cpp

// The native that a prototype declares by library and alias; null when no library has it.
NativeFunction native_address(const OB_GROUP_DATA&, const OB_PROTOTYPE&);
// The same native, for a call: its library is loaded first. Some natives also have a quick form, for calls in loops.
NativeForms native_forms(const OB_GROUP_DATA&, const OB_PROTOTYPE&);
// The runtime error that says which function or library is missing.
int32_t native_missing(ObThis*, const OB_GROUP_DATA&, const OB_PROTOTYPE&);

// All parameters but an open list, which takes any number of further arguments.
std::vector<Parameter> fixed_parameters(const OB_GROUP_DATA&, const OB_PROTOTYPE&);

// Natives take for granted that they get all their arguments, references (packages) just where they ask for them, and
// values that are null or of the declared types and classes. These two check that, and answer false after a runtime
// error.
bool check_native_arguments(ObThis*, const OB_GROUP_DATA&, const OB_PROTOTYPE&, std::span<const Slot> arguments);
bool check_native_argument(ObThis*, const OBDATA& argument, OB_CLASS_HNDL type, bool array);

// ---- external.cpp

// Calls a function of a shared library. False when the call failed; the arguments stay the caller's.
bool ot_run_dllfunccall(ObThis*, OB_GROUP_DATA&, const OB_PROTOTYPE&, ArgumentList, Slot& result);
// Unloads the libraries that the session's calls have loaded.
void rt_free_dll_cache(ObThis*);

// ---- runtime/sql/procedures.cpp

// Calls a stored procedure of the database that the transaction object is connected to.
bool ot_run_rpcfunccall(ObThis*, OB_OBJECT_BASE* transaction, OB_GROUP_DATA&, const OB_PROTOTYPE&, ArgumentList,
                        Slot& result);

}  // namespace kx
