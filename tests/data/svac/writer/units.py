"""The units of an access unit: parameter sets when the decoder lacks them, signatures, and units without pictures."""
from bits import START_CODE, Bits, unit

EXTENSION, SEQUENCE, PARAMETERS, SECURITY = 5, 7, 8, 9


class Units:
    """`oddness` is how often something comes that a plain stream doesn't have."""

    def __init__(self, chance, oddness):
        self.chance, self.oddness = chance, oddness
        self.stored = {SEQUENCE: {}, PARAMETERS: {}}  # what the decoder holds, by id, oldest first
        self.data = b""
        self.is_first = True

    def is_odd(self):
        return not self.is_first and self.chance.random() < self.oddness

    def put(self, kind, payload):
        chance, signature = self.chance, None
        if self.is_odd():
            alphabet = (0, 0, 0, 1, 3, 0x80, 0xFF) if 1 <= kind <= 5 else range(2, 256)
            signature = bytes(chance.choices(alphabet, k=chance.choice((1, 2, 5, 33))))
        data = unit(kind, payload, chance.randrange(4) if self.is_odd() else 1, signature)
        if START_CODE in data[3:]:
            data = unit(kind, payload)
        assert START_CODE not in data[3:]
        self.data += data + bytes(chance.randint(1, 4) if self.is_odd() else 0)
        self.is_first = False

    def send(self, kind, record):
        stored = self.stored[kind]
        stored[record.id] = record
        if len(stored) > 16:
            del stored[next(iter(stored))]
        self.put(kind, record.payload())

    def provide(self, parameters):
        for kind, record in ((SEQUENCE, parameters.sequence), (PARAMETERS, parameters)):
            if self.stored[kind].get(record.id) is not record:
                self.send(kind, record)

    def put_bystanders(self):
        chance = self.chance
        if self.is_odd():
            self.put(EXTENSION, self.extension())
        if self.is_odd():
            self.put(SECURITY, self.security())
        if self.is_odd():
            self.put(chance.choice((0, 6, 10, 11, 12, 13, 14, 15)), self.noise())
        if self.is_odd():
            self.data += unit(chance.randrange(16), self.noise(), encrypted=True)

    def noise(self):
        return bytes(self.chance.choices(range(4, 256), k=self.chance.randint(1, 9)))

    def security(self):
        bits, chance = Bits(), self.chance
        encrypts, signs, count = chance.randrange(2), chance.randrange(2), chance.randrange(3)
        bits.u(1, encrypts)
        bits.u(1, signs)
        if encrypts:
            bits.u(4, chance.getrandbits(4))
        if signs:
            bits.u(8, chance.randint(1, 255))
            bits.u(4, count)
            if count:
                bits.u(16, chance.getrandbits(16) | 0x1010)
        return bits.payload()

    def extension(self):
        bits, chance = Bits(), self.chance

        def anything(count):
            bits.u(count, chance.getrandbits(count) if chance.random() < 0.7 else 0)

        for kind in chance.choices((1, 2, 3, 4), k=chance.randrange(4)):
            bits.u(8, kind)
            anything(32)
            count = chance.choice((0, 1, 2, 15))
            if kind == 4:
                anything(31)
                bits.u(1, count % 2)
                anything(16 * (count % 2) + 8)
                continue
            bits.u(6 if kind == 3 else 4, count)
            anything(2 if kind == 3 else 4)
            if kind == 2:
                for length in chance.choices(range(4), k=count + 1):
                    bits.u(8, length)
                    anything(8 * length)
            else:
                anything(count * (32 if kind == 1 else 24))
        # The stop byte can be the end marker; an unknown type cuts the unit short, which fails no picture.
        for last in chance.choice(((), (128,), (77,))):
            bits.u(8, last)
        return bits.payload()

    def take(self):
        data, self.data = self.data, b""
        return data
