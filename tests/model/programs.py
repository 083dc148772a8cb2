#!/usr/bin/env python3
"""Random valid programs beside a model of the language that shares nothing with the machine.

Usage: tests/model/programs.py [--machine-code] KX [PROGRAMS [FIRST_SEED]]
                                                 KX: a build's program `kx`, best one with sanitizers

The programs' functions and methods call each other with values, references and read-only arguments that are often the
same variable, or a part of what another function replaces meanwhile. There are objects whose destructors write down when
they end, structures, arrays, any variables and exceptions. The model runs each program, too, and knows every line of its
output. One that differs is kept as model-SEED.kxs."""
import random, re, subprocess, sys, tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

FIELDS = {"number": "long", "text": "string", "follower": "n_node", "nodes": "n_node[]", "list": "long[]",
          "names": "string[]", "rec": "s_rec", "whatever": "any"}
REC = {"a": "long", "t": "string", "o": "n_node"}
GLOBALS = {"g_n": "long", "g_s": "string", "g_o": "n_node", "g_p": "n_node", "g_nodes": "n_node[]", "g_list": "long[]",
           "g_names": "string[]", "g_rec": "s_rec", "g_any": "any", "g_recs": "s_rec[]"}
KINDS = ["long", "string", "n_node", "long[]", "string[]", "n_node[]", "s_rec", "any", "s_rec[]"]
SHOW = {"long": "string", "string": "", "n_node": "f_show", "long[]": "f_longs", "string[]": "f_texts", "n_node[]": "f_nodes"}
NULL_OBJECT, BOUNDARY, OWN = 2, 3, -1


class Failure(Exception):
    """A runtime error by its number, or an exception of the program's own."""


class Unclear(Exception):
    """The language doesn't say what such a program does, or it runs too long."""


class Object:
    def __init__(self, number):
        self.holders, self.live = 0, True
        self.fields = Fields({name: first(kind) for name, kind in FIELDS.items()} | {"number": number})
        self.fields.owner = self


class Fields(dict):
    pass


class Place:
    """A variable, or what steps lead to from there: items, and members of structures. Each use goes that way anew."""

    def __init__(self, container, key, steps=(), owner=None, given=0):
        self.container, self.key, self.steps, self.owner = container, key, steps, owner
        self.given = given     # so many steps lead to what was given to a parameter by reference, where items can be missing

    def step(self, *step): return Place(self.container, self.key, (*self.steps, step), self.owner, self.given)

    def find(self, grows=False):
        """What holds the place, its key there, and for an item that its array gets only now what the item is."""
        if self.container is None or self.owner and not self.owner.live: raise Failure(NULL_OBJECT)
        container, key = self.container, self.key
        for number, step in enumerate(self.steps, 1):
            container, (key, *kind) = container[key], step
            if not kind or key < len(container): continue
            if not grows and number > self.given: raise Failure(BOUNDARY)
            if number == len(self.steps): return container, key, *kind
            container += [first(*kind) for _ in range(key + 1 - len(container))]
        return container, key


class Result(dict):
    """A structure that a function has answered: it holds its objects until somebody has taken it."""


def first(kind):
    if kind.endswith("[]"): return []
    if kind.endswith("[3]"): return [first(kind[:-3]) for _ in range(3)]
    if kind == "s_rec": return {name: first(k) for name, k in REC.items()}
    return {"long": 0, "string": ""}.get(kind)


def wrap(n): return (n + 2**31) % 2**32 - 2**31


