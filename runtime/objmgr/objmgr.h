// The object manager: sessions, the objects that live in them, running an application, the work that reaches a session
// from outside, and what becomes of errors.
#pragma once
#include "runtime/objmgr/edit.h"
#include "runtime/objmgr/entries.h"
#include "runtime/objmgr/errors.h"
#include "runtime/objmgr/events.h"
#include "runtime/objmgr/hosted.h"
#include "runtime/objmgr/loader.h"
#include "runtime/objmgr/objects.h"
#include "runtime/objmgr/process.h"
#include "runtime/objmgr/queue.h"
#include "runtime/objmgr/run.h"
#include "runtime/objmgr/sessions.h"
