#!/usr/bin/env python3
"""Looks for windows and dialogs that get in each other's way.

sessions.py KX [SEED [COUNT]] makes COUNT random sessions (300), numbered from SEED on, and runs them without a display.
A person and the scripts open, use and close windows of all kinds, also within events, dialogs, boxes and menus. Whenever
the application waits, the person tries what docs/opening-windows.md promises. A session that breaks a promise is cut down
to the steps that it takes. They are printed, and stay as a script in the current folder, session-SEED.kxs, which `kx run`
repeats. A seed always gives the same session, since nothing depends on time.
"""
import itertools, os, random, re, subprocess, sys, tempfile
from concurrent.futures import ThreadPoolExecutor

SCRIPT = r"""
-- session.sra --
global type session from application; end type
global variables
  n_person person
  n_scripts scripts
  w_any w[5], active, heard, clicked, none
  long at, moment, box                    // the step, a clock that counts events, and when the open box came up
end variables
event open; scripts = create n_scripts; scripts.show(1, "w_main", none); person.later(this, "go_on"); end event
event close; message.longparm = 42; end event                       // the status of one that has ended in order
// Runs whenever the application has nothing to do, also within a dialog, a box or a menu.
event go_on ()
  if not person.done then person.later(this, "go_on")
  person.look()
  at ++; if not person.done then person.act(at)
end event

-- n_person.sru --
global type n_person from n_user autoinstantiate; long tries; boolean done; end type

// The laws: 1 people can always go on, 2 a window takes no input while it waits for a dialog, and else it does, 3 keys go to
// the active window and its field, 4 all ends in order. What the person does here changes nothing.
subroutine look ()
  long i, now = scripts.runs, since = box
  if done or pos(shown_on_top(), "Item") > 0 then return            // a menu or a list is open
  come_back()
  w_any dialog = newest_dialog()
  if isvalid(dialog) then
    if not dialog.free() then return                                // a script has taken away what people need
    if active = dialog then dialog.rested = moment
    since = dialog.rested                                           // what is older waits
  end if
  heard = none
  press("x")
  if now <> scripts.runs then return                                // an event has done something
  if isvalid(heard) then
    if heard.seen() and not heard.free() and heard.opened < since then wrong("2: " + heard.title + " waits for a dialog, and gets the keys")
    if heard <> active then wrong("3: " + heard.title + " gets the keys, and isn't active")
    if heard.on_button and getfocus() <> heard.go then wrong("3: " + heard.title + " is active again, with another field")
    heard.on_button = false
  end if
  for i = 1 to 5
    if now <> scripts.runs then return
    if not isvalid(w[i]) then continue
    if w[i].inner or not w[i].seen() then continue
    boolean free = w[i].free()
    if free and box = 0 and not (isvalid(heard) or isvalid(active)) then wrong("1: no window gets the keys")
    if free and w[i] <> active then continue                        // turn_to() tries it
    if w[i].takes_click() = free or now <> scripts.runs then continue
    if free then wrong("1: " + w[i].title + " is active, and takes no click")
    if w[i].opened < since then wrong("2: " + w[i].title + " waits for a dialog, and takes a click")
  end for
end subroutine
subroutine wrong (string what)
  long i, dead
  if done then return; done = true
  for i = 5 to 14                         // twice, as a window that loses the focus may have something to say first
    if not isvalid(w[mod(i, 5) + 1]) then continue
    if not w[mod(i, 5) + 1].seen() then continue
    dead ++
    if w[mod(i, 5) + 1].takes_click() then dead = -99
  end for
  if dead > 0 and box = 0 then what += ", and nothing takes a click any more"
  signalerror(1, "before step " + string(at + 1) + ": law " + what)
  halt
end subroutine

// None if there is no dialog, or a message box is newer.
function w_any newest_dialog ()
  w_any newest = none
  long i, since = box
  for i = 1 to 5
    if not isvalid(w[i]) then continue
    if w[i].windowtype <> response or w[i].stage <> 2 or w[i].opened < since then continue
    newest = w[i]; since = newest.opened
  end for
  return newest
end function

// A menu or list that is open takes what is pressed.
function boolean shuts_menu ()
  if pos(shown_on_top(), "Item") = 0 then return false
  wait(1000)                              // a menu that a script pops up unasked hears keys only after a pause
  press("escape")
  return true
end function

// The person presses a button of the active window, waits, or works in another program. Meanwhile a script runs.
subroutine tab (); if isvalid(active) then active.on_button = false; press("tab"); end subroutine
subroutine go (); if isvalid(active) and not shuts_menu() then click(active.go); end subroutine
subroutine let_pass (long step); scripts.step = step; scripts.start(0.1); wait(200); end subroutine
subroutine leave (long step); if isvalid(active) then manage(active, "leave"); let_pass(step); end subroutine

// The desktop gives the keyboard to one of the windows if none that people see has it.
subroutine come_back ()
  long i
  for i = 1 to 5
    if isvalid(active) then
      if active.seen() then return
    end if
    if isvalid(w[i]) then manage(w[i], "enter")
  end for
end subroutine
subroutine turn_to (long k)
  long now = scripts.runs
  if not isvalid(w[k]) or shuts_menu() then return
  boolean free = w[k].free() and not w[k].inner
  if w[k].takes_click() or now <> scripts.runs then return
  if free then wrong("2: " + w[k].title + " waits for nothing, and takes no click")
end subroutine

// Closes all that is left, the newest first. Scripts give back before what they have taken away.
subroutine finish ()
  long i
  if shuts_menu() then return
  tries ++; if tries > 40 then wrong("1: somebody closes all windows, and they stay")
  for i = 1 to 5
    turn_to(i)
    if not isvalid(w[i]) then continue
    w[i].enabled = true
    if w[i].windowstate = minimized then w[i].windowstate = normal
    if not isvalid(w[i]) then continue
    if not w[i].visible then w[i].show()
  end for
  w_any next = newest_dialog()
  if not isvalid(next) then next = active
  if isvalid(next) then manage(next, "close")
  wait(1500)                              // a box that comes unasked hears keys only after a pause
  press("escape")
end subroutine
ACTS
-- n_scripts.sru --
global type n_scripts from timing; long calls, runs, slot, step, ran[99]; boolean in_frame; end type
event timer; stop(); run(step); end event
subroutine show (long k, string kind, w_any over)
  long call = calls + 1
  boolean new = not isvalid(w[k])
  if isvalid(over) then
    if over.inner then over = none
  end if
  calls = call; slot = k; in_frame = isvalid(over) and kind = "w_sheet"
  if not isvalid(over) then
    open(w[k], kind)
  elseif in_frame then
    opensheet(w[k], kind, over)
  else
    open(w[k], kind, over)
  end if
  if new and kind = "w_dialog" and call = calls and isvalid(w[k]) then person.wrong("4: open returns before the dialog closes")
end subroutine
subroutine ask ()
  long before = box; moment ++; if box = 0 then box = moment                           // a second box doesn't appear
  messagebox("", "Question", question, okcancel)
  box = before
end subroutine

// The desktop's dialog takes the keyboard, and is cancelled.
subroutine choose_file ()
  string path, name
  if isvalid(active) then person.manage(active, "leave")
  getfileopenname("", path, name)
end subroutine
subroutine choose_color ()
  long color
  if isvalid(active) then person.manage(active, "leave")
  choosecolor(color)
end subroutine
subroutine pause (); yield(); yield(); end subroutine
subroutine show_menu (); m_items items; items = create m_items; items.popmenu(9, 9); end subroutine
SCRIPTS
-- w_any.srw --
global type w_any from window
  width = 1300; height = 1500
  long opened, activated, rested, stage   // 1: its event open runs, 2: it is open, 3: it closes
  boolean has_come, inner, refuses, on_button   // the last one: its button had the focus when it became inactive
end type
function boolean seen (); return stage = 2 and visible and windowstate <> minimized; end function

// Whether people can work in it: it is the newest dialog, belongs to that, or was opened since that became active.
function boolean free ()
  window owner = this
  if not seen() or not enabled then return false
  w_any dialog = person.newest_dialog()
  if not isvalid(dialog) then return box = 0 or opened > box
  while isvalid(owner)
    if owner = dialog then return true
    owner = owner.parentwindow()
  end while
  return opened > dialog.activated
end function

// A click on its background changes nothing in there.
function boolean takes_click ()
  w_any me = this; clicked = none; person.mouse(this, 110, 10, "click")
  return isvalid(clicked) and clicked = me
end function
event open
  w_any me = this
  if stage > 0 then person.wrong("4: " + title + " opens twice")
  stage = 1; title = "w[" + string(scripts.slot) + "]"; inner = windowtype = child or scripts.in_frame
  scripts.happens("open", this)
  if not isvalid(me) then return 0
  if stage = 1 then stage = 2
  moment ++; opened = moment; activated = moment; rested = moment
end event
// These also run before a window comes up for the first time. Then its opening isn't over.
event resize; happens("resize"); end event
event show; happens("show"); end event
subroutine happens (string what)
  w_any me = this
  if stage <> 2 then return
  if not has_come then stage = 1
  scripts.happens(what, this)
  if not isvalid(me) then return
  if stage = 1 then
    stage = 2; moment ++; opened = moment; activated = moment; rested = moment
  end if
  if what = "show" or not visible then has_come = true
end subroutine
event activate
  has_come = true
  if stage = 0 or stage = 3 then person.wrong("4: " + title + " is activated before its event open, or after its close")
  if opened < box and stage = 2 then box = 0                        // it has closed, or the person will notice
  if not inner then active = this
  moment ++; activated = moment
  scripts.happens("activate", this)
end event
event deactivate; if active = this then active = none; on_button = getfocus() = go; scripts.happens("deactivate", this); end event
event closequery; boolean no = refuses; refuses = false; scripts.happens("closequery", this); if no then return 1; end event
event close; if stage = 3 then person.wrong("4: " + title + " closes twice"); stage = 3; scripts.happens("close", this); end event
event clicked; clicked = this; if inner then clicked = parentwindow(); end event
event key; heard = this; if inner then heard = parentwindow(); if inner then heard.on_button = false; end event
type one from singlelineedit within w_any; width = 400; height = 80; taborder = 10; end type
event losefocus; scripts.happens("losefocus", parent); end event
event getfocus; scripts.happens("getfocus", parent); end event
type go from commandbutton within w_any; y = 100; width = 400; height = 80; taborder = 20; end type
event clicked; scripts.run(at); end event
type list from dropdownlistbox within w_any; y = 200; width = 400; height = 400; taborder = 30; item = {"Item 1", "Item 2"}; end type
type pages from tab within w_any; y = 300; width = 900; height = 400; taborder = 40; end type
type page from userobject within pages; end type
type two from singlelineedit within page; width = 400; height = 80; taborder = 10; end type
event getfocus; on_button = false; end event

-- w_frame.srw --
global type w_frame from w_any; windowtype = mdi; width = 4000; height = 3000; end type
event resize; mdi_1.move(0, 1400); mdi_1.resize(newwidth, newheight - 1400); end event
type mdi_1 from mdiclient within w_frame; end type
-- m_items.srm --
global type m_items from menu; end type
type m_item from menu within m_items; text = "Item 1"; end type
-- n_user.sru --
global type n_user from nonvisualobject; end type
external prototypes
subroutine arrive () native "libkxuser.so" alias for "user_arrive"
subroutine click (graphicobject target) native "libkxuser.so" alias for "user_click"
subroutine mouse (graphicobject target, long x, long y, string actions) native "libkxuser.so" alias for "user_mouse"
subroutine press (string keys) native "libkxuser.so" alias for "user_press"
subroutine manage (window target, string action) native "libkxuser.so" alias for "user_manage"
subroutine wait (long milliseconds) native "libkxuser.so" alias for "user_wait"
subroutine later (fluxobject target, string name) native "libkxuser.so" alias for "user_later"
function string shown_on_top () native "libkxuser.so" alias for "user_shown_on_top"
end prototypes
event constructor; arrive(); end event
"""
KINDS = {"w_main": "x = 9", "w_sheet": "x = 9", "w_small": "windowstate = minimized", "w_hidden": "visible = false",
         "w_off": "enabled = false", "w_unseen": "windowtype = response; visible = false", "w_popup": "windowtype = popup", "w_dialog": "windowtype = response",
         "w_child": "windowtype = child; titlebar = false; border = false; y = 720; width = 1000; height = 90"}
