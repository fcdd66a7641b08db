"""Runs a real server on loopback for a test: real_server.py KIND FOLDER [OPTION=VALUE ...]

Prints the port once the server answers, and stops the server when its own input ends. "anna" has the password "secret".

    vsftpd      serves FOLDER to the anonymous login; knows no MLSD. upload_only=1 forbids renaming and deleting,
                max_clients=N refuses further sessions. commands=NAMES allows only these.
    pyftpdlib   serves FOLDER. rights=LETTERS as pyftpdlib spells them. While a file "hold" lies beside FOLDER, each download
                stops at its end, renames that file to "holding", and goes on when it is gone. deaf_after=COMMAND makes the
                first session that sends this command go unanswered from then on.
    imap, pop3  dovecot, with FOLDER as the maildir. tls=1 offers a certificate that nobody trusts.
    smtp        aiosmtpd, which writes to the maildir FOLDER. own=ADDRESS keeps a copy of each mail in FOLDER/../sent, puts only those to
                this address into the maildir, and answers all others with an out-of-office notice to it.
    tinyproxy, microsocks   proxies; FOLDER is not used.
"""
import ctypes
import grp
import logging
import os
import pwd
import select
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time

KIND, FOLDER = sys.argv[1:3]
OPTIONS = dict(option.split("=", 1) for option in sys.argv[3:])
UNPACKED = os.environ["TEST_SERVERS"]
WORK = tempfile.TemporaryDirectory()
HOLDER = socket.socket()


def reserve_port():
    """The system gives the port to nobody else: HOLDER stays bound, without listening, while the server listens on it."""
    HOLDER.bind(("127.0.0.1", 0))
    HOLDER.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    return HOLDER.getsockname()[1]


def write(name, text):
    path = os.path.join(WORK.name, name)
    with open(path, "w") as file:
        file.write(text)
    return path


def unpacked(path):
    if not os.path.isdir(UNPACKED):
        sys.exit("Run cmake/unpack_test_servers " + os.path.dirname(UNPACKED))
    return os.path.join(UNPACKED, path)


def vsftpd(port):
    may_change = "NO" if "upload_only" in OPTIONS else "YES"
    allowed = "cmds_allowed=" + OPTIONS["commands"] if "commands" in OPTIONS else ""
    return [unpacked("usr/sbin/vsftpd"), write("vsftpd.conf", f"""listen=YES
listen_address=127.0.0.1
listen_port={port}
run_as_launching_user=YES
seccomp_sandbox=NO
isolate=NO
isolate_network=NO
anonymous_enable=YES
ftp_username={pwd.getpwuid(os.getuid()).pw_name}
anon_root={FOLDER}
write_enable=YES
anon_upload_enable=YES
anon_mkdir_write_enable=YES
anon_other_write_enable={may_change}
anon_world_readable_only=NO
anon_umask=022
max_clients={OPTIONS.get("max_clients", 0)}
connect_from_port_20=NO
{allowed}
""")]


def dovecot(port):
    user = pwd.getpwnam("nobody") if os.getuid() == 0 else pwd.getpwuid(os.getuid())
    os.chmod(WORK.name, 0o755)
    for name in ("", "cur", "new", "tmp"):
        os.makedirs(os.path.join(FOLDER, name), exist_ok=True)
        os.chown(os.path.join(FOLDER, name), user.pw_uid, user.pw_gid)
    programs = unpacked("usr/lib/dovecot")
    module_of_2_3 = programs + "/modules/old-stats"
    os.environ["LD_LIBRARY_PATH"] = programs + ":" + module_of_2_3
    if not os.path.isdir(WORK.name + "/run"):
        os.mkdir(WORK.name + "/run")
        os.symlink(programs + "/modules", WORK.name + "/run/modules")
    key = ""
    if "tls" in OPTIONS:
        key = os.path.join(WORK.name, "key.pem")
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-subj",
                        "/CN=mail.example", "-keyout", key, "-out", key + ".crt"], check=True, capture_output=True)
    plain_port, tls_port = (0, port) if key else (port, 0)
    is_2_3 = os.path.isdir(module_of_2_3)
    settings = write("dovecot.conf", f"""{dovecot_2_3(user, key) if is_2_3 else dovecot_2_4(user, key)}
protocols = {KIND}
listen = 127.0.0.1
base_dir = {WORK.name}/run
state_dir = {WORK.name}/state
log_path = {WORK.name}/log
libexec_dir = {programs}
default_internal_user = {user.pw_name}
default_login_user = {user.pw_name}
default_internal_group = {grp.getgrgid(user.pw_gid).gr_name}
first_valid_uid = 1
auth_mechanisms = plain cram-md5
auth_failure_delay = 0
maildir_very_dirty_syncs = no
service anvil {{
  chroot =
  unix_listener anvil-auth-penalty {{
    mode = 0
  }}
}}
service {KIND}-login {{
  chroot =
  inet_listener {KIND} {{
    port = {plain_port}
  }}
  inet_listener {KIND}s {{
    port = {tls_port}
  }}
}}
""")
    # By itself dovecot would look for doveconf where the package installs it.
    filter_and_run = ["-f", "service=master", "-m", "master", "-e"] if is_2_3 else ["-F"]
    return [unpacked("usr/bin/doveconf"), "-c", settings, *filter_and_run, unpacked("usr/sbin/dovecot"), "-F", "-c", settings]


