#!/usr/bin/env python3
"""Finds components that lose work, or keep what nobody has voted for.

    votes.py KX [SEED [COUNT [HOW]]]     tries COUNT programs (10), made from the numbers SEED, SEED + 1 and so on

HOW: "killed" kills a client in the midst of its work, "ended" tells the host to end, "crowded" has clients make more objects
than they can keep.

In a program several clients call components with and without transactions, pooled and not, which post, vote, fail, and call
each other and back. A model knows what each client hears, and what must be in the databases when all have ended: what was
done is there once and whole, what was undone isn't. When a call ends otherwise, since its client or the host does, only a
part of it must never be there, and nothing at all if the client hears that it has failed. The first failing program is
printed with the fewest steps that still fail. The status is 0 if none did.

Steps: `n` makes an object, `m` a thousand, `g` calls one that may have had to go for them, `b` and `t` begin and end a client's
transaction. Components insert (i), vote (v), post (p), call (c), make another component and call it (n), commit (s), roll
back (r), ask for roles (q), fail (x), throw an exception of their own (e), and catch what fails within (k).
"""
import collections, copy, itertools, os, random, re, shutil, sqlite3, subprocess, sys, tempfile, time
from pathlib import Path

HERE = Path(__file__).resolve().parent
COMPONENTS = {"plain": (False, False), "pooled": (False, True), "all": (True, False), "allpoo": (True, True)}  # transactional, pooled
HASH = "$6$salt$SHwCyEKlAiXW956/wYdMChPHWiJ90jqMsFJ.j39tpHbE8.8m44lxJYeF8u.8icflUcm4aRzrvyTUzq7M9UI0X."  # of "word"


class Step:
    def __init__(self, kind, id, word="", inner=()):
        self.kind, self.id, self.word, self.inner = kind, id, str(word), inner

    def text(self):
        inner = self.inner if isinstance(self.inner, str) else "".join(step.text() for step in self.inner)
        return f"{self.kind}{self.id:6}{self.word:6}{len(inner):06}{inner}"

    def __str__(self):
        inner = self.inner if isinstance(self.inner, str) else " ".join(map(str, self.inner))
        return f"{self.kind}{self.id}" + f":{self.word}" * bool(self.word) + f"({inner})" * bool(inner)


class Undefined(Exception): """Nobody can rely on what comes of this, so no program has it."""
class Failed(Exception): """`error`, `refuse` for an exception of the application's own, or `undone` for a transaction."""


class Thing:
    """The object that a client has at one of his places."""
    def __init__(self, component):
        self.transactional, self.pooled = COMPONENTS[component]
        self.depth, self.vote, self.posts, self.open = 0, None, [], []
        self.kept = None   # a transaction that it keeps open for the next call
        self.held = None   # one that another object keeps open, or this one


class Transaction:
    def __init__(self): self.members, self.vetoes, self.bad = [], {}, False
    def is_spoiled(self): return self.bad or any(self.vetoes.values())