EVENTS = ["open", "open", "activate", "deactivate", "losefocus", "getfocus", "resize", "show", "closequery", "close"]
MODALS = ["ask()"] * 8 + ["show_menu()", "choose_file()", "choose_color()", "pause()"] * 3 + ["halt close"]
CHANGES = """hide() show() enabled=false enabled=true bringtotop=true setfocus() pages.page.two.setfocus() refuses=true
    move(500,500) setposition(totop) windowstate=minimized windowstate=maximized windowstate=normal""".split()
ACTIONS = ["turn_to(K)"] * 7 + ['press("escape")', "tab()", 'press("enter")', "if isvalid(active) then click(active.list)"] + [
    f'if isvalid(w[K]) then manage(w[K], "{action}")' for action in ("close", "minimize", "restore", "end")]

# Sessions that have gone wrong before, as none of the random ones does so soon.
KNOWN = [
    [("open of w[2]", 'show(3, "w_dialog", none)'), ("go()", 'show(2, "w_dialog", none)'), ("go()", "w[2].hide()"),
     ("go()", "ask()"), ("let_pass(#)", 'show(5, "w_main", none)')],
    [("go()", "ask()"), ("let_pass(#)", 'show(3, "w_dialog", none)'), ("open of w[4]", 'show(5, "w_dialog", none)'),
     ("go()", 'show(4, "w_dialog", w[1])'), ("go()", 'show(2, "w_main", w[4])'),
     ("open of w[4]", 'show(3, "w_dialog", none)')],
    [("open of w[4]", "w[4].show()"), ("open of w[4]", "w[3].setfocus()"), ("go()", 'show(3, "w_dialog", none)'),
     ("go()", 'show(4, "w_main", none)'), ("turn_to(4)", "")],
    [("close of w[3]", 'show(4, "w_popup", none)'), ("go()", 'show(3, "w_child", none)'), ('manage(w[1], "end")', "")],
]

