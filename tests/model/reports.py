#!/usr/bin/env python3
"""Random reports beside a model of their pages. Scripts change the look, a rate or the texts while they print.

Usage: tests/model/reports.py KX [REPORTS [FIRST_SEED]]

The model knows no layout. It reads the pages back with pdftotext and knows what each copy must have: all rows in order,
each word of theirs once, the sums of just these rows, and page numbers. Nothing may cover anything else, or stand in the
margins. A report that differs stays as report-SEED.*"""
import os, random, re, shutil, subprocess, sys, tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

MARGIN = 30  # pixels, on all sides

SCRIPT = '''-- reports.sra --
global type reports from application
end type
global variables
  long g_rate = 1, g_more = 0
end variables
function string content (string name)
  string text
  long file = fileopen(name, textmode)
  filereadex(file, text)
  fileclose(file)
  return text
end function
event open (string seeds)
  n_report rows
  string error
  long seed
  printsetprinter("PDF")
  for seed = long(left(seeds, pos(seeds, "-") - 1)) to long(mid(seeds, pos(seeds, "-") + 1))
    rows = create n_report
    g_rate = 1
    g_more = 0
    rows.changes = content(string(seed) + ".changes")
    if rows.create(content(string(seed) + ".srd"), error) <> 1 then messagebox(string(seed), error)
    rows.importfile(string(seed) + ".txt")
    if rows.print(false) <> 1 then messagebox(string(seed), rows.describe("ravelin.error"))
    destroy rows
  end for
end event
-- f_amount.srf --
global function long f_amount (long amount)
  return amount * g_rate
end function
-- f_more.srf --
global function string f_more (string text)              // with further words while g_more is set
  if g_more = 0 then return text
  return text + fill(" more", 5 * g_more)
end function
-- n_report.sru --
global type n_report from datastore
  string changes                                         // lines of COPY.PAGE CHANGE; printstart is 0.0
end type
subroutine change (string at)
  long first = pos("~n" + changes, "~n" + at + " "), last
  string text
  if first = 0 then return
  last = pos(changes + "~n", "~n", first)
  text = mid(changes, first + len(at) + 1, last - first - len(at) - 1)
  if left(text, 5) = "rate=" then
    g_rate = long(mid(text, 6))
  elseif left(text, 5) = "more=" then
    g_more = long(mid(text, 6))
  else
    text = modify(text)
    if text <> "" then messagebox(at, text)
  end if
end subroutine
event printstart
  change("0.0")
end event
event printpage
  change(string(copy) + "." + string(pagenumber))
end event
'''


