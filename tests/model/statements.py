#!/usr/bin/env python3
"""Finds statements that change more than their target.

    statements.py KX [SEED [COUNT [HOW]]]     tries COUNT programs (100), made from the numbers SEED, SEED + 1 and so on

KX is the program kx, or a command such as "valgrind -q --error-exitcode=9 kx". HOW: "machine-code" for built
programs (minutes for each), "server" for an object on a server in place of a shared one.

The law: a statement changes its target and nothing else; one that fails changes nothing, but for what calls in it have
done, and for empty new items that unbounded arrays have got on the way to its target. A program asks before each
statement what the target must become, and prints all its variables behind it. The first statement of a kind that breaks
the law is printed, with a short program that shows it; at the end, how many did. The status is 0 if none did.
"""
import copy, json, os, re, subprocess, sys, tempfile
from collections import Counter, namedtuple
from random import choice, random, sample, seed

NUMBERS = ['int', 'uint', 'long', 'ulong', 'longlong', 'decimal', 'decimal(2)', 'real', 'double']
LITERALS = {**dict.fromkeys(NUMBERS, ['0', '1', '2', '7', '-2', '300', '70000', '2.5', '-1.5e0', '0.25']),
            'string': ['""', '"abc"', '"x"'], 'char': ['"c"', '"d"'], 'blob': ['blob("ab")', 'blob("")'],
            'boolean': ['false', 'true'], 'date': ['date("2004-3-5")'], 'time': ['time("9:5:3")'],
            'datetime': ['datetime(date("2004-3-5"))'], 'icon': ['stopsign', 'question']}
COLUMNS = {'long': 'long', 'decimal(2)': 'decimal places=2', 'double': 'double', 'string': 'varchar', 'date': 'date'}
SCOPES = {'l': 'variable', 'v': 'variable', 'r': 'ref', 'o': 'readonly', 'f': 'own field', 'h': 'shared variable',
          'g': 'global', 'd': 'column'}  # by the first letter of a variable's name; v, r and o are parameters
SOURCES = {'v': 'f', 'r': 'g', 'o': 'l'}  # where the arguments for parameters come from

# `path` leads to a place among the printed variables, by names and subscripts.
Term = namedtuple('Term', 'text type kind path', defaults=[()])
# `changes`: paths, and what the program is asked for the new values (nothing: an object ends). The target comes last.
Statement = namedtuple('Statement', 'kind line changes fails', defaults=['', (), False])
class Subscript(str): """An expression that tells which item."""
class Impossible(Exception): """The language has no such statement, or it must fail."""

def code(type): return re.sub(r'\W', '', type.replace('[]', 's'))
def declare(types): return ''.join('   ' + re.sub(r'(\[|$)', rf' {n}\1', t, count=1) + '\n' for n, t in types)
def see(place, type): return f'see{"s" * ("[" in type)}({place}{" = stopsign" * (type == "icon")})'
def ask(type, value):  # what a script says to learn what a place of that type becomes when it gets the value
    if value == 'create n_all': return """'"#' + string(made + 1) + '"'"""
    return see(value if '[' in type else f'to_{code(type)}({value})', type)

def shown(types, scopes, owner=''):  # adds variables to a text, as members of a JSON object
    return ''.join(f""" + '"{n}":' + {see(f'store.object.{n}[1]' if n[0] == 'd' else owner + n, t)} + ','"""
                   for n, t in types if n[0] in scopes)

