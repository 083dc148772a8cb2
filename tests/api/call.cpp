// The example is C and C++ alike.
#include "../../examples/host/call.c"
