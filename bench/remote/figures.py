"""Calls of an object in another process, beside an echo of the same length without any of it; a part of bench/run."""
import statistics, subprocess
from pathlib import Path

here = Path(__file__).resolve().parent
goal = 0.4      # of the echo's rate


def calls(kx, port, clients):
    """A second, of all clients together."""
    Path("go").unlink(missing_ok=True)
    running = [subprocess.Popen([kx, "run", "bench.kxl", "caller", port], stdout=subprocess.PIPE, text=True) for _ in range(clients)]
    for process in running:
        if process.stdout.readline() != "ready\n":
            raise SystemExit("a client can't connect")
    Path("go").touch()
    return sum(int(process.communicate()[0]) for process in running) / 2


def measure(kx, rounds):
    subprocess.run([kx, "compile", "-o", "bench.kxl", here / "calls.kxs"], check=True)
    subprocess.run(["cc", "-O2", "-o", "echo", here / "echo.c", "-lpthread"], check=True)
    server = subprocess.Popen([kx, "serve", "0", "bench.kxl", "server"], stdout=subprocess.PIPE, text=True)
    port = server.stdout.readline().rpartition(":")[2].strip()
    print(f"\n{'remote calls a second':30}{'calls':>9}{'echo':>9}{'ratio':>7}{'goal':>6}")
    for clients in 1, 32:
        pairs = [(calls(kx, port, clients), int(subprocess.check_output(["./echo", str(clients)]))) for _ in range(rounds)]
        own, echo = (statistics.median(column) for column in zip(*pairs))
        print(f"{f'{clients} clients' if clients > 1 else '1 client':30}{own:9.0f}{echo:9.0f}{own / echo:7.2f}{goal:6.2f}"
              f"{'' if own / echo >= goal else '   MISSED'}", flush=True)
    server.terminate()
    server.wait()