class Program:
    def __init__(self, number, how):
        seed(number)
        plain = sorted({'int', 'long', 'decimal', 'n_all', 's_all', *sample([*LITERALS, 'any'], 5)})
        self.types = {f'{s}_{code(t + size)}': t + size for t in plain for size in ('', '[]', '[3]') for s in SCOPES
                      if random() < (.2 if size else .6) and (s != 'd' or t + size in COLUMNS)}
        self.types = {n: t for n, t in self.types.items() if t[:5] != 'icon['} | {f'l_{code(t)}': t for t in plain}
        self.types |= {SOURCES[n[0]] + n[1:]: t for n, t in self.types.items() if n[0] in SOURCES}
        self.near = '_all|longlong|any' if how == 'server' else '^$'  # what can't travel there as it is
        self.helpers, self.scripts, new = {}, [], Term('create n_all', 'n_all', 'new object')
        for script in range(9):
            self.scopes = 'lfhgdvro' if script else 'lfhgd'
            statements = [self.assignment(Term(f'{s}_n_all', 'n_all', SCOPES[s], [f'{s}_n_all']), new)
                          for s in ('l' if script else 'lfhg') if f'{s}_n_all' in self.types]
            while len(statements) < 18:
                try: statements.append(self.statement())
                except (Impossible, IndexError): pass
            self.scripts.append((choice(['', 'try', 'finally', 'last part']) if script else 'try', statements))

    def place(self, type, depth=2, changes=False):
        """A place of that type; `changes`: it, or something within it, will be changed."""
        way, name = random(), 'f_' + code(type)
        if depth and way < .4 and name in self.types:
            kind = choice(['far field', 'field', 'field', 'member'][:3 if 's_all' in type else 4])
            if kind == 'far field' and not re.search(self.near, type):
                return Term(f'g_far.{name}', type, kind, ['g_far', name])
            owner = self.place('s_all' if kind == 'member' else 'n_all', depth - 1, changes and kind == 'member')
            return Term(f'{owner.text}.{name}', type, 'far ' * ('far' in owner.kind) + kind, [*owner.path, name])
        arrays = [t for t in self.types.values() if t.startswith(type + '[')]
        if depth and way < .7 and arrays:
            array, number = self.place(choice(arrays), depth - 1, changes), self.place(choice(['int', 'long']), 0).text
            index = choice(['1', '1', '2', '3', '4', '0', f'mod({number}, 5)', f'mod({number}, 3) + 1'])
            return Term(f'{array.text}[{index}]', type, 'far ' * ('far' in array.kind) + 'item',
                        [*array.path, Subscript(index)])
        scope = choice(self.scopes)
        name = f'{scope}_{code(type)}'
        if name not in self.types or changes and scope == 'o': raise Impossible
        return Term(f'store.object.{name}[1]' if scope == 'd' else name, type, SCOPES[scope], [name])

    def expression(self, target, depth=2):
        """An expression without effects that converts into the type `target`."""
        type = choice([t for t in self.types.values() if t in (NUMBERS if target in NUMBERS else [target])])
        if target == 'any': type = choice([t for t in self.types.values() if t in LITERALS and t != 'icon'])
        elif target in LITERALS and target != 'icon' and random() < .08: type = 'any'
        if type in LITERALS and random() < .3: return Term(choice(LITERALS[type]), type, 'constant')
        if type == 'n_all' and random() < .3: return Term('create n_all', type, 'new object')
        if type not in NUMBERS or not depth or random() < .7: return self.place(type, depth)
        one, other = self.expression(type, 0), self.expression(type, 0)
        if {'column', 'any'} & {one.kind, other.kind, one.type, other.type}: raise Impossible
        return Term(f'({one.text} {choice("+-*")} {other.text})', type, 'operation')

    def call(self, type):
        """A call that gives its argument back: also the argument, what else it changes, and whether it fails."""
        given, what = self.expression(type), choice(['copy', 'put', 'swap', 'fail', 'end'])
        other = self.place('n_all' if what == 'end' else type, 1, changes=what == 'swap')
        name, field, value = f'{what}_{code(type)}', f'f_{code(type)}', ask(type, given.text)
        if field not in self.types or what == 'swap' and re.search('far|column', other.kind): raise Impossible
        first, steps, changes = {
            'copy': ('', f'{type} w = v; v = {field}; return w', []),
            'put': ('', f'{field} = v; return v', [([field], value)]),
            'swap': (f'ref {type} r, ', 'r = v; return v', [(other.path, value)]),
            'end': ('n_all o, ', 'destroy o; return v', [(other.path, '')]),
            'fail': ('', f'n_all none; {field} = v; none.number = 1; return v', [([field], value)])}[what]
        self.helpers[name] = f'function {type} {name} ({first}{type} v)\n   {steps}\nend function\n'
        given_first = (other.text + ', ') * bool(first)
        return Term(f'{name}({given_first}{given.text})', type, 'call'), given, changes, what == 'fail'

    def assignment(self, target, value, sign='', wanted='', changes=(), fails=False):
        kind = f'{target.kind} {target.type} {sign}= {value.kind} {value.type}'.replace('(2)', '')
        return Statement(re.sub(r'\b(longlong|u?int|u?long|real|double)\b', 'number', kind),
                         f'{target.text} {sign}= {value.text}',
                         [*changes, (target.path, ask(target.type, wanted or value.text))], fails)

    def statement(self):
        type, way = choice([*self.types.values()]), random()
        target = self.place(type, changes=True)
        is_number = type in NUMBERS and target.kind != 'column'
        if way < .1 and type in LITERALS and target.kind != 'column':
            return Statement(f'setnull {target.kind}', f'setnull({target.text})', [(target.path, "'null'")])
        if way < .2 and is_number:
            return Statement(f'{target.kind}++', f'{target.text}++', [(target.path, ask(type, target.text + ' + 1'))])
        if way < .5 and '[' not in type:
            value, given, changes, fails = self.call(type)
            changed = {step[1:] for path, _ in changes for step in path if not isinstance(step, Subscript)}
            if any(name in re.sub(r'\w+$', '', target.text) for name in changed): raise Impossible  # the order is open
            return self.assignment(target, value, '', given.text, changes, fails)
        value, sign = self.expression(type), choice('+-*')
        if way > .8 and is_number and not {'column', 'any'} & {value.kind, value.type}:
            return self.assignment(target, value, sign, f'{target.text} {sign} {value.text}')
        return self.assignment(target, value)

    def script(self, number):
        tries, statements = self.scripts[number]
        types = [(n, t) for n, t in sorted(self.types.items()) if n[0] in ('lvro' if number else 'l')]
        tell = f"   tell('{number}', failed, ''{shown(types, 'lvro')})"
        lines = ['   string failed, asked\n' + declare(i for i in types if i[0][0] == 'l') + tell]
        for statement in statements:
            asked = ''.join(f'   asked += {question} + ","\n' for question in questions(statement))
            lines += ['   asked = "["', asked + '   messagebox("", asked + "0]")', '   ' + statement.line, tell]
            if tries: lines[-4:] = [
                '   try', *lines[-4:-2], '   catch (throwable e)', '      messagebox("", "[]")', '   end try',
                '   failed = "!"', '   try', *['   try', '      asked = ""', '   finally'][:3 * (tries == 'last part')],
                '   ' + lines[-2], *['      asked = "went on"', '   end try'][:2 * (tries == 'last part')],
                '      failed = ""', '   catch (throwable e)',
                *['   finally', '      asked = ""'][:2 * (tries == 'finally')], '   end try',
                *['   if asked <> "went on" then messagebox("", "[]")'][:tries == 'last part'], tell]
        given = ', '.join(SOURCES[n[0]] + n[1:] for n in sorted(self.types) if n[0] in SOURCES)
        for i, (_, called) in enumerate(self.scripts[1:] * (number == 0), 1):
            if called: lines += ['   try', f'      script{i}({given})', '   catch (throwable e)', '   end try', tell]
        parameters = ', '.join({'v': '', 'r': 'ref ', 'o': 'readonly '}[n[0]] + declare([(n, t)]).strip()
                               for n, t in types if n[0] != 'l')
        return '\n'.join([f'subroutine script{number} ({parameters})', *lines, 'end subroutine\n'])

    def source(self):
        types, plain = sorted(self.types.items()), sorted({t.partition('[')[0] for t in self.types.values()})
        bodies = ''.join(self.script(i) for i, (_, statements) in enumerate(self.scripts) if statements or not i)
        functions = ''.join(text for name, text in self.helpers.items() if name + '(' in bodies)
        functions += ''.join(f'function {t} to_{code(t)} ({t} v)\n   return v\nend function\n' for t in plain)
        far = [(n, t) for n, t in types if n[0] == 'f' and not re.search(self.near, t)]
        members = [(n, t) for n, t in types if n[0] == 'f' and 's_all' not in t]
        columns = ' '.join(f'COLUMN(name={n} type={COLUMNS[t]})' for n, t in types if n[0] == 'd')
        return TEMPLATE.format(
            **{s: declare(i for i in types if i[0][0] == s) for s in 'fgh'}, far=declare(far), members=declare(members),
            common=shown(types, 'dgh'), fields=shown(types, 'f', 'all[i].'), shown=shown(members, 'f', 's.'),
            far_fields=shown(far, 'f', 'g_far.'), columns=columns or 'COLUMN(name=none)', functions=functions + bodies)

