#!/usr/bin/env python3
"""bookings.py KX [serve|host|web [sqlite|postgres [SECONDS [SEED]]]]: clients book while servers end, are killed, replaced and
stopped for a moment, clients vanish and the database drops its connections. Afterwards each booking is stored once, with the
number that its client was told, nobody has waited for ever, and each server has ended within its limits. PostgreSQL needs
tests/servers.sh."""
import os, random, re, shutil, signal, socket, sqlite3, struct, subprocess, sys, tempfile, threading, time
from pathlib import Path

sys.dont_write_bytecode = True
from peer import Peer, text

kx, here = Path(sys.argv[1]).resolve(), Path(__file__).resolve().parent
PLACES = 3


class Storm:
    def __init__(self, kind, database, seconds, seed):
        self.kind, self.database, self.chance = kind, database, random.Random(seed)
        self.problems, self.told, self.started, self.over = [], {}, [], threading.Event()
        with socket.create_server(("127.0.0.1", 0)) as free: self.port = free.getsockname()[1]
        dbms = "sqlite\n" if database == "sqlite" else f"odbc\ndbparm=\"connectstring='{os.environ['KX_TEST_POSTGRES']}'\"\n"
        Path("shop.ini").write_text(f"[shop]\nkind={kind}\nport={self.port}\ndbms={dbms}")
        self.sql("drop table if exists bookings", "drop table if exists places", "drop table if exists numbers",
                 "create table bookings (id varchar(50) primary key, place integer, number integer)",
                 "create table places (place integer primary key, free integer, ended integer)",
                 "create table numbers (last integer)", "insert into numbers values (0)",
                 *[f"insert into places values ({place + 1}, 0, 0)" for place in range(PLACES)])
        subprocess.run([kx, "compile", "-o", "first.kxl", here / "bookings.kxs"], check=True)
        if kind == "host":
            hashed = subprocess.check_output(["openssl", "passwd", "-5", "word"], text=True)
            Path("users").write_text("".join(f"{user}:{hashed}" for user in ("ann", "bob")))
            for version in 1, 2:
                Path(f"Repository/Component/shop/n_desk/C{version}").mkdir(parents=True)
                shutil.copy("first.kxl", f"Repository/Component/shop/n_desk/C{version}/shop.kxl")
        self.transaction = self.chance.choice(["true", "false"])
        self.replace()
        try: self.run(seconds)
        finally:
            self.over.set()
            for process in self.started:
                if process.poll() is None: process.kill()
        self.check()

    def sql(self, *statements):
        if self.database == "sqlite":
            db = sqlite3.connect("shop.db", timeout=60)
            for statement in statements: rows = db.execute(statement).fetchall()
            db.commit()
            db.close()
            return rows
        port = re.search(r"Port=(\d+)", os.environ["KX_TEST_POSTGRES"])[1]
        run = subprocess.run(["psql", "-h", "127.0.0.1", "-p", port, "-U", "kx", "-d", "postgres", "-qAt", "-F|"], check=True,
                             input=";".join(statements) + ";", capture_output=True, text=True, env={**os.environ, "PGPASSWORD": "secret"})
        return [tuple(int(cell) if re.fullmatch(r"-?\d+", cell) else cell for cell in line.split("|")) for line in run.stdout.splitlines()]

    def replace(self):
        """Another version takes the place of the application, while it is in use."""
        if self.kind != "host":
            shutil.copy("first.kxl", "next.kxl")
            return os.replace("next.kxl", "shop.kxl")
        settings = "appname=shop", "class=n_desk", "librarylist=$shop.kxl", f"cookie={self.chance.choice([1, 2])}", f"transaction={self.transaction}"
        Path("next").write_text("".join(f"com.heltrix.tamrix.component.kx.{line}\n" for line in settings))
        os.replace("next", "Repository/Component/shop/n_desk.props")

    # ---- The server

    def start_server(self):
        words = ["host", f"127.0.0.1:{self.port}", "."] if self.kind == "host" else ["serve", str(self.port), "shop.kxl", "shop"]
        with open("log", "w") as log: self.server = subprocess.Popen([kx, *words], stdout=log, stderr=subprocess.STDOUT)
        self.started.append(self.server)
        while "listening on" not in Path("log").read_text():
            if self.server.poll() is not None:
                if "in use" in Path("log").read_text():                        # by a connection of somebody else
                    time.sleep(0.5)
                    return self.start_server()
                raise AssertionError(f"the server doesn't start: {Path('log').read_text()}")
            time.sleep(0.02)

    def end_server(self, by):
        self.server.send_signal(by)
        try: status = self.server.wait(300)
        except subprocess.TimeoutExpired: raise AssertionError("the server doesn't end")
        log = Path("log").read_text()
        took_too_long = "was halted" in log or "was still waiting" in log       # on a loaded machine
        if by == signal.SIGTERM and status and not took_too_long: self.problems.append(f"status {status}: {log[-1000:]}")

    def disturb(self):
        what = self.chance.choice(["end", "end", "kill", "replace", "stranger", "drop", "stop"])
        if what == "replace": self.replace()
        if what in ("end", "kill") or (what == "replace" and self.kind != "host"):
            self.end_server(signal.SIGKILL if what == "kill" else signal.SIGTERM)
            self.start_server()
        if what == "stranger" and self.kind != "host":
            peer = Peer(self.port)
            if peer.login("eve")[1] or "eve" not in Path("log").read_text(): self.problems.append("eve's refusal isn't in the log")
        if what == "drop" and self.database != "sqlite":
            self.sql("select count(pg_terminate_backend(pid)) from pg_stat_activity where pid <> pg_backend_pid() and backend_type = 'client backend'")
        if what == "stop":
            self.server.send_signal(signal.SIGSTOP)
            time.sleep(0.3)
            self.server.send_signal(signal.SIGCONT)

    # ---- Its clients

    def begin_client(self, number):
        out = Path(f"client{number}")
        count, what, user = self.chance.randrange(1, 20), self.chance.choice(["leave", "leave", "hold"]), self.chance.choice(["ann", "bob"])
        with out.open("w") as file:
            client = subprocess.Popen([kx, "run", "first.kxl", "client", user, f"c{number}", str(count), what], stdout=file, stderr=subprocess.STDOUT)
        self.started.append(client)
        return client, out, count, time.time() + (self.chance.random() * 10 if self.chance.random() < 0.25 else 1000)

    def is_at_work(self, client, out, count, dies):
        """Also ends those that are to vanish."""
        has_ended = client.poll() is not None                                # before its output is read, which is whole then
        said = out.read_text()
        if "held" in said or time.time() > dies: client.kill()
        if not has_ended: return True
        booked = re.findall(r"^\[(c\d+-\d+)\] (\d+)$", said, re.M)
        self.told.update((id, int(number)) for id, number in booked)
        if client.returncode > 0 or (client.returncode == 0 and len(booked) != count): self.problems.append(f"{out}: {said[-500:]}")
        return False

    def ask(self, function, id):
        page = Peer(self.port)
        page.socket.settimeout(300)
        page.send(127, text("n_desk") + text(function) + struct.pack(">I", 2) + text("id") + text(id) + text("place") + text("1") + bytes(4))
        answer = page.read(struct.unpack(">I", page.read(4))[0])
        return answer[18] == 0xF0, answer[23:-2].decode("utf-16-be")

    def browse(self, number):
        chance, count = random.Random(number), 0
        while not self.over.is_set():
            count += 1
            done = False
            while not done:
                try:
                    done, answer = self.ask(chance.choice(["book", "book", "book", "book_slowly"]), f"w{number}-{count}")
                    if done: self.told[f"w{number}-{count}"] = int(answer)
                    if chance.random() < 0.03: self.ask(chance.choice(["nothing", "stop"]), "")
                except OSError: time.sleep(0.1)                         # there is no server just now

    def run(self, seconds):
        self.start_server()
        pages = [threading.Thread(target=self.browse, args=(number,), daemon=True) for number in range(6 * (self.kind == "web"))]
        for page in pages: page.start()
        clients, begun, stop, next_time = [], 0, time.time() + seconds, time.time() + 1
        while time.time() < stop or clients:
            if time.time() < stop and self.kind != "web" and len(clients) < 8:
                begun += 1
                clients.append(self.begin_client(begun))
            clients = [client for client in clients if self.is_at_work(*client)]
            if next_time < time.time() < stop:
                self.disturb()
                next_time = time.time() + self.chance.random() * 5
            time.sleep(0.1)
        self.over.set()
        for page in pages: page.join(300)
        if any(page.is_alive() for page in pages): self.problems.append("a page waits for ever")
        self.end_server(signal.SIGTERM)

    def check(self):
        stored = {id: (place, number) for id, place, number in self.sql("select id, place, number from bookings")}
        wrong = [(id, number, stored.get(id)) for id, number in self.told.items() if id not in stored or stored[id][1] != number]
        numbers = {number for _, number in stored.values()}
        booked = {place: sum(p == place for p, _ in stored.values()) for place in range(1, PLACES + 1)}
        free = dict(self.sql("select place, free from places"))
        print(f"{self.kind}, {self.database}: {len(self.told)} of {len(stored)} bookings told, {len(self.started)} processes", flush=True)
        assert not self.problems, self.problems[:5]
        assert not wrong, f"told, but not stored so: {wrong[:5]}"
        assert len(numbers) == len(stored), "a number was given twice"
        assert free == {place: -count for place, count in booked.items()}, (free, booked)


for name in "DISPLAY", "WAYLAND_DISPLAY": os.environ.pop(name, None)
given = sys.argv[2:]
for kind in given[:1] or ["serve", "host", "web"]:
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        Storm(kind, *(given[1:2] or ["sqlite"]), int((given[2:3] or [8])[0]), int((given[3:4] or [1])[0]))
        os.chdir("/")