class Model:
    """Values are int, str, Object or None, list, and dict for a structure."""

    def __init__(self):
        self.log, self.made, self.steps, self.lent = "", 0, 0, {}
        self.given = []     # structures of which running functions have a part by reference
        self.globals = {name: first(kind) for name, kind in GLOBALS.items()}

    def copy(self, value):
        """What a variable keeps of a value: a copy, which holds its objects."""
        if isinstance(value, Object): value.holders += 1
        elif isinstance(value, list): return [self.copy(v) for v in value]
        elif isinstance(value, dict): return {k: self.copy(v) for k, v in value.items()}
        return value

    def lend(self, value):
        """To a read-only parameter, which keeps it when the variable gets another."""
        if isinstance(value, Object): value.holders += 1
        elif isinstance(value, (list, dict)): self.lent.setdefault(id(value), [0, False])[0] += 1

    def give_back(self, value):
        if isinstance(value, Object): return self.release(value)
        if not isinstance(value, (list, dict)): return
        loan = self.lent[id(value)]
        loan[0] -= 1
        if loan[0]: return
        del self.lent[id(value)]
        if loan[1]: self.release(value)

    def release(self, value):
        if id(value) in self.lent: self.lent[id(value)][1] = True
        elif isinstance(value, Object):
            value.holders -= 1
            if not value.holders and value.live: self.end(value)
        elif isinstance(value, (list, dict)):
            for v in value if isinstance(value, list) else value.values(): self.release(v)

    def end(self, o):
        o.live = False
        self.log += f"~{o.fields['number']}."
        for name in FIELDS: self.release(o.fields[name])

    def store(self, place, value):
        container, key, *kind = place.find(grows=True)
        if kind: container += [first(*kind) for _ in range(key + 1 - len(container))]     # an array grows
        old = container[key]
        if isinstance(value, Object) and value is old: return
        if isinstance(value, dict) and isinstance(old, dict) and id(old) not in self.lent:
            new, before = self.copy(value), dict(old)
            ends = [v for v in before.values() if isinstance(v, Object) and v.holders == 1]
            if ends and id(old) in self.given: raise Unclear()
            if not ends:     # fills the structure that is there
                old.update(new)
                for v in before.values(): self.release(v)
                return
            container[key] = new
            return self.release(old)
        container[key] = self.copy(value)
        self.release(old)

    def read(self, place):
        container, key, *kind = place.find()
        if kind: container += [first(*kind) for _ in range(key + 1 - len(container))]
        value = container[key]
        return None if isinstance(value, Object) and not value.live else value

    def step(self):
        self.steps += 1
        if self.steps > 3000: raise Unclear()

    def show(self, value):
        """As the program's f_show does it."""
        if value is None: return "-"
        if isinstance(value, Object): return f"#{value.fields['number']}" if value.live else "-"
        if isinstance(value, list): return "[" + "".join(self.show(v) + "," for v in value) + "]"
        if isinstance(value, dict): return "{" + "".join(self.show(v) + "," for v in value.values()) + "}"
        return str(value)


