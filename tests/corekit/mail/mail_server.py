"""A small mail server on loopback for the tests: mail_server.py smtp|pop3|imap FOLDER [plain|hashed]

"anna" has the password "secret"; CRAM-MD5 is offered, with "plain" only readable passwords. With "hashed" it takes only these, but
offers CRAM-MD5, too, and greets as if it knew APOP. With "rude", SMTP answers no goodbye. SMTP writes each message with
its envelope into FOLDER as "sent-N"; the others serve the files of FOLDER in the order of their names, and remove what is
deleted. A folder whose name ends in "without ids" is served by POP3 without UIDL, and by IMAP without UID EXPUNGE; there somebody
has marked the messages as deleted whose names end in "marked". POP3 gives "1" and "1 too" the same id, and "nameless" an empty
one. A folder whose name ends in "without end" is listed again and again, and where it ends in "wordy", each message is refused
with a long text. In "slow", POP3 needs two seconds to tell a size, and in "busy" it refuses to tell the ids. Prints its port and
serves until its input ends.
"""
import base64
import hmac
import os
import socket
import socketserver
import sys
import threading
import time

PROTOCOL, FOLDER = sys.argv[1], sys.argv[2]
SAVING = threading.Lock()
HASHED = "hashed" in sys.argv[3:]
PLAIN = HASHED or "plain" in sys.argv[3:]
CHALLENGE = b"<1.2@test>"
LONGEST_COMMAND = 3000
LARGEST_MAIL = 50_000_000
BROKEN_OFF = set()
LISTINGS = 1_000_001 if FOLDER.endswith("without end") else 1
WORDY = FOLDER.endswith("wordy")
LONG_NUMBER = "7" * 100_000


