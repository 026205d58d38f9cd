"""A directory tree for a card with ciphers: a print server with its printer, a queue, users, and the servers that know them.

    tree = Tree("LAB_TREE", unit="CN=LASER.O=LAB")
    first = DirectoryServer(wire, "FIRST", tree, folder="jobs")                       # whom the card finds
    second = DirectoryServer(Station(wire, node), "SECOND", tree, folder="jobs")      # who has the queue

Numbers are as in the directory's messages, the lowest byte first, where nothing else is said.
"""

import os
import struct

import ciphers
from stations import SAP, FileServer

ALL = 0xFFFFFFFF
NO_SUCH_ENTRY, NO_SUCH_ATTRIBUTE, WRONG_PASSWORD, NO_ACCESS = -601, -603, -669, -672
DISTINGUISHED_NAME, BINARY, ADDRESS, TYPED_NAME = 1, 9, 12, 25


def field(data):
    return struct.pack("<I", len(data)) + data + bytes(-len(data) % 4)


def name(text):
    return field((text + "\0").encode("utf-16-le"))


def typed(text, level=0, interval=0):
    return struct.pack("<II", level, interval) + name(text)


class Question:
    """Reads one."""

    def __init__(self, data):
        self.data = data

    def number(self):
        value, = struct.unpack("<I", self.data[:4])
        self.data = self.data[4:]
        return value

    def name(self):
        size = self.number()
        text, self.data = self.data[:size], self.data[(size + 3) & ~3:]
        assert text.endswith(b"\0\0"), text
        return text.decode("utf-16-le")[:-1]


class Tree:
    PRINTER, QUEUE, USER, GROUP = "CN=PRINTER.O=LAB", "CN=QUEUE.O=LAB", "CN=ANNA.O=LAB", "CN=ALL.O=LAB"

    def __init__(self, called, unit):
        self.name, self.unit = called, unit
        self.password = None  # a hash; without one there is none
        # Each object: its class, its attributes as {name: (syntax, values)}, and the servers that keep it, by name. No servers: all.
        self.objects = {
            unit: ("Print Server", {"Public Key": (BINARY, [ciphers.UNIT_KEY.attribute(b"owner")]),
                                    "Printer": (TYPED_NAME, [typed(self.PRINTER)])}, ()),
            self.PRINTER: ("Printer", {"Queue": (TYPED_NAME, [typed(self.QUEUE)])}, ()),
            self.QUEUE: ("Queue", {"Host Server": (DISTINGUISHED_NAME, [(self.server_name("SECOND") + "\0").encode("utf-16-le")])},
                         ("SECOND",)),
            self.USER: ("User", {"Message Server": (DISTINGUISHED_NAME, [(self.server_name("SECOND") + "\0").encode("utf-16-le")])}, ()),
            self.GROUP: ("Group", {"Member": (DISTINGUISHED_NAME, [(self.USER + "\0").encode("utf-16-le")])}, ())}
        self.servers = {}

    @staticmethod
    def server_name(server):
        return f"CN={server}.O=LAB"

    def add(self, server, called):
        self.servers[called] = server
        address = struct.pack("<II", 0, 12) + server.address
        self.objects[self.server_name(called)] = ("NCP Server", {"Public Key": (BINARY, [ciphers.SERVER_KEY.attribute(b"")]),
                                                                 "Network Address": (ADDRESS, [address])}, ())

    def notify(self, who, first, later):
        """In trouble the card tells this object."""
        attributes = self.objects[self.PRINTER][1]
        attributes["Notify"] = TYPED_NAME, attributes.get("Notify", (0, []))[1] + [typed(who, first, later)]


