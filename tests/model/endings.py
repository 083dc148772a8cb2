#!/usr/bin/env python3
"""Applications that end while their destructors use other objects, global variables, databases and files, make objects,
fail and halt.

    endings.py KX [SEED [COUNT [machine-code]]]     tries COUNT applications (100), made from the numbers SEED, SEED + 1 and so on

The laws: each destructor runs once. Until the last one has run, all find what they refer to, what they have shared and
stored, and isvalid() is false for those whose destructor has run. Who refers to an object runs before it, unless that
leads back. Nothing that was written is lost, and nothing half done is stored. The event `close` runs once. endings.kxs is
the application; the shortest words that break a law are printed."""
import os, sqlite3, subprocess, sys, tempfile
from collections import Counter
from pathlib import Path
from random import Random

TASKS = ['insert', 'log', 'file', 'row', 'new', 'later', 'ring', 'local', 'collect']
FAILS = ['fail', 'halt', 'close']
ENDS = ['destroy', 'empty', 'forget']  # these end objects sooner, within a script, which a failure would end as well
OWN, DB = 1, 0  # the numbers of the two global objects that are there from the start


def steps(seed):
    r, made, things, result = Random(seed), 1, [], []
    for _ in range(r.choice([2, 3, 5, 9, 20])):
        kind = r.choice(['n_one', 'n_one', 'n_two', 'n_whole'])
        made += 1 + (kind == 'n_whole')  # its part comes first
        things.append(made)
        result.append(('make', kind))
    for _ in range(r.choice([1, 2, 3]) * len(things)):
        place = r.choice(['a', 'a', 'list', 'other', 'in', 'boxes', 'global', 'global', 'box', 'db', 'own'])
        result.append((place, *r.choices(things, k=1 if place in ('global', 'box', 'db', 'own') else 2)))
    calm = r.random() < 0.5
    tasks = TASKS + (FAILS if calm else ENDS)
    for _ in range(r.choice([1, 2, 3]) * len(things)):
        result.append(('task', r.choice(things), r.choice(tasks)))
    if calm: result.append(('calm',))
    return result + [('end', r.choice(['normal', 'normal', 'halt', 'haltclose', 'error', 'restart']))]


def references(steps):
    """By number, what each object refers to when the application ends."""
    made, refers, places = OWN, {OWN: set(), DB: set()}, {}
    for kind, *words in steps:
        if kind == 'make':
            made += 1
            refers[made] = set()
            if words == ['n_whole']:
                made += 1
                refers[made], refers[made - 1] = {made - 1}, {made}
        elif kind in ('own', 'db'): places[kind, 0] = (OWN if kind == 'own' else DB, words[0])
        elif kind in ('a', 'list', 'other', 'in', 'boxes'): places.setdefault((kind, words[0]), words)
    for one, other in places.values(): refers[one].add(other)
    return refers


def reached(refers, start):
    found, waiting = set(), [start]
    while waiting:
        new = refers[waiting.pop()] - found
        found |= new
        waiting += new
    return found


def faults(steps, lines, folder, status):
    if not 0 <= status <= 1: yield f'the program ends with {status}'
    said = [line.split() for line in lines]
    runs = [i for i, words in enumerate(said) if words == ['open']] + [len(said)]
    stored = Counter()
    for start, end in zip(runs, runs[1:]):
        run = said[start:end]
        if ['ending'] not in run:
            yield 'it ends too soon'
            return
        ended = [int(words[1].replace('db', '0')) for words in run if words[0] == 'end']
        made = [int(words[1]) for words in run if words[0] == 'make'] + [OWN, DB]
        for number, times in (Counter(ended) - Counter(made)).items(): yield f'{number} ends {times + 1} times'
        for number in Counter(made) - Counter(ended): yield f'{number} never ends'
        for words in run[run.index(['ending']):]:
            if words[0] not in ('ending', 'make', 'end', 'close', 'insert', 'file', 'log', 'lines'): yield ' '.join(words)
        stored += Counter(int(words[1]) for words in run if words[0] == 'insert')
        noted, kept = Counter(), Counter()
        for words in run:
            if words[0] == 'log': noted[words[1]] += 1
            if words[0] == 'lines': kept += Counter(words[2:])
        if noted != kept: yield f'the log has {dict(kept)}, not {dict(noted)}'
        if ('calm',) in steps:
            refers, order = references(steps), {number: i for i, number in enumerate(ended)}
            from_there = {number: reached(refers, number) for number in refers}
            last = run[:run.index(['ending'])]
            for one in refers:
                for other in from_there[one]:
                    if one not in from_there[other] and order.get(one, 0) > order.get(other, 0) and ['end', str(other)] not in last:
                        yield f'{other} ends before {one}'
            for number in ended[ended.index(DB):] if DB in order else []:
                if number in refers and number != DB and number not in from_there[DB]: yield f'{number} ends after sqlca'
        closed = run.count(['close'])
        way = steps[-1][1]
        if closed > 1 or closed == 0 and way in ('normal', 'haltclose'): yield f'close runs {closed} times'
    with sqlite3.connect(folder / 'endings.db') as db: rows = Counter(number for number, in db.execute('select * from done'))
    if rows != stored: yield f'the table has {dict(rows)}, not {dict(stored)}'
    written = Counter((folder / 'lines').read_text().split())
    if written != Counter(words[1] for words in said if words[0] == 'file'): yield f'the file has {dict(written)}'


def run(command, steps):
    with tempfile.TemporaryDirectory() as folder:
        with sqlite3.connect(f'{folder}/endings.db') as db: db.execute('create table done (number long)')
        db.close()
        words = [str(word) for step in steps for word in step]
        try: ran = subprocess.run([*command, *words], cwd=folder, capture_output=True, text=True, errors='replace', timeout=100)
        except subprocess.TimeoutExpired: return 'it never ends'
        found = next(faults(steps, ran.stdout.splitlines(), Path(folder), ran.returncode), None)
        return found and f'{found}\n{ran.stdout[-2000:]}{ran.stderr[-2000:]}'


def shorten(command, steps):
    size = len(steps)
    while size := size // 2:
        for start in range(len(steps) - 2 - size, -1, -size):
            fewer = steps[:start] + steps[start + size:]
            # Objects are known by their numbers, so none can be left out.
            if any(kind == 'make' for kind, *_ in steps[start:start + size]): continue
            if run(command, fewer): steps = fewer
    return steps


def main(kx, first=1, count=100, how=''):
    os.environ |= {'LC_ALL': 'C.UTF-8', 'KX_SETTINGS': '/dev/null'}
    with tempfile.TemporaryDirectory() as folder:
        library = f'{folder}/endings.kxl'
        subprocess.run([kx, 'compile', '-o', library, Path(__file__).with_name('endings.kxs')], check=True)
        command = [Path(kx).resolve(), 'run', library, 'endings']
        if how:
            subprocess.run([kx, 'build', '--machine-code', '-o', f'{folder}/endings', library, 'endings'], check=True)
            command = [f'{folder}/endings']
        broken = 0
        for seed in range(int(first), int(first) + int(count)):
            application = steps(seed)
            if not run(command, application): continue
            broken += 1
            if broken > 3: continue
            application = shorten(command, application)
            print(f'==== {seed}:', *(' '.join(map(str, step)) for step in application), '\n' + run(command, application), flush=True)
    if broken: sys.exit(f'{broken} of {count} applications break a law')


if __name__ == '__main__': main(*sys.argv[1:])
