#!/usr/bin/env python3
"""kx serve as a whole: its own clients over each transport, and clients made of bytes, some of which mean harm."""
import contextlib, os, random, re, sqlite3, subprocess, sys, tempfile, time
from pathlib import Path

sys.dont_write_bytecode = True
from peer import *

kx, radio, here = Path(sys.argv[1]).resolve(), Path(sys.argv[2]).resolve(), Path(__file__).resolve().parent


def write_library(name, source):
    Path(f"{name}.kxs").write_text(source)
    subprocess.run([kx, "compile", "-o", f"{name}.kxl", f"{name}.kxs"], check=True)


def client_says(expected, library, application):
    with Server(kx, library, application) as server:
        said = subprocess.check_output([kx, "run", library, "client", server.port], text=True, timeout=120)
    assert said == expected, said


def every_kind_of_value():
    expected = re.findall(r"// expect: ?(.*)", (here / "values.kxs").read_text())
    for address in "0", f"pipe:values{os.getpid()}", f"radio@{radio}:socket":
        with Server(kx, "values.kxl", "server", address=address) as server:
            where = address if "@" in address else server.address.removeprefix("127.0.0.1:")
            run = subprocess.run([kx, "run", "values.kxl", "client", where],
                                 capture_output=True, text=True, timeout=120)
            assert run.stdout.splitlines() == expected and not run.stderr, (run.stdout, run.stderr, server.lines)
        assert server.status == 0


def alike():
    expected = re.findall(r"// expect: ?(.*)", (here / "alike.kxs").read_text())
    with Server(kx, "alike.kxl", "alike") as server:
        for way in "here", "shared", server.port:
            run = subprocess.run([kx, "run", "alike.kxl", "alike", way], capture_output=True, text=True, timeout=120)
            assert sorted(run.stdout.splitlines()) == sorted(expected) and not run.stderr, (way, run.stdout, run.stderr, server.lines)


def the_example():
    """With its classes as clients get them."""
    folder = here.parent.parent / "examples/server"
    for command in (["compile", "-o", "stock.kxl", folder / "stock.kxs"], ["proxy", "-o", "faces.kxl", "stock.kxl", "n_stock"],
                    ["compile", "-o", "client.kxl:faces.kxl", folder / "client.kxs"]):
        subprocess.run([kx, *command], check=True)
    Path("n_tools.sru").write_text("global type n_tools from nonvisualobject\nend type\n")
    subprocess.run([kx, "compile", "-o", "tools.kxl", "n_tools.sru"], check=True)
    subprocess.run([kx, "build", "-o", "stock.kxd", "stock.kxl"], check=True)
    # Faces must not take the place of sources, nor of what was built.
    for library in "stock.kxl", "client.kxl", "tools.kxl", "stock.kxd":
        said = subprocess.run([kx, "proxy", "-o", library, "stock.kxl", "n_stock"], capture_output=True, text=True)
        assert said.returncode == 1 and said.stderr.startswith(library + ": has "), said
    with Server(kx, "stock.kxl", "stock") as server:
        said = subprocess.check_output([kx, "run", "client.kxl:faces.kxl", "client", server.port], text=True, timeout=300)
    assert said.splitlines() == ["[Changed] bolts: 70", "[Left] 70", "[Refused] There are only 100 of nuts", "[Taken] 30"], said


OWN_TYPES = """
-- till.sra --
global type till from application
end type
-- n_till.sru --
global type n_till from nonvisualobject
end type
type s_line from structure
   long id, amount
end type
type e_state from enumerated
   open
   paid = 5
end type
function s_line pay (s_line one, s_line more[], ref s_line last, ref e_state state)
   last.amount = one.amount + more[1].amount
   if state = e_state`open then state = e_state`paid
   return last
end function
function any same (any v)
   return v
end function
-- n_second_till.sru --
global type n_second_till from n_till
end type
-- n_report.sru --
global type n_report from nonvisualobject
end type
type s_line from structure
   long id, amount
end type
subroutine add (s_line one)
end subroutine
-- n_count.sru --
global type n_count from nonvisualobject
end type
type s_line from structure
   long amount, id
end type
subroutine add (s_line one)
end subroutine
-- client.sra --
global type client from application
end type
event open (string commandline)
   connection c
   n_second_till till
   s_line line, back
   e_state state
   c = create connection
   c.driver = "Winsock"
   c.application = commandline
   c.connecttoserver()
   c.createinstance(till)
   line = {1, 20}
   state = e_state`open
   back = till.pay(line, {line}, line, state)
   messagebox("", string(back.amount) + string(line.amount) + string(state = e_state`paid))
   back = till.same(line)
   messagebox("", string(back.id) + " " + string(back.amount))
end event
"""


def types_of_an_objects_own_file():
    """Clients have them by their names alone, so there can't be two that differ."""
    server, client = OWN_TYPES.split("-- client.sra --")
    write_library("till", server)
    for other, difference in ("n_report", ""), ("n_count", "s_line: clients get that of n_till"):
        said = subprocess.run([kx, "proxy", "-o", "till_faces.kxl", "till.kxl", "n_second_till", other], capture_output=True, text=True, check=True)
        assert said.stderr.startswith(difference) and bool(said.stderr) == bool(difference), said
    Path("payer.kxs").write_text("-- client.sra --" + client)
    subprocess.run([kx, "compile", "-o", "payer.kxl:till_faces.kxl", "payer.kxs"], check=True)
    with Server(kx, "till.kxl", "till") as server:
        said = subprocess.check_output([kx, "run", "payer.kxl:till_faces.kxl", "client", server.port], text=True, timeout=300)
    assert said == "4040true\n1 40\n", said