class DirectoryServer(FileServer):
    PIECE = 100  # of an answer

    def __init__(self, wire, called, tree, folder):
        super().__init__(wire, called, folder, "none", tree.QUEUE)
        self.called, self.tree = called, tree
        self.shift = len(tree.servers) << 4  # makes other numbers of each server's
        tree.add(self, called)
        self.names[self.QUEUE] = tree.QUEUE
        self.OWNER = struct.unpack(">I", self.number(tree.USER))[0]
        self.logins = {}  # what was asked, by client
        self.licensed, self.attached, self.logged_in = set(), set(), 0
        self.is_halted = False  # the queue
        self.licence_requests = 0
        self.rest = b""

    def hear_sap(self, source, _, data):
        if data[:2] in (b"\0\1", b"\0\3") and data[2:4] == b"\2\x78":
            entry = b"\2\x78" + self.tree.name.encode().ljust(32, b"_") + bytes(16) + self.address + b"\0\1"
            self.wire.send(source, SAP, b"\0" + bytes([data[1] + 1]) + entry)

    # --------------------------------------------------------------------------------------------------------- the numbers

    def number(self, called):
        """Four bytes, the same for the file server and for the directory."""
        if called == self.tree.QUEUE:
            return struct.pack(">I", self.QUEUE)
        known = {self.tree.USER: 0x0D000004, self.tree.unit: self.PRINT_SERVER}
        return struct.pack(">I", known.get(called, 0x20000000 + list(self.tree.objects).index(called)) + (self.shift << 16))

    def with_number(self, number):
        return next((each for each in self.tree.objects if self.number(each) == number), None)

    # -------------------------------------------------------------------------------------------------------- the directory

    def do_104(self, data):
        handle, = struct.unpack("<I", data[1:5])
        if handle == ALL:
            size, verb, room, version = struct.unpack("<I4xIII", data[9:29])
            assert (room, len(data)) == (6012, 17 + size), data
            answer = getattr(self, f"verb_{verb}")(Question(data[29:]), version)
            self.rest = struct.pack("<i", answer) if isinstance(answer, int) else bytes(4) + answer
        else:
            assert handle == 7 and len(data) == 5, data
        piece, self.rest = self.rest[:self.PIECE], self.rest[self.PIECE:]
        return struct.pack("<II", len(piece) + 4, 7 if self.rest else ALL) + piece

    def verb_1(self, question, _):
        flags, scope, called = question.number(), question.number(), question.name()
        assert scope == 0 and question.data == struct.pack("<IIII", 1, 0, 1, 0), question.data
        if called not in self.tree.objects:
            return NO_SUCH_ENTRY
        where = self.tree.objects[called][2]
        if not where or self.called in where:
            return struct.pack("<I", 1) + self.number(called) + bytes(4)
        if flags == 0x51:
            return NO_SUCH_ENTRY
        addresses = struct.pack("<I", 8) + field(b"\x02\x0c\x0a\0\0\1") + struct.pack("<II", 0, 12) + self.tree.servers[where[0]].address
        return struct.pack("<IIIII", 6, 0, 0, 1, 2) + addresses

    def verb_2(self, question, _):
        called = self.with_number(question.data[:4])
        return struct.pack("<III", 0, 0, 0) + name(self.tree.objects[called][0]) + name(called) if called else NO_SUCH_ENTRY

    def verb_3(self, question, _):
        assert question.number() == ALL
        called = self.with_number(question.data[:4])
        question.number()
        assert (question.number(), question.number(), question.number()) == (1, 0, 1)
        attribute = question.name()
        if not called or attribute not in self.tree.objects[called][1]:
            return NO_SUCH_ATTRIBUTE if called else NO_SUCH_ENTRY
        syntax, values = self.tree.objects[called][1][attribute]
        head = struct.pack("<IIII", ALL, 1, 1, syntax) + name(attribute) + struct.pack("<I", len(values))
        return head + b"".join(map(field, values))

    def verb_53(self, _, version):
        assert version == 1
        return name(self.tree.server_name(self.called)) + struct.pack("<III", 1, 0, 12) + self.address

    # ------------------------------------------------------------------------------------------------------------ the login

    def verb_57(self, question, _):
        assert self.with_number(question.data) == self.tree.unit
        self.logins[self.client] = os.urandom(8)
        return self.logins[self.client]

    def verb_58(self, question, _):
        for_server, rest = ciphers.from_envelope(question.data)
        under_secret, rest = ciphers.from_envelope(rest)
        text = ciphers.SERVER_KEY.decrypt(for_server, 32)
        secret, asked, password = text[:8], text[8:16], text[16:]
        stored = self.tree.password or ciphers.password_hash(self.number(self.tree.unit), b"")
        modulus = ciphers.UNIT_KEY.modulus.to_bytes(64, "big")
        if rest or asked != self.logins[self.client] or password != stored or ciphers.mixed(under_secret, secret) != modulus:
            return WRONG_PASSWORD
        self.logged_in += 1
        self.tree.ticket = os.urandom(8)
        return ciphers.mixed(self.tree.ticket + ciphers.UNIT_KEY.private, secret)

    def verb_55(self, question, _):
        assert self.with_number(question.data[:4]) == self.tree.unit
        self.tree.password = ciphers.new_password(ciphers.password_hash(self.number(self.tree.unit), b""), question.data[4:])
        return b""

    def verb_59(self, question, _):
        assert self.with_number(question.data[:4]) == self.tree.unit
        self.logins[self.client] = question.data[4:], os.urandom(8)
        return self.logins[self.client][1]

    def verb_60(self, question, _):
        random, asked = self.logins[self.client]
        prime = ciphers.UNIT_KEY.prime
        unit = (self.tree.unit + "\0").encode("utf-16-le")
        blocks, rest = ciphers.from_envelope(question.data)
        text = ciphers.SERVER_KEY.decrypt(blocks, 4 + 8 + len(prime) + 38 + len(unit))
        credential = text[12 + len(prime):]
        expected = struct.pack("<IIIIIH", 0, 60, 0, len(unit) + 22, 1, 6) + self.tree.ticket
        is_sound = credential[:30] == expected and credential[34:] == struct.pack("<HH", 0, len(unit)) + unit
        if rest or text[:12 + len(prime)] != random + asked + prime or not is_sound:
            return NO_ACCESS
        self.signers[self.client] = ciphers.Signer(prime[:16], asked)
        return b""

    # --------------------------------------------------------------------------------------- what only licensed clients may

    def do_23_1d(self, data):
        self.licence_requests += 1
        (self.licensed.add if data[0] else self.licensed.discard)(self.client)
        return b""

    def do_23_6f(self, data):
        if self.client not in self.signers or self.client not in self.licensed:
            return 0xD3, b""
        if self.is_halted:
            return 0xDA, b""
        self.attached.add(self.client)
        return b""

    def do_23_7c(self, data):
        return super().do_23_7c(data) if self.client in self.licensed & self.attached else (0xD3, b"")

    def do_23_1f(self, data):
        return b"\1\0\5\0\0\0" if data == self.number(self.tree.USER) + bytes(4) and self.client in self.licensed else (0xFC, b"")

    def do_23_11(self, _):
        return self.called.encode().ljust(48, b"\0") + bytes(80)

    def restart(self):
        super().restart()
        self.licensed.clear()
        self.attached.clear()
