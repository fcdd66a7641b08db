"""A line to an FTP server on this machine that breaks again and again: cutting_line.py PORT PIECES

Passes control and data connections on to the server at PORT, and cuts each of them after a random number of up to twice so many PIECES,
without a goodbye. A command is a piece, and so is a reply: now and then a command is carried out, and nobody hears of it. Time does not
count, so a busy machine makes the line no worse. Prints its own port and serves until its input ends.
"""
import itertools
import random
import re
import socket
import struct
import sys
import threading

PORT, PIECES = int(sys.argv[1]), int(sys.argv[2])
RESET = struct.pack("ii", 1, 0)


def cut(ends):
    for end in ends:
        try:
            end.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, RESET)
            end.shutdown(socket.SHUT_RDWR)
        except OSError:  # it has ended by itself
            pass


def passed_on(port):
    """The port of a new line to that one."""
    listener = socket.create_server(("127.0.0.1", 0))
    threading.Thread(target=serve, args=(listener, port, 1), daemon=True).start()
    return listener.getsockname()[1]


def with_our_port(reply):
    if match := re.match(rb"229 .*\(\|\|\|(\d+)\|\)", reply):
        return b"229 at (|||%d|)\r\n" % passed_on(int(match[1]))
    if match := re.match(rb"227 .*\((?:\d+,){4}(\d+),(\d+)\)", reply):
        return b"227 at (127,0,0,1,%d,%d)\r\n" % divmod(passed_on(int(match[1]) * 256 + int(match[2])), 256)
    return reply


def copy(source, target, change, counter, last):
    try:
        with source.makefile("rb") as pieces:
            while piece := pieces.readline() if change else source.recv(65536):
                if next(counter) >= last:
                    return cut([source, target])
                target.sendall(change(piece) if change else piece)
        target.shutdown(socket.SHUT_WR)
    except OSError:  # cut
        pass


def serve(listener, port, most=None):
    with listener:
        while most is None or most > 0:
            client = listener.accept()[0]
            most = most and most - 1
            try:
                server = socket.create_connection(("127.0.0.1", port))
            except OSError:  # the server has given up since
                client.close()
                continue
            change = with_our_port if most is None else None
            life = (itertools.count(), random.randint(0, 2 * PIECES))
            threading.Thread(target=copy, args=(client, server, None, *life), daemon=True).start()
            threading.Thread(target=copy, args=(server, client, change, *life), daemon=True).start()


main = socket.create_server(("127.0.0.1", 0))
threading.Thread(target=serve, args=(main, PORT), daemon=True).start()
print(main.getsockname()[1], flush=True)
sys.stdin.read()