def refused(what, *words, of=Refused):
    """What the server says to that."""
    try:
        answer = what()
    except of as refusal:
        told = str(refusal)
        assert all(word in told for word in words), told
        return told
    raise AssertionError(f"the server has answered {answer}")


def array(kind, items, count=None, flags=0x1D00, bounds=b""):
    count = len(items) if count is None else count
    return struct.pack(">BBH", 0x79, kind | 0x80 * bool(bounds), flags) + bounds + struct.pack(">I", count) + b"".join(items)


def hostile_clients():
    with Server(kx, "values.kxl", "server", "MaxMessage=200000, MaxConnections=50") as server:
        good, bad = Peer(server.port), Peer(server.port)
        refused(lambda: bad.create("n_desk"), "E15")
        assert good.login(password="secret")[1] == 1 and bad.login(password="secret")[1] == 1
        refused(lambda: bad.login(password="secret"), "E23")
        desk = good.create("n_desk")
        refused(lambda: bad.get(desk, "count"), "does not exist")      # another client's object

        for name in "systemfunctions", "transaction", "s_line", "application", "server", "connection", "../n_desk":
            refused(lambda: bad.create(name), "E10")
        desk = bad.create("n_desk")
        for name in "secret", "getcontextservice", "getclassdefinition", "create", "nothing":
            refused(lambda: bad.call(desk, name, string("HOME"), string("")))
            refused(lambda: bad.call(desk, name))
        for name in "+create", "+destructor":
            refused(lambda: bad.call(desk, name), "not accessible")
        for name in "triggerevent", "postevent":
            refused(lambda: bad.call(desk, name, string("Destructor")), "E07")
        for field in "hidden", "proxyname", "nothing":
            refused(lambda: bad.get(desk, field))
        refused(lambda: bad.set(desk, "label", string("mine"), "string"))

        structure = lambda name, *fields: b"\x7c" + text(name) + struct.pack(">I", len(fields)) + b"".join(fields)
        deep = long(1)
        for _ in range(500):
            deep = array(8, [deep])
        for value in (structure("transaction", *[long(1)] * 30), structure("n_desk", long(1)),
                      structure("s_line", long(1), long(2), long(3)), structure("s_line", string("a")),
                      array(2, [string("pointer")]), array(6, [long(0x41414141)]), array(2, [], count=0xFFFFFFFF),
                      array(2, [], bounds=struct.pack(">hii", 1, 1, 0x7FFFFFFF), count=0x7FFFFFFF),
                      array(2, [], bounds=struct.pack(">h", 30000)), b"\x06\xff\xff\xff\xf0", b"\x0b\x7f\xff\xff\xff",
                      b"\x05" + b"\xff" * 14, b"\x0c" + b"\xff" * 11, b"\x7b", b"\x14", b"", deep):
            refused(lambda: bad.call(desk, "same", value))
        refused(lambda: bad.call(desk, "tell", variable(long(0x41414141))))
        assert good.call(good.create("n_desk"), "same", long(5)) == 5

        # A page with as many parameters as fit into a message
        page = Peer(server.port)
        page.login(password="secret")
        page.send(127, text("n_desk") + text("same") + struct.pack(">I", 12000) + (text("p") + text("")) * 12000 + bytes(4))
        answer = page.read(struct.unpack(">I", page.read(4))[0])
        assert b"more than 10000 parameters" in answer.replace(b"\0", b""), answer

        # Frames that are too long, or no messages
        for frame in (b"\x7f\xff\xff\xff" + b"x" * 1000, b"\x00\x00\x00\x04abcd", b"GET / HTTP/1.1\r\n\r\n"):
            for known in False, True:
                peer = Peer(server.port)
                if known:
                    peer.login(password="secret")
                peer.socket.sendall(frame)
                refused(lambda: [peer.receive() for _ in range(3)], of=(ConnectionError, Refused))
        peer = Peer(server.port)
        refused(lambda: peer.ask(CREATE_SESSION, b"x" * 70000), of=ConnectionError)     # more than a login needs

        # Whatever happens to be there
        chance = random.Random(1)
        for _ in range(300):
            peer = Peer(server.port)
            peer.login(password="secret")
            peer.create("n_desk")
            body = bytearray(text(QUEUE) + struct.pack(">I", 1) + text("same") + text("") + b"\0\1" + array(8, [structure(
                "s_line", string("a"), b"\x05" + bytes(14), array(2, [long(1)])), variable(string("b"))]))
            for _ in range(chance.randrange(1, 6)):
                body[chance.randrange(len(body))] = chance.randrange(256)
            peer.send(chance.choice(range(2, 18)), bytes(body))
            peer.socket.close()

        # Posts that nobody reads the answers of: the server stops reading, and goes on for the others
        flood = Peer(server.port)
        flood.login(password="secret")
        desk = flood.create("n_desk")
        flood.socket.settimeout(1)
        try:
            for _ in range(100000):
                flood.send(INVOKE, text(QUEUE) + struct.pack(">I", desk) + text("same") + text("") + b"\0\1" + string("x" * 1000))
        except TimeoutError:
            pass
        flood.socket.close()
        assert good.call(good.create("n_desk"), "same", long(6)) == 6
        good.disconnect()
        resident = int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{server.process.pid}/status").read_text())[1])
        assert resident < 400_000, f"{resident} KB"
    assert server.status == 0, server.status


