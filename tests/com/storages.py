"""Has storages.kxs extend a file that gsf has made and write one of its own, and reads both with olefile.

Usage: storages.py KX [MEMBERS PIECES]      the large stream has so many pieces of 100,000 bytes"""
import os, re, subprocess, sys, tempfile
from pathlib import Path

import olefile

members, pieces = map(int, sys.argv[2:] or (3000, 80))  # enough for a list of FAT sectors
script = Path(__file__).with_name("storages.kxs")


def contents(name):
    with olefile.OleFileIO(name, raise_defects=olefile.DEFECT_INCORRECT) as file:
        return {"/".join(path): file.openstream(path).read() for path in file.listdir()}


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    os.mkdir("inner")
    Path("inner/note").write_bytes("Grüße".encode("utf-16le"))
    Path("large").write_bytes(os.urandom(70000))
    subprocess.run(["gsf", "createole", "theirs", "inner", "large"], check=True, capture_output=True)
    before = contents("theirs")
    Path("cut").write_bytes(Path("theirs").read_bytes()[:-3000])
    printed = subprocess.check_output([sys.argv[1], "run", script, str(members), str(pieces)], text=True).splitlines()
    expected = re.findall(r"// expect: (.*)", script.read_text())
    assert printed == expected, "\n".join(f"{a!r}, expected {b!r}" for a, b in zip(printed, expected) if a != b)
    assert contents("theirs") == before | {"added": b"a\0b\0"}
    assert contents("copy") == {"moved/note": before["inner/note"]}
    assert (contents("old"), contents("new")) == ({"early": b""}, {"early": b"", "inner/late": b"y\0"})
    assert contents("ours") == {f"m{n}": str(n).encode("utf-16le") for n in range(members)} | {"large": b"x\0" * 50000 * pieces}
