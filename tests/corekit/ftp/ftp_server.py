"""A small FTP server on loopback for the tests: ftp_server.py FOLDER [option ...]

FOLDER is its root; "anna" with the password "secret" lands in /home/anna. With "old" it knows no MLSD and no EPSV, and hangs up
at OPTS; with "strict" it says so before. With "falters" it breaks off at the first PASV, and with "impatient" after three idle
seconds. With "windows" it does not tell upper from lower case in the last part of a path, and reads paths as Latin-1 until it is
asked for UTF-8. With "cuts" it lists only the first entry of a folder, and says so. With "full" it has no place for the first
login. With "counts" the file "listings" in FOLDER grows by a byte with each listing. With "agrees" any folder can be entered,
whether it is there or not. With "accounts" everybody but anna sees the folder of his name as the root, and can't login while
there is a file "closed NAME" in FOLDER. With "raced", somebody at another address connects first to a client in active mode.
The folder "without end" is listed again and again, and the one in "long names" gives its files endless paths. Prints its port and
serves until its input ends.
"""
import os
import shutil
import socket
import socketserver
import sys
import threading
import time

ROOT = os.fsencode(sys.argv[1])
OLD = "old" in sys.argv[2:]
WINDOWS = "windows" in sys.argv[2:]
CUTS = "cuts" in sys.argv[2:]
ACCOUNTS = "accounts" in sys.argv[2:]
BROKEN_OFF = set()


