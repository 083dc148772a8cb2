// The object manager: sessions, the objects that live in them, running an application, the work that reaches a session
// from outside, and what becomes of errors.
#pragma once
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/events.h"
#include "runtime/objmgr/sessions/hosted.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/queue.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