class Report:
    def __init__(self, seed):
        r = self.r = random.Random(seed)
        self.seed, self.copies, self.levels, self.form = seed, r.choice([1, 1, 2, 3]), r.choice([0, 0, 1, 2]), r.random() < 0.3
        self.rows = [{"amount": r.randint(0, 999), "words": self.words(), "others": self.words() if r.random() < 0.3 else 0,
                      "keys": None} for _ in range(r.choice([0, 1, 5, 30, 60]))]
        keys = [0, 0]
        for row in self.rows:
            if r.random() < 0.2: keys = [keys[0] + 1, keys[1] + 1]
            elif r.random() < 0.2: keys = [keys[0], keys[1] + 1]
            row["keys"] = keys
        # The rate may only change before a copy's first page, or its own rows would have several.
        self.changes = {}
        if r.random() < 0.6:
            for _ in range(r.randint(1, 4)):
                copy = r.randint(0, self.copies)
                page = r.choice([1, 1, 2, 3, 5]) if copy else 0
                self.changes[copy, page] = self.change(page < 2)
        # A text that goes on over a page must keep its lines.
        is_tall = any("more=" in change for change in self.changes.values()) or any(row["words"] + row["others"] > 12 for row in self.rows)
        if is_tall: self.changes = {at: change for at, change in self.changes.items() if at[1] < 2 or "font" not in change}

    def words(self):
        return self.r.choice([0, 0, 0, 1, 3, 12]) if self.r.random() < 0.998 else 400

    def change(self, is_first):
        r = self.r
        return r.choice([f"ravelin.page.landscape={r.choice(['yes', 'no'])}", f'ravelin.font="Roboto {r.randint(7, 10 if self.form else 14)}"',
                         f"more={r.randint(0, 6)}", f"rate={r.randint(2, 9)}" if is_first else f"more={r.randint(0, 3)}",
                         f"ravelin.page.paper={r.choice(['A5', 'A6'])}", f"name.width={r.randint(90, 200)}",
                         f'HEADER(LABEL(text=COPY newline=yes height={r.randint(10, 90)}))',
                         f'FOOTER(LABEL(text=COPY newline=yes height={r.randint(24, 40)}))',
                         'TOTALS(LABEL(text=Thanks newline=yes))'])

    def definition(self):
        r = self.r
        groups = "".join(f'GROUP(name=by{level} on=k{level} {r.choice(["", "ownpage=yes" if len(self.rows) < 40 else ""])} '
                         f'HEADER(FORMULA(value="\'head\' + string(k{level})")) '
                         f'FOOTER(FORMULA(value="\'g\' + string(sum(f_amount(amount) per by{level}))")))' for level in range(self.levels))
        name = 'value="f_more(name)" grow=yes'
        other = 'value=other grow=yes' + r.choice(["", ' font="Roboto 13"'])
        amount = 'value="\'a\' + string(f_amount(amount))"'
        if self.form:   # each line is 19 pixels below the one before, though the boxes are higher
            detail = (f'DETAIL(FORMULA(name=name_ {name} x=0 y=0 width=150) FORMULA(name=other_ {other} x=160 y={r.choice([0, 7])} width=100) '
                      f'FORMULA({amount} x=0 y=19 width=100) LABEL(text=below x=0 y=38))')
        else:
            detail = f'FORMULA(name=name_ {name} width=110 label=Name) FORMULA(name=other_ {other} width=100 label=Other) FORMULA({amount} width=60 label=Amount)'
        of_pages = r.choice(["", "FORMULA(newline=yes width=150 grow=yes value=\"if @pages > 2 then 'There are ' + string(@pages) + ' pages in all, which have to be kept together' else ''\")"])
        of_row = r.choice(["", "FORMULA(newline=yes width=150 grow=yes value=\"'Up ' + fill('to it ', 10 + mod(len(name), 150))\")"])
        return (f'ravelin(processing={"form" if self.form else "grid"}) PAGE(paper={r.choice(["A5", "A6"])} margins={MARGIN} copies={self.copies} landscape={r.choice(["yes", "no"])}) '
                'SOURCE(COLUMN(name=name visible=no) COLUMN(name=other visible=no) COLUMN(name=amount type=long visible=no) COLUMN(name=k0 type=long visible=no) COLUMN(name=k1 type=long visible=no)) '
                f'HEADER(LABEL(text=R{self.seed}) {of_pages}) {detail} {groups} '
                'TOTALS(FORMULA(value="\'t\' + string(sum(f_amount(amount)))")) '
                f'FOOTER(FORMULA(value="\'p\' + string(@page) + \'.\' + string(@pages)" width=100) FORMULA(value="\'s\' + string(sum(f_amount(amount) per page))" width=100) {of_row})')

    def write(self):
        text = lambda letter, n, count: " ".join([f"{letter}{n}"] + [f"{letter}{n}.{i}" for i in range(count)])
        lines = [f'{text("r", n, row["words"])}\t{text("o", n, row["others"])}\t{row["amount"]}\t{row["keys"][0]}\t{row["keys"][1]}'
                 for n, row in enumerate(self.rows)]
        changes = "\n".join(f"{copy}.{page} {change}" for (copy, page), change in self.changes.items())
        for name, content in ("srd", self.definition()), ("txt", "\r\n".join(lines)), ("changes", changes):
            Path(f"{self.seed}.{name}").write_text(content, newline="")

    def check(self):
        """What is wrong with the pages; nothing if they are as they must be."""
        pages = subprocess.run(["pdftotext", "-bbox", f"R{self.seed}.pdf", "-"], capture_output=True, text=True).stdout.split("<page ")[1:]
        copies = []
        for page in pages:
            width, height = [float(n) for n in re.findall(r'(?:width|height)="([\d.]+)"', page)[:2]]
            words = [([float(n) for n in at], word) for *at, word in re.findall(r'xMin="([-\d.]+)" yMin="([-\d.]+)" xMax="([-\d.]+)" yMax="([-\d.]+)">(.*?)<', page)]
            words.sort(key=lambda one: (round(one[0][1]), one[0][0]))
            margin = MARGIN * .75 - 2
            for i, ((x, y, right, bottom), word) in enumerate(words):
                if x < margin or y < margin or right > width - margin or bottom > height - margin: return f"'{word}' stands in the margin"
                for (l, t, r, b), other in words[:i]:
                    if min(right, r) - max(x, l) > 1 and min(bottom, b) - max(y, t) > 0.3 * (bottom - y): return f"'{word}' covers '{other}'"
            number = [word for _, word in words if re.fullmatch(r"p\d+\.\d+", word)]
            if len(number) != 1: return f"numbers of a page: {number}"
            if number[0].startswith("p1."): copies.append([])
            copies[-1].append(([int(n) for n in number[0][1:].split(".")], [word for _, word in words]))
        if len(copies) != self.copies: return f"{len(copies)} copies"
        rate = 1
        for copy, pages in enumerate(copies, 1):
            for key in (0, 0), (copy, 1):
                if copy > 1 and not key[0]: continue
                change = self.changes.get(key, "")
                if change.startswith("rate="): rate = int(change[5:])
            if wrong := self.check_copy(copy, pages, rate): return f"copy {copy}: {wrong}"

    def check_copy(self, copy, pages, rate):
        count = len(pages)
        changes = {page: change for (c, page), change in self.changes.items() if c == copy and page <= count}
        # Nobody is told of other texts from a script, so their further pages are only known when they come.
        last_change = count if any("more=" in change for change in changes.values()) else max(changes, default=0)
        if [number for (number, _), _ in pages] != [*range(1, count + 1)]: return "page numbers"
        for (number, known), words in pages:
            if number >= last_change and known != count: return f"page {number} says {known} pages, not {count}"
            begun = sum(self.rows[int(word[1:])]["amount"] for word in words if re.fullmatch(r"r\d+", word)) * rate
            if f"s{begun}" not in words: return f"page {number} hasn't the sum {begun}"
        all_words = [word for _, words in pages for word in words]
        for letter, count_of in ("r", "words"), ("o", "others"):
            wanted = [word for n, row in enumerate(self.rows) for word in [f"{letter}{n}"] + [f"{letter}{n}.{i}" for i in range(row[count_of])]]
            seen = [word for word in all_words if re.fullmatch(letter + r"\d+(\.\d+)?", word)]
            if seen != wanted: return f"words: {[a for a in wanted if a not in seen][:5]} are missing, {len(seen)} for {len(wanted)}"
        amounts = [row["amount"] * rate for row in self.rows]
        figures = lambda letter: [int(word[1:]) for word in all_words if re.fullmatch(letter + r"\d+", word)]
        if figures("a") != amounts: return f"amounts: {figures('a')[:5]}"
        if figures("t") != [sum(amounts)]: return f"total {figures('t')}, not {sum(amounts)}"
        groups = []
        for level in reversed(range(self.levels)):
            sums = {}
            for row, amount in zip(self.rows, amounts): sums[tuple(row["keys"][:level + 1])] = sums.get(tuple(row["keys"][:level + 1]), 0) + amount
            groups += sums.values()
        if sorted(figures("g")) != sorted(groups): return f"sums of groups {figures('g')}, not {groups}"


