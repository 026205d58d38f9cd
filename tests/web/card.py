"""The print server as `./run --console` starts it, in a network and a folder of its own."""
import http.client
import os
import signal
import socket
import ssl
import subprocess
import sys
import tempfile

sys.path.append(os.path.join(os.path.dirname(os.path.realpath(__file__)), "../support"))
import waiting
from waiting import check, until

address, plain_port, secure_port = "127.0.0.1", 8080, 8443  # of the card's web server


class Card:
    def __init__(self, program, *options):
        self.command = [program, "--console", *options]
        self.start()

    def start(self):
        self.output = open("output", "w+b")
        self.process = subprocess.Popen(self.command, stdin=subprocess.PIPE, stdout=self.output, stderr=subprocess.STDOUT)
        assert until(lambda: self.said("secure web")), open("output", errors="replace").read()[-3000:]

    def said(self, text):
        with open("output", "rb") as file:
            return text.encode() in file.read()

    def order(self, text):
        self.process.stdin.write(text.encode() + b"\n")
        self.process.stdin.flush()

    def stop(self):
        self.process.send_signal(signal.SIGTERM)
        return self.process.wait(waiting.patience)


class Answer:
    def __init__(self, reply):
        self.status, self.headers = reply.status, reply.headers
        self.body = reply.read().decode(errors="replace")


def ask(path, method="GET", headers={}, body=None, secure=False, port=None):
    """One request on a connection of its own; None when it is dropped without an answer."""
    anyone = ssl._create_unverified_context()
    connection = (http.client.HTTPSConnection(address, port or secure_port, timeout=60, context=anyone) if secure
                  else http.client.HTTPConnection(address, port or plain_port, timeout=60))
    try:
        connection.request(method, path, body, headers)
        return Answer(connection.getresponse())
    except (http.client.HTTPException, ConnectionError, socket.timeout, ssl.SSLError):
        return None
    finally:
        connection.close()


def panel(*commands):
    return subprocess.run(["nc", "-N", "-U", "state/printer"], input="\n".join(commands).encode() + b"\n",
                          capture_output=True, timeout=waiting.patience).stdout.decode()


def in_own_network(test, *options):
    """Runs the test where no other program has its ports, on a card with these options. Without the right to make a network it is
    skipped."""
    if os.environ.get("OWN_NETWORK") != "1":
        if subprocess.run(["unshare", "-rn", "true"], capture_output=True).returncode != 0:
            print("skipped: needs the right to make a network namespace")
            sys.exit(77)
        os.environ["OWN_NETWORK"] = "1"
        os.execvp("unshare", ["unshare", "-rn", sys.executable] + sys.argv)
    subprocess.run(["ip", "link", "set", "lo", "up"])
    arguments = [os.path.abspath(each) for each in sys.argv[1:]]
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        card = Card(arguments[0], *options)
        try:
            test(card, *arguments[1:])
        finally:
            card.process.kill()
    waiting.finish()
