#!/usr/bin/env python3
"""random_syntax.py OUT SEED [WIDTH HEIGHT [WATERMARK]]: an MPEG-4 Part 2 stream of random syntax.

It has what ffmpeg's encoder never writes: stuffing, header extensions, every f_code and DC threshold, vectors far outside
the picture, all three escapes, the optional parts of the layer header. The low bits of the seed choose the tools:
1 interlace, 2 quarter samples, 4 MPEG quantisation. With a WATERMARK, a file, the I-VOPs carry it
as a record's payload and there are no B-VOPs.
"""
import pathlib
import random
import re
import sys

SOURCE = (pathlib.Path(__file__).parent / "../../../codecs/mpeg4/mpeg4_tables.h").read_text()


def table(name):
    body = re.search(r"MP4DEC_%s\[\] = \{(.*?)\};" % name, SOURCE, re.S)[1]
    codes = re.findall(r'\{"([01]+)", (?:mpeg4_\w+)?\(?([\d, ]+)', body)
    return {tuple(map(int, value.split(","))): code for code, value in codes}


MCBPC = {"I": table("MCBPC_INTRA"), "P": table("MCBPC_INTER")}
CBPY, MOTION, DC_SIZE = table("CBPY"), table("MV_CODE"), (table("DC_LUMA"), table("DC_CHROMA"))
EVENTS = table("INTER_VLD_CODE"), table("INTRA_VLD_CODE")
ESCAPE = "0000011"

seed = int(sys.argv[2])
width, height = map(int, sys.argv[3:5]) if len(sys.argv) > 3 else (80, 48)
payload = pathlib.Path(sys.argv[5]).read_bytes() if len(sys.argv) > 5 else None
interlaced, quarter, mpeg_quant = (seed >> i & 1 for i in range(3))
columns, count = width // 16, width // 16 * (height // 16)
rng = random.Random(seed)
bits = []


def chance(p):
    return rng.random() < p


def code(text):
    bits.extend(text)


def put(value, size=1):
    code(format(int(value) & (1 << size) - 1, "0%db" % size) if size else "")
    return value


def flag(p=0.5):
    return put(chance(p))


def stuff():
    code("0" + "1" * (7 - len(bits) % 8))


def layer():
    put(0x100, 32), put(0x120, 32), put(0), put(17, 8)
    version_2 = put(bool(quarter) or chance(0.5))
    if version_2:
        put(2, 4), put(1, 3)
    if put(rng.choice((1, 15)), 4) == 15:
        put(0x0403, 16)
    put(1), put(1, 2), put(payload is not None)
    if flag():
        code("000000000000001" "1" "000000000000001" "1" "000000000000001" "1" "001" "00000000001" "1")
        code("000000000000001" "1")
    put(0, 2), put(1), put(25, 16), put(1)
    if flag():
        put(1, 5)
    put(1), put(width, 13), put(1), put(height, 13), put(1), put(interlaced), put(1), put(0, 2 if version_2 else 1), put(0)
    if put(mpeg_quant):
        for _ in range(2):
            if flag(0.8):
                size = rng.choice((64, rng.randint(1, 63)))
                for i in range(size):
                    put(rng.randint(8, 32) if i else 16, 8)
                put(0, 8 if size < 64 else 0)
    put(quarter, 1 if version_2 else 0), put(1), put(0), put(0), put(0, 2 if version_2 else 0), put(0)
    stuff()


def event(codes, last, run, level):
    size, sign = abs(level), "01"[level < 0]
    largest = max((l for a, r, l in codes if (a, r) == (last, run)), default=0)
    longest = max((r for a, r, l in codes if (a, l) == (last, size)), default=0)
    ways = [prefix + codes[key] + sign
            for prefix, key in (("", (last, run, size)), (ESCAPE + "0", (last, run, size - largest)),
                                (ESCAPE + "10", (last, run - longest - 1, size))) if key in codes]
    code(ways[0] if ways else ESCAPE + "11%d" % last + format(run, "06b") + "1" + format(level & 4095, "012b") + "1")