def questions(statement):
    steps = [step for path, _ in statement.changes for step in path if isinstance(step, Subscript)]
    return [f'see(to_long({step}))' for step in steps] + [wanted for _, wanted in statement.changes if wanted]

TEMPLATE = '''-- statements.sra --
global type statements from application
end type
global variables
   long made; n_all all[]; n_far g_far; datastore store
{g}end variables
event open (string commandline)
   n_all first; connection c = create connection
   if commandline = "" then return                       // this is the server
   if commandline = "shared" then
      sharedobjectregister("n_far", "far"); sharedobjectget("far", g_far)
   else
      c.driver = "NamedPipes"; c.application = commandline; c.options = "PipeFolder='" + getcurrentdirectory() + "'"
      c.connecttoserver(); c.createinstance(g_far)
   end if
   store = create datastore; store.create("ravelin() SOURCE({columns})"); store.insertrow(0)
   first = create n_all; first.script0()
end event
-- s_all.srs --
global type s_all from structure
{members}end type
-- see.srf --
global function string see (readonly any v)
   n_all o; s_all s
   try
      if isnull(v) then return 'null'
      if classname(v) <> "n_all" and classname(v) <> "s_all" then return '"' + string(v) + '"'
      if classname(v) = "n_all" then o = v
      if classname(v) = "n_all" then return '"#' + string(o.number) + '"'
      s = v
      return '{{'{shown} + '"":0}}'
   catch (throwable e)                                   // no object
   end try
   return 'null'
end function
-- sees.srf --
global function string sees (readonly any v[])
   long i; string s
   for i = 1 to upperbound(v)
      s += ',' + see(v[i])
   end for
   return '[' + mid(s, 2) + ']'
end function
-- n_far.sru --
global type n_far from nonvisualobject
{far}end type
-- n_all.sru --
global type n_all from nonvisualobject
   long number
{f}end type
shared variables
{h}end variables
event constructor
   made++; number = made; all[made] = this
end event
subroutine tell (string script, string failed, string local)
   long i; string objects
   for i = 1 to made
      if isvalid(all[i]) then objects += '"' + string(i) + '":' + '{{'{fields} + '"":0}},'
   end for
   messagebox("", '{{"script":' + script + ',"failed":"' + failed + '",' + local{common} + &
      '"g_far":{{'{far_fields} + '"":0}},"objects":{{' + objects + '"":0}}}}')
end subroutine
{functions}'''
WAYS = {'': 'timeout 300 $KX run statements.kxs shared', 'machine-code': '$KX compile -o a.kxl statements.kxs;'
        '$KX build --machine-code -o statements a.kxl statements >&2; timeout 300 ./statements shared', 'server': '''
sed '/^-- n_far.sru/,/^end type/d' statements.kxs >client.kxs
$KX compile -o statements.kxl statements.kxs; $KX proxy -o faces.kxl statements.kxl n_far
$KX compile -o client.kxl:faces.kxl client.kxs
$KX serve pipe:far statements.kxl statements "PipeFolder='$PWD'" >log &
until grep -qs listening log; do sleep 0.02; done
timeout 300 $KX run client.kxl:faces.kxl statements far || status=$?
kill $!; wait $! || exit $status'''}

