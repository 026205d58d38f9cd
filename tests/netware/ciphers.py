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


# -------------------------------------------------------------------------------------------------------------------- trees


class RsaKey:
    """A public and a private key as trees keep them."""

    def __init__(self, modulus, private_exponent, prime):
        self.modulus, self.private_exponent = modulus, private_exponent
        public = dict(BV=b"1.7b", BL=struct.pack("<I", 512), NN=modulus.to_bytes(64, "big"), EN=b"\1\0\1")
        self.public = b"PURSAF" + self.items(public)
        self.prime = prime.to_bytes(32, "big")
        self.private = b"PRRSAF" + self.items(public | dict(PN=self.prime))

    @staticmethod
    def items(items):
        return b"".join(tag.encode() + struct.pack("<H", len(value)) + value for tag, value in items.items())

    def attribute(self, owner):
        """The value of "Public Key"."""
        inner = struct.pack("<IHHHH", 1, 3, 1, len(self.public), 0) + self.public
        head = struct.pack("<IHIHQHI", 1, 4, 0, len(owner), 0, len(self.public), 0)
        return head + owner + inner

    def decrypt(self, blocks, size):
        """A text of this size: each block has 63 bytes of it, the last one what is left."""
        text = b""
        for at in range(0, len(blocks), 64):
            number = pow(int.from_bytes(blocks[at:at + 64], "big"), self.private_exponent, self.modulus)
            text += number.to_bytes(64, "big")[-min(size - len(text), 63):]
        return text


SERVER_KEY = RsaKey(0xa41085f6ca2bafc3a3a7686cc223389c8cb7dfdd0cc4e9d5b864a5b35089410e77578654aa31502c5f557ebd9bb4469a0d8615e6487826a116cfb50332afd0ef,
                    0x8c7294abf2e03923eaaa3a2bb879fc518fe92c9c07fd5e0c16411ad48962262cc3fb12c49743993ef3171ef9d8d9ee95ded749169be0cd554d608a167deceea9,
                    0xd4f1a69aef108b10f47807afd80cc4a6726520f78557fb74d6cf81d432c851bd)
UNIT_KEY = RsaKey(0xd3b9d26521d20124060f77331b02c59d4c1fa461fecd7571a77845cea482605634890c78d867c6aba1e105f6ac60b2facb7bce48f38524f32de954109097b93d,
                  0xcc639c49e8c63437b46a05a61e3324d5de80c54d9c8e770bcaa17eb227797cc8b942f7e82d1ce2122002a1e15ddab8339b41ca94a6f8b0fa0b69b3cf0994f9c1,
                  0xf518901837a34adddbfff901ce9283f0791bc7421397d47b199870d1be1224e5)


def mixed(text, secret):
    return bytes(each ^ secret[i % len(secret)] for i, each in enumerate(text))


def from_envelope(data):
    """What lies in the first one, and what follows it."""
    version, first, second, size, last = struct.unpack("<IHHHH", data[:12])
    assert (version, first, second, last) == (1, 9, 2, 0), data[:12]
    return data[12:12 + size], data[12 + (size + 3 & ~3):]