class Writer:
    """Writes a program, and for each expression and statement a function that runs it in the model."""

    def __init__(self, seed):
        self.r, self.model = random.Random(seed), Model()
        self.functions, self.text, self.methods = [], [], []
        self.borrowed = []     # the objects of the calls that are being written, as (text, place)
        self.fresh = None      # the variable whose new object is called next

    # ---- Places: (text, frame -> (container, key))
    def variables(self, kind, scope, writable=False):
        found = [(n, lambda f, n=n: Place(self.model.globals, n)) for n, k in GLOBALS.items() if k == kind]
        for name, (k, mode) in scope.items():
            if k != kind or (writable and mode == "readonly"): continue
            if mode == "ref": found += [(name, lambda f, n=name: f[n])] * 2
            else: found += [(name, lambda f, n=name: Place(f, n))] * 2
        return found

    def place(self, kind, scope, depth=2, writable=False, calls=False):
        """A variable, field or item; `calls`: what leads there may call functions."""
        r, model = self.r, self.model
        choices = ["variable"] * 4 + ["field"] * (depth > 0) * 2 + ["item"] * (depth > 0 and kind + "[]" in KINDS) * 2
        if kind in REC.values(): choices += ["member"] * (depth > 0)
        how = r.choice(choices)
        if how == "field":
            owner, get = self.place("n_node", scope, depth - 1, calls=calls)
            name = r.choice([n for n, k in FIELDS.items() if k == kind] or [None])
            if name:
                def field(f):
                    o = model.read(get(f))
                    return Place(o.fields, name, owner=o) if o else Place(None, name)
                return name if owner == "this" and r.random() < 0.5 else f"{owner}.{name}", field
        if how == "member":
            owner, get = self.place("s_rec", scope, depth - 1, writable, calls)
            name = r.choice([n for n, k in REC.items() if k == kind])
            return f"{owner}.{name}", lambda f: get(f).step(name)
        if how == "item":
            owner, get = self.place(kind + "[]", scope, depth - 1, writable, calls)
            if calls and r.random() < 0.4:
                text, subscript = self.value("long", scope, 1)
                def item(f):
                    array = get(f)
                    array.find(grows=writable)
                    items = None if writable else model.read(array)
                    at = len(str(subscript(f))) % 4
                    if not writable and model.read(array) is not items: raise Unclear()
                    return array.step(at, kind)
                return f"{owner}[f_index({text})]", item
            at = r.choice([1, 1, 1, 2, 2, 3, 4])
            return f"{owner}[{at}]", lambda f: get(f).step(at - 1, kind)
        return r.choice(self.variables(kind, scope, writable) or [self.place(kind, scope, 0, writable)])

    # ---- Expressions: (text, frame -> value). Nobody holds the value yet.
    def value(self, kind, scope, depth=2, calls=True):
        r, model = self.r, self.model
        callable_ = [f for f in self.functions if f["result"] == kind] if calls and depth > 0 else []
        if self.borrowed:
            root = re.match(r"\w+", self.borrowed[-1][0])[0]
            fitting = [f for f in callable_ if f.get("replaces") == root]
            if fitting and r.random() < 0.8: return self.call(r.choice(fitting), scope, depth - 1)
        if callable_ and r.random() < (0.7 if self.borrowed else 0.3): return self.call(r.choice(callable_), scope, depth - 1)
        makers = [f for f in self.functions if f["result"] == "n_node"] if calls and depth > 0 else []
        if makers and kind in ("long", "string", "n_node") and r.random() < 0.1:
            return self.field_of_result(kind, *self.call(r.choice(makers), scope, depth - 1))
        if kind == "long" and r.random() < 0.6:
            how = r.choice(["number", "sum", "length", "count"]) if depth else "number"
            if how == "number": return (lambda n: (str(n), lambda f: n))(r.randint(0, 9))
            if how == "sum":
                (a, x), (b, y) = self.value(kind, scope, depth - 1, calls), self.value(kind, scope, depth - 1, calls)
                sign = r.choice("+-*")
                def compute(f):
                    left = x(f)
                    right = y(f)
                    return wrap(left + right if sign == "+" else left - right if sign == "-" else left * right)
                return f"({a} {sign} {b})", compute
            if how == "length":
                a, x = self.value("string", scope, depth - 1, calls)
                return f"len({a})", lambda f: len(x(f))
            a, x = self.place(r.choice(["long[]", "n_node[]", "string[]"]), scope, 1)
            return f"upperbound({a})", lambda f: len(model.read(x(f)))
        if kind == "string" and r.random() < 0.7:
            how = r.choice(["literal", "sum", "sum", "number", "part"]) if depth else "literal"
            if how == "literal": return (lambda t: (f'"{t}"', lambda f: t))("".join(r.choices("abcd", k=r.randint(0, 4))))
            if how == "sum":
                (a, x), (b, y) = self.value(kind, scope, depth - 1, calls), self.value(kind, scope, depth - 1, calls)
                return f"({a} + {b})", lambda f: (lambda left: (left + y(f))[:10**6])(x(f))
            if how == "number":
                a, x = self.value("long", scope, depth - 1, calls)
                return f"string({a})", lambda f: str(x(f))
            a, x = self.value(kind, scope, depth - 1, calls)
            at, n = r.randint(1, 3), r.randint(0, 9)
            return f"mid({a}, {at}, {n})", lambda f: x(f)[at - 1:at - 1 + n]
        bounded = [name for name, (k, _) in scope.items() if k == kind.replace("[]", "[3]") != kind]
        if bounded and r.random() < 0.7: return (lambda name: (name, lambda f: f[name]))(r.choice(bounded))
        if kind == "n_node" and depth and r.random() < 0.3:
            text, follower = self.value(kind, scope, depth - 1, calls)
            def make(f):
                other = follower(f)
                model.made += 1
                o = Object(model.made)
                model.store(Place(o.fields, "follower"), other)
                return o
            return f"f_node({text})", make
        if kind == "any": return self.value(r.choice(["long", "string", "n_node"]), scope, depth, calls)
        text, get = self.place(kind, scope)
        return text, lambda f: model.read(get(f))

    def field_of_result(self, kind, text, run):
        name = self.r.choice([n for n, k in FIELDS.items() if k == kind])
        def read(f):
            o = run(f)
            if o is None or not o.live: raise Failure(NULL_OBJECT)
            value = self.model.read(Place(o.fields, name))
            self.model.lend(value)     # it outlives its object
            self.drop(o)
            if isinstance(value, Object): value.holders -= 1
            return value
        return f"{text}.{name}", read

    def call(self, function, scope, depth):
        model, texts, gets, receiver = self.model, [], [], None
        if function["method"]:
            receiver, place = self.r.choice(self.variables("n_node", scope))
            if self.fresh: receiver, place = self.fresh, lambda f, name=self.fresh: Place(model.globals, name)
            self.borrowed.append((receiver, place))
        for name, kind, mode in function["parameters"]:
            names = [n for n, k in FIELDS.items() if k == kind]
            if mode == "ref" and self.borrowed and names and self.r.random() < 0.7:
                (owner, seek), field = self.r.choice(self.borrowed), self.r.choice(names)
                def get(f, seek=seek, field=field):
                    o = model.read(seek(f))
                    return Place(o.fields, field, owner=o) if o else Place(None, field)
                text = f"{owner}.{field}"
            elif mode == "ref":
                text, get = self.place(kind, scope, 2, True)
            else: text, get = self.value(kind, scope, depth, depth > 0)
            texts.append(text)
            gets.append(get)
        if receiver: self.borrowed.pop()

        def run(f):
            model.step()
            frame, results, answer, given = {}, [], None, len(model.given)
            owner = model.read(place(f)) if receiver else None
            if isinstance(owner, Object): owner.holders += 1
            try:
                for (name, kind, mode), get in zip(function["parameters"], gets):
                    try:
                        value = get(f)
                        if mode == "ref": value.find(grows=True)
                    except Failure:
                        is_last = name == function["parameters"][-1][0]
                        if mode == "ref" and not is_last: raise Unclear()     # the next one's error may be told
                        for n, _, m in function["parameters"]:
                            if n in frame: self.end_argument(m, frame[n])
                        raise
                    if isinstance(value, Result): results.append(value)
                    if mode == "value": value = model.copy(value)     # before the next argument is worked out
                    elif mode == "readonly": model.lend(value)
                    else:
                        if value.steps and len(value.steps[-1]) == 1:
                            value = Place(*value.find())     # of that very structure
                            model.given.append(id(value.container))
                        else: value = Place(value.container, value.key, value.steps, value.owner, len(value.steps))
                        if value.owner: value.owner.holders += 1
                    frame[name] = value
                for name, kind in function["locals"]: frame[name] = first(kind)
                if receiver:
                    frame["this"] = owner
                    if owner is None or not owner.live:
                        for n, _, m in function["parameters"]: self.end_argument(m, frame[n])
                        raise Failure(NULL_OBJECT)
                answer = self.finish(function, frame)
            finally:
                del model.given[given:]
                kept = answer if isinstance(answer, Object) else None
                if kept: kept.holders += 1
                for value in results: model.release(value)
                if isinstance(owner, Object): model.release(owner)
                if kept: kept.holders -= 1
            return answer
        return f"{receiver + '.' if receiver else ''}{function['name']}({', '.join(texts)})", run

    def end_argument(self, mode, value):
        if mode == "value": self.model.release(value)
        elif mode == "readonly": self.model.give_back(value)
        elif value.owner: self.model.release(value.owner)

    def finish(self, function, frame):
        model, result = self.model, None
        try:
            for statement in function["body"]: statement(frame)
            if function["result"]: result = function["value"](frame)
            if isinstance(result, dict) and not isinstance(result, Result): result = Result(model.copy(result))
            if isinstance(result, Object): result.holders += 1
        finally:
            for name, kind in function["locals"]: model.release(frame[name])
            for name, kind, mode in function["parameters"]:
                self.end_argument(mode, frame[name])
        if isinstance(result, Object): result.holders -= 1
        return result

    # ---- Statements
    def statement(self, scope, depth=2):
        r, model = self.r, self.model
        bounded = [(name, k[:-3]) for name, (k, _) in scope.items() if k.endswith("[3]")]
        how = r.choice(["assign"] * 6 + ["fill"] * 3 * len(bounded) + ["create"] * 3 + ["log", "call", "call", "append", "append", "destroy"] +
                       ["if", "for", "try", "throw"] * (depth > 0))
        if how == "assign":
            kind = r.choice(KINDS)
            to, place = self.place(kind, scope, 2, True, True)
            text, get = self.value(kind, scope)
            def assign(f):
                try:
                    where = place(f)
                    where.find(grows=True)
                except Failure as first:
                    if re.search(r"\bf\d\(\)$", text): raise
                    if re.search(r"\bf(\d|_node)", text): raise Unclear()
                    try: get(f)
                    except Failure as second:
                        if first.args != second.args: raise Unclear()     # which is told?
                    raise
                model.lend(where.owner)
                try:
                    value = get(f)
                    model.store(where, value)
                    self.drop(value)
                finally: model.give_back(where.owner)
            return [f"{to} = {text}"], assign
        if how == "fill":
            (name, kind), at = r.choice(bounded), r.randint(1, 3)
            text, get = self.value(kind, scope, 1, False)
            return [f"{name}[{at}] = {text}"], lambda f: model.store(Place(f[name], at - 1), get(f))
        if how == "create":
            to, place = self.place("n_node", scope, 1, True)
            def create(f):
                where = place(f)
                where.find(grows=True)
                model.made += 1
                model.store(where, Object(model.made))
            return [f"{to} = create n_node"], create
        if how == "append":
            kind = r.choice(["long", "string", "n_node", "s_rec"])
            to, place = r.choice(self.variables(kind + "[]", scope, True))
            text, get = self.value(kind, scope, 1, False)
            def append(f):
                container, key = place(f).find()
                if len(container[key]) < 6:
                    value = get(f)
                    container[key].append(model.copy(value))
            return [f"if upperbound({to}) < 6 then {to}[upperbound({to}) + 1] = {text}"], append
        if how == "log":
            kind = r.choice(["long", "string", "n_node"])
            text, get = self.value(kind, scope)
            def log(f):
                value = get(f)
                text = model.show(value)[:20]
                self.drop(value)     # when f_show has ended
                model.log += text + "."
            return [f'g_log += left({SHOW[kind]}({text}), 20) + "."'], log
        if how == "call" and self.functions:
            text, run = self.call(r.choice(self.functions), scope, 1)
            return [text], lambda f: self.drop(run(f))
        if how == "destroy":
            name, place = r.choice(self.variables("n_node", scope, True))
            def destroy(f):
                o = model.read(place(f))
                if o is not None: model.end(o)
            return [f"destroy {name}"], destroy
        if how == "if":
            (a, x), (b, y) = self.value("long", scope, 1), self.value("long", scope, 1)
            yes, no = self.block(scope, depth - 1), self.block(scope, depth - 1)
            def choose(f):
                left = x(f)
                for s in (yes if left < y(f) else no)[1]: s(f)
            return [f"if {a} < {b} then", *yes[0], "else", *no[0], "end if"], choose
        if how == "for":
            lines, body = self.block(scope, depth - 1)
            n = r.randint(2, 3)
            name = f"i{depth}"
            def loop(f):
                for _ in range(n):
                    model.step()
                    for s in body: s(f)
            return [f"for {name} = 1 to {n}", *lines, "end for"], loop
        if how == "throw":
            def throw(f): raise Failure(OWN)
            return ["f_throw()"], throw
        if how == "try":
            lines, body = self.block(scope, depth - 1)
            def attempt(f):
                try:
                    for s in body: s(f)
                except Failure as e: model.log += f"!{e.args[0]}."
                finally: model.log += "F."
            return ["try", *lines, "catch (runtimeerror e)", '   g_log += "!" + string(e.number) + "."', "catch (n_oops oops)",
                    '   g_log += "!-1."', "finally", '   g_log += "F."', "end try"], attempt
        return self.statement(scope, depth)

    def borrow(self, methods):
        """A call on a new object that nobody else has, to which the arguments' scripts do something."""
        model, name = self.model, self.r.choice(["g_o", "g_p"])
        self.fresh = name
        text, call = self.call(self.r.choice(methods), {}, 1)
        self.fresh = None
        def run(f):
            model.made += 1
            model.store(Place(model.globals, name), Object(model.made))
            self.drop(call(f))
        return [f"{name} = create n_node", text], run

    def drop(self, result):
        """Of a value that nobody needs any more."""
        if isinstance(result, Object) and not result.holders and result.live: self.model.end(result)
        if isinstance(result, Result): self.model.release(result)

    def block(self, scope, depth, count=None):
        made = [self.statement(scope, depth) for _ in range(count or self.r.randint(1, 4))]
        return ["   " + line for lines, _ in made for line in lines], [run for _, run in made]

    def function(self, number):
        r = self.r
        parameters = [(f"p{i}", r.choice(KINDS), r.choice(["value", "value", "ref", "readonly"])) for i in range(r.randint(0, 3))]
        local = [(f"v{i}", r.choice(KINDS)) for i in range(r.randint(1, 4))]
        local += [(f"b{i}", r.choice(["long", "string", "n_node", "s_rec"]) + "[3]") for i in range(r.randint(0, 1))]
        scope = {n: (k, m) for n, k, m in parameters} | {n: (k, "value") for n, k in local}
        method = r.random() < 0.5
        if method: scope["this"] = ("n_node", "readonly")
        lines, body = self.block(scope, 2, r.randint(2, 6))
        if method:
            def tell(f):
                o = self.model.read(Place(f, "this"))
                if o is None: raise Failure(NULL_OBJECT)
                self.model.log += f"{o.fields['number']}{o.fields['text'][:9]}."
            lines.append('   g_log += string(number) + left(text, 9) + "."')
            body.append(tell)
        result = r.choice(["long", "string", "n_node", "any", "s_rec", None])
        text, value = self.value(result, scope, 1) if result else (None, None)
        declare = lambda kind, name: re.sub(r"^(\w+)(.*)", rf"\1 {name}\2", kind)
        head = ", ".join((m + " ") * (m != "value") + declare(k, n) for n, k, m in parameters)
        word = f"function {result}" if result else "subroutine"
        script = [f"{word} f{number} ({head})", "   long i0, i1, i2", *("   " + declare(k, n) for n, k in local), *lines,
                  *([f"   return {text}"] if result else []), "end " + word.split()[0], ""]
        if method: self.methods += script
        else: self.text += [f"-- f{number}.srf --", "global " + script[0], *script[1:]]
        self.functions.append({"name": f"f{number}", "parameters": parameters, "locals": local, "body": body,
                               "result": result, "value": value, "method": method})

    def replacer(self, number):
        """A function that gets a part of something by reference, and replaces the whole of it."""
        r, model = self.r, self.model
        name, kind = r.choice(["g_o", "g_o", "g_p", "g_rec", "g_nodes", "g_recs"]), r.choice(["long", "string", "n_node", "s_rec", "long[]"])
        is_object = GLOBALS[name] == "n_node"
        local = [] if is_object else [("v0", GLOBALS[name])]
        def replace(f):
            model.made += is_object
            model.store(Place(model.globals, name), Object(model.made) if is_object else f["v0"])
        if kind == "long[]": result, text, value = "long", "upperbound(p0)", lambda f: len(model.read(f["p0"]))
        else: result, text, value = kind, "p0", lambda f: model.read(f["p0"])
        declare = lambda kind, name: re.sub(r"^(\w+)(.*)", rf"\1 {name}\2", kind)
        self.text += [f"-- f{number}.srf --", f"global function {result} f{number} (ref {declare(kind, 'p0')})",
                      *("   " + declare(k, n) for n, k in local), f"   {name} = {'create n_node' if is_object else 'v0'}",
                      f"   return {text}", "end function", ""]
        self.functions.append({"name": f"f{number}", "parameters": [("p0", kind, "ref")], "locals": local, "body": [replace],
                               "result": result, "value": value, "method": False, "replaces": name})

    def program(self):
        for i in range(5): self.replacer(9 - i)
        for i in range(self.r.randint(2, 5)): self.function(i)
        lines = ["g_o = create n_node", "g_p = create n_node", "g_o.follower = g_p", "g_p.follower = create n_node",
                 "g_p.follower.follower = create n_node", "g_nodes = {g_p.follower, g_p.follower.follower}",
                 "g_list = {3, 1, 2}", 'g_names = {"ab", "", "cde"}', 'g_recs = {g_rec, g_rec}', "g_o.nodes = g_nodes"]
        o, p, g = Object(1), Object(2), self.model.globals
        self.model.made = 4
        third, fourth = Object(3), Object(4)
        self.model.store(Place(p.fields, "follower"), third)
        self.model.store(Place(third.fields, "follower"), fourth)
        nodes = [third, fourth]
        for where, value in [(Place(g, "g_o"), o), (Place(g, "g_p"), p), (Place(o.fields, "follower"), p), (Place(g, "g_nodes"), nodes),
                             (Place(g, "g_list"), [3, 1, 2]), (Place(g, "g_names"), ["ab", "", "cde"]),
                             (Place(g, "g_recs"), [first("s_rec"), first("s_rec")]), (Place(o.fields, "nodes"), nodes)]:
            self.model.store(where, value)
        for _ in range(8):
            text, run = self.statement({}, 2)
            methods = [f for f in self.functions if f["method"]]
            if methods and self.r.random() < 0.7: text, run = self.borrow(methods)
            try: run({})
            except Failure as e: self.model.log += f"!{e.args[0]}."
            lines += ["try", *("   " + line for line in text), "catch (runtimeerror e)", '   g_log += "!" + string(e.number) + "."',
                      "catch (n_oops oops)", '   g_log += "!-1."', "end try",
                      f'messagebox("", g_log)        // expect: {self.model.log}', 'g_log = ""']
            self.model.log = ""
        for name, kind in GLOBALS.items():
            if kind in ("any", "s_rec", "s_rec[]"): continue
            shown = self.model.show(self.model.globals[name])
            lines.append(f'messagebox("", {SHOW[kind]}({name}))        // expect: {shown}')
        frame = FRAME.replace("BODY", "\n".join("   " + line for line in lines))
        return frame.replace("METHODS", "\n".join(self.methods)) + "\n".join(self.text)