def locate(program, state, path, answers, grows):
    """What holds the place among the printed variables, and its key there."""
    holder, key, name = state['objects']['1'] if path[0][0] == 'f' else state, path[0].replace('r_', 'g_'), path[0]
    for step in path[1:]:
        value = holder[key]
        if isinstance(value, str): value = state['objects'][value[1:]]
        if value is None: raise Impossible
        holder, key = value, step
        if isinstance(step, Subscript):
            item, size = program.types[name][:-1].split('[')
            key = int(answers[f'see(to_long({step}))'] or 0) - 1
            if key < 0 or key >= len(value) and (size or not grows): raise Impossible
            while key >= len(value): value.append(copy.deepcopy(program.fresh['l_' + code(item)]))
        else: name = step
    return holder, key

def outcomes(program, state, statement, answers):  # what may come: pairs of whether it fails, and all variables
    answers, possible, ended = dict(zip(questions(statement), answers)), [(True, state)], set()
    for path, wanted in statement.changes:
        state = copy.deepcopy(state)
        try: holder, key = locate(program, state, path, answers, wanted)
        except Impossible: return possible + [(False, possible[-1][1])] * len(ended)
        if wanted: holder[key] = copy.deepcopy(answers[wanted])
        elif holder[key]:
            ended = {holder[key]}
            del state['objects'][holder[key][1:]]
            state, answers = without(ended, state), without(ended, answers)
        state.update({name: state['g' + name[1:]] for name in state if name[:2] == 'r_'})
        possible.append((True, state))
    return possible[:-1] if statement.fails else [(False, state)] + possible[:-1] * len(ended)

def without(objects, values):
    return json.loads(re.sub(r'"(#\d+)"', lambda m: 'null' if m[1] in objects else m[0], json.dumps(values)))
def without_new(program, way, wanted, got, name=''):  # without the empty items that arrays got on the way to a target
    if isinstance(wanted, dict) and isinstance(got, dict):
        return {key: without_new(program, way, wanted.get(key), value, key) for key, value in got.items()}
    if not isinstance(wanted, list) or not isinstance(got, list): return got
    new, type = got[len(wanted):], program.types.get(name, '')
    if name[1:] in way and type[-2:] == '[]':
        fresh = program.fresh['l_' + code(type[:-2])]
        if all(without_new(program, way, fresh, item) == fresh for item in new): new = []
    return [without_new(program, way, *pair) for pair in zip(wanted, got)] + new
