"""Talks to a serving application as docs/dde.md tells, then has another application do so and kills the server in a call.

Usage, on a session bus of its own: partner.py KX"""
import subprocess, sys, tempfile
from pathlib import Path

import dbus, dbus.service
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

ADVISE, ACK, DATA, POKE, EXECUTE, POSITIVE = 0x3E2, 0x3E4, 0x3E5, 0x3E7, 0x3E8, 0x8000
kx, here, heard = sys.argv[1], Path(__file__).parent, []
bus = dbus.SessionBus(mainloop=DBusGMainLoop())


class Client(dbus.service.Object):
    @dbus.service.method("kx.DDE1", "uuuuuuss")
    def Post(self, to, sender, kind, serial, format, flags, item, value):
        heard.append((kind, flags, value))


def post(kind, item, value, me=7):
    bus.call_blocking(name, "/kx/dde", "kx.DDE1", "Post", "uuuuuuss", (window, me, kind, 1, 13, 0, item, value))


def hear():
    while not heard:
        GLib.MainContext.default().iteration(True)
    return heard.pop(0)


with tempfile.TemporaryDirectory() as folder:
    library = f"{folder}/talk.kxl"
    subprocess.run([kx, "compile", "-o", library, here / "talk.sra", here / "server.srw"], check=True)
    start = lambda role: subprocess.Popen([kx, "run", library, "talk", role], stdout=subprocess.PIPE, text=True)
    server = start("serve")
    try:
        assert server.stdout.readline() == "ready\n"
        client, name = Client(bus, "/kx/dde"), f"kx.dde.x{b'stock'.hex()}.x{b'preise'.hex()}"
        window = bus.call_blocking(name, "/kx/dde", "kx.DDE1", "Initiate", "ssu", ("stock", "preise", 7))
        try:
            post(EXECUTE, "", "quit", me=8)
            sys.exit("a command without a conversation was taken")
        except dbus.DBusException:
            pass
        for kind, item, value, flags in (POKE, "hinge", "4 €", POSITIVE), (POKE, "door", "1", 0), (ADVISE, "hinge", "", POSITIVE):
            post(kind, item, value)
            assert hear() == (ACK, flags, "")
        post(EXECUTE, "", "raise")
        assert (hear(), hear()) == ((DATA, 0, "5.00"), (ACK, POSITIVE, ""))

        other = start("ask")
        assert other.stdout.readline() == "1hinge=4 €\n"
    finally:
        server.kill()
    assert other.communicate()[0].split() == ["-2", "-1"]