class Session(socketserver.StreamRequestHandler):
    disable_nagle_algorithm = True
    timeout = 3 if "impatient" in sys.argv[2:] else None

    def reply(self, text):
        self.wfile.write(text.encode("latin-1") + b"\r\n")

    def place(self, path):
        if path.startswith(b"~"):
            return b"/home/" + path[1:]
        return os.path.normpath(os.path.join(self.folder, path or b"."))

    def disk(self, path):
        folder, name = os.path.split(ROOT + self.root + self.place(path))
        same = [other for other in os.listdir(folder) if other.lower() == name.lower()] if WINDOWS else []
        return os.path.join(folder, *same or [name])

    def handle(self):
        try:
            self.converse()
        except ConnectionError:  # a client may leave when it likes
            pass
        except TimeoutError:
            self.reply("421 idle for too long")

    def converse(self):
        self.folder, self.user, self.logged_in, self.listener, self.peer, self.renamed = b"/home/anna", b"", False, None, None, None
        self.root, self.reads_utf8 = b"", False
        self.reply("220 ready")
        for line in self.rfile:
            command, _, argument = line.rstrip(b"\r\n").partition(b" ")
            command = command.decode().upper()
            if command == "QUIT":
                return self.reply("221 bye")
            action = getattr(self, "do_" + command, None)
            if not action or (OLD and command in ("MLSD", "EPSV")):
                self.reply("502 unknown command")
            elif not self.logged_in and command not in ("USER", "PASS"):
                self.reply("530 log in first")
            elif self.renamed and command != "RNTO":
                self.reply("501 Bad sequence of commands")
            else:
                try:
                    action(argument.decode("latin-1").encode() if WINDOWS and not self.reads_utf8 else argument)
                except OSError as problem:
                    self.reply("550 " + problem.strerror)

    def do_USER(self, name):
        self.user = name
        self.reply("331 password?")

    def do_PASS(self, password):
        if "full" in sys.argv[2:] and "full" not in BROKEN_OFF:  # the first time
            BROKEN_OFF.add("full")
            return self.reply("530 Sorry, the maximum number of clients (1) for this user are already connected.")
        self.logged_in = (self.user, password) == (b"anna", b"secret")
        if ACCOUNTS and self.user != b"anna":
            self.root, self.folder = b"/" + self.user, b"/"
            self.logged_in = not os.path.exists(ROOT + b"/closed " + self.user)
        self.reply("230 welcome" if self.logged_in else "530 wrong login")

    def do_PWD(self, _):
        self.reply('257 "%s"' % self.folder.decode("latin-1"))

    def do_CWD(self, path):
        if path.endswith(b"breaks off") and path not in BROKEN_OFF:  # the first time
            BROKEN_OFF.add(path)
            return self.connection.shutdown(socket.SHUT_RDWR)
        if path.endswith(b"overcrowded"):
            return self.reply("421 Too many connections")
        if "agrees" not in sys.argv[2:]:
            os.listdir(self.disk(path))
        self.folder = self.place(path)
        self.reply("250 there")

    def do_NOOP(self, _):
        self.reply("200 fine")

    def do_OPTS(self, _):
        if "strict" in sys.argv[2:]:
            self.reply("500 unknown command")
        if OLD or "strict" in sys.argv[2:]:
            return self.connection.shutdown(socket.SHUT_RDWR)
        self.reads_utf8 = True
        self.reply("200 fine")

    def do_TYPE(self, _):
        self.reply("200 fine")

    def do_SIZE(self, path):
        self.reply("213 %d" % os.path.getsize(self.disk(path)))

    def listen(self):
        self.listener = socket.create_server(("127.0.0.1", 0))
        return self.listener.getsockname()[1]

    def do_PASV(self, _):
        if "falters" in sys.argv[2:] and "PASV" not in BROKEN_OFF:
            BROKEN_OFF.add("PASV")
            return self.connection.shutdown(socket.SHUT_RDWR)
        self.reply("227 at (127,0,0,1,%d,%d)" % divmod(self.listen(), 256))

    def do_EPSV(self, _):
        self.reply("229 at (|||%d|)" % self.listen())

    def do_PORT(self, address):
        numbers = [int(n) for n in address.split(b",")]
        self.peer = ("127.0.0.1", numbers[4] * 256 + numbers[5])
        self.reply("200 fine")

    def do_EPRT(self, address):
        self.peer = ("127.0.0.1", int(address.split(b"|")[3]))
        if "raced" in sys.argv[2:]:
            self.stranger = socket.create_connection(self.peer, source_address=("127.0.0.2", 0))
        self.reply("200 fine")

    def data(self):
        self.reply("150 here it comes")
        if self.listener:
            connection = self.listener.accept()[0]
            self.listener.close()
            self.listener = None
            return connection
        return socket.create_connection(self.peer)

    def send(self, content):
        with self.data() as connection:
            connection.sendall(content)
        self.reply("226 Output truncated to 1 matches" if CUTS else "226 done")

    def entries(self, path):
        if path.strip(b"/").endswith(b"lost+found"):
            raise PermissionError(13, "Permission denied")
        if "counts" in sys.argv[2:]:
            with open(ROOT + b"/listings", "ab") as listings:
                listings.write(b".")
        for name in sorted(os.listdir(self.disk(path)))[:1 if CUTS else None]:
            try:
                yield name, os.stat(os.path.join(self.disk(path), name))
            except FileNotFoundError:  # another client has just removed it
                pass

    def do_MLSD(self, path):
        if path.endswith(b"cut off") and path not in BROKEN_OFF:  # until a Mac has shown the folder, and once more
            if os.path.exists(self.disk(path) + b"/.DS_Store"):
                BROKEN_OFF.add(path)
            return self.connection.shutdown(socket.SHUT_RDWR)
        if path.endswith(b"on a broken disk"):
            return self.connection.shutdown(socket.SHUT_RDWR)
        if path.endswith(b"long names"):
            return self.send(b"type=dir; " + b"n" * 4_000 + b"\r\n")
        if b"long names" in path:
            return self.send(b"".join(b"type=file; %d\r\n" % number for number in range(60_000)))
        facts = [b"type=cdir; ."]
        for name, status in self.entries(path):
            kind = b"dir" if os.path.isdir(os.path.join(self.disk(path), name)) else b"file"
            when = time.strftime("%Y%m%d%H%M%S", time.gmtime(status.st_mtime)).encode()
            facts.append(b"type=%s;size=%d;modify=%s; %s" % (kind, status.st_size, when, name))
        if path.strip(b"/").endswith(b"without end"):
            facts *= 1_000_001
        self.send(b"\r\n".join(facts) + b"\r\n")

    def do_LIST(self, path):
        lines = [b"total 1"]
        for name, status in self.entries(path):
            place = os.path.join(self.disk(path), name)
            kind = b"d" if os.path.isdir(place) else b"-"
            when = time.strftime("%b %d %H:%M", time.localtime(status.st_mtime)).encode()
            if name == b"odd date":
                when = b"02.05.2024 10:15"
            if os.path.islink(place):
                kind, status, name = b"l", os.lstat(place), name + b" -> " + os.readlink(place)
            lines.append(b"%srwxr-xr-x 1 anna press %d %s %s" % (kind, status.st_size, when, name))
        self.send(b"\r\n".join(lines) + b"\r\n")

    def do_RETR(self, path):
        with open(self.disk(path), "rb") as file:
            content = file.read()
        if path.endswith((b"never connects", b"done too early")) and path not in BROKEN_OFF:  # the first time
            BROKEN_OFF.add(path)
            self.reply("150 here it comes")
            if path.endswith(b"done too early"):
                time.sleep(0.2)
                self.reply("226 done")
            return
        if path.endswith(b"replies together"):
            self.reply("150 here it comes\r\n226 done")
            time.sleep(0.2)
            with socket.create_connection(self.peer) as connection:
                return connection.sendall(content)
        if b"halved" in path:
            content = content[:len(content) // 2]
        if path.endswith(b"on a broken disk"):
            with self.data() as connection:
                time.sleep(0.2)  # libcurl loses what comes together with the first reply
                connection.sendall(content[:len(content) // 2])
            return self.reply("551 Input/output error")
        if path.endswith(b"endless"):  # until the client has enough
            with self.data() as connection:
                while True:
                    connection.sendall(b"x")
                    time.sleep(0.05)
        with self.data() as connection:
            connection.sendall(content)
        self.confirm(path)

    def confirm(self, path):
        if b"unanswered" in path:
            return self.connection.shutdown(socket.SHUT_RDWR)
        self.reply("226 done")
        while b"last words" in path and not os.path.exists(ROOT + b"/awake"):
            time.sleep(0.1)

    def do_STOR(self, path):
        if path.endswith(b"too large.tif"):  # too large for the disk
            with self.data() as connection:
                connection.recv(1)
            return self.reply("452 disk full")
        if b"strict" in path and path.endswith(b".part"):
            raise PermissionError(1, "Only PDF files are welcome")
        if b"write once" in path and path not in BROKEN_OFF:  # what an earlier attempt has left
            BROKEN_OFF.add(path)
            open(self.disk(path), "wb").close()
        if b"write once" in path and os.path.exists(self.disk(path)):
            raise PermissionError(1, "Overwrite permission denied")
        with open(self.disk(path), "wb") as file, self.data() as connection:
            while piece := connection.recv(65536):
                file.write(piece)
            if b"halved" in path or b"too much" in path:
                file.truncate(file.tell() // 2)
        if b"strict" in path and path not in BROKEN_OFF:  # the first time
            BROKEN_OFF.add(path)
            os.truncate(self.disk(path), 2)
            return self.connection.shutdown(socket.SHUT_RDWR)
        if b"overtaken" in path:  # somebody else has been quicker
            with open(self.disk(path[:path.index(b"overtaken")] + b"overtaken.pdf"), "wb") as file:
                file.write(b"theirs")
        if b"too much" in path:
            return self.reply("552 quota exceeded")
        self.confirm(path)

    def do_DELE(self, path):
        if not path.endswith(b"sticky.pdf"):  # it only says so
            os.remove(self.disk(path))
        self.reply("250 gone")

    def do_MKD(self, path):
        os.mkdir(self.disk(path))
        if path.strip(b"/").endswith(b"contested"):  # somebody else has been quicker
            raise FileExistsError(17, "File exists")
        self.reply("257 made")

    def do_RMD(self, path):
        if path.endswith(b"careless"):  # some servers take the content along
            shutil.rmtree(self.disk(path))
        else:
            os.rmdir(self.disk(path))
        self.reply("250 gone")

    def do_RNFR(self, path):
        if path.startswith(b"dropbox/"):
            return self.reply("550 Rename/move failure")
        if self.disk(path) in BROKEN_OFF:  # nobody is told that it has another name
            BROKEN_OFF.remove(self.disk(path))
            return self.connection.shutdown(socket.SHUT_RDWR)
        os.stat(self.disk(path))
        self.renamed = self.disk(path)
        self.reply("350 to what?")

    def do_RNTO(self, path):
        renamed, self.renamed = self.renamed, None
        if path.endswith(b"command lost.pdf"):
            return self.connection.shutdown(socket.SHUT_RDWR)
        os.rename(renamed, self.disk(path))
        if path.endswith(b"fetched at once.pdf"):
            os.remove(self.disk(path))
        if path.endswith((b"answer lost2.pdf", b"fetched at once.pdf")):
            return self.connection.shutdown(socket.SHUT_RDWR)
        if path.endswith((b"unconfirmed.pdf", b"/unconfirmed2.pdf")) and path not in BROKEN_OFF:  # the first time
            BROKEN_OFF.update((path, renamed))
            return self.connection.shutdown(socket.SHUT_RDWR)
        self.reply("250 renamed")


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True


server = Server(("127.0.0.1", 0), Session)
threading.Thread(target=server.serve_forever, daemon=True).start()
print(server.server_address[1], flush=True)
sys.stdin.read()