FRAME = """-- bench.sra --
global type bench from application
end type

global variables
   string g_log
   long g_made
   long g_n, g_list[]
   string g_s, g_names[]
   n_node g_o, g_p, g_nodes[]
   s_rec g_rec, g_recs[]
   any g_any
end variables

event open (string commandline)
   long i0, i1, i2
BODY
end event

-- n_oops.sru --
global type n_oops from exception
end type

-- s_rec.srs --
global type s_rec from structure
   long a
   string t
   n_node o
end type

-- n_node.sru --
global type n_node from nonvisualobject
public:
   long number
   string text
   n_node follower, nodes[]
   long list[]
   string names[]
   s_rec rec
   any whatever
end type

event constructor
   g_made++
   number = g_made
end event

event destructor
   g_log += "~~" + string(number) + "."
end event

METHODS
-- f_node.srf --
global function n_node f_node (n_node follower)
   n_node made
   made = create n_node
   made.follower = follower
   return made
end function

-- f_index.srf --
global function long f_index (long n)
   return mod(len(string(n)), 4) + 1
end function

-- f_throw.srf --
global subroutine f_throw ()
   n_oops oops
   oops = create n_oops
   throw oops
end subroutine

-- f_show.srf --
global function string f_show (n_node node)
   if not isvalid(node) then return "-"
   return "#" + string(node.number)
end function

-- f_nodes.srf --
global function string f_nodes (n_node items[])
   string text
   long i
   for i = 1 to upperbound(items)
      text += f_show(items[i]) + ","
   end for
   return "[" + text + "]"
end function

-- f_texts.srf --
global function string f_texts (string items[])
   string text
   long i
   for i = 1 to upperbound(items)
      text += items[i] + ","
   end for
   return "[" + text + "]"
end function

-- f_longs.srf --
global function string f_longs (long items[])
   string text
   long i
   for i = 1 to upperbound(items)
      text += string(items[i]) + ","
   end for
   return "[" + text + "]"
end function

"""