def flat(value, name=''):  # the single values in it, by their places
    if isinstance(value, list): value = dict(enumerate(value, 1), size=len(value))
    if not isinstance(value, dict): return {name[1:]: value}
    return {place: item for key in value for place, item in flat(value[key], f'{name}.{key}').items()}

def differences(wanted, got):
    wanted, got = flat({name: wanted[name] for name in got if name in wanted}), flat(got)
    return [f'{name} is {got.get(name)}, not {value}' for name, value in wanted.items() if got.get(name, 0) != value]

def fault(program, lines):
    """The first statement that breaks the law, and what is wrong. None: there is none."""
    records = (json.loads(re.sub(r'(\.\d*?)0+"', r'\1"', line).replace('."', '"')) for line in lines)  # 1.50 is 1.5
    program.fresh = state = next(records)
    for number, (_, statements) in enumerate(program.scripts):
        if number and statements: caller, state = state, {**state, **next(records, {})}
        for statement in statements + [Statement('return')] * bool(number and statements):
            answers = next(records, None) if statement.line else []
            got = next(records, None) if isinstance(answers, list) else answers  # else the question has ended it
            if not got: return statement, ['the program ends here']
            ended, answers, own = got.pop('script') != number, answers[:-1] if isinstance(answers, list) else [], {}
            failed = bool(statement.line) and (got.pop('failed') > '' or ended)
            if ended: own = without({f'#{i}' for i in caller['objects'] if i not in got['objects']},
                                    {name: value for name, value in caller.items() if name[0] == 'l'})
            if answers or failed or not re.search(r'\+\+|[-+*]=', statement.kind):  # else a new item is changed
                possible = outcomes(program, state, statement, answers) if answers else [(bool(statement.line), state)]
                way = {step[1:] for path, _ in statement.changes for step in path if not isinstance(step, Subscript)}
                possible = [(fails, {**wanted, **own}) for fails, wanted in possible]
                wrong = min((['an error' if failed else 'no error'] * (failed != fails)
                             + differences(wanted, without_new(program, way, wanted, got) if failed else got)
                             for fails, wanted in possible), key=len)
                if wrong: return statement, wrong
            state = got
            if ended: break

def run(program, kx, how):  # runs the program, and gives what fault() finds
    with tempfile.TemporaryDirectory() as folder:
        with open(os.path.join(folder, 'statements.kxs'), 'w') as file: file.write(program.source())
        ran = subprocess.run(['env', f'KX={kx}', 'bash', '-ec', WAYS[how]], cwd=folder, capture_output=True, text=True)
    found = fault(program, ran.stdout.splitlines()) if ran.stdout else None
    return found or (Statement('end'), [ran.returncode, ran.stderr]) if ran.returncode else found

def shorten(program, kind, *how):  # prints the program without whatever isn't needed for this kind of fault
    short = copy.copy(program)
    parts = [*program.types.items(), *((i, s) for i, (_, statements) in enumerate(program.scripts) for s in statements)]
    size = 2 * len(parts)
    while size := size // 2:
        for start in range(len(parts) // size * size, -1, -size):
            rest = parts[:start] + parts[start + size:] if size < len(parts) else parts
            short.types = {name: type for name, type in rest if isinstance(name, str)}
            short.scripts = [(tries, [s for j, s in rest if j == i]) for i, (tries, _) in enumerate(program.scripts)]
            try: found = run(short, *how)
            except KeyError: continue  # a variable is missing
            if found and found[0].kind == kind: parts, wrong, source = rest, found[1], short.source()
    print(*wrong, source, sep='\n', flush=True)

def main(kx, first=1, count=100, how=''):
    found = Counter()
    for number in range(int(first), int(first) + int(count)):
        program = Program(number, how)
        while fault := run(program, kx, how):
            kind = fault[0].kind
            if not found[kind]:
                same = how == 'machine-code' and run(program, kx, '')  # interpreted programs are shortened much sooner
                print(f'==== {number}: {kind}: {fault[0].line}')
                shorten(program, kind, kx, '' if same and same[0].kind == kind else how)
            found[kind] += 1
            program.scripts = [(tries, [s for s in statements if s.kind != kind and s.line != fault[0].line])
                               for tries, statements in program.scripts]
            if not fault[0].line: break
    for kind, times in found.most_common(): print(f'{times:6} {kind}')
    sys.exit(bool(found))

if __name__ == '__main__': main(*sys.argv[1:])
