#!/usr/bin/env python3
"""Either end of a connection is killed in the middle of a call: the other one gets an error and goes on."""
import os, subprocess, sys, tempfile
from pathlib import Path
from peer import *

kx = sys.argv[1]
source = """
-- server.sra --
global type server from application
end type
event connectionend
   messagebox("", "gone")
end event

-- n_worker.sru --
global type n_worker from nonvisualobject
end type
function long ask (n_listener l)
   try
      return l.answer()
   catch (runtimeerror e)
      messagebox("", "server: " + e.text)
   end try
   return 0
end function

-- n_listener.sru --
global type n_listener from nonvisualobject
end type
// Nobody comes back from here.
function long answer ()
   messagebox("", "in the call")
   while true
      yield()
   end while
   return 1
end function

-- n_forever.sru --
global type n_forever from nonvisualobject
end type
function long work ()
   messagebox("", "at work")
   while true
      yield()
   end while
   return 1
end function
function long rest ()
   return 0
end function

-- n_faithful.sru --
// When its server is gone it goes on with another one, and tries again what has failed.
global type n_faithful from connection
public:
   string other
end type
event error
   n_forever fresh
   messagebox("", errornumber)
   if errornumber = 50 then action = exceptionignore
   if errornumber <> 55 then return
   application = other
   connecttoserver()
   createinstance(fresh)
   action = exceptionretry
end event

-- n_idle.sru --
// Finds nobody at first, and then hears when its server has gone.
global type n_idle from connection
public:
   string other
   boolean lost
end type
event error
   messagebox("", errornumber)
   lost = errornumber = 87
   action = exceptionignore
   if errornumber <> 53 then return
   application = other
   connecttoserver()
end event

-- idle.sra --
global type idle from application
end type
event open (string commandline)
   n_idle c
   n_forever forever
   c = create n_idle
   c.driver = "Winsock"
   c.application = "1"
   c.other = commandline
   c.connecttoserver()
   messagebox("", string(c.createinstance(forever)) + string(c.disconnectserver()) + string(c.connecttoserver()))
   while not c.lost
      yield()
   end while
end event

-- client.sra --
global type client from application
end type
event open (string commandline)
   connection c
   n_worker worker
   n_forever forever
   n_faithful faithful
   c = create connection
   if left(commandline, 1) = "c" then
      faithful = create n_faithful
      faithful.other = mid(commandline, pos(commandline, " ") + 1)
      c = faithful
   end if
   c.driver = "Winsock"
   c.application = mid(commandline, 2, pos(commandline + " ", " ") - 2)
   c.connecttoserver()
   try
      if left(commandline, 1) = "a" then
         c.createinstance(worker)
         worker.ask(create n_listener)
      else
         c.createinstance(forever)
         forever.work()
      end if
   catch (runtimeerror e)
      messagebox("", string(e.number) + " " + string(c.connecttoserver()))
   end try
end event
"""


def client(kind, server, *words):
    return subprocess.Popen([kx, "run", "killed.kxl", "client", kind + server.port, *words],
                            stdout=subprocess.PIPE, text=True)


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    Path("killed.kxs").write_text(source)
    subprocess.run([kx, "compile", "-o", "killed.kxl", "killed.kxs"], check=True)

    with Server(kx, "killed.kxl", "server") as server:
        asked = client("a", server)
        assert asked.stdout.readline() == "in the call\n"
        asked.kill()
        server.await_lines("gone")
        assert server.lines[0].startswith("server: The request caused an abnormal termination"), server.lines
    assert server.status == 0

    with Server(kx, "killed.kxl", "server") as server:
        waiting = client("b", server)
        server.await_lines("at work")
        server.process.kill()
        told = waiting.communicate(timeout=300)[0]
        # The call was cut off. A dying process may still take a connection before its port is closed.
        assert told in ("55 53\n", "55 55\n", "55 57\n"), told

    # The numbers of objects mean others at another server, so what is tried again there must reach none.
    with Server(kx, "killed.kxl", "server") as first, Server(kx, "killed.kxl", "server") as second:
        waiting = client("c", first, second.port)
        first.await_lines("at work")
        first.process.kill()
        told = waiting.communicate(timeout=300)[0]
        assert told == "55\n58\n50\n58 50\n" and "at work" not in second.lines, (told, second.lines)

    with Server(kx, "killed.kxl", "server") as server:
        idle = subprocess.Popen([kx, "run", "killed.kxl", "idle", server.port], stdout=subprocess.PIPE, text=True)
        assert [idle.stdout.readline() for _ in range(2)] == ["53\n", "000\n"]
        server.process.kill()
        assert idle.communicate(timeout=300)[0] == "87\n"

    # A client that vanishes is noticed, even if so much of it waits that the server doesn't read on.
    with Server(kx, "killed.kxl", "server") as server:
        peer = Peer(server.port)
        peer.login()
        forever = peer.create("n_forever")
        for name in ["work"] + ["rest"] * 1100:
            peer.send(INVOKE_ASYNC, text(QUEUE) + struct.pack(">I", forever) + text(name) + text("") + bytes(2))
        server.await_lines("at work")
        peer.socket.close()
        server.await_lines("gone")