class Model:
    """What the steps of one client come to."""
    def __init__(self):
        self.things, self.current, self.depth = {}, None, 0
        self.parts = []    # the rows that were committed together, and whether that was the end of the client's own step
        self.gone = set()  # the places whose objects may have had to go, until a step `g`

    def at(self, place):
        if place in self.gone: raise Undefined
        return self.things[place]

    def commit(self, *things, is_own=False):
        rows = {row for thing in things for row in thing.open}
        if rows: self.parts.append((rows, is_own))
        self.forget(*things)

    def forget(self, *things):
        for thing in things: thing.open = []

    def work(self, thing, steps, within):
        for step in steps:
            if step.kind == "i": thing.open.append(step.id)
            elif step.kind == "p": thing.posts.append(step)
            elif step.kind == "c": self.call(self.at(step.word), step, within)
            elif step.kind == "n": self.call(Thing(step.word), step, within)
            elif step.kind == "x": raise Failed("error")
            elif step.kind == "e": raise Failed("refuse")
            elif step.kind == "v":
                thing.vote = step.word
                if within:
                    within.vetoes[thing] = step.word == "later"
                    within.bad |= step.word == "abort"
            elif step.kind in "sr":
                if within: raise Undefined
                self.commit(thing) if step.kind == "s" else self.forget(thing)
            elif step.kind == "k":
                try: self.work(thing, step.inner, within)
                except Failed as e:
                    if str(e) == "undone": raise

    def call(self, thing, step, within):
        own = None
        self.depth += 1
        if thing.depth == 0:
            if not thing.kept: thing.vote = None  # a vote to keep a transaction open counts until the next one
            if not within and thing.transactional: within, thing.kept = thing.kept or Transaction(), None; own = within
        if thing.kept or thing.held and thing.held is not within: raise Undefined
        if within and thing not in within.members:
            if thing.open: raise Undefined
            within.members.append(thing)
        thing.depth += 1
        failure = None
        try: self.work(thing, step.inner, within)
        except Failed as e: failure = str(e)
        if thing.depth == 1:
            if failure in ("error", "undone"): thing.posts = []
            while thing.posts:
                try: self.work(thing, thing.posts.pop(0).inner, within)
                except Failed as e:
                    failure = "undone" if str(e) == "undone" else "error"
                    thing.posts = []
        thing.depth -= 1
        if within and failure in ("error", "undone"): within.bad = True
        if thing.depth == 0: failure = self.end(thing, failure, within, own) or failure
        self.depth -= 1
        if failure: raise Failed(failure)

    def end(self, thing, failure, within, own):
        is_broken = failure in ("error", "undone")
        if not within:
            if thing.vote == "done" and not is_broken: self.commit(thing, is_own=self.depth == 1)
            elif thing.vote in ("done", "abort") or is_broken and thing.pooled or failure == "undone": self.forget(thing)
        elif own and thing.vote == "later" and not own.bad:
            thing.kept = own
            for member in own.members: member.held = own
        elif own:
            for member in own.members: member.held = None
            own.vetoes.pop(thing, None)
            if not own.is_spoiled(): self.commit(*own.members, is_own=self.depth == 1)
            else:
                self.forget(*own.members)
                if not failure and thing.vote != "abort": return "undone"

    def do(self, step):
        """What the client hears."""
        if step.kind in "bt" and bool(self.current) != (step.kind == "t"): raise Undefined
        if step.kind == "n": self.things[step.word] = Thing(step.inner)
        elif step.kind == "m": self.gone = set(self.things)
        elif step.kind == "b": self.current = Transaction()
        elif step.kind == "t":
            current, self.current = self.current, None
            if step.word == "commit" and current.is_spoiled(): self.forget(*current.members); return "-1" if current.bad else "-4"
            self.commit(*current.members, is_own=True) if step.word == "commit" else self.forget(*current.members)
        else:
            if step.kind == "g": self.gone.discard(step.word)
            try: self.call(self.at(step.word), step, self.current)
            except Failed as e: return str(e)
            return "done"
        return "true" if step.kind == "b" else "0"