PAGES = """
-- pages.sra --
global type pages from application
end type
-- n_page.sru --
global type n_page from nonvisualobject
   long part
end type
function string show (string who, long n, boolean b, date d, any a, string many[], readonly string host)
   return who + "|" + string(n) + "|" + string(b) + "|" + string(d, "yyyy-mm-dd") + "|" + a + "|" + many[2] + "|" + host
end function
function blob parts ()
   part++
   if part > 2 then return blob("")
   return blob("part" + string(part))
end function
function string fails ()
   return string(1 / part)
end function
function string slowly ()
   messagebox("", "slowly")
   sleep(1)
   return "done"
end function
private function string hidden ()
   return ""
end function
function string ends (integer i, uint u, long n, ulong m, longlong x, real r)
   return string(i, "0;-0;0;-") + string(u, "0;-0;0;-") + string(n, "0;-0;0;-") + string(m, "0;-0;0;-") + string(x, "0;-0;0;-") + string(r, "0;-0;0;-")
end function
"""


def web_gateway():
    """One call for each connection, with the parameters of a page as texts."""
    def ask(name, method, user=(), gateway=()):
        peer = Peer(server.port)
        pairs = [struct.pack(">I", len(all)) + b"".join(text(a) + text(b) for a, b in all) for all in (list(user), list(gateway))]
        peer.send(127, text(name) + text(method) + b"".join(pairs))
        answers, more = [], True
        while more:
            message = peer.read(struct.unpack(">I", peer.read(4))[0])
            more, reader = message[8] & 4, Reader(message[19:])
            answers.append(message[23:].decode("utf-16-le") if message[18] == 0xF1 else reader.text())
        assert peer.socket.recv(1) == b""                              # the server closes the connection
        return answers

    Path("pages.kxs").write_text(PAGES)
    with Server(kx, "pages.kxs") as server:
        page = [("WHO", "ann"), ("n", "12"), ("b", "1"), ("d", "2004-03-05"), ("a", "x"), ("many", "1"), ("Many", "2")]
        assert ask("n_page", "show", page, [("n", "99"), ("host", "h")]) == ["ann|12|true|2004-03-05|x|2|h"]
        # What is beyond the range of its type is null; the last number that has room isn't.
        assert ask("n_page", "ends", zip("iunmxr", ["32768", "-1", "2147483648", "4294967296", "9" * 19, "1e39"])) == ["------"]
        last = ["-32768", "65535", "-2147483648", "4294967295", "-9223372036854775808", "8"]
        assert ask("n_page", "ends", zip("iunmxr", last)) == ["".join(last)]
        assert ask("n_page", "parts") == ["part1", "part2", ""]
        assert "65536" in ask("n_page", "show", [("who", "x" * 40000)])[0]      # more than a stranger may send
        for name, method, words in (("n_page", "fails", "Runtime error"), ("n_page", "hidden", "not found"),
                                    ("transaction", "f", "Could not create")):
            assert words in ask(name, method)[0]
        # Whoever sends many at once still has one session, and the end of the server waits for its answer.
        greedy = Peer(server.port)
        asked = [greedy.send(127, text("n_page") + text("slowly") + bytes(8)) for _ in range(20)]
        server.await_lines("slowly")
    answer = b""
    while answer[10:14] != struct.pack(">I", asked[0]):
        answer = greedy.read(struct.unpack(">I", greedy.read(4))[0])
    assert Reader(answer[19:]).text() == "done" and server.lines.count("slowly") == 1, (answer, server.lines)


SHOP = """
-- shop.sra --
global type shop from application
end type
event connectionend
   messagebox("", userid + " has gone")
end event
event connectionbegin
   if userid = "boss" then return connectwithadminprivilege
   return connectprivilege
end event
-- boss.sra --
global type boss from application
end type
event open (string commandline)
   connection boss, ann
   connectioninfo all[]
   boss = f_connect(commandline, "boss")
   ann = f_connect(commandline, "ann")
   messagebox("", string(boss.getserverinfo(all)) + all[2].connectuserid + all[2].connectstring + string(ann.getserverinfo(all)))
   messagebox("", string(ann.remotestopconnection(all[1].clientid)) + string(ann.remotestoplistening()))
   messagebox("", string(boss.remotestopconnection("nobody")) + string(boss.remotestopconnection(all[1].clientid)))
   while ann.getserverinfo(all) > 0 or ann.errcode <> 57
   end while
   messagebox("", string(ann.connecttoserver()) + string(boss.remotestoplistening()))
end event
-- keeper.sra --
global type keeper from application
end type
global variables
   connection kept
end variables
event open (string commandline)
   n_keeper other
   kept = f_connect(commandline, "ann")
   sharedobjectregister("n_keeper", "other")
   sharedobjectget("other", other)
   messagebox("", string(kept.errcode) + string(other.keep(commandline)))
end event
-- n_keeper.sru --
global type n_keeper from nonvisualobject
   connection kept
end type
function long keep (string port)
   kept = f_connect(port, "bob")
   return kept.errcode
end function
-- f_connect.srf --
global function connection f_connect (string port, string user)
   connection c
   c = create connection
   c.driver = "Winsock"
   c.application = port
   c.userid = user
   c.connectstring = "of " + user
   c.connecttoserver()
   return c
end function
"""


