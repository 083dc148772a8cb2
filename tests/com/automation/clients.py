"""Registers a script class, then calls it from C, from Python and from a script: in their own process, and over the bus.

Usage, on a session bus of its own: clients.py KX C_CLIENT LIBKXCOM SAMPLE SANITIZERS"""
import ctypes as C, os, subprocess, sys, tempfile
from pathlib import Path

import dbus

kx, c_client, libkxcom, sample, sanitizers = (sys.argv + [""])[1:6]
here, scratch = Path(__file__).parent, tempfile.TemporaryDirectory()
folder = scratch.name
os.environ.update(KX_REGISTRY=f"{folder}/registry", KX_SETTINGS=f"{folder}/settings.ini")
USED = ["0", "7 3", "error 35", "error 35", "2 100", "error 39", "error 39", "error 39", "error 36", "error 39", "error 35",
        "8<x>1.3text sKXActXSvr-1", "6bmore02-29", "1007back"]


def run(*words, **options):
    return subprocess.run(words, stdout=subprocess.PIPE, text=True, check=True, timeout=120, **options).stdout.splitlines()


def start(*words):
    return subprocess.Popen([kx, *words], stdout=subprocess.PIPE, text=True)


def same(seen, wanted):
    assert seen == wanted, f"{seen} instead of {wanted}"


def with_ctypes():
    com, guid, counter, member = C.CDLL(libkxcom), C.create_string_buffer(16), C.c_void_p(), C.c_int32()
    text = lambda t: C.c_char_p(t.encode("utf-16-le") + b"\0\0")
    dispatch = C.create_string_buffer(16)
    com.CLSIDFromString(text("{00000003-6B78-4A10-9D51-3EC7208B64F2}"), dispatch)
    same((com.CLSIDFromProgID(text("Shop.Counter"), guid), com.CoCreateInstance(guid, 1, dispatch, C.byref(counter))), (0, 0))
    table = C.cast(counter, C.POINTER(C.POINTER(C.c_void_p)))[0]
    call = lambda slot, *words: C.CFUNCTYPE(C.c_int32, *[C.c_void_p] * (len(words) + 1))(table[slot])(counter, *words)
    call(5, None, C.byref(text("add")), 1, 0, C.byref(member))
    before, result = C.c_int32(-1), (C.c_int64 * 3)()
    arguments = (C.c_int64 * 6)(0x4003, C.addressof(before), 0, 3, 9, 0)
    same(call(6, member.value, None, 0, 1, (C.c_int64 * 3)(C.addressof(arguments), 0, 2), result, None, None), 0)
    same((result[0], result[1], before.value, call(2)), (3, 9, 0, 0))


def with_dbus(name):
    bus, whole = dbus.SessionBus(), lambda n: (20, dbus.Int64(n))
    ask = lambda method, *values: bus.call_blocking(name, "/kx/automation", "kx.Automation1", method, "a(qv)", [values])
    counter = whole(ask("Obtain", (8, name))[1][0][1][1])
    member = ask("Find", counter, (8, "add"), whole(0))[1][0]
    same(ask("Invoke", counter, member, whole(1), whole(0), (3, dbus.Int64(6)), (0x4003, dbus.Int64(1))), (0, [(3, 6), (3, 0)]))
    lying = (0x2003, dbus.Struct((dbus.Array([(1 << 27, 0)], "(ui)"), dbus.Array([], "(qv)"))))
    assert ask("Invoke", counter, member, whole(1), whole(0), lying)[0] < 0
    assert ask("Ping", whole(4711))[0] < 0 and ask("Ping", (8, dbus.Int64(1)))[0] < 0


run(kx, "compile", "-o", f"{folder}/counter.kxl", here / "counter.kxs")
run(kx, "compile", "-o", f"{folder}/user.kxl", here / "user.kxs")
user = ("run", f"{folder}/user.kxl", "user")
run(kx, "register")
*codes, last = run(kx, *user, folder)
same(codes + [last[:8]], ["-4", "-18", "0", "0", "number 1"])
clsid = last[9:]
run(kx, "register", f"{folder}/c.reg", sample)
assert {"long add(long by, REF long before)", "long[] grid"} <= set(run(kx, "members", "Shop.Counter"))

same(run(c_client, f"{folder}/counter.kxl"), ["10 5", "80040201 Quarvelstone.Automation 1 1", "released", "gone"])
if not sanitizers:  # they can't be loaded into a program that has none
    with_ctypes()
same(run(kx, *user, "new"), USED)

# From here on the class lives in other processes: `user` gets a registry that doesn't know its library.
Path(folder, "far.reg").write_text(f'REGEDIT4\n[HKEY_CLASSES_ROOT\\Shop.Counter\\CLSID]\n@="{clsid}"\n'
    f'[HKEY_CLASSES_ROOT\\CLSID\\{clsid}\\LocalServer32]\n@="env KX_REGISTRY={folder}/registry {kx} serve Shop.Counter"\n')
far = dict(os.environ, KX_REGISTRY=f"{folder}/far")
run(kx, "register", f"{folder}/far.reg", sample, env=far)
same(run(kx, *user, "look", env=far), ["-5", "false"])
same(run(kx, *user, "new", env=dict(far, DBUS_SESSION_BUS_ADDRESS="unix:path=/nonexistent")), ["-3"])
for way, ends in ("patient", True), ("impatient", False):
    server = start("serve", "--running", "Shop.Counter")
    try:
        same(server.stdout.readline(), "ready\n")
        with_dbus("kx.automation.running.x" + clsid[1:-1].replace("-", "").lower())
        client = start(*user, way)
        same(server.stdout.readline(), "hanging\n")
        if ends:
            server.kill()
        same(client.communicate(timeout=120)[0].splitlines(), ["0", "error 35", "false"])
    finally:
        server.kill(), server.wait()
server = start("serve", "Shop.Counter")
try:
    same(server.stdout.readline(), "ready\n")
    run(kx, *user, "leave", env=far)
    same(server.stdout.readline(), "gone\n")
finally:
    server.kill(), server.wait()
FAR = [line.replace("KXActXSvr-1", "KXMTS0") for line in USED]  # the server of other processes hosts components
same(run(kx, *user, "new", env=far), FAR)  # starts a server, which ends with the bus at the latest
