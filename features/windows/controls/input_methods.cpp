// Input methods belong to the desktop: a script can neither ask for their mode nor set it.
#include "runtime/sysfuncs/arguments.h"

namespace kx {

int32_t fnIMEGetMode(ObThis* s, uint32_t) { return Arguments(s).answer(node_integer(-1)); }
int32_t fnIMESetMode(ObThis* s, uint32_t) { return Arguments(s).answer(node_integer(-1)); }
int32_t fnIMEGetCompositionText(ObThis* s, uint32_t) { return Arguments(s).answer_text(u""); }
int32_t fnGetIMEModeProp(ObThis* s, uint32_t) { return Arguments(s).answer(node_integer(-1)); }
int32_t fnSetIMEModeProp(ObThis*, uint32_t) { return 1; }

}  // namespace kx