def administrators():
    """They see all clients, end one and at last the server; others see themselves."""
    write_library("shop", SHOP)
    with Server(kx, "shop.kxl", "shop") as server:
        said = subprocess.check_output([kx, "run", "shop.kxl", "boss", server.port], text=True, timeout=300).splitlines()
        assert said == ["2annof ann1", "5050", "500", "00"] and server.process.wait(300) == 0, said
    with Server(kx, "shop.kxl", "shop") as server:
        gateway = Peer(server.port)
        gateway.login("web")
        gateway.send(127, text("n_keeper") + text("nothing") + bytes(8))
        server.await_lines("web has gone")


def strangers():
    """Those who say nothing, or nothing that makes sense, keep nobody out."""
    with Server(kx, "values.kxl", "server", "MaxConnections=2") as server:
        silent = [socket.create_connection(("127.0.0.1", server.port)) for _ in range(250)]
        confused = [Peer(server.port) for _ in range(3)]
        for peer in confused:
            refused(lambda: peer.ask(CREATE_SESSION), "E23")
        clients = [Peer(server.port), Peer(server.port)]
        for client in clients:
            client.login(password="secret")
        refused(lambda: Peer(server.port).login(password="secret"), "busy")
        clients[0].disconnect()
        log_in_when_there_is_room(server)
        del silent, confused


def log_in_when_there_is_room(server):
    """The place of a client that has gone is free as soon as the server has noticed."""
    for _ in range(600):
        try:
            return Peer(server.port).login(password="secret")
        except Refused as error:
            assert "busy" in str(error), error
            time.sleep(0.1)
    raise AssertionError("its place is never free")


def closed_output():
    """Whoever started the server needn't stay to read what it says."""
    process = subprocess.Popen([kx, "serve", "0", "shop.kxl", "shop"], stdout=subprocess.PIPE, text=True)
    try:
        port = process.stdout.readline().strip().rpartition(":")[2]
        process.stdout.close()
        for _ in range(2):
            client = Peer(port)
            client.login()
            client.disconnect()
        process.terminate()
        assert process.wait(300) == 0
    finally:
        process.kill()


LEAVING = """
-- server.sra --
global type server from application
end type
-- n_desk.sru --
global type n_desk from nonvisualobject
   long done
end type
function long share (long n)
   return 10 / n
end function
function n_listener tell (n_listener who)
   who.heard()
   return who
end function
function n_desk self ()
   return this
end function
subroutine work ()
   done++
end subroutine
event destructor
   if done > 0 then messagebox("", "done " + string(done))
end event
subroutine go_on ()
   post go_on()
end subroutine
-- n_helper.sru --
global type n_helper from nonvisualobject
end type
subroutine send (n_desk desk)
   desk.post work()
end subroutine
-- n_listener.sru --
global type n_listener from nonvisualobject
   n_line line
   long answer
end type
subroutine heard ()
   answer = line.disconnectserver()
end subroutine
-- n_line.sru --
global type n_line from connection
   string told
end type
event error
   action = exceptionignore
   told = told + string(errornumber) + " "
   if errornumber = 1 then told = told + string(disconnectserver()) + string(connecttoserver()) + " "
end event
-- client.sra --
global type client from application
end type
event open (string commandline)
   n_line line
   n_desk desk
   n_listener listener
   n_helper helper
   long i
   line = create n_line
   line.driver = "Winsock"
   line.application = commandline
   line.connecttoserver()
   line.createinstance(desk)
   desk.share(0)
   messagebox("", line.told + string(line.createinstance(desk)) + string(desk.share(5)))
   listener = create n_listener
   listener.line = line
   messagebox("", string(desk.tell(listener) = listener) + string(listener.answer) + string(isvalid(desk)))
   line.told = ""
   messagebox("", string(line.disconnectserver()) + line.told + string(line.connecttoserver()))
   line.createinstance(desk)
   for i = 1 to 300
      desk.post work()
   end for
   sharedobjectregister("n_helper", "helper")
   sharedobjectget("helper", helper)
   helper.send(desk)
   destroy desk
   line.disconnectserver()
   line.connecttoserver()
   line.createinstance(desk)
   desk.post tell(listener)                         // calls back without a call that waits for it
   while isvalid(desk)
      yield()
   end while
   line.connecttoserver()
   line.createinstance(desk)
   desk.go_on()                                     // keeps nobody from leaving
   line.disconnectserver()
end event
"""


def leaving():
    """A client can connect anew when a call has failed, and a call back end the connection that it came by."""
    write_library("leaving", LEAVING)
    with Server(kx, "leaving.kxl", "server") as server:
        said = subprocess.check_output([kx, "run", "leaving.kxl", "client", server.port], text=True, timeout=300).splitlines()
        assert said == ["1 00 02", "true0false", "5757 0"], said
        server.await_lines("done 301")                                 # also what was posted to an object that it then destroys


ENDLESS = """
-- server.sra --
global type server from application
end type
event open (string commandline)
   n_work background
   sharedobjectregister("n_work", "background")
   sharedobjectget("background", background)
   background.post run("background", true)
end event
event connectionbegin
   if userid = "boss" then return connectwithadminprivilege
   return connectprivilege
end event
event connectionend
   messagebox("", userid + " has gone")
   if userid = "bad" then messagebox("", string(1 / len("")))
end event
event close
   messagebox("", "closed")
end event
-- n_work.sru --
global type n_work from nonvisualobject
end type
subroutine run (string who, boolean yielding)
   messagebox("", who + " runs")
   while true
      if yielding then yield()
   end while
end subroutine
function string forever ()
   run("web", false)
   return ""
end function
subroutine ask (string port)
   connection line
   n_work far
   line = create connection
   line.driver = "Winsock"
   line.application = port
   line.userid = "near"
   line.connecttoserver()
   line.createinstance(far)
   far.run("far", false)
end subroutine
"""


