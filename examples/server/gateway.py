#!/usr/bin/env python3
"""What a web server does with the page of a server for scripts: gateway.py PORT CLASS FUNCTION NAME=VALUE ..."""
import socket, struct

def text(value):                      # its length with the 0 at the end, and UTF-16; all numbers are big-endian
    return struct.pack(">I", len(value.encode("utf-16-be")) // 2 + 1) + value.encode("utf-16-be") + bytes(2)

def ask(port, name, function, parameters):
    pairs = b"".join(text(key) + text(value) for key, value in parameters.items())
    message = struct.pack(">H6sBBIIH8sBB", 18, b"SMIMSG", 0, 0, 1, 0, 12, b"SESNSRVC", 0, 127) + text(name) \
        + text(function) + struct.pack(">I", len(parameters)) + pairs + bytes(4)
    with socket.create_connection(("127.0.0.1", port)) as server, server.makefile("rb") as answers:
        server.sendall(struct.pack(">I", len(message)) + message)
        answer = answers.read(struct.unpack(">I", answers.read(4))[0])
    return answer[18] == 0xF0, answer[23:-2].decode("utf-16-be")


if __name__ == "__main__":
    import sys
    print(ask(int(sys.argv[1]), *sys.argv[2:4], dict(word.split("=", 1) for word in sys.argv[4:]))[1])