class Program:
    def __init__(self, seed, how):
        self.random, self.is_crowded = random.Random(seed), how == "crowded"
        r = self.random
        self.marks = r.choice(["-", "CADP", "CAdP", "CADp", "".join(c for c in "CADP" if r.random() < 0.5) or "-"])
        self.clients = [self.steps_of(client) for client in range(1, r.randint(2, 4))]

    def steps_of(self, client):
        self.client, self.count, model = client, 0, Model()
        places = enumerate(self.random.sample(sorted(COMPONENTS), 4), 1)
        steps = [Step("n", self.id(), place, component) for place, component in places]
        for step in steps: model.do(step)
        for _ in range(self.random.randint(3, 150)):
            model.parts = []  # they would take longest to copy
            trial, unit = copy.deepcopy(model), self.unit()
            try: any(trial.do(step) is None for step in unit)
            except Undefined: continue
            model = trial
            steps += unit
        return steps

    def id(self):
        self.count += 1
        return f"{self.client}{self.count:05}"

    def unit(self):
        r, call = self.random, lambda: Step("c", self.id(), self.random.randint(1, 4), self.steps(0))
        crowd = []
        if self.is_crowded and r.random() < 0.1: crowd = [Step("m", self.id()), *(Step("g", self.id(), place) for place in range(1, 5))]
        if r.random() < 0.75: return crowd + [call()]
        begin, first, *others = [Step("b", self.id()), *(call() for _ in range(r.randint(1, 4)))]
        return [begin, first, *crowd, *others, Step("t", self.id(), r.choice(["commit"] * 3 + ["undo"]))]

    def steps(self, depth):
        return [self.step(depth) for _ in range(self.random.randint(1, 3 if depth else 4))]

    def step(self, depth):
        r = self.random
        kind = r.choices("ipcnkxevqsr", [40, 16, 10, 3, 5, 1.5, 1, 18, 3, 2, 1])[0]
        if depth > 2 and kind in "pcnk": kind = "i"
        words = {"v": ["done"] * 3 + ["abort", "keep", "later"], "x": ["", "null"], "c": [1, 2, 3, 4], "n": sorted(COMPONENTS)}
        return Step(kind, self.id(), r.choice(words.get(kind, [""])), self.steps(depth + 1) if kind in "pcnk" else ())


def without(steps):
    """The same with one step less, at any depth."""
    for i, step in enumerate(steps):
        before, after = steps[:i], steps[i + 1:]
        if step.kind == "b":
            end = next((k for k, s in enumerate(after) if s.kind == "t"), len(after))
            yield before + after[:end] + after[end + 1:]
        elif step.kind != "t": yield before + after
        if step.inner and not isinstance(step.inner, str):
            for inner in without(list(step.inner)): yield before + [Step(step.kind, step.id, step.word, inner)] + after


def shorter(clients):
    for i, steps in enumerate(clients):
        if len(clients) > 1: yield clients[:i] + clients[i + 1:]
        pieces = (steps[:at] + steps[at + size:] for size in (64, 16, 4) for at in range(0, len(steps), size))
        for less in itertools.chain(pieces, without(steps)): yield clients[:i] + [less] + clients[i + 1:]