# A step is what the person does, or the event that is waited for, and the script that runs then. Each session keeps to a
# few kinds of windows, events and changes, so that they meet more often.
def session(pick):
    new = itertools.cycle([2, 3, 4, 5])
    in_frame = pick.random() < 0.3
    kinds = pick.sample([*KINDS, "w_frame"], 3) + ["w_sheet" if in_frame else "w_dialog", "w_dialog"]
    owners = ["none", "w[2]" if in_frame else "none"] + [f"w[{k}]" for k in pick.sample(range(1, 6), 2)]
    events, changes = pick.sample(EVENTS, 4), pick.sample(CHANGES, 4)
    def opening(k): return f'show({k}, "{pick.choice(kinds)}", {pick.choice(owners)})'
    def cause(): return pick.choice(["go()", "go()", "let_pass(#)", "scripts.post run(#)", "leave(#)"])
    def script():
        way, k = pick.random(), pick.randint(1, 5)
        if way < 0.35: return opening(next(new))
        if way < 0.65: return pick.choice(MODALS)
        return pick.choice([f"close(w[{k}])", f"closewithreturn(w[{k}], 1)"]) if way < 0.8 else f"if isvalid(w[{k}]) then w[{k}].{pick.choice(changes)}"

    steps = [("go()", f'show({next(new)}, "w_frame", none)')] if in_frame else []
    while len(steps) < 14:
        way, k = pick.random(), pick.randint(1, 5)
        if way < 0.4: steps.append((cause(), script()))
        elif way < 0.55: steps.append((f"{pick.choice(events)} of w[{k}]", script()))
        elif way < 0.75: steps.append((pick.choice(ACTIONS).replace("K", str(k)), ""))
        else:
            k = next(new)
            steps += [(f"{pick.choice(events)} of w[{k}]", script()), (cause(), opening(k))]
    return steps