def run(seeds):
    """Prints these reports in one process, and tells of those that differ."""
    reports = [Report(seed) for seed in seeds]
    for report in reports: report.write()
    said = subprocess.run([kx, "run", "reports.kxl", "reports", f"{seeds[0]}-{seeds[-1]}"], capture_output=True, text=True)
    wrong = [(report.seed, difference) for report in reports if (difference := report.check())]
    if said.stdout or said.stderr or said.returncode: wrong.append((seeds[0], said.stdout + said.stderr + str(said.returncode)))
    for seed, difference in wrong:
        print(f"report {seed}: {difference}", flush=True)
        for file in *Path().glob(f"{seed}.*"), Path(f"R{seed}.pdf"):
            if file.exists(): shutil.copy(file, started / f"report-{file.name}")
    return len(wrong)


if __name__ == "__main__":
    kx, count, first = Path(sys.argv[1]).resolve(), *map(int, [*sys.argv[2:], 20, 1][:2] if len(sys.argv) < 4 else sys.argv[2:4])
    started = Path.cwd()
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        os.environ |= {"KX_PRINT_FOLDER": folder, "KX_SETTINGS": "/dev/null", "LC_ALL": "C.UTF-8"}
        Path("reports.kxs").write_text(SCRIPT)
        subprocess.run([kx, "compile", "-o", "reports.kxl", "reports.kxs"], check=True)
        parts = [range(seed, min(seed + 20, first + count)) for seed in range(first, first + count, 20)]
        with ThreadPoolExecutor(3) as pool: wrong = sum(pool.map(run, parts))
    sys.exit(wrong > 0)