class Trial:
    def __init__(self, kx, folder, how):
        self.kx, self.folder, self.how = kx, folder, how
        subprocess.run([kx, "compile", "-o", "votes.kxl", HERE / "votes.kxs"], cwd=folder, check=True)
        (folder / "users").write_text(f"ann:{HASH}:clerk\n")

    def wrong(self, program):
        """What differs from the model."""
        shutil.rmtree(self.folder / "databases", ignore_errors=True)
        (self.folder / "databases").mkdir()
        for component, (transactional, pooled) in COMPONENTS.items():
            version = self.folder / f"Repository/Component/shop/{component}"
            (version / "C1").mkdir(parents=True, exist_ok=True)
            shutil.copy(self.folder / "votes.kxl", version / "C1")
            settings = {"appname": "votes", "class": "n_pooled" if pooled else "n_plain", "librarylist": "$votes.kxl", "cookie": 1,
                        "transaction": str(transactional).lower()}
            lines = [f"com.heltrix.tamrix.component.kx.{name}={value}\n" for name, value in settings.items()]
            version.with_suffix(".props").write_text("".join(lines) + f"votes.marks={program.marks}\n")
        expected = []
        for client, steps in enumerate(program.clients):
            model = Model()
            expected.append([(step, model.do(step), len(model.parts)) for step in steps] + [model.parts])
            text = "".join(Step("w", step.id, heard).text() + step.text() for step, heard, _ in expected[-1][:-1])
            (self.folder / f"steps{client}").write_text(text)
        status = self.run(program)
        said, rows = (self.folder / "said").read_text(), self.rows()
        there = {id for id, _ in rows}
        wrong = [f"the host's status is {status}"] * bool(status) + re.findall("WRONG.*", said)
        wrong += [f"{id} is there {n} times" for (id, _), n in rows.items() if n > 1]
        halves = collections.Counter(id for id, _ in rows if len(id) > 6)
        wrong += [f"a half of {id}" for id, n in halves.items() if n != 2]
        heard = dict(re.findall(r"^heard (\S+) (.*)", said, re.M))
        for steps in expected:
            parts, may, before = steps.pop(), [], 0
            has = {id for id in there if len(id) == 6 and id[0] == steps[0][0].id[0]}
            for step, wanted, count in steps:
                came = heard.get(step.id, "nothing")
                if came != wanted:  # the client has ended then
                    if self.how in ("", "crowded"): wrong.append(f"{step} heard {came}, not {wanted}")
                    is_unknown = came in ("nothing", "corbacommfailure", "-5", "-6")
                    may = [rows for rows, is_own in parts[before:count] if is_unknown or not is_own]
                    parts = parts[:before]
                    break
                before = count
            wrong += [f"a part of {sorted(rows)}" for rows in may if rows & has and rows - has]
            must = set().union(*(rows for rows, _ in parts))
            if must - has: wrong.append(f"lost: {sorted(must - has)}")
            if has - must - set().union(*may): wrong.append(f"not undone: {sorted(has - must)}")
        return wrong

    def run(self, program):
        """The host's status."""
        def begin(*words): return subprocess.Popen([self.kx, *words], cwd=self.folder, stdout=out, stderr=errors)
        with open(self.folder / "said", "w+") as out, open(self.folder / "errors", "w") as errors:
            host = begin("host", "127.0.0.1:0", ".")
            clients = []
            try:
                while not (address := re.search(r"listening on (\S+)\n", (self.folder / "said").read_text())):
                    if host.poll() is not None: return host.returncode
                    time.sleep(0.01)
                clients = [begin("run", "votes.kxl", "client", address[1], f"steps{i}") for i in range(len(program.clients))]
                if self.how in ("ended", "killed"):
                    size = program.random.randint(500, 60000)  # of what they have said by then
                    while os.path.getsize(self.folder / "said") < size and any(client.poll() is None for client in clients): time.sleep(0.002)
                    host.terminate() if self.how == "ended" else program.random.choice(clients).kill()
                for client in clients: client.wait()
                host.terminate()
                return host.wait()
            finally:
                for process in host, *clients:
                    if process.poll() is None: process.kill()

    def rows(self):
        found = collections.Counter()
        for file in (self.folder / "databases").glob("*/work"):
            connection = sqlite3.connect(file)
            if connection.execute("select count(*) from sqlite_master").fetchone()[0]: found.update(connection.execute("select id, part from work"))
            connection.close()
        return found


def main():
    first, count = (int(word) for word in (sys.argv[2:4] + ["1", "10"][len(sys.argv[2:4]):]))
    os.environ |= {"LC_ALL": "C.UTF-8", "KX_SETTINGS": "/dev/null"}
    with tempfile.TemporaryDirectory() as folder:
        trial = Trial(Path(sys.argv[1]).resolve(), Path(folder), sys.argv[4] if len(sys.argv) > 4 else "")
        for seed in range(first, first + count):
            program = Program(seed, trial.how)
            if not (wrong := trial.wrong(program)): continue
            print(f"seed {seed} fails: {wrong[0]}", flush=True)  # what follows takes minutes
            at = 0
            while less := next(itertools.islice(shorter(program.clients), at, None), None):
                before, program.clients = program.clients, less
                try: found = trial.wrong(program)
                except (Undefined, LookupError): found = []
                if found: wrong = found
                else: program.clients = before; at += 1
            sys.exit("\n".join([f"marks {program.marks}:", *(" ".join(map(str, steps)) for steps in program.clients), *wrong]))


if __name__ == "__main__": main()
