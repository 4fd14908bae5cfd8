#!/usr/bin/env python3
"""random_stream.py OUT SEED STRUCTURE [WIDTH HEIGHT [seekable]]: a valid interlaced MPEG-2 video stream of random
syntax, 13 frames in one closed group. STRUCTURE: frame, field or mixed. Even seeds have B pictures, odd ones dual
prime. In a seekable one no picture loads matrices. The pictures are noise; what counts is that two decoders agree.
Reads tables.txt."""
import os
import random
import sys

out, seed, structure = sys.argv[1], int(sys.argv[2]), sys.argv[3]
width, height = map(int, sys.argv[4:6]) if len(sys.argv) > 4 else (176, 128)
columns, rows = (width + 15) // 16, (height + 31) // 32 * 2
random.seed(seed)
pick, between = random.choice, random.randint

tables = {}
for line in open(os.path.join(os.path.dirname(os.path.abspath(__file__)), "tables.txt")):
    if line[0] == "[":
        table = tables[line.strip()[1:-1]] = {}
    elif line.strip() and line[0] != "#":
        key, code = line.strip().rsplit(" ", 1)
        table[key] = code

bits = []


def put(value, count):
    if count:
        bits.append(format(value & (1 << count) - 1, "0%db" % count))


def code(table, key):
    bits.append(tables[table][str(key)])