def source(steps):
    acts, events, runs = [], [], []
    for at, (does, then) in enumerate(steps, 1):
        event = re.fullmatch(r"(\w+) of (.*)", does)
        if event: events.append(f'  if what = "{event[1]}" and where = {event[2]} and at >= {at} and ran[{at}] = 0 then run({at})')
        else: acts.append(f"  if n = {at} then\n    {does.replace('#', str(at))}\n  end if")
        if then: runs.append(f"  if n = {at} then\n    {then}\n  end if")
    acts = ["\nsubroutine act (long n)", *acts, f"  if n > {len(steps)} then finish()", "end subroutine\n"]
    scripts = ["\nsubroutine happens (string what, w_any where)", *events, "end subroutine\n",
               "subroutine run (long n)", "  if person.done then return", "  ran[n] = 1; runs ++", *runs, "end subroutine\n"]
    kinds = [f"-- {kind}.srw --\nglobal type {kind} from w_any; {fields}; end type\n" for kind, fields in KINDS.items()]
    return SCRIPT.replace("ACTS", "\n".join(acts)).replace("SCRIPTS", "\n".join(scripts)) + "".join(kinds)

# What was broken; None: nothing.
def breach(steps, path):
    with open(path, "w") as file: file.write(source(steps))
    environment = {name: value for name, value in os.environ.items() if name not in ("DISPLAY", "WAYLAND_DISPLAY")}
    try: run = subprocess.run([sys.argv[1], "run", path], capture_output=True, text=True, timeout=600, env=environment)
    except subprocess.TimeoutExpired: return "law 4: it hangs"
    printed = (run.stdout + run.stderr).strip()
    if ".kxs:" in printed: sys.exit(printed)
    if run.returncode == 42 and not printed: return None
    law = re.search(r"law .*?(?= at line)", printed)
    return law.group() if law else f"law 4: status {run.returncode}: {printed[:300]}"

