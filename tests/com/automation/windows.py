"""One program looks at the windows of another, which only has to bear that when its settings say so.

Usage, on a session bus of its own: windows.py KX"""
import os, subprocess, sys, tempfile
from pathlib import Path

kx, here = sys.argv[1], Path(__file__).parent
SEEN = ["0", "w_a grid letter", "2 Zoë", "42[true]", "1999 11 31", "true", "one two 2122",
        "10000 0 10 Arial"]

with tempfile.TemporaryDirectory() as folder:
    settings = Path(folder, "settings.ini")
    os.environ.update(KX_REGISTRY=f"{folder}/registry", KX_SETTINGS=str(settings))
    subprocess.run([kx, "compile", "-o", f"{folder}/w.kxl", here / "windows.kxs"], check=True)
    subprocess.run([kx, "register"], check=True)
    members = subprocess.run([kx, "members", "Quarvelstone.Grid"], stdout=subprocess.PIPE, text=True, check=True).stdout
    assert "boolean SelectRow(long row, boolean select)" in members.splitlines(), members
    for allowed, seen in ("no", ["-3"]), ("yes", SEEN):
        settings.write_text(f"[automation]\nwindows={allowed}\n")
        shown = subprocess.Popen([kx, "run", f"{folder}/w.kxl", "shown"], stdout=subprocess.PIPE, text=True)
        try:
            assert shown.stdout.readline() == "ready\n"
            watcher = subprocess.run([kx, "run", f"{folder}/w.kxl", "watcher"], stdout=subprocess.PIPE, text=True, timeout=120)
            assert watcher.stdout.splitlines() == seen, watcher.stdout
        finally:
            shown.kill(), shown.wait()