def same(expected, printed):
    """Objects that end together may do so in any order."""
    in_order = lambda line: re.sub(r"(~\d+\.)+", lambda ended: "".join(sorted(ended[0].split("."))), line)
    return in_order(expected) == in_order(printed)


def run(kx, source):
    command = [kx, "run", source]
    if as_machine_code:      # takes seconds
        library, program = source.with_suffix(".kxl"), source.with_suffix("")
        subprocess.run([kx, "compile", "-o", library, source], check=True)
        subprocess.run([kx, "build", "--machine-code", "-o", program, library, "bench"], check=True)
        command = [program]
    return subprocess.run(command, capture_output=True, text=True, timeout=120)


def check(kx, seed):
    while True:
        try:
            text = Writer(seed).program()
            break
        except (Unclear, RecursionError): seed += 1000000
    expected = re.findall(r"// expect: ?(.*)", text)
    with tempfile.TemporaryDirectory() as folder:
        source = Path(folder, "bench.kxs")
        source.write_text(text)
        end = run(kx, source)
    printed = end.stdout.splitlines()
    if end.returncode == 0 and len(printed) == len(expected) and all(map(same, expected, printed)) and not end.stderr: return True
    Path(f"model-{seed}.kxs").write_text(text)
    for want, got in zip(expected + ["(end)"], printed + ["(end)"]):
        if not same(want, got):
            print(f"{seed}: expected {want!r}, printed {got!r}")
            break
    print(end.stderr[:2000], end="", flush=True)
    return False


as_machine_code = sys.argv[1:2] == ["--machine-code"]
if as_machine_code: del sys.argv[1]
if len(sys.argv) < 2: sys.exit(__doc__)
count, begin = (list(map(int, sys.argv[2:])) + [1000, 1][len(sys.argv) - 2:])[:2]
with ThreadPoolExecutor(3) as pool:
    good = sum(pool.map(lambda seed: check(sys.argv[1], seed), range(begin, begin + count)))
print(f"{good} of {count} programs agree")
sys.exit(good < count)
