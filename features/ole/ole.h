// Automation: what its client (client/) and its server (server/) have in common. docs/inside/automation.md has the
// design.
#pragma once
#include <functional>

#include "include/kx/automation.h"
#include "platform/com/com.h"
#include "runtime/engine/engine.h"
#include "runtime/values/values.h"

namespace kx::ole {

using com::Ref;
using com::Variant;

// The classes by which other programs reach an application's windows.
inline constexpr CLSID CLSID_RuntimeWindows = KX_GUID(0x130);
inline constexpr CLSID CLSID_RuntimeGrid = KX_GUID(0x131);
inline constexpr CLSID CLSID_RuntimeRichText = KX_GUID(0x132);

// What uses the library on a thread. While one of the last three isn't 0, the library can't be unloaded.
struct ThreadCounts {
  int32_t uses = 0;         // a host begins one with KXROI_Init, and ends it with KXROI_Term
  int32_t locks = 0;        // locks that clients have put on the library by IClassFactory::LockServer
  int32_t sessions = 0;     // runtimes that work for clients: Session in server/server.h
  int32_t connections = 0;  // of oleobjects with their components
};
ThreadCounts& thread_counts();

// Runs code that isn't ours. False when it has faulted or thrown.
bool guarded(ObThis*, const std::function<void()>&);

// Whether a pointer from a host is a session that the thread may use now, and whether the second pointer is an object
// of that session. Hosts cast the pointers that they give, so these may point to anything.
bool is_usable(const ObThis*);
bool is_usable(const ObThis*, const OB_OBJECT_BASE*);

bool is_a(ObThis*, OB_OBJECT_BASE*, uint16_t built_in_class);
OBDATA node_of(OB_OBJECT_BASE*);
void drop(ObThis*, OBDATA& value);  // lets go of a value that nobody will use any more

// Only finds members that may be called from outside.
CallOutcome call_by_name(ObThis*, OB_OBJECT_BASE*, bool event, std::u16string_view name, CallArguments&);

// ---- Values

uint16_t KXOLE_VarTypeToType(VARTYPE);       // 0: scripts have no such type
VARTYPE KXOLE_TypeToVarType(uint16_t type);  // VT_NULL: components have none

// How scripts see a parameter that a type library describes. A pointer to a value counts as a reference to it.
struct ParameterType {
  VARTYPE type;  // of the value; VT_I4 for an enumeration, and VT_DISPATCH for other types of the library
  bool is_reference;
};
ParameterType parameter_type(const TLIBATTR&, TYPEDESC);

// An oleobject becomes the component behind it, and a result set a recordset. An object of any other class becomes
// null, unless `wrap` has the server make a component for it.
std::optional<Variant> KXOLE_ObDataToVariant(ObThis*, const OBDATA&, bool wrap = false);
// What an array of bytes becomes. The answer belongs to the caller.
enum class BytesAs { blob, characters };
std::optional<OBDATA> KXOLE_VariantToObData(ObThis*, const VARIANT&, BytesAs);
// The value in the type of a place. `bounds`: those of an array that can't grow. A value with another number of items
// gives nothing then, unless it is empty.
std::optional<OBDATA> value_for_place(ObThis*, const VARIANT&, const DeclaredType&,
                                      std::span<const ArrayBound> bounds = {});

}  // namespace kx::ole