# Leaves out the steps that don't matter, and makes the others simpler.
def shortest(steps, what, path):
    def kind(what): return re.sub(r"\d+", "N", what or "")
    def same(less): return less and less != steps and kind(breach(less, path)) == kind(what)
    size = len(steps) // 2
    while size:
        at = 0
        while at < len(steps):
            if same(steps[:at] + steps[at + size:]): steps = steps[:at] + steps[at + size:]
            else: at += size
        size //= 2
    for at in range(len(steps)):
        for old, new in ((r"^(leave|scripts|let_pass).*", "go()"), (r"^(leave|scripts).*", "let_pass(#)"), (r'", w\[\d\]\)$', '", none)'),
                         ("w_(popup|child|sheet|frame)", "w_main"), ("w_(popup|child|sheet|frame|main)", "w_dialog")):
            less = steps[:at] + [tuple(re.sub(old, new, part) for part in steps[at])] + steps[at + 1:]
            if same(less): steps = less
    return steps

def main():
    first, count = [int(word) for word in sys.argv[2:4]] + [1, 300][len(sys.argv[2:4]):]
    sessions = [(f"known-{number}", steps) for number, steps in enumerate(KNOWN, 1)]
    sessions += [(seed, session(random.Random(seed))) for seed in range(first, first + count)]
    groups = {}
    with tempfile.TemporaryDirectory() as folder, ThreadPoolExecutor(2) as pool:
        def one(played):
            seed, steps = played
            path = f"{folder}/{seed}.kxs"
            what = breach(steps, path)
            return what and (seed, shortest(steps, what, path), what)
        for seed, steps, what in filter(None, pool.map(one, sessions)):
            names = {}
            alike = re.sub(r"\b[1-5]\b", lambda k: names.setdefault(k.group(), str(len(names))), str(steps))
            groups.setdefault(alike, []).append((seed, steps, what))
    for group in sorted(groups.values(), key=lambda group: (-len(group), len(group[0][1]))):
        seed, steps, what = group[0]
        with open(f"session-{seed}.kxs", "w") as file: file.write(source(steps))
        print(f"{len(group)} times {what} (session-{seed}.kxs)")
        for does, then in steps: print(f"    {does:24} {then}")
    print(f"{sum(map(len, groups.values()))} of {len(sessions)} sessions broke a promise")
    sys.exit(bool(groups))

main()