class Session(socketserver.StreamRequestHandler):
    disable_nagle_algorithm = True

    def reply(self, line):
        self.wfile.write(line.encode("latin-1") + b"\r\n")

    def line(self):
        line = self.rfile.readline()
        if not line:
            raise ConnectionError
        return line.rstrip(b"\r\n")

    def handle(self):
        try:
            getattr(self, PROTOCOL)()
        except ConnectionError:  # a client may leave when it likes
            pass

    def cram(self, prompt):
        self.reply(prompt + base64.b64encode(CHALLENGE).decode())
        user, answer = base64.b64decode(self.line()).split(b" ")
        return user in (b"anna", b"anna/orders") and answer == hmac.new(b"secret", CHALLENGE, "md5").hexdigest().encode()

    def plain(self, prompt, initial):
        if not initial:
            self.reply(prompt)
            initial = self.line()
        return base64.b64decode(initial) == b"\0anna\0secret"

    def sasl(self, mechanism, initial, prompt):
        if mechanism == b"CRAM-MD5" and not PLAIN:
            return self.cram(prompt)
        return mechanism == b"PLAIN" and PLAIN and self.plain(prompt, initial)

    def mechanisms(self):
        return "CRAM-MD5 PLAIN" if HASHED else "PLAIN" if PLAIN else "CRAM-MD5"

    def smtp(self):
        self.reply("220 ready")
        envelope = []
        while True:
            line = self.line()
            command = line.split(b" ")[0].upper()
            if command == b"EHLO":
                envelope = [line]
                self.reply("250-hello")
                self.reply("250-SIZE %d" % LARGEST_MAIL)
                self.reply("250 AUTH " + self.mechanisms())
            elif command == b"AUTH":
                parts = line.split(b" ")
                self.reply("235 in" if self.sasl(parts[1], b"".join(parts[2:]), "334 ") else "535 wrong login")
            elif command == b"DATA":
                self.reply("354 go on")
                while (text := self.line()) != b".":
                    envelope.append(text)
                if any(b"unanswered" in text for text in envelope):
                    return self.rfile.read()  # until the sender gives up
                if any(b"unwanted" in text for text in envelope):
                    self.reply("552-mailbox full\r\n552 see x.example")
                    continue
                with SAVING:  # who sees a file finds it whole
                    with open(FOLDER + ".draft", "wb") as file:
                        file.write(b"\n".join(envelope))
                    os.rename(FOLDER + ".draft", os.path.join(FOLDER, "sent-%d" % (len(os.listdir(FOLDER)) + 1)))
                if any(b"unconfirmed.pdf" in text for text in envelope) and "unconfirmed" not in BROKEN_OFF:  # the first time
                    BROKEN_OFF.add("unconfirmed")
                    return self.connection.shutdown(socket.SHUT_RDWR)
                envelope = []
                self.reply("250 taken")
            elif command in (b"MAIL", b"RCPT"):
                size = int((line + b" SIZE=0").split(b" SIZE=")[1])
                if b"nobody" in line or size > LARGEST_MAIL:
                    self.reply("550 nobody" if b"nobody" in line else "552 too large")
                    continue
                envelope.append(line)
                self.reply("250 fine")
            elif command == b"QUIT":
                return self.rfile.read() if "rude" in sys.argv else self.reply("221 bye")
            else:
                self.reply("250 fine")

    def messages(self):
        result = []
        for name in sorted(os.listdir(FOLDER)):
            with open(os.path.join(FOLDER, name), "rb") as file:
                result.append((name, file.read()))
        return result

    def remove(self, names):
        for name in names:
            os.remove(os.path.join(FOLDER, name))

    def pop3(self):
        self.reply("+OK <1.2@test>" if HASHED else "+OK ready")
        messages, deleted = self.messages(), []
        while True:
            words = self.line().split(b" ")
            command = words[0].upper()
            number = int(words[1]) - 1 if command in (b"RETR", b"DELE", b"TOP") else 0
            if command == b"CAPA":
                ids = "" if FOLDER.endswith("without ids") else "UIDL\r\n"
                self.reply("+OK\r\n" + ("USER" if HASHED else "SASL " + self.mechanisms()) + "\r\n" + ids + ".")
            elif command == b"USER" and HASHED:
                self.reply("+OK")
            elif command == b"PASS":
                self.reply("+OK" if words[1] == b"secret" else "-ERR wrong login")
            elif command == b"AUTH":
                self.reply("+OK in" if self.sasl(words[1], b"".join(words[2:]), "+ ") else "-ERR wrong login")
            elif command == b"STAT":
                self.reply("+OK %d 0" % len(messages))
            elif command == b"LIST" and FOLDER.endswith("slow"):
                time.sleep(2)
                self.reply("+OK 1 16")
            elif command == b"TOP":
                headers, _, body = messages[number][1].replace(b"\r\n", b"\n").partition(b"\n\n")
                lines = headers.split(b"\n") + [b""] + body.split(b"\n")[:int(words[2])]
                self.reply("+OK")
                self.wfile.write(b"".join((b"." if text.startswith(b".") else b"") + text + b"\r\n" for text in lines))
                self.reply(".")
            elif command == b"UIDL" and not FOLDER.endswith(("without ids", "busy")):
                ids = ["" if name == "nameless" else "id-" + name.removesuffix(" too") for name, _ in messages]
                ids = ["%d %s\r\n" % (i + 1, id) for i, id in enumerate(ids)]
                self.reply("+OK\r\n" + "".join(ids) * LISTINGS + ".")
            elif command == b"RETR" and WORDY:
                self.reply("-ERR " + LONG_NUMBER)
            elif command == b"RETR":
                self.reply("+OK")
                for text in messages[number][1].removesuffix(b"\r\n").split(b"\r\n"):
                    self.wfile.write((b"." if text.startswith(b".") else b"") + text + b"\r\n")
                self.reply(".")
            elif command == b"DELE":
                deleted.append(messages[number][0])
                self.reply("+OK")
            elif command == b"QUIT":
                self.remove(deleted)
                return self.reply("+OK bye")
            else:
                self.reply("-ERR unknown")

    def imap(self):
        self.reply("* OK ready")
        messages, read_only = self.messages(), False
        deleted = {number for number, message in enumerate(messages) if message[0].endswith("marked")}
        while True:
            tag, _, text = self.line().decode().partition(" ")
            words = text.split(" ")
            command = " ".join(words[:2]).upper() if words[0].upper() == "UID" else words[0].upper()
            if command == "CAPABILITY":
                self.reply("* CAPABILITY IMAP4rev1 AUTH=" + self.mechanisms().replace(" ", " AUTH="))
            elif command == "AUTHENTICATE":
                if not self.sasl(words[1].encode(), b"", "+ "):
                    self.reply(tag + " NO wrong login")
                    continue
            elif command in ("SELECT", "EXAMINE"):
                read_only = command == "EXAMINE"
                self.reply("* %d EXISTS\r\n* OK [UIDVALIDITY %s] valid" % (len(messages), LONG_NUMBER if WORDY else "7"))
                self.reply("* OK [UIDNEXT %d] next" % (100 + len(messages)))
            elif command == "UID SEARCH":
                found = range(len(messages)) if words[2] == "ALL" else deleted
                self.reply("* SEARCH" + "".join(" %d" % (100 + i) for i in found) * LISTINGS)
            elif command == "UID FETCH" and "SIZE" in text:
                self.reply("* 1 FETCH (UID %s RFC822.SIZE %d)" % (words[2], len(messages[int(words[2]) - 100][1])))
            elif command == "UID FETCH" and WORDY:
                self.reply(tag + " NO " + LONG_NUMBER)
                continue
            elif command == "UID FETCH":
                number = int(words[2]) - 100
                content = messages[number][1]
                self.reply("* %d FETCH (UID %s BODY[] {%d}" % (number + 1, words[2], len(content)))
                self.wfile.write(content)
                self.reply(")")
            elif command == "UID STORE" and not read_only:
                (deleted.add if words[3].startswith("+") else deleted.discard)(int(words[2]) - 100)
            elif command == "UID EXPUNGE" and len(text) < LONGEST_COMMAND and not FOLDER.endswith("without ids"):
                gone = [int(uid) - 100 for uid in words[2].split(",")]
                self.remove(messages[n][0] for n in gone if n in deleted)
            elif command == "EXPUNGE":
                self.remove(messages[n][0] for n in deleted)
            elif command == "LOGOUT":
                self.reply("* BYE")
            else:
                self.reply(tag + " BAD unknown")
                continue
            self.reply(tag + " OK done")
            if command == "LOGOUT":
                return


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True


server = Server(("127.0.0.1", 0), Session)
threading.Thread(target=server.serve_forever, daemon=True).start()
print(server.server_address[1], flush=True)
sys.stdin.read()
