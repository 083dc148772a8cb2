#!/usr/bin/env python3
"""paper.py KX [LAYOUTS SEED]: writes reports with random columns, groups, rows and paper, reads the pages back with
pdftotext, and compares each figure with what SQL says. No subtotal, total or heading may stand on a page without a row,
and no figure of a cross table without the names of its line and column. A letter has figures at tab stops."""
import os, random, re, sqlite3, subprocess, sys, tempfile
from collections import Counter

kx = os.path.abspath(sys.argv[1])
layouts, seed = map(int, sys.argv[2:] or [20, 1])
random.seed(seed)
folder = tempfile.TemporaryDirectory()
os.chdir(folder.name)
database = sqlite3.connect('rows.db')

SCRIPT = '''-- paper.sra --
global type paper from application
end type
event open (string layouts)
  datastore rows = create datastore
  string error, text
  long i, file
  sqlca.dbms = "sqlite"
  sqlca.database = "rows.db"
  connect;
  for i = 1 to long(layouts)
    file = fileopen(string(i) + ".srd", textmode)
    filereadex(file, text)
    fileclose(file)
    rows.create(left(text, pos(text + "~n{", "~n{") - 1), error)
    rows.settransobject(sqlca)
    if pos(text, "~n{") = 0 then
      rows.retrieve()
    else
      rows.insertrow(0)
      rows.pastertf(mid(text, pos(text, "~n{") + 1))
    end if
    if rows.saveas(string(i) + ".pdf", pdffile, true) <> 1 then messagebox("", error + rows.describe("ravelin.error"))
  end for
end event
'''


def definition(i, columns, tall):
    """Sums are marked S by group and T at the end."""
    def sums(mark, scope):
        return ' '.join(f'FORMULA(value="sum(a{c}{scope})" format="\'{mark}\'0.00" under=a{c})' for c in range(columns))
    names = [f'a{c}' for c in range(columns)]
    return (f'ravelin() PAGE(paper=A4 margins={random.choice([30, 90])} landscape={random.choice(["yes", "no"])}) '
            'SOURCE(COLUMN(name=name) COLUMN(name=city visible=no) ' +
            ' '.join(f'COLUMN(name={name} type=decimal places=2 format="0.00")' for name in names) +
            f') RETRIEVE(statement="select name, city, {" / 100.0, ".join(names)} / 100.0 from t{i} order by name") '
            'HEADER(FORMULA(width=300 value="\'Carried:\' + string(running(a0) - a0, \'0.00\')")) '
            'GROUP(name=by on=city HEADER(FORMULA(value="\'Head.\' + city")) '
            f'FOOTER(FORMULA(value="\'Sub.\' + city" width=90) {sums("S", " per by")})) '
            f'TOTALS(LABEL(text=Total) {sums("T", "")} {"LABEL(text=Remark newline=yes) " * tall}) '
            'FOOTER(FORMULA(value="string(@page) + \'.of.\' + string(@pages)"))')


def amounts(cents, mark=''):
    return Counter(f'{mark}{n // 100}.{n % 100:02}' for n in cents)


def check(i, columns, tall):
    pages = subprocess.run(['pdftotext', '-layout', f'{i}.pdf', '-'], capture_output=True, text=True, check=True).stdout
    pages = [page.split() for page in pages.split('\f')[:-1]]
    rows = database.execute(f'select * from t{i} order by name').fetchall()
    sums = ', '.join(f'sum(a{c})' for c in range(columns))
    wanted = amounts(database.execute(f'select {sums} from t{i}').fetchone(), 'T')
    last = {}
    for city, name, *group in database.execute(f'select city, max(name), {sums} from t{i} group by city'):
        last[city] = name
        wanted += amounts(group, 'S')
    for row in rows:
        wanted += amounts(row[2:])
    seen = Counter(word for page in pages for word in page if re.fullmatch(r'[ST]?\d+\.\d\d', word))
    assert seen == wanted, (wanted - seen, seen - wanted)
    for number, page in enumerate(pages, 1):
        names = [word for word in page if re.fullmatch(r'R\d+', word)]
        assert f'{number}.of.{len(pages)}' in page, (number, page)
        assert names or tall, f'page {number} has no rows'
        assert names or not any(word == 'Total' or word.startswith('Head.') for word in page), f'alone on page {number}'
        for word in page:
            assert not word.startswith('Sub.') or last[word[4:]] in names, f'{word} is alone on page {number}'
        before = sum(row[2] for row in rows if not names or row[0] < names[0])
        assert f'Carried:{before // 100}.{before % 100:02}' in page, (number, before, page[:3])


