// Classes and types: compiled groups, what they hold, and how classes are declared and found.
#pragma once
#include "runtime/classes/declare.h"
#include "runtime/classes/groups.h"
