"""A client made of nothing but bytes: it speaks to `kx serve` as any program in any language could."""
import re, socket, struct, subprocess, threading, time

QUEUE = "{00000000-0000-0000-0000-000000000000}"
CREATE_SESSION, DISCONNECT, CREATE_INSTANCE, DELETE_INSTANCE, RELEASE_INSTANCE = 1, 2, 3, 4, 5
INVOKE, INVOKE_ASYNC, GET_PROPERTY, SET_PROPERTY, GET_CONNECTION_INFO, STOP_CONNECT, STOP_SERVER = 6, 7, 8, 9, 12, 14, 15
DONE, FAILED, SESSION, INSTANCE, RESULT, CONNECTIONS = 0x80, 0x81, 0x82, 0x83, 0x84, 0x85
SERVICE_HEADER = struct.pack(">H8sB", 12, b"SESNSRVC", 0)


def text(value):
    return struct.pack(">I", len(value.encode("utf-16-be")) // 2 + 1) + value.encode("utf-16-be") + b"\0\0"


def long(value):
    return struct.pack(">Bi", 2, value)


def string(value):
    return b"\x06" + text(value)


def variable(value):
    return b"\x78" + text("") + b"\0\0" + value


class Reader:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, form):
        values = struct.unpack_from(">" + form, self.data, self.at)
        self.at += struct.calcsize(">" + form)
        return values[0]

    def text(self):
        size = self.take("I")
        if size == 0xFFFFFFFF:
            return None
        self.at += 2 * size
        return self.data[self.at - 2 * size:self.at - 2].decode("utf-16-be")

    def value(self):
        tag = self.take("B")
        if tag & 0x80 or tag in (0, 0x7D):
            return None
        if tag in (1, 2, 3, 4, 7, 9, 10):
            return self.take({1: "h", 2: "i", 3: "f", 4: "d", 7: "?", 9: "H", 10: "I"}[tag])
        if tag == 6:
            return self.text()
        if tag == 0x78:
            self.text(), self.take("H")
            return self.value()
        if tag == 0x7E:
            self.take("BI")
            number = self.take("I")
            return number, self.text(), self.text()
        raise ValueError(f"tag {tag:02X}")


class Refused(Exception):
    """The server has answered with an error: its text and number."""


class Peer:
    def __init__(self, port, timeout=120):
        self.socket = socket.create_connection(("127.0.0.1", port), timeout)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.sequence = 0

    def send_frame(self, message):
        self.socket.sendall(struct.pack(">I", len(message)) + message)

    def send(self, kind, body=b"", flags=0):
        self.sequence += 1
        header = struct.pack(">H6sBBII", 18, b"SMIMSG", flags, 0, self.sequence, 0)
        self.send_frame(header + SERVICE_HEADER + bytes([kind]) + body)
        return self.sequence

    def read(self, size):
        data = b""
        while len(data) < size:
            part = self.socket.recv(size - len(data))
            if not part:
                raise ConnectionError("the server has closed the connection")
            data += part
        return data

    def receive(self):
        message = self.read(struct.unpack(">I", self.read(4))[0])
        length, name, flags, service, sequence, _ = struct.unpack(">H6sBBII", message[:18])
        assert (length, name) == (18, b"SMIMSG")
        if service == 255:
            reader = Reader(message[18:])
            reader.take("I")
            raise Refused(reader.text(), 0)
        assert message[18:29] == SERVICE_HEADER
        return flags, sequence, message[29], Reader(message[30:])

    def ask(self, kind, body=b""):
        """The reader behind the header of the answer."""
        sequence = self.send(kind, body)
        while True:
            flags, answered, reply, reader = self.receive()
            if flags & 1 and answered == sequence:
                break
        if reply == FAILED:
            raise Refused(reader.text(), reader.take("h"))
        return reader

    def login(self, user="", password="", connect_string=""):
        words = QUEUE, "elsewhere", "somebody", user, password, connect_string
        reader = self.ask(CREATE_SESSION, b"".join(map(text, words)) + struct.pack(">I", 1))
        return reader.take("I"), reader.take("B")

    def create(self, name):
        return self.ask(CREATE_INSTANCE, text(QUEUE) + text(name)).take("I")

    def call(self, instance, name, *arguments, signature=""):
        body = text(QUEUE) + struct.pack(">I", instance) + text(name) + text(signature)
        reader = self.ask(INVOKE, body + struct.pack(">H", len(arguments)) + b"".join(arguments))
        result = reader.value()
        changed = [reader.value() for _ in range(reader.take("I"))]
        return (result, *changed) if changed else result

    def get(self, instance, field, kind="long"):
        reader = self.ask(GET_PROPERTY, text(QUEUE) + struct.pack(">I", instance) + text(field) + text(kind))
        return reader.value()

    def set(self, instance, field, value, kind="long"):
        self.ask(SET_PROPERTY, text(QUEUE) + struct.pack(">I", instance) + text(field) + text(kind) + value)

    def disconnect(self):
        self.ask(DISCONNECT, text(QUEUE))
        self.socket.close()


class Server:
    """`kx serve` until the end of the with block. What its scripts print is in `lines`, and what it tells its
    administrator in `log`."""

    def __init__(self, kx, *words, address="0"):
        self.process = subprocess.Popen([kx, "serve", address, *words],
                                        stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
        self.lines, self.log, self.is_asked = [], [], False
        for line in self.process.stdout:
            if line.startswith("listening on "):
                self.address = line.split()[-1]
                self.port = self.address.rpartition(":")[2]
                break
            self.lines.append(line.strip())
        else:
            raise RuntimeError("\n".join(self.lines) or "the server doesn't start")
        # A daemon: a test that fails must end, though the server hasn't
        self.reader = threading.Thread(target=self.read, daemon=True)
        self.reader.start()

    def read(self):
        for line in self.process.stdout:
            moment = re.match(r"\d{4}-\d\d-\d\d [0-9:.]+ ", line)
            if moment: self.log.append(line[moment.end():].strip())
            else: self.lines.append(line.strip())

    def await_lines(self, *expected):
        """Returns when it has printed all of them."""
        for _ in range(30000):
            if all(line in self.lines for line in expected):
                return
            if self.process.poll() is not None:
                break
            time.sleep(0.01)
        raise AssertionError(f"{expected} expected from the server (status {self.process.poll()}): {self.lines}")

    def ask_to_end(self):
        """Once only: a second signal kills a server that is just about to exit."""
        if not self.is_asked: self.process.terminate()
        self.is_asked = True

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.ask_to_end()
        try:
            self.status = self.process.wait(300)
        except subprocess.TimeoutExpired:
            self.process.kill()
            raise AssertionError(f"the server doesn't end: {self.lines}")
        self.reader.join()