def add_cross_table(i, months, kinds):
    """Each amount is its month and kind."""
    database.execute(f'create table t{i} (month, kind, amount)')
    database.executemany(f'insert into t{i} values (?, ?, ?)',
                         [(f'M{m}', f'K{k}', 1000000 + m * 1000 + k) for m in range(months) for k in range(kinds)])
    with open(f'{i}.srd', 'w') as file:
        file.write('ravelin() PAGE(paper=A4 margins=50) SOURCE(COLUMN(name=month visible=no) COLUMN(name=kind visible=no) '
                   f'COLUMN(name=amount type=long visible=no)) RETRIEVE(statement="select * from t{i}") DETAIL(height=0) '
                   f'HEADER(LABEL(text=Months font=Bold 14) LABEL(text=Sold)) TOTALS({"LABEL(text=Remark newline=yes) " * random.randint(0, 40)} '
                   'CROSSTAB(title=Sales newline=yes category.from=kind series.from=month values.from="sum(amount)"))')


def check_cross_table(i, months, kinds):
    text = subprocess.run(['pdftotext', '-layout', f'{i}.pdf', '-'], capture_output=True, text=True, check=True).stdout
    pages = [page.split() for page in text.split('\f')]
    for m in range(months):
        for k in range(kinds):
            found = [page for page in pages for word in page if word == str(1000000 + m * 1000 + k)]
            assert len(found) == 1 and f'M{m}' in found[0] and f'K{k}' in found[0], (m, k, len(found))


def check_levels(i):
    """Texts of different sizes stand on one line: a fifth of their height lies below it."""
    text = subprocess.run(['pdftotext', '-bbox', '-l', '1', f'{i}.pdf', '-'], capture_output=True, text=True, check=True).stdout
    feet = []
    for word in ['Months', 'Sold']:
        top, bottom = map(float, re.search(rf'yMin="(\S+)" xMax="\S+" yMax="(\S+)">{word}<', text).groups())
        feet.append(bottom - (bottom - top) * .21)
    assert abs(feet[0] - feet[1]) < .8, feet


def add_letter(i):
    tabs = r'{\rtf1\ansi\pard\tqr\tx5000 Ox\tab 1204.50\par Elk\tab 7.00\par\pard\tqdec\tx5000 Cat\tab 300.25\par Dog\tab 8.5\par}'
    with open(f'{i}.srd', 'w') as file:
        file.write('ravelin(processing=document) SOURCE(COLUMN(name=name)) PAGE(paper=A4 margins=50)\n' + tabs)


def check_letter(i):
    """Amounts with two places end alike at right and decimal stops, others have their point below theirs."""
    text = subprocess.run(['pdftotext', '-bbox', f'{i}.pdf', '-'], capture_output=True, text=True, check=True).stdout
    ends = [float(end) for end in re.findall(r'xMax="(\S+)" yMax="\S+">[0-9]', text)]
    assert len(ends) == 4 and max(ends[:3]) - min(ends[:3]) < 1 and 3 < ends[0] - ends[3] < 8, ends


cases = []
for i in range(1, layouts + 1):
    columns, tall = random.choice([1, 3, 8, 12, 20, 25]), random.choice([0, 0, 5, 100])
    database.execute(f'create table t{i} (name, city, {", ".join(f"a{c}" for c in range(columns))})')
    city = 0
    for row in range(random.choice([1, 7, 30, 40, 44, 45, 46, 47, 48, 150, 400])):
        city += random.random() < .25
        values = [random.randint(100, 9999999) for _ in range(columns)]
        database.execute(f'insert into t{i} values ({", ".join("?" * (columns + 2))})', [f'R{row:04}', f'C{city:03}', *values])
    with open(f'{i}.srd', 'w') as file:
        file.write(definition(i, columns, tall))
    cases.append((i, columns, tall))
tables = [(layouts + 1, 12, 3), (layouts + 2, 30, 40), (layouts + 3, random.randint(1, 40), random.randint(1, 200))]
for table in tables:
    add_cross_table(*table)
letter = layouts + len(tables) + 1
add_letter(letter)
database.commit()
with open('paper.kxs', 'w') as file:
    file.write(SCRIPT)
subprocess.run([kx, 'run', 'paper.kxs', str(letter)], check=True, timeout=250)
for judge, case in [(check, case) for case in cases] + [(check_cross_table, table) for table in tables] + \
        [(check_levels, tables[0][:1]), (check_letter, (letter,))]:
    try:
        judge(*case)
    except AssertionError as problem:
        sys.exit(f'seed {seed}, layout {case}: {problem}')