def events(intra, quant, place, first=0):
    """Levels stay where no coefficient saturates, which ffmpeg would not do."""
    chosen = [(0, first)] if first else []
    place += len(chosen)
    while place < 64 and (not chosen or chance(0.6)):
        run = rng.randint(0, min(63 - place, rng.choice((0, 2, 8, 63))))
        if intra and place == 0:
            run = max(run, 1)
        chosen.append((run, rng.choice((-1, 1)) * rng.randint(1, rng.choice((1, 2, max(60 // quant, 1))))))
        place += run + 1
    for i, (run, level) in enumerate(chosen):
        event(EVENTS[intra], int(i + 1 == len(chosen)), run, level)


def vector(fcode):
    # Without a difference ffmpeg doesn't bring a predictor back into range, which that of a field may have left.
    for least in (0, interlaced):
        size = rng.randint(least, rng.choice((least, 2, 32)))
        code(MOTION[size,])
        if size:
            flag(), put(rng.getrandbits(8), fcode - 1)


class Vop:
    def __init__(self, kind, time, seconds, colocated):
        self.kind, self.time, self.seconds = kind, time, seconds
        self.modes, self.dc = [], {}
        put(0x1B6, 32), put("IPB".index(kind), 2), self.put_time(), put(1)
        if kind == "P":
            flag()
        self.threshold = put(rng.randint(0, 7), 3)
        put(rng.getrandbits(2), 2 * interlaced)
        self.quant = put(rng.randint(1, 31), 5)
        self.fcodes = [put(rng.choice((1, 1, 2, rng.randint(1, 7))), 3) for _ in range("IPB".index(kind))]
        self.start, self.first_coded = 0, True
        for self.number in range(count):
            skipped = kind == "B" and colocated[self.number] is None
            # ffmpeg wants bits in every packet.
            if self.number and chance(0.15) and not (kind == "B" and (skipped or self.first_coded)):
                self.packet()
            if kind != "B":
                self.modes.append(self.macroblock())
            elif not skipped:
                self.b_macroblock()
        stuff()

    def put_time(self):
        code("1" * self.seconds + "01"), put(self.time % 25, 5), put(1)

    def packet(self):
        self.stuffing(), stuff()
        put(1, 16 + max([1 + (self.kind == "B")] + self.fcodes)), put(self.number, (count - 1).bit_length())
        self.quant = put(rng.randint(1, 31), 5)
        if flag():
            self.put_time(), put("IPB".index(self.kind), 2), put(self.threshold, 3)
            for fcode in self.fcodes:
                put(fcode, 3)
        self.start, self.first_coded = self.number, True

    def stuffing(self):
        while self.kind != "B" and chance(0.1):
            put(1, 9 + (self.kind == "P"))

    def macroblock(self):
        self.stuffing()
        if self.kind == "P" and flag(0.25):
            return None
        mode = rng.choice((3, 4) if self.kind == "I" else (0, 0, 1, 2, 2, 3, 4))
        # ffmpeg departs from the standard where a packet begins with dquant.
        if self.first_coded and mode == 4:
            mode = 3
        self.first_coded = False
        intra, cbp = mode >= 3, rng.getrandbits(6) & rng.getrandbits(6)
        dc_has_code = self.quant < (32, 13, 15, 17, 19, 21, 23, 1)[self.threshold]
        change = rng.randint(0, 3)
        if mode in (1, 4):
            self.quant = min(max(self.quant + (-1, -2, 1, 2)[change], 1), 31)
        if intra:
            differences = [self.choose_dc(block) for block in range(6)]
            if not dc_has_code:
                cbp |= sum(32 >> block for block in range(6) if differences[block])
        code(MCBPC[self.kind][mode, cbp & 3])
        if intra:
            flag(0.3)
        code(CBPY[cbp >> 2 if intra else 15 - (cbp >> 2),])
        if mode in (1, 4):
            put(change, 2)
        if interlaced and (intra or cbp):
            flag()
        fields = interlaced and mode < 2 and flag()
        if fields:
            flag(), flag()
        for _ in range(0 if intra else 4 if mode == 2 else 1 + fields):
            vector(self.fcodes[0])
        for block in range(6):
            if intra and dc_has_code:
                difference = differences[block]
                size = abs(difference).bit_length()
                code(DC_SIZE[block >= 4][size,]), put(difference - (difference < 0), size), put(1, int(size > 8))
            if cbp & 32 >> block:
                events(intra, self.quant, int(intra and dc_has_code), differences[block] if intra and not dc_has_code else 0)
        return mode

    def choose_dc(self, block):
        q, (y, x) = self.quant, divmod(self.number, columns)
        if block < 4:
            plane, x, y, scaler = 0, 2 * x + block % 2, 2 * y + block // 2, max(8, min(2 * q, q + 8), 2 * q - 16)
        else:
            plane, scaler = block, max(8, (q + 13) // 2, q - 6)
        left, corner, above = (self.dc.get((self.start, plane, x - i, y - j), 1024) for i, j in ((1, 0), (1, 1), (0, 1)))
        predicted = ((above if abs(left - corner) < abs(above - corner) else left) + scaler // 2) // scaler
        level = min(max(predicted + rng.choice((0, rng.randint(-3, 3), rng.randint(-255, 255))), 1), 2000 // scaler)
        if payload is not None and self.kind == "I" and block >= 4:
            record = int.from_bytes(b"ZWMI" + len(payload).to_bytes(2, "little") + payload, "little")
            level = level & ~1 | record >> 2 * self.number + block - 4 & 1
        self.dc[self.start, plane, x, y] = level * scaler
        return level - predicted

    def b_macroblock(self):
        self.first_coded = False
        if flag(0.2):
            return
        has_cbp, mode = not flag(), rng.randint(0, 3)
        put(1, mode + 1)
        cbp = put(rng.getrandbits(6) & rng.getrandbits(6), 6) if has_cbp else 0
        if mode and cbp and flag():
            self.quant = min(max(self.quant + (2 if flag() else -2), 1), 31)
        if interlaced and cbp:
            flag()
        fcodes = ([1], self.fcodes, self.fcodes[1:], self.fcodes[:1])[mode]
        fields = interlaced and mode and flag()
        put(rng.getrandbits(4), 2 * len(fcodes) * fields)
        for fcode in fcodes:
            for _ in range(1 + fields):
                vector(fcode)
        for _ in range(bin(cbp).count("1")):
            events(False, self.quant, 0)


layer()
time = 20
reference = Vop("I", time, 0, None)
for kind in "PPIP":
    before, time = time, time + (1 if payload is not None else rng.randint(2, 4))
    reference = Vop(kind, time, time // 25 - before // 25, None)
    for between in range(before + 1, time):
        Vop("B", between, between // 25 - before // 25, reference.modes)
pathlib.Path(sys.argv[1]).write_bytes(int("".join(bits), 2).to_bytes(len(bits) // 8, "big"))