def start(value):
    global bits
    done = "".join(bits)
    file.write(int("1" + done + "0" * (-len(done) % 8), 2).to_bytes((len(done) + 7) // 8 + 1, "big")[1:])
    bits = []
    if value is not None:
        put(0x100 + value, 32)


def matrices():
    for first in (8, 12):
        load = between(0, 1)
        put(load, 1)
        for i in range(64 * load):
            put(between(8, 24) if i else first, 8)


class Picture:
    def __init__(self, kind, number, form, top_first, only_other_field):
        self.kind, self.form, self.only_other_field = kind, form, only_other_field
        self.frame, self.parity, self.top_first = form == 3, int(form == 2), top_first
        self.lines = rows * (16 if self.frame else 8)
        self.f_code = [[between(2, 4) for _ in "xy"] for _ in "fb"]
        self.precision, self.conceal, self.table_one = between(0, 3), between(0, 1), between(0, 1)
        self.plain = self.frame and between(0, 3) == 0
        start(0)
        put(number, 10), put(" IPB".index(kind), 3), put(0xFFFF, 16)
        put(0x77, 4 * "IPB".index(kind)), put(0, 1)
        start(0xB5), put(8, 4)
        for s, used in enumerate((kind != "I" or self.conceal, kind == "B")):
            for f in self.f_code[s]:
                put(f if used else 15, 4)
        put(self.precision, 2), put(form, 2), put(top_first and self.frame, 1), put(self.plain, 1)
        put(self.conceal, 1), put(between(0, 1), 1), put(self.table_one, 1), put(between(0, 1), 1), put(0, 4)
        if between(0, 3) == 0 and "seekable" not in sys.argv:
            start(0xB5), put(3, 4), matrices(), put(0, 2)
        for row in range(self.lines // 16):
            cuts = sorted({0, columns, pick([0, between(0, columns)])})
            for first, end in zip(cuts, cuts[1:]):
                self.slice(row, first, end)

    def slice(self, row, column, end):
        start(row + 1), put(between(1, 4), 5)
        bits.append(pick(["0", "0", "110000000" "0"]))
        self.pmv, self.dc = [[[0, 0] for _ in "fb"] for _ in "12"], [0, 0, 0]
        step = column + 1
        while True:
            for _ in range((step - 1) // 33):
                code("macroblock_address_increment", "escape")
            code("macroblock_address_increment", (step - 1) % 33 + 1)
            flags = self.macroblock(16 * column, 16 * row)
            if column == end - 1:
                return
            step = between(1, end - 1 - column) if between(0, 5) == 0 else 1
            if not all(self.may_skip(flags, 16 * (column + i), 16 * row) for i in range(1, step)):
                step = 1
            if step > 1:
                self.dc = [0, 0, 0]
                if self.kind == "P":
                    self.forget_vectors()
            column += step

    def forget_vectors(self):
        self.pmv = [[[0, 0] for _ in "fb"] for _ in "12"]

    def inside(self, vector, x, y, lines, size):
        return 0 <= 2 * x + vector[0] <= 32 * columns - 32 and 0 <= 2 * y + vector[1] <= 2 * (lines - size)

    def may_skip(self, flags, x, y):
        if self.kind != "B":
            return self.kind == "P" and not self.only_other_field
        used = [s for s in (0, 1) if flags & 8 >> s]
        return used and all(self.inside(self.pmv[0][s], x, y, self.lines, 16) for s in used)

    def choose(self, s, x, y, lines, size, halved):
        limits = [8 << f for f in self.f_code[s]]
        limits[1] >>= halved
        while True:
            vector = [between(-limit, limit - 1) // pick([1, 4]) for limit in limits]
            if self.inside(vector, x, y, lines, size):
                return vector

    def vector(self, r, s, vector, halved, extra=None):
        for t in (0, 1):
            size, shift = self.f_code[s][t] - 1, t and halved
            delta = (vector[t] - (self.pmv[r][s][t] >> shift) + (16 << size)) % (32 << size) - (16 << size)
            code("motion_code", (abs(delta) - 1 >> size) + 1)
            if delta:
                put(delta < 0, 1), put(abs(delta) - 1, size)
            self.pmv[r][s][t] = vector[t] << shift
            if extra:
                code("dmvector", extra[t])

    def vectors(self, s, motion, x, y):
        halved = self.frame and motion != 2
        two = motion == (1 if self.frame else 2)
        size = 8 if halved or two else 16
        top, lines = y >> halved, self.lines >> halved
        if motion == 3:
            other = [(1, 2 * self.parity - 1)] if not self.frame else [(3 - 2 * self.top_first, -1), (1 + 2 * self.top_first, 1)]
            while True:
                vector, extra = self.choose(s, x, top, lines, size, halved), [between(-1, 1) for _ in "xy"]
                scaled = lambda m, t: (m * vector[t] + (vector[t] > 0) >> 1) + extra[t]
                if all(self.inside([scaled(m, 0), scaled(m, 1) + e], x, top, lines, size) for m, e in other):
                    break
            self.vector(0, s, vector, halved, extra)
        for r in range(0 if motion == 3 else 1 + two):
            if halved or not self.frame:
                put(1 - self.parity if self.only_other_field else between(0, 1), 1)
            self.vector(r, s, self.choose(s, x, top + (0 if self.frame else 8 * r), lines, size, halved), halved)
        if not two:
            self.pmv[1][s] = list(self.pmv[0][s])

    def macroblock(self, x, y):
        types = "macroblock_type " + self.kind
        flags = pick([f for f in map(int, tables[types]) if f & 9 or not self.only_other_field])
        code(types, flags)
        motion = 2 if self.frame else 1
        if flags & 12 and not self.plain:
            motion = between(1, 3 if seed % 2 and not self.only_other_field else 2)
            put(motion, 2)
        if self.frame and not self.plain and flags & 3:
            put(between(0, 1), 1)
        if flags & 16:
            put(between(1, 4), 5)
        for s in (0, 1):
            if flags & 8 >> s or (s == 0 and flags & 1 and self.conceal):
                self.vectors(s, motion, x, y)
        if flags & 1 and self.conceal:
            put(1, 1)
        elif not flags & 12:
            self.forget_vectors()
        pattern = 63 if flags & 1 else between(1, 63) if flags & 2 else 0
        if flags & 2:
            code("coded_block_pattern", pattern)
        if not flags & 1:
            self.dc = [0, 0, 0]
        for block in range(6):
            if pattern & 32 >> block:
                self.block(flags & 1, max(block - 3, 0))
        return flags

    def block(self, intra, component):
        table = "coefficients one" if intra and self.table_one else "coefficients zero"
        if intra:
            most = 100 << self.precision
            value = pick([between(-most, most), self.dc[component] + between(-3, 3) * (abs(self.dc[component]) < most)])
            delta, self.dc[component] = value - self.dc[component], value
            size = abs(delta).bit_length()
            code("dct_dc_size " + ("chrominance" if component else "luminance"), size)
            put(delta - (delta < 0), size)
        place, keys = intra, list(tables[table])[1:]
        for _ in range(between(1 - intra, 3)):
            key = pick(keys + ["escape", "0 1"] * 5)
            run, level = (between(0, 62), between(1, 50)) if key == "escape" else map(int, key.split())
            if place + run > 63:
                break
            bits.append("1" if key == "0 1" and place == 0 else tables[table][key])
            if key == "escape":
                put(run, 6), put(level * pick([1, -1]), 12)
            else:
                put(between(0, 1), 1)
            place += run + 1
        code(table, "end")


with open(out, "wb") as file:
    start(0xB3), put(width, 12), put(height, 12), put(1, 4), put(3, 4), put(37500, 18), put(1, 1), put(112, 10), put(0, 1)
    matrices()
    start(0xB5), put(1, 4), put(0x44, 8), put(0, 1), put(1, 2), put(0, 16), put(1, 1), put(0, 16)
    start(0xB8), put(0, 12), put(1, 1), put(0, 12), put(2, 2)
    order = range(13) if seed % 2 else [0] + [anchor - back for anchor in (3, 6, 9, 12) for back in (0, 2, 1)]
    top_first = seed // 2 % 2
    for number in order:
        kind = "I" if number in (0, 9) else "P" if seed % 2 or number % 3 == 0 else "B"
        if structure == "frame" or (structure == "mixed" and between(0, 1)):
            Picture(kind, number, 3, top_first, False)
            continue
        Picture(kind, number, 2 - top_first, top_first, False)
        second = pick("IP") if kind == "I" else kind
        Picture(second, number, 1 + top_first, top_first, second != kind)
    start(0xB7), start(None)
