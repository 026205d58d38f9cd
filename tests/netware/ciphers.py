"""Simple ciphers in place of NetWare's, which nobody here knows: card_with_ciphers.cpp has the same. And how packets are signed."""

import struct

MD4_START = bytes.fromhex("0123456789abcdeffedcba9876543210")
ROUNDS = (
    (lambda b, c, d: b & c | ~b & d, 0, range(16), (3, 7, 11, 19)),
    (lambda b, c, d: b & c | b & d | c & d, 0x5A827999, (0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15), (3, 5, 9, 13)),
    (lambda b, c, d: b ^ c ^ d, 0x6ED9EBA1, (0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15), (3, 9, 11, 15)))


def md4_step(state, block):
    words = struct.unpack("<16I", block)
    start = a, b, c, d = struct.unpack("<4I", state)
    for mix, constant, order, shifts in ROUNDS:
        for step, word in enumerate(order):
            total = a + mix(b, c, d) + words[word] + constant & 0xFFFFFFFF
            shift = shifts[step % 4]
            a, b, c, d = d, (total << shift | total >> 32 - shift) & 0xFFFFFFFF, b, c
    return struct.pack("<4I", *(old + new & 0xFFFFFFFF for old, new in zip(start, (a, b, c, d))))


class Signer:
    """Of one connection. `packet` begins with its type."""

    def __init__(self, session, question):
        block = session + question + b"Authorized NetWare Client"
        self.key = md4_step(MD4_START, block.ljust(64, b"\0"))[:8]
        self.state = MD4_START

    def sign(self, packet):
        block = self.key + struct.pack("<I", len(packet)) + packet[6:58]
        self.state = md4_step(self.state, block.ljust(64, b"\0"))
        return packet + self.state[:8]

    def is_signed(self, packet):
        return self.sign(packet[:-8]) == packet


# ---------------------------------------------------------------------------------------------------------------- passwords


def password_hash(number, password):
    """Of the object with this number (4 bytes)."""
    repeated = (password or b"\0") * 16
    return bytes(repeated[i] ^ number[i % 4] ^ i for i in range(16))


def login_answer(password, question):
    return bytes(password[i] ^ password[i + 8] ^ question[i] for i in range(8))


def new_password(old, change):
    """What the end of a request to change it says."""
    return bytes(old[i] ^ change[i + 1] for i in range(16))
