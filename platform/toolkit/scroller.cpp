#include "platform/toolkit/scroller.h"
