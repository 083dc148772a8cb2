// The object manager: sessions and the objects that live in them.
#pragma once
#include "runtime/objmgr/objects.h"
