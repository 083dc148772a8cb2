#!/usr/bin/env python3
"""A server that means harm, and clients that must not come to any: each answer and each request of it is tried once."""
import os, socket, subprocess, sys, tempfile, threading
from pathlib import Path
from peer import *

kx, here = sys.argv[1], Path(__file__).resolve().parent
LONG_RESULT = long(7) + struct.pack(">I", 0)


def answer(value, *changed):
    return bytes([RESULT]) + value + struct.pack(">I", len(changed)) + b"".join(changed)


def reference(name, number=1):
    return b"\x7e\0" + struct.pack(">II", 1, number) + text(name) + text("")


# What the server answers to `number(i)`, and what the client's script says to it.
answers = [
    (answer(long(7)), "7 0"),
    (answer(b"\x82"), "null 0"),
    (answer(string("pointer")), "E07"),
    (answer(b"\x7a" + text("exceptionaction") + b"\0\1"), "E07"),
    (answer(b"\x04" + b"\xff" * 8), "E07"),
    (answer(reference("n_desk")), "E07"),
    (answer(b"\x79\x02\0\0" + struct.pack(">I", 1) + long(1)), "E07"),
    (answer(b"\x7c" + text("transaction") + struct.pack(">I", 1) + long(1)), "E13"),
    (answer(reference("window")), "E10"),
    (answer(long(7), long(3)), "7 3"),
    (answer(long(7), string("a")), "E07"),
    (answer(long(7), long(3), long(4)), "E07"),
    (bytes([RESULT]) + long(7) + b"\xff" * 4, "E07"),
    (bytes([RESULT]) + long(7), "not fully transmitted"),
    (bytes([DONE]), "E01"),
    (bytes([INSTANCE]) + b"\0\0\0\1", "E01"),
    (b"", "E01"),
    (bytes([FAILED]) + text("no %s %d") + struct.pack(">hH", 17, 3) + text("") * 3, "no %s %d"),
]

# What it asks of the client meanwhile, and the client's refusal.
requests = [
    (CREATE_INSTANCE, text(QUEUE) + text("n_desk"), "E10"),
    (CREATE_SESSION, text(QUEUE) + text("") * 5 + b"\0\0\0\1", "E23"),
    (INVOKE, text(QUEUE) + b"\0\0\0\1" + text("number") + text("") + b"\0\0", "does not exist"),
    (GET_PROPERTY, text(QUEUE) + b"\0\0\0\1" + text("count") + text("long"), "does not exist"),
    (STOP_SERVER, text(QUEUE) + b"\0", "E17"),
    (STOP_CONNECT, text(QUEUE) + text("Connection:1") + b"\0", "E17"),
    (127, text("n_desk") + text("number") + b"\0" * 8, "E01"),
]

client = """
-- client.sra --
global type client from application
end type
event open (string commandline)
   connection c
   n_desk desk
   long i, n, result
   string shown
   c = create connection
   c.driver = "Winsock"
   c.application = commandline
   if c.connecttoserver() <> 0 then messagebox("", c.errtext)
   if c.createinstance(desk) <> 0 then messagebox("", c.errtext)
   for i = 1 to %d
      n = 0
      try
         result = desk.number(n)
         shown = "null"
         if not isnull(result) then shown = string(result)
         messagebox("", shown + " " + string(n))
      catch (runtimeerror e)
         messagebox("", e.text)
      end try
   end for
   c.disconnectserver()
end event
-- n_desk.sru --
global type n_desk from nonvisualobject
end type
function long number (ref long n)
   return 0
end function
""" % len(answers)


class HostileServer(Peer):
    """One connection, served from here."""

    def __init__(self):
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.port, self.sequence = self.listener.getsockname()[1], 0x70000000
        self.refusals = []

    def reply(self, sequence, body, success=True):
        header = struct.pack(">H6sBBII", 18, b"SMIMSG", 3 if success else 1, 0, sequence, 0)
        self.send_frame(header + SERVICE_HEADER + body if body else header)

    def serve(self):
        self.socket = self.listener.accept()[0]
        self.socket.settimeout(30)
        waiting = iter(answers)
        while True:
            flags, sequence, kind, reader = self.receive()
            if kind == CREATE_SESSION:
                self.reply(sequence, bytes([SESSION]) + b"\0\0\0\1\1")
            elif kind == CREATE_INSTANCE:
                for asked, body, refusal in requests:
                    try:
                        self.refusals.append((refusal, f"answered {self.ask(asked, body)}"))
                    except Refused as refused:
                        self.refusals.append((refusal, str(refused)))
                self.reply(sequence, bytes([INSTANCE]) + b"\0\0\0\1")
            elif kind == INVOKE:
                self.reply(sequence + 1000, answer(string("for somebody else")))
                self.reply(sequence, next(waiting)[0])
            elif kind == DISCONNECT:
                return self.reply(sequence, bytes([DONE]))


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    Path("client.kxs").write_text(client)
    server = HostileServer()
    thread = threading.Thread(target=server.serve)
    thread.start()
    run = subprocess.run([kx, "run", "client.kxs", str(server.port)], capture_output=True, text=True, timeout=300)
    thread.join()
    lines = run.stdout.splitlines()
    assert len(lines) == len(answers) and run.returncode == 0, run
    for (_, expected), line in zip(answers, lines):
        assert expected in line, (expected, line)
    for expected, told in server.refusals:
        assert expected in told, (expected, told)
