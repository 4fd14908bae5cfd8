"""The coefficient codes of JM2.0, and the watermark that hides in them."""


class Mapping:
    def __init__(self, rows, run_bits):
        self.short = {(int(pair[0]), int(pair[1])): (k, column)
                      for k, row in enumerate(rows, 1) for column, pair in enumerate(row.split())}
        self.run_bits = run_bits
        self.first_escape = len(rows) + 1

    def code(self, level, run):
        if (abs(level), run) in self.short:
            zeros, info = self.short[abs(level), run]
        else:
            # The long codes go on where the short ones of this run end.
            beyond = abs(level) - 1 - max((short for short, r in self.short if r == run), default=0)
            zeros = self.first_escape
            while beyond >= 1 << zeros - 1 - self.run_bits:
                beyond -= 1 << zeros - 1 - self.run_bits
                zeros += 1
            info = beyond << self.run_bits | run
        return "0" * zeros + "1" + format(2 * info + (level < 0), f"0{zeros}b")


INTER = Mapping(["10", "11 12", "20 13 14 15", "30 21 22 16 17 18 19 40"], 4)
INTRA = Mapping(["10", "11 20", "12 30 40 50", "13 14 21 31 60 70 80 90"], 3)
CHROMA_DC = Mapping(["10", "20 11"], 2)
END_OF_BLOCK = "1"


def pairs_of(levels):
    places = [i for i, level in enumerate(levels) if level]
    return [(levels[place], place - before - 1) for before, place in zip([-1] + places, places)]


def watermark_nibble(block):
    nibble = 0
    for i in range(1, 16):
        nibble ^= i * (block[i] & 1)
    return nibble


def hide_nibble(block, nibble):
    place = watermark_nibble(block) ^ nibble
    if place:
        block[place] += -1 if block[place] > 0 else 1


def watermark_payload(nibbles, macroblocks):
    data = bytes(low | high << 4 for low, high in zip(nibbles[::2], nibbles[1::2]))
    length = int.from_bytes(data[4:6], "little")
    whole = data[:4] in (b"ZWMI", b"UWMI") and length + 6 <= len(data) and length <= 4 * macroblocks - 8
    return data[6:6 + length] if whole else b""
