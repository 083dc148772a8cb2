// A module without a version, whose description a test puts into the environment.
#define KX_MULTIBYTE
#include <kx/extension.h>

#include <cstdlib>

const KXChar* KXX_GetDescription() { return std::getenv("KX_TEST_DESCRIPTION"); }
