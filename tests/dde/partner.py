"""Talks to a serving application as docs/dde.md tells, then has another application do so and kills the server in a call.
At last it serves one itself, and wakes up late.

Usage, on a session bus of its own: partner.py KX"""
import subprocess, sys, tempfile
from pathlib import Path

import dbus, dbus.service
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

END, ADVISE, ACK, DATA, REQUEST, POKE, EXECUTE, POSITIVE, ANSWER = 0x3E1, 0x3E2, 0x3E4, 0x3E5, 0x3E6, 0x3E7, 0x3E8, 0x8000, 0x1000
kx, here, heard = sys.argv[1], Path(__file__).parent, []
bus = dbus.SessionBus(mainloop=DBusGMainLoop())


class Client(dbus.service.Object):
    @dbus.service.method("kx.DDE1", "uuuuuuss")
    def Post(self, to, sender, kind, serial, format, flags, item, value):
        heard.append((kind, flags, value))


class LateServer(dbus.service.Object):
    """Answers its first client only when there is a second one. Then all that has waited gets its answer, in order."""
    clients, waiting = 0, []

    @dbus.service.method("kx.DDE1", "ssu", "u", sender_keyword="peer")
    def Initiate(self, application, topic, client, peer):
        self.clients += 1
        return 42

    @dbus.service.method("kx.DDE1", "uuuuuuss", sender_keyword="peer")
    def Post(self, to, sender, kind, serial, format, flags, item, value, peer):
        self.waiting.append((peer, sender, kind, serial, format, item))
        while self.clients > 1 and self.waiting:
            peer, sender, kind, serial, format, item = self.waiting.pop(0)
            answer, flags = {REQUEST: (DATA, ANSWER), END: (END, 0x40000)}[kind]
            bus.call_async(peer, "/kx/dde", "kx.DDE1", "Post", "uuuuuuss", (sender, 42, answer, serial, format, flags, item, f"={serial}"), None, None)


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

    client.remove_from_connection()
    late, name = LateServer(bus, "/kx/dde"), dbus.service.BusName(f"kx.dde.x{b'late'.hex()}.x{b'prices'.hex()}", bus)
    other = start("hurry")
    GLib.timeout_add(100, lambda: True)  # looks whether it has ended
    while other.poll() is None: GLib.MainContext.default().iteration(True)
    said = other.stdout.read().split()
    assert said == ["-2", "1=3", "1=5"], said
