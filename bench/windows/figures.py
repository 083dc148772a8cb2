"""The figures of the window system beside their goals (docs/inside/windows.md); a part of bench/run."""
import re, statistics, subprocess
from pathlib import Path

here = Path(__file__).resolve().parent
root = here.parent.parent


def line(work, figure, goal, unit):
    print(f"{work:58}{figure:9.2f}{goal:9.2f}  {unit}{'' if figure <= goal else '   MISSED'}", flush=True)


def write_buttons():
    text = "global type w_buttons from window\nwidth = 5851; height = 3200\nend type\n"
    for n in range(200):
        text += (f"type b{n} from commandbutton within w_buttons\nx = {32 + n % 10 * 576}; y = {32 + n // 10 * 144}; "
                 f'width = 540; height = 104; text = "Button {n}"\nend type\n')
    Path("w_buttons.srw").write_text(text)


def wake_ups(command):
    """Of all threads on a desktop, in three seconds after the caret has come to rest; None without a desktop."""
    watch = '"$@" & sleep 13; cat /proc/$!/task/*/status; echo ====; sleep 3; cat /proc/$!/task/*/status; kill $!'
    run = subprocess.run([root / "tests/desktop/desktop.sh", "sh", "-ec", watch, "sh", *command], stdout=subprocess.PIPE, text=True)
    if run.returncode:
        return None
    counts = r"(?ms)^Pid:\s*(\d+).*?^voluntary_ctxt_switches:\s*(\d+)"
    before, after = (dict(re.findall(counts, half)) for half in run.stdout.split("===="))
    return sum(int(count) - int(before.get(thread, 0)) for thread, count in after.items())  # some end meanwhile


def measure(kx, rounds, seconds, megabytes):
    write_buttons()
    subprocess.run([kx, "compile", "-o", "bench.kxl", here / "work.kxs", "w_buttons.srw", root / "tests/scripts/windows/n_user.sru"], check=True)
    subprocess.run(f"cc -O2 -o floor '{here}/floor.c' $(pkg-config --cflags --libs pangocairo)", shell=True, check=True)
    command = lambda work: [kx, "run", "bench.kxl", "bench", work]
    printed = lambda work: subprocess.check_output(command(work), text=True).split()
    medians = lambda work: [statistics.median(map(float, column)) for column in zip(*(printed(work) for _ in range(rounds)))]

    print(f"\n{'windows':58}{'is':>9}{'goal':>9}")
    line("drawing libraries in an application without windows", printed("plain") != ["false"], 0, "")
    own, floor = map(statistics.median, zip(*((seconds(command("first"), []), seconds(["./floor"], [])) for _ in range(rounds))))
    line("start to first pixels, 200 controls", own * 1000, floor * 1500, "ms (1.5 times a C program that only draws)")
    line("  its private memory", megabytes(command("first")), megabytes(["./floor"]) + 7, "MB (7 more than that)")
    another, again, message = medians("more")
    line("one more such window", another, 15, "ms")
    line("painting all of it again", again, 3, "ms")
    for work, name in ("box", "list box"), ("view", "list view"), ("tree", "tree"):
        appended, size, page, ordered = medians(work)
        line(f"100,000 items into a {name}", appended, 0.2, "s")
        line("  kept sorted", ordered, 0.6, "s")
        line("  each", size, 250, "bytes")
        line("  a page of scrolling", page, 2, "ms")
    line("key to pixels in a megabyte of text", *medians("typing"), 1, "ms")
    line("a message that no script wants, with the script's send", message, 0.2, "microseconds")
    if (count := wake_ups(command("idle"))) is not None:
        line("wake-ups in three idle seconds", count, 0, "")
    line("growth by 1,000 windows opened and closed", float(*printed("many")), 100, "KB (the allocator's noise)")