def endless_scripts():
    """They keep neither an administrator from sending their clients away nor the server from ending in order."""
    Path("endless.kxs").write_text(ENDLESS)
    with Server(kx, "endless.kxs") as server:
        clients, numbers = {}, {}
        for user, yielding in ("ann", False), ("bob", True), ("eve", False):
            client = clients[user] = Peer(server.port)
            numbers[user] = client.login(user)[0]
            work = client.create("n_work")
            client.send(INVOKE, text(QUEUE) + struct.pack(">I", work) + text("run") + text("") + b"\0\2"
                        + string(user) + (b"\x07\1" if yielding else b"\x07\0"))
            server.await_lines(user + " runs")
        clients["eve"].socket.close()
        page = Peer(server.port)
        page.send(127, text("n_work") + text("forever") + bytes(8))
        server.await_lines("web runs")
        boss = Peer(server.port)
        numbers["web"] = boss.login("boss")[0] - 1
        name = f"Connection:{numbers['bob']}".encode("utf-16-be")
        endless = struct.pack(">I", len(name) // 2) + name             # a text without its end names nobody
        refused(lambda: boss.ask(STOP_CONNECT, text(QUEUE) + endless), "E21")
        too_large = text(f"Connection:{numbers['bob'] + 2**32}")
        refused(lambda: boss.ask(STOP_CONNECT, text(QUEUE) + too_large), "E21")
        for who in "ann", "web":
            boss.ask(STOP_CONNECT, text(QUEUE) + text(f"Connection:{numbers[who]}") + b"\0")
        server.await_lines("ann has gone", "eve has gone")             # who has left without a word
        while page.socket.recv(1000):                                  # its script has been stopped
            pass
        boss.disconnect()
    # Nobody else would hear that the shared object's work was broken off.
    assert server.status == 1 and any(line.startswith("n_work.run took too long") for line in server.log), server.log
    assert sorted(server.lines[5:8]) == ["ann has gone", "eve has gone", "has gone"], server.lines
    assert sorted(server.lines[8:10]) == ["bob has gone", "boss has gone"], server.lines
    assert server.lines[10:] == ["closed"], server.lines


HANGS = """
-- shop.sra --
global type shop from application
end type
event close
   messagebox("", "closed")
end event
-- n_work.sru --
global type n_work from nonvisualobject
end type
function long run ()
   long rows
   sqlca.dbms = "sqlite"
   sqlca.database = ":memory:"
   connect;
   messagebox("", "runs")
   select count(*) into :rows from (with recursive n(i) as (select 1 union all select i + 1 from n) select i from n);
   return rows
end function
"""


def a_call_that_hangs_in_a_database():
    """Nothing can halt it, and the server ends all the same."""
    Path("hangs.kxs").write_text(HANGS)
    with Server(kx, "hangs.kxs") as server:
        client = Peer(server.port)
        client.login("ann")
        work = client.create("n_work")
        client.send(INVOKE, text(QUEUE) + struct.pack(">I", work) + text("run") + text("") + b"\0\0")
        server.await_lines("runs")
    assert server.status == 1 and server.lines == ["runs", "closed"], server.lines
    assert server.log[-1] == "A call hangs. It will end with the process.", server.log


ENDS = """
-- shop.sra --
global type shop from application
end type
event open
   sharedobjectregister("n_desk", "desk")
end event
event connectionbegin
   if userid = "eve" then return noconnectprivilege
   if userid = "late" then
      messagebox("", "late begins")
      while not fileexists("asked")
      end while
   end if
   return connectprivilege
end event
event connectionend
   n_desk desk
   sharedobjectget("desk", desk)
   if desk.size(userid) = len(userid) then messagebox("", userid + " has gone")
end event
-- n_desk.sru --
global type n_desk from nonvisualobject
end type
function long size (string given)
   return len(given)
end function
function string stop ()
   halt
end function
// Needs a session within the server, also while that ends.
function string ask (string name)
   connection line
   n_desk part
   line = create connection
   line.driver = "Inproc"
   line.userid = "inside"
   line.connecttoserver()
   line.createinstance(part)
   messagebox("", "asks")
   while not fileexists(name)
      part.size(name)
   end while
   line.disconnectserver()
   return "done"
end function
"""


def every_end_has_its_event():
    """Also that of a client whose function has halted its session, of a page that asks for nothing there is, and of who logs in
    while the server ends."""
    Path("ends.kxs").write_text(ENDS)
    with Server(kx, "ends.kxs", "MaxMessage=100000") as server:
        ann, bob = Peer(server.port), Peer(server.port)
        ann.login("ann")
        desk = ann.create("n_desk")
        refused(lambda: ann.call(desk, "size", string("x" * 100000)), "100000", "MaxMessage")
        assert ann.call(desk, "size", string("still there")) == 11
        refused(lambda: ann.call(desk, "stop"))
        server.await_lines("ann has gone")
        page = Peer(server.port)
        page.send(127, text("n_desk") + text("nothing") + bytes(8))
        server.await_lines("has gone")                                  # who has no name
        assert Peer(server.port).login("eve")[1] == 0
        bob.login("bob")
        body = struct.pack(">I", bob.create("n_desk")) + text("ask") + text("") + b"\0\1" + string("asked")
        bob.send(INVOKE, text(QUEUE) + body)
        late = Peer(server.port)
        late.send(CREATE_SESSION, b"".join(map(text, (QUEUE, "", "", "late", "", ""))) + struct.pack(">I", 1))
        server.await_lines("asks", "late begins")
        server.ask_to_end()
        time.sleep(0.5)
        Path("asked").touch()
        assert bob.receive()[3].value() == "done"
    assert server.status == 0 and {"inside has gone", "late has gone"} <= set(server.lines), server.lines
    assert [line.split()[0] for line in server.log] == ["ann,", "eve,"], server.log


LEFT = """
-- shop.sra --
global type shop from application
end type
event connectionend
   messagebox("", userid + " has gone")
end event
-- n_till.sru --
global type n_till from nonvisualobject
   transaction db
end type
event constructor
   db = create transaction
   db.dbms = "sqlite"
   db.database = "till.db"
   connect using db;
end event
event destructor
   commit using db;
end event
function long sell (string what)
   insert into sold values (:what) using db;
   if what = "cid" then halt
   return db.sqlcode
end function
function string page ()
   long none = sell("web")
   return string(1 / none)
end function
subroutine wait_long ()
   messagebox("", "waits")
   sleep(1000)
end subroutine
subroutine never ()
   messagebox("", "never")
end subroutine
"""


def what_clients_leave():
    """Only one that leaves in order leaves it to the last scripts to commit. What it has posted doesn't hold up the end."""
    Path("left.kxs").write_text(LEFT)
    with contextlib.closing(sqlite3.connect("till.db")) as db: db.execute("create table sold (what text)")
    with Server(kx, "left.kxs") as server:
        gateway = Peer(server.port)
        gateway.send(127, text("n_till") + text("page") + bytes(8))
        while gateway.socket.recv(4096): pass
        for user in "ann", "bob", "cid", "eve":
            client = Peer(server.port)
            client.login(user)
            till = client.create("n_till")
            try: assert client.call(till, "sell", string(user)) == 0 and user != "cid"
            except Refused: assert user == "cid"                           # the function has halted his session
            if user == "ann": client.socket.close()
            elif user == "bob": client.disconnect()
            if user != "eve": server.await_lines(user + " has gone")
        for function in "wait_long", "never":
            client.send(INVOKE_ASYNC, text(QUEUE) + struct.pack(">I", till) + text(function) + text("") + b"\0\0")
        server.await_lines("waits")
    assert server.status == 1 and server.lines[-1] == "eve has gone", server.lines
    assert [line.split()[0] for line in server.log] == ["Divide", "n_till.wait_long", "n_till.never"], server.log
    with contextlib.closing(sqlite3.connect("till.db")) as db: assert db.execute("select * from sold").fetchall() == [("bob",)]


def another_server_does_not_answer():
    """Who waits for it ends in order all the same."""
    with Server(kx, "endless.kxs") as far:
        with Server(kx, "endless.kxs") as near:
            client = Peer(near.port)
            client.login("ann")
            work = client.create("n_work")
            client.send(INVOKE, text(QUEUE) + struct.pack(">I", work) + text("ask") + text("") + b"\0\1" + string(far.port))
            far.await_lines("far runs")
        assert near.lines[-2:] == ["ann has gone", "closed"], near.lines


WORKING = """
-- server.sra --
global type server from application
end type
event connectionend
   messagebox("", userid + " has gone")
end event
-- n_desk.sru --
global type n_desk from nonvisualobject
   long noted
end type
subroutine wait_for (string name)
   messagebox("", "waits for " + name)
   while not fileexists(name)
      yield()
   end while
   messagebox("", "has " + name)
end subroutine
function string tell (string name, n_listener who)
   wait_for(name)
   who.heard(this)
   return "has " + name
end function
function long note ()
   noted++
   return noted
end function
function string forever ()
   messagebox("", "for ever")
   while true
   end while
   return ""
end function
function decimal price (long pieces)
   return 1 / pieces
end function
-- n_listener.sru --
global type n_listener from nonvisualobject
end type
subroutine heard (n_desk desk)
   desk.note()
end subroutine
-- n_line.sru --
global type n_line from connection
end type
event error
   action = exceptionsubstitutereturnvalue
   returnvalue = 7
end event
-- client.sra --
global type client from application
end type
event open (string commandline)
   connection line
   n_desk desk
   line = create connection
   if left(commandline, 1) = "p" then line = create n_line
   line.driver = "Winsock"
   line.application = mid(commandline, 2)
   line.connecttoserver()
   line.createinstance(desk)
   try
      if left(commandline, 1) = "p" then messagebox("", string(desk.price(0)))
      if left(commandline, 1) = "w" then messagebox("", desk.tell("that", create n_listener))
   catch (runtimeerror e)
      messagebox("", string(line.errcode) + e.text)
   end try
end event
"""


def functions_end_before_their_session():
    """Also when they let other work in, and what they need of their client meanwhile still works."""
    write_library("working", WORKING)
    with Server(kx, "working.kxl", "server") as server:
        said = subprocess.check_output([kx, "run", "working.kxl", "client", "p" + server.port], text=True, timeout=300)
        assert said == "7\n", said                                     # of a function that answers decimals
        leaving = Peer(server.port)
        leaving.login("ann")
        desk = struct.pack(">I", leaving.create("n_desk"))
        leaving.send(INVOKE_ASYNC, text(QUEUE) + desk + text("wait_for") + text("") + b"\0\1" + string("this"))
        server.await_lines("waits for this")
        leaving.send(DISCONNECT, text(QUEUE))
        waiting = subprocess.Popen([kx, "run", "working.kxl", "client", "w" + server.port], stdout=subprocess.PIPE, text=True)
        halted, idle = Peer(server.port), Peer(server.port)
        for client in halted, idle:
            client.login("bob")
        number = idle.create("n_desk")
        called = halted.send(INVOKE, text(QUEUE) + struct.pack(">I", halted.create("n_desk")) + text("forever") + text("") + b"\0\0")
        server.await_lines("waits for that", "for ever")
        Path("this").touch()
        server.await_lines("has this", "ann has gone")

        server.ask_to_end()
        for _ in range(600):
            try:
                idle.call(number, "note")
                time.sleep(0.1)
            except (Refused, ConnectionError):                          # the server takes no more calls
                break
        Path("that").touch()
        assert waiting.communicate(timeout=300)[0] == "has that\n"
        flags, sequence, kind, answer = halted.receive()
        assert (sequence, kind) == (called, FAILED), (sequence, kind)
        answer.text()
        assert answer.take("h") == 55                                   # it may have done a part of its work
    assert server.status == 0 and server.lines.index("has this") < server.lines.index("ann has gone"), server.lines


HUB = """
-- hub.sra --
global type hub from application
end type
-- n_near.sru --
global type n_near from nonvisualobject
   boolean asked
   n_far stock
   long told, taken
end type
subroutine tell ()
   told++
end subroutine
subroutine take ()
   stock.take()
   taken++
end subroutine
event ask (string hub)
   connection c[2]
   n_far far[2]
   long i
   for i = 1 to 2
      c[i] = create connection
      c[i].driver = "Winsock"
      c[i].application = hub
      c[i].connecttoserver()
      c[i].createinstance(far[i])
   end for
   far[1].near = this
   far[1].tell()
   far[2].tell()
   asked = true
end event
-- n_gate.sru --
global type n_gate from nonvisualobject
   n_near last
end type
subroutine tell (n_near near)
   if isvalid(near) then last = near
   if isvalid(last) then last.tell()
end subroutine
subroutine count ()
end subroutine
-- n_far.sru --
global type n_far from nonvisualobject
   n_near near
   long left = 1000
end type
subroutine tell ()
   n_gate gate
   sharedobjectregister("n_gate", "gate")
   sharedobjectget("gate", gate)
   gate.tell(near)
end subroutine
subroutine take ()
   n_gate gate
   long before
   before = left
   sharedobjectget("gate", gate)
   gate.count()
   left = before - 1
end subroutine
subroutine have_taken (n_near by)
   by.take()
end subroutine
subroutine take_at_last (n_near by)
   by.post take()
   destroy by
end subroutine
-- client.sra --
global type client from application
end type
event open (string commandline)
   connection c[2]
   n_far far[2]
   n_near near, last
   long i
   for i = 1 to 2
      c[i] = create connection
      c[i].driver = "Winsock"
      c[i].application = commandline
      c[i].connecttoserver()
      c[i].createinstance(far[i])
   end for
   near = create n_near
   near.stock = far[1]
   far[1].near = near
   far[1].tell()
   for i = 1 to 200
      far[1].post tell()
      far[2].post tell()
      far[2].tell()
   end for
   while near.told < 601
      yield()
   end while
   for i = 1 to 200
      far[2].post have_taken(near)
      far[1].take()
   end for
   while near.taken < 200
      yield()
   end while
   last = create n_near
   last.stock = far[1]
   far[2].post take_at_last(last)
   while isvalid(last)
      far[1].tell()
   end while
   messagebox("", string(far[1].left))
   c[1].createinstance(near)
   near.post event ask(commandline)
   while not near.asked
      yield()
   end while
   messagebox("", "done")
end event
"""


def posts_reach_a_client_that_waits_elsewhere():
    """What a client has posted calls it back, while its other connection waits for the shared object that does so, but
    not in the midst of a server's own function. And so does what a server asks of others for a client that has gone on.
    What a server posts to an object that it then destroys doesn't wait until the client's script has ended."""
    write_library("hub", HUB)
    client_says("599\ndone\n", "hub.kxl", "hub")


LAST = """
-- shop.sra --
global type shop from application
end type
-- n_part.sru --
global type n_part from nonvisualobject
   n_shop owner
end type
subroutine save (long n)
   long price
   price = owner.near.price(n)
   owner.saved += price
end subroutine
-- n_shop.sru --
global type n_shop from nonvisualobject
   long saved
   n_near near, kept
end type
function n_part make ()
   n_part part
   part = create n_part
   part.owner = this
   return part
end function
function long ask (n_near near)
   near.hear()
   return saved
end function
subroutine forget ()
   setnull(kept)
end subroutine
// ---- The client
-- n_near.sru --
global type n_near from nonvisualobject
   n_shop far
   n_part part
   long heard
end type
function long price (long n)
   return n
end function
subroutine hear ()
   heard++
   if isvalid(part) then
      part.post save(1)
      part.post save(10)
      destroy part
   else
      far.forget()
   end if
end subroutine
event destructor
   if isvalid(part) then
      part.post save(100)
      destroy part
   end if
end event
-- client.sra --
global type client from application
end type
event open (string commandline)
   connection c
   n_shop far
   n_near near, last
   n_part part
   long i
   c = create connection
   c.driver = "Winsock"
   c.application = commandline
   c.connecttoserver()
   c.createinstance(far)
   near = create n_near
   near.far = far
   far.near = near
   for i = 1 to 100
      part = far.make()
      far.post ask(near)
      part.post save(1)
      destroy part
   end for
   messagebox("", string(far.saved))
   while near.heard < 100
      yield()
   end while
   last = create n_near
   last.part = far.make()
   far.kept = last
   setnull(last)
   near.part = far.make()
   messagebox("", string(far.ask(near)))
   messagebox("", string(far.ask(near)))
end event
"""


def objects_work_before_they_end():
    """Also if they are destroyed while their session calls the client back, or in that very call, and call it themselves."""
    write_library("last", LAST)
    client_says("100\n111\n211\n", "last.kxl", "shop")


def vanished_gateway():
    """Nobody waits for its pages any more, so their scripts end, too."""
    with Server(kx, "working.kxl", "server") as server:
        def is_session(thread):
            try: return (thread / "comm").read_text() == "session\n"
            except OSError: return False                                # it has just ended
        def sessions(): return sum(map(is_session, Path(f"/proc/{server.process.pid}/task").iterdir()))
        pages = [Peer(server.port) for _ in range(2)]
        pages[1].login("web")
        for page in pages:
            page.send(127, text("n_desk") + text("forever") + bytes(8))
        while server.lines.count("for ever") < 2:
            time.sleep(0.01)
        assert sessions() == 3
        for page in pages:
            page.socket.close()
        for _ in range(600):
            if not sessions(): break
            time.sleep(0.1)
        else: raise AssertionError(f"{sessions()} scripts still run")


def error_at_the_end():
    """The client hears of it, and then that the connection has ended all the same."""
    with Server(kx, "endless.kxs") as server:
        client = Peer(server.port)
        client.login("bad")
        left = client.send(DISCONNECT, text(QUEUE))
        answers = [client.receive() for _ in range(2)]
        assert [(sequence, kind) for _, sequence, kind, _ in answers] == [(left, FAILED), (left, DONE)], answers
        assert "Divide by zero" in answers[0][3].text()
        assert client.socket.recv(1) == b""


AT_THE_END = """
-- shop.sra --
global type shop from application
end type
event open
   sharedobjectregister("n_news", "news")
end event
event connectionend
   n_news news
   sharedobjectget("news", news)
   news.tell()
end event
-- n_news.sru --
global type n_news from nonvisualobject
   n_near listeners[]
end type
subroutine listen (n_near who)
   listeners[upperbound(listeners) + 1] = who
end subroutine
subroutine tell ()
   n_near there[]
   long i
   there = listeners
   listeners = {}
   for i = 1 to upperbound(there)
      try
         there[i].hear()
      catch (runtimeerror gone)
      end try
   end for
end subroutine
-- n_far.sru --
global type n_far from nonvisualobject
end type
subroutine listen (n_near who)
   n_news news
   sharedobjectget("news", news)
   news.listen(who)
end subroutine
-- n_near.sru --
global type n_near from nonvisualobject
   string address
   connection way[2]
   n_far far[2]
end type
subroutine hear ()
   long i
   for i = 1 to 2
      way[i] = create connection
      way[i].driver = "Winsock"
      way[i].application = address
      way[i].connecttoserver()
      way[i].createinstance(far[i])
   end for
   way[1].disconnectserver()
   way[1].connecttoserver()
   way[1].createinstance(far[1])
   messagebox("", "connected")
end subroutine
-- client.sra --
global type client from application
end type
global variables
   n_near near
end variables
event open (string commandline)
   near = create n_near
   near.address = commandline
   near.hear()
   near.far[1].listen(near)
   near.far[2].listen(near)
end event
"""


def a_client_ends_that_connects_meanwhile():
    """While one connection ends, the server of the other one calls, and that script connects once more. It also
    disconnects, and the server's last script asks the shared object that is just calling."""
    write_library("at_the_end", AT_THE_END)
    client_says("connected\nconnected\n", "at_the_end.kxl", "shop")


def kept_connections():
    """A client that ends without disconnecting does end, and so do its threads."""
    with Server(kx, "shop.kxl", "shop") as server:
        assert subprocess.check_output([kx, "run", "shop.kxl", "keeper", server.port], text=True, timeout=300) == "00\n"


def wrong_settings():
    """A limit that is misspelt mustn't leave the server without one."""
    for wrong in "MaxConection=5", "MaxConnections=many", "MaxConnections 5":
        run = subprocess.run([kx, "serve", "0", "values.kxl", "server", wrong], capture_output=True, text=True, timeout=300)
        assert run.returncode and wrong in run.stderr, (run.stdout, run.stderr)


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    subprocess.run([kx, "compile", "-o", "values.kxl", here / "values.kxs"], check=True)
    every_kind_of_value()
    subprocess.run([kx, "compile", "-o", "alike.kxl", here / "alike.kxs"], check=True)
    alike()
    the_example()
    types_of_an_objects_own_file()
    hostile_clients()
    web_gateway()
    administrators()
    strangers()
    closed_output()
    leaving()
    endless_scripts()
    a_call_that_hangs_in_a_database()
    every_end_has_its_event()
    what_clients_leave()
    another_server_does_not_answer()
    functions_end_before_their_session()
    posts_reach_a_client_that_waits_elsewhere()
    objects_work_before_they_end()
    vanished_gateway()
    error_at_the_end()
    a_client_ends_that_connects_meanwhile()
    kept_connections()
    wrong_settings()
