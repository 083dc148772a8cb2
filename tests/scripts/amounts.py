#!/usr/bin/env python3
"""amounts.py KX [SCRIPTS SEED]: random scripts calculate with decimals, items of arrays and loops, each line 25 times.
The same lines run here with Python's decimals, and every value must be the same."""
import os, random, re, subprocess, sys, tempfile
from decimal import Decimal, ROUND_DOWN, ROUND_HALF_UP, getcontext

kx = os.path.abspath(sys.argv[1])
scripts, seed = map(int, sys.argv[2:] or [12, 1])
random.seed(seed)
getcontext().prec = 80


def cut(value, places, how=ROUND_HALF_UP):
    return Decimal(value).quantize(Decimal(1).scaleb(-places), how)


def truncate(value, places):
    return cut(value, places, ROUND_DOWN)


class Program:
    """Its lines in both languages. The subscripts i and j are within the bounds of `a` outside of their loops, too."""

    def __init__(self):
        self.script, self.python, self.depth = [], [], 1
        self.places = [random.choice([0, 1, 2, 2, 2, 3, 4]) for _ in range(6)]
        self.low = [random.randint(-3, 2) for _ in 'ij']
        self.high = [low + random.randint(0, 4) for low in self.low]

    def add(self, script, python):
        self.script.append(' ' * self.depth + script)
        self.python.append(' ' * self.depth + re.sub(r'\d+\.\d+', r'Decimal("\g<0>")', python))

    def place(self):
        if random.random() < .7:
            number = random.randrange(len(self.places))
            return f'd{number}', self.places[number]
        return f'a[{random.choice(["i", self.low[0]])}, {random.choice(["j", self.high[1]])}]', 2

    def value(self):
        number = random.choice(['n', '0', '7', '-3', '0.5', '-0.005', '12.50', f'{random.randint(1, 9999999) / 100:.2f}'])
        return random.choice([number, self.place()[0], self.place()[0]])

    def expression(self, inner=False):
        a, b = [self.value() if inner else self.expression(True) for _ in 'ab']
        return random.choice([f'{self.value()} * {self.value()}', f'({a} + {b})', f'({a} - {b})', f'abs({a})', self.value(),
                              f'{random.choice(["round", "truncate"])}({a}, {random.randint(0, 4)})',
                              f'{random.choice(["min", "max"])}({a}, {b})'])

    def assign(self):
        (target, places), value, sign = self.place(), self.expression(), random.choice(['', '', '+', '-'])
        self.add(f'{target} {sign}= {value}', f'{target} = cut({f"{target} {sign} " * bool(sign)}{value}, {places})')
        self.add(f'if abs({target}) > 1000000 then {target} = 9.75 - n',
                 f'if abs({target}) > 1000000: {target} = cut(9.75 - n, {places})')

    def choose(self):
        (target, places), value, other = self.place(), self.value(), self.value()
        relation, same = random.choice([('=', '=='), ('<>', '!='), ('<', '<'), ('<=', '<='), ('>', '>'), ('>=', '>=')])
        self.add(f'if {value} {relation} {other} then {target} = {value}',
                 f'if {value} {same} {other}: {target} = cut({value}, {places})')

    def loop(self, dimension):
        name, step = 'ij'[dimension], random.choice([1, 1, 2, 3, -1, -2])
        first, last = [self.low[dimension], self.high[dimension]][::1 if step > 0 else -1]
        limit = random.choice([last, 'last', 'long_last'])
        if limit != last:
            self.add(f'{limit} = {last}', 'pass')
        self.add(f'for {name} = {first} to {limit} step {step}', f'{name} = {first}')
        self.python.append(f'{" " * self.depth}while {name} {"<=" if step > 0 else ">="} {last}:')
        self.depth += 1
        self.block(dimension + 1)
        self.python.append(f'{" " * self.depth}{name} += {step}')
        self.depth -= 1
        self.script.append('end for')
        self.add(f'd0 = {name}', f'd0 = cut({name}, {self.places[0]})')
        self.add(f'{name} = {self.low[dimension]}', f'{name} = {self.low[dimension]}')

    def block(self, dimension=0):
        for _ in range(random.randint(3, 6)):
            random.choice([self.assign, self.assign, self.assign, self.choose,
                           self.assign if dimension > 1 else lambda: self.loop(dimension)])()

    def run(self):
        for _ in range(5):
            self.block()
        names = [f'd{i}' for i in range(len(self.places))]
        (i, j), (last_i, last_j) = self.low, self.high
        script = ['-- amounts.sra --', 'global type amounts from application', 'end type', 'event open (string words)',
                  *[f'decimal({places}) {name}' for name, places in zip(names, self.places)],
                  f'decimal(2) a[{i} to {last_i}, {j} to {last_j}]', 'long n, i, j, last', 'longlong long_last',
                  'string shown', f'i = {i}', f'j = {j}', 'for n = 1 to 25', *self.script,
                  *[f'shown += string({name}) + " "' for name in names], 'end for', 'messagebox("", shown)', 'end event']
        with open('amounts.kxs', 'w') as file:
            file.write('\n'.join(script) + '\n')
        seen = subprocess.run([kx, 'run', 'amounts.kxs'], capture_output=True, text=True, timeout=100)
        known = {'Decimal': Decimal, 'cut': cut, 'round': cut, 'truncate': truncate, 'i': i, 'j': j, 'wanted': [],
                 'a': {(x, y): cut(0, 2) for x in range(i, last_i + 1) for y in range(j, last_j + 1)},
                 **{name: cut(0, places) for name, places in zip(names, self.places)}}
        exec('\n'.join(['for n in range(1, 26):', *self.python, f' wanted += [{", ".join(names)}]']), known)
        wanted = [str(value + 0) for value in known['wanted']]  # without the sign of a zero
        if seen.stdout.split() != wanted:
            sys.exit(f'seed {seed}: {seen.stderr}{seen.stdout}\ninstead of\n{" ".join(wanted)}\nfrom\n' + '\n'.join(script))


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    for _ in range(scripts):
        Program().run()