def dovecot_2_3(user, key):
    tls = f"ssl = yes\nssl_key = <{key}\nssl_cert = <{key}.crt" if key else "ssl = no"
    return f"""{tls}
import_environment = LD_LIBRARY_PATH
mail_location = maildir:{FOLDER}
passdb {{
  driver = static
  args = password=secret nodelay=y
}}
userdb {{
  driver = static
  args = uid={user.pw_uid} gid={user.pw_gid} home={FOLDER}
}}"""


def dovecot_2_4(user, key):
    tls = f"ssl = yes\nssl_server_key_file = {key}\nssl_server_cert_file = {key}.crt" if key else "ssl = no"
    return f"""dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
{tls}
import_environment {{
  LD_LIBRARY_PATH = %{{env:LD_LIBRARY_PATH}}
}}
mail_driver = maildir
mail_path = {FOLDER}
passdb static {{
  password = secret
  fields {{
    nodelay = yes
  }}
}}
userdb static {{
  fields {{
    uid = {user.pw_uid}
    gid = {user.pw_gid}
    home = {FOLDER}
  }}
}}"""


def tinyproxy(port):
    return ["tinyproxy", "-d", "-c", write("tinyproxy.conf", f"Port {port}\nListen 127.0.0.1\nLogLevel Critical\n")]


def microsocks(port):
    return ["microsocks", "-i", "127.0.0.1", "-p", str(port), "-u", "anna", "-P", "secret"]


def end_with_parent():
    set_parent_death_signal = 1
    ctypes.CDLL(None).prctl(set_parent_death_signal, signal.SIGTERM)


def answers(port):
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", port)) == 0


def start(command):
    return subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, start_new_session=True,
                            preexec_fn=end_with_parent)


def run_program(command_for):
    port = reserve_port()
    command = command_for(port)
    server = start(command)
    while not answers(port):
        if server.poll() is not None:
            sys.exit(KIND + " does not start")
        time.sleep(0.02)
    print(port, flush=True)
    while not select.select([sys.stdin], [], [], 0.2)[0]:
        if server.poll() is not None:  # It was seen to end by itself. Its owners would start it again.
            server = start(command)
    if server.poll() is None:
        os.killpg(server.pid, signal.SIGKILL)
        server.wait()


def run_pyftpdlib():
    from pyftpdlib.authorizers import DummyAuthorizer
    from pyftpdlib.handlers import FTPHandler
    from pyftpdlib.servers import FTPServer, ThreadedFTPServer

    class Handler(FTPHandler):
        authorizer = DummyAuthorizer()
        auth_failed_timeout = 0

        def pre_process_command(self, line, command, argument):
            if command == OPTIONS.get("deaf_after"):
                del OPTIONS["deaf_after"]
                # In active mode the single-threaded server does this by itself to a session now and then.
                return self.ioloop.unregister(self.socket.fileno())
            super().pre_process_command(line, command, argument)

        def on_file_sent(self, _):
            hold = os.path.join(os.path.dirname(FOLDER), "hold")
            if os.path.exists(hold):
                os.rename(hold, hold + "ing")
                while os.path.exists(hold + "ing"):
                    time.sleep(0.02)

    logging.basicConfig(level=logging.CRITICAL)
    Handler.authorizer.add_user("anna", "secret", FOLDER, perm=OPTIONS.get("rights", "elradfmw"))
    server = (FTPServer if "deaf_after" in OPTIONS else ThreadedFTPServer)(("127.0.0.1", 0), Handler)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    serve_until_input_ends(server.address[1])
    WORK.cleanup()
    os._exit(0)  # The threads of open sessions would keep the process alive.


def run_aiosmtpd():
    from aiosmtpd.controller import Controller
    from aiosmtpd.handlers import Mailbox
    from aiosmtpd.smtp import AuthResult
    from email.mime.application import MIMEApplication
    from email.mime.multipart import MIMEMultipart
    from email.mime.text import MIMEText

    def check(_server, _session, _envelope, _mechanism, login):
        return AuthResult(success=(login.login, login.password) == (b"anna", b"secret"), handled=False)

    class AnsweringWorld(Mailbox):
        def handle_message(self, message):
            sent = os.path.join(os.path.dirname(FOLDER), "sent")
            os.makedirs(sent, exist_ok=True)
            with open(os.path.join(sent, str(len(os.listdir(sent)))), "wb") as copy:
                copy.write(bytes(message))
            if message["X-RcptTo"] != OPTIONS["own"]:
                answer = MIMEMultipart("related")
                answer["From"], answer["To"], answer["Subject"] = message["X-RcptTo"], OPTIONS["own"], "Out of office"
                answer["Auto-Submitted"] = "auto-replied"
                answer.attach(MIMEText("<p>I am away.</p>", "html"))
                answer.attach(MIMEApplication(b"brochure", "pdf", name="brochure.pdf"))
                message = answer
            super().handle_message(message)

    logging.basicConfig(level=logging.CRITICAL)
    handler = AnsweringWorld if "own" in OPTIONS else Mailbox
    server = Controller(handler(FOLDER), "127.0.0.1", reserve_port(), ready_timeout=60, authenticator=check, auth_require_tls=False)
    server.start()
    serve_until_input_ends(server.port)
    server.stop()


def serve_until_input_ends(port):
    print(port, flush=True)
    sys.stdin.read()


with WORK:
    if KIND == "pyftpdlib":
        run_pyftpdlib()
    elif KIND == "smtp":
        run_aiosmtpd()
    else:
        run_program({"vsftpd": vsftpd, "imap": dovecot, "pop3": dovecot, "tinyproxy": tinyproxy, "microsocks": microsocks}[KIND])
