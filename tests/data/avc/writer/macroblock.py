"""Random macroblocks and their syntax in both entropy codings (clauses 7.3.5, 9.2 and 9.3)."""
from codes import write_level_block

L0, L1, BOTH = 1, 2, 3
PARTS = {"16x16": [(0, 0, 4, 4)], "16x8": [(0, 0, 4, 2), (0, 2, 4, 2)], "8x16": [(0, 0, 2, 4), (2, 0, 2, 4)]}
# mb_type: shape and the lists of each partition.
P_TYPES = [("16x16", L0), ("16x8", L0, L0), ("8x16", L0, L0), ("8x8",), ("8x8",)]
B_TYPES = [("direct",), ("16x16", L0), ("16x16", L1), ("16x16", BOTH)]
for pair in [(L0, L0), (L1, L1), (L0, L1), (L1, L0), (L0, BOTH), (L1, BOTH), (BOTH, L0), (BOTH, L1), (BOTH, BOTH)]:
    B_TYPES += [("16x8", *pair), ("8x16", *pair)]
B_TYPES += [("8x8",)]
# sub_mb_type: lists and the size of the pieces; 0: direct.
P_SUBS = [(L0, 2, 2), (L0, 2, 1), (L0, 1, 2), (L0, 1, 1)]
B_SUBS = [(0, 2, 2), (L0, 2, 2), (L1, 2, 2), (BOTH, 2, 2), (L0, 2, 1), (L0, 1, 2), (L1, 2, 1), (L1, 1, 2), (BOTH, 2, 1),
          (BOTH, 1, 2), (L0, 1, 1), (L1, 1, 1), (BOTH, 1, 1)]

B_TYPE_BINS = ["0", "100", "101", "110000", "110001", "110010", "110011", "110100", "110101", "110110", "110111",
               "111110", "1110000", "1110001", "1110010", "1110011", "1110100", "1110101", "1110110", "1110111",
               "1111000", "1111001", "111111"]
B_SUB_BINS = ["0", "100", "101", "11000", "11001", "11010", "11011", "111000", "111001", "111010", "111011", "11110",
              "11111"]

# coded_block_pattern by its code: intra NxN, inter.
PATTERNS = [(47, 0), (31, 16), (15, 1), (0, 2), (23, 4), (27, 8), (29, 32), (30, 3), (7, 5), (11, 10), (13, 12),
            (14, 15), (39, 47), (43, 7), (45, 11), (46, 13), (16, 14), (3, 6), (5, 9), (10, 31), (12, 35), (19, 37),
            (21, 42), (26, 44), (28, 33), (35, 34), (37, 36), (42, 40), (44, 39), (1, 43), (2, 45), (4, 46), (8, 17),
            (17, 18), (18, 20), (20, 24), (24, 19), (6, 21), (9, 26), (22, 28), (25, 23), (32, 27), (33, 29), (34, 30),
            (36, 22), (40, 25), (38, 38), (41, 41)]

# 8x8 blocks: contexts of the significance map by scan position, frame and field, and of its ends.
SIGNIFICANT_8X8 = [
    [0, 1, 2, 3, 4, 5, 5, 4, 4, 3, 3, 4, 4, 4, 5, 5, 4, 4, 4, 4, 3, 3, 6, 7, 7, 7, 8, 9, 10, 9, 8, 7, 7, 6, 11, 12, 13,
     11, 6, 7, 8, 9, 14, 10, 9, 8, 6, 11, 12, 13, 11, 6, 9, 14, 10, 9, 11, 12, 13, 11, 14, 10, 12],
    [0, 1, 1, 2, 2, 3, 3, 4, 5, 6, 7, 7, 7, 8, 4, 5, 6, 9, 10, 10, 8, 11, 12, 11, 9, 9, 10, 10, 8, 11, 12, 11, 9, 9, 10,
     10, 8, 11, 12, 11, 9, 9, 10, 10, 8, 13, 13, 9, 9, 10, 10, 8, 13, 13, 9, 9, 10, 10, 14, 14, 14, 14, 14]]
LAST_8X8 = [0] + [1] * 15 + [2] * 16 + [3] * 8 + [4] * 8 + [5] * 4 + [6] * 4 + [7] * 4 + [8] * 3

LUMA_DC, LUMA_AC, LUMA_4X4, CHROMA_DC, CHROMA_AC, LUMA_8X8 = range(6)


# Place of each scan position in a frame's 4x4 block, column by column.
ZIGZAG = [0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15]


def quadrant(x, y):
    return (y >> 1) * 2 + (x >> 1)


class Macroblock:
    """What a macroblock holds and what its neighbours must know of it."""

    def __init__(self, x, y, slice_id):
        self.x, self.y, self.slice_id = x, y, slice_id
        self.kind = None  # I4, I8, I16, PCM, inter or skip
        self.type = 0  # mb_type among its own kind
        self.direct = [False] * 4  # by quadrant
        self.subs = None
        self.transform8 = False
        self.modes = {}
        self.mode16 = 0
        self.chroma_mode = 0
        self.pattern = 0
        self.qp_delta = 0
        self.refs = [[-1] * 4, [-1] * 4]
        self.pieces = [[], []]  # x, y, width, height and vector difference
        self.mvd = [{}, {}]
        self.levels = {}  # category and block to levels in scan order
        self.count = {}  # component and block to the number of levels, as CAVLC and CABAC see it
        self.dc_coded = [False] * 3

    @property
    def intra(self):
        return self.kind in ("I4", "I8", "I16", "PCM")


class MacroblockWriter:
    """Writes the macroblocks of one slice. picture: those written so far, by place.

    A slice may hide a mark: its bytes, taken one after the other, are the syndromes of chroma levels or of intra modes.
    """

    def __init__(self, rng, slice_, picture, bits, cabac):
        self.rng, self.slice, self.picture, self.bits, self.cabac = rng, slice_, picture, bits, cabac
        self.qp = slice_.qp
        self.skip_run = 0
        self.last_delta = 0

    # --- neighbours

    def at(self, x, y):
        mb = self.picture.get((x, y))
        return mb if mb and mb.slice_id == self.slice.id else None

    def sides(self, mb):
        return self.at(mb.x - 1, mb.y), self.at(mb.x, mb.y - 1)

    def block(self, mb, x, y, size=4):
        """The macroblock that holds block (x, y) of mb, and its place there."""
        dx, dy = x // size, y // size
        owner = mb if dx == dy == 0 else self.at(mb.x + dx, mb.y + dy)
        return owner, x % size, y % size

    # --- what to write

    def make(self, x, y):
        rng, slice_ = self.rng, self.slice
        mb = Macroblock(x, y, slice_.id)
        draw = rng.random()
        if slice_.type != "I" and draw < 0.25:
            mb.kind = "skip"
            if slice_.type == "B":
                mb.direct = [True] * 4
            return mb
        if slice_.type == "I" or draw < 0.4:
            self.make_intra(mb)
        else:
            self.make_inter(mb)
        if mb.kind != "PCM":
            self.make_residual(mb)
        return mb

    def make_intra(self, mb):
        rng = self.rng
        kinds = ["I4"] * 4 + ["I16"] * 4 + ["PCM"] + ["I8"] * 4 * self.slice.pps.transform8
        mb.kind = "I4" if self.slice.mark else rng.choice(kinds)
        usable = lambda n: bool(n) and (n.intra or not self.slice.pps.constrained_intra)
        left, top = (usable(n) for n in self.sides(mb))
        corner = usable(self.at(mb.x - 1, mb.y - 1))
        if mb.kind == "PCM":
            mb.samples = bytes(rng.choice((rng.randrange(256), 0, 255)) for _ in range(384))
            return
        # Modes whose samples exist; the order of 16x16 luma is vertical, horizontal, DC, plane, of chroma another one.
        both = left and top and corner
        mb.mode16 = rng.choice([2] + [0] * top + [1] * left + [3] * both)
        mb.chroma_mode = rng.choice([0] + [2] * top + [1] * left + [3] * both)
        mb.transform8 = mb.kind == "I8"
        if self.slice.mark:
            mb.modes = {(x, y): 2 for x in range(4) for y in range(4)}
            if self.slice.mark_modes and mb.x and mb.y:
                self.hide_in_modes(mb)
            return
        step = 2 if mb.transform8 else 1
        if mb.kind != "I16":
            for y in range(0, 4, step):
                for x in range(0, 4, step):
                    a, b = x > 0 or left, y > 0 or top
                    d = (x > 0 and y > 0) or (corner if x == y == 0 else top if y == 0 else left)
                    mode = rng.choice([2] + [0, 3, 7] * b + [1, 8] * a + [4, 5, 6] * (a and b and d))
                    for i in range(step):
                        for j in range(step):
                            mb.modes[x + i, y + j] = mode

    def hide_in_modes(self, mb):
        """A nibble for each half of the blocks: vertical prediction stands for an even place, horizontal for an odd."""
        byte = self.slice.mark.pop(0)
        for half, place in enumerate((byte & 15, byte >> 4)):
            if place:
                mb.modes[self.blocks(mb)[8 * half + place // 2]] = place & 1

    def make_inter(self, mb):
        rng, slice_ = self.rng, self.slice
        mb.kind = "inter"
        types = P_TYPES if slice_.type == "P" else B_TYPES
        mb.type = rng.randrange(len(types))
        if rng.random() < 0.3:
            mb.type = 3 if slice_.type == "P" else 22
        shape, *lists = types[mb.type]
        if shape == "8x8" and slice_.type == "P" and mb.type == 4 and self.cabac:
            mb.type = 3
        if shape == "direct":
            mb.direct = [True] * 4
            return
        if shape != "8x8":
            for (x, y, w, h), use in zip(PARTS[shape], lists):
                for which in range(2):
                    if use >> which & 1:
                        self.place(mb, which, x, y, w, h, self.reference(which))
            return
        mb.subs = [rng.randrange(4 if slice_.type == "P" else 13) for _ in range(4)]
        if rng.random() < 0.4:
            mb.subs = [0 if slice_.type == "P" else rng.randrange(4) for _ in range(4)]
        for q, sub in enumerate(mb.subs):
            use, w, h = (P_SUBS if slice_.type == "P" else B_SUBS)[sub]
            mb.direct[q] = use == 0
            for which in range(2):
                if not use >> which & 1:
                    continue
                ref = 0 if slice_.type == "P" and mb.type == 4 else self.reference(which)
                for y in range(0, 2, h):
                    for x in range(0, 2, w):
                        self.place(mb, which, 2 * (q & 1) + x, 2 * (q >> 1) + y, w, h, ref)

    def reference(self, which):
        entries = self.slice.lists[which]
        return self.rng.choice([i for i, (frame, _) in enumerate(entries) if frame.exists])

    def place(self, mb, which, x, y, w, h, ref):
        """A partition with its reference and a difference that is now and then long."""
        rng = self.rng
        reach = rng.choice((0, 1, 3, 8, 8, 30, 90))
        mvd = (rng.randint(-reach, reach), rng.randint(-reach, reach))
        mb.pieces[which].append((x, y, w, h, mvd))
        for j in range(y, y + h):
            for i in range(x, x + w):
                mb.refs[which][quadrant(i, j)] = ref

    def may_choose_transform(self, mb):
        if not self.slice.pps.transform8 or mb.intra or not mb.pattern & 15:
            return False
        if any(mb.direct) and not self.slice.sps.direct_8x8_inference:
            return False
        subs = P_SUBS if self.slice.type == "P" else B_SUBS
        return not mb.subs or all(subs[s][1:] == (2, 2) for s in mb.subs)

    def make_residual(self, mb):
        rng = self.rng
        luma = rng.choice((0, 15)) if mb.kind == "I16" else rng.choice((0, 15, rng.randrange(16)))
        mb.pattern = luma | (2 if self.slice.mark else rng.randrange(3)) << 4
        if not mb.pattern and mb.kind != "I16":
            return
        if self.may_choose_transform(mb):
            mb.transform8 = rng.random() < 0.6
        if rng.random() < 0.4:
            qp = min(max(self.qp + rng.randint(-20, 20), 0), 51)
            mb.qp_delta = qp - self.qp
            if not -26 <= mb.qp_delta <= 25:
                mb.qp_delta = 0
            elif rng.random() < 0.1 and mb.qp_delta:
                wrapped = mb.qp_delta - 52 if mb.qp_delta > 0 else mb.qp_delta + 52
                mb.qp_delta = wrapped if -26 <= wrapped <= 25 else mb.qp_delta
            self.qp = (self.qp + mb.qp_delta) % 52

        if mb.kind == "I16":
            mb.levels[LUMA_DC, 0, 0] = self.random_levels(16)
        for y in range(4):
            for x in range(4):
                if not luma >> quadrant(x, y) & 1:
                    continue
                if mb.transform8:
                    if x % 2 == y % 2 == 0:
                        # CABAC has no way to say that a coded 8x8 block is empty, and ffmpeg 5 deblocks as if none
                        # were when the first three are coded.
                        full = self.cabac is not None or luma & 7 == 7
                        mb.levels[LUMA_8X8, x, y] = self.random_levels(64, full, alone=True)
                else:
                    if mb.kind == "I16":
                        mb.levels[LUMA_AC, x, y] = self.random_levels(15)
                    else:
                        mb.levels[LUMA_4X4, x, y] = self.random_levels(16, alone=True)
        for c in range(2):
            if mb.pattern >> 4:
                mb.levels[CHROMA_DC, c, 0] = self.random_levels(4, chroma=True)
            if mb.pattern >> 4 == 2:
                for b in range(4):
                    mb.levels[CHROMA_AC, c, b] = self.random_levels(15, chroma=True)
        if self.slice.mark and not self.slice.mark_modes:
            for pair in range(4):
                byte = self.slice.mark.pop(0)
                for i, place in enumerate((byte & 15, byte >> 4)):
                    levels = [int(ZIGZAG[k + 1] == place) for k in range(15)]
                    mb.levels[CHROMA_AC, pair // 2, 2 * (pair & 1) + i] = levels

    def random_levels(self, count, never_empty=False, chroma=False, alone=False):
        """Few enough for the transform to stay within 16 bits, as the standard demands of an encoder. alone: nothing
        is added to them, so one may be as large as there is a code for."""
        rng = self.rng
        levels = [0] * count
        # The chroma quantiser may be up to 12 above the other.
        budget = self.slice.sps.level_budget >> (self.qp + 12 * chroma) // 6
        if alone and self.slice.sps.long_levels and self.qp < 2 and rng.random() < 0.1:
            levels[0] = rng.choice((-1, 1)) * rng.randrange(1500, 2300)
            return levels
        wanted = rng.choice((0, 1, 1, 2, 3, 5, count))
        top = rng.choice((1, 1, 2, 6, 40))
        for _ in range(max(wanted, never_empty)):
            size = min(rng.randint(1, top), max(budget, 1))
            place = min(rng.randrange(count), rng.randrange(count))
            if levels[place] or (budget < size and any(levels)):
                continue
            levels[place] = rng.choice((-size, size))
            budget -= size
        return levels

    # --- syntax

    def write(self, mb, last):
        """last: the slice ends with this macroblock."""
        self.picture[mb.x, mb.y] = mb
        if self.cabac:
            self.write_cabac(mb)
            self.cabac.terminate(last)
        else:
            self.write_cavlc(mb)
            if last and self.skip_run:
                self.bits.ue(self.skip_run)

    def predicted_mode(self, mb, x, y):
        modes = []
        for owner, i, j in (self.block(mb, x - 1, y), self.block(mb, x, y - 1)):
            if not owner or (not owner.intra and self.slice.pps.constrained_intra):
                return 2
            modes.append(owner.modes.get((i, j), 2))
        return min(modes)

    def blocks(self, mb):
        """Places of the luma blocks in decoding order."""
        if mb.transform8:
            return [(0, 0), (2, 0), (0, 2), (2, 2)]
        return [(2 * (q & 1) + (i & 1), 2 * (q >> 1) + (i >> 1)) for q in range(4) for i in range(4)]

    # CAVLC

    def write_cavlc(self, mb):
        bits = self.bits
        if self.slice.type != "I":
            if mb.kind == "skip":
                self.skip_run += 1
                return
            bits.ue(self.skip_run)
            self.skip_run = 0
        offset = {"I": 0, "P": 5, "B": 23}[self.slice.type]
        if mb.kind == "I16":
            bits.ue(offset + 1 + mb.mode16 + 4 * (mb.pattern >> 4) + 12 * (mb.pattern & 15 > 0))
        elif mb.kind == "PCM":
            bits.ue(offset + 25)
            bits.align("0")
            bits.put("".join(format(b, "08b") for b in mb.samples))
            mb.count = {(c, b): 16 for c in range(3) for b in [(x, y) for x in range(4) for y in range(4)]}
            return
        else:
            bits.ue(offset if mb.intra else mb.type)
        if mb.intra:
            if mb.kind != "I16":
                if self.slice.pps.transform8:
                    bits.u(1, mb.transform8)
                for x, y in self.blocks(mb):
                    predicted = self.predicted_mode(mb, x, y)
                    bits.u(1, mb.modes[x, y] == predicted)
                    if mb.modes[x, y] != predicted:
                        bits.u(3, mb.modes[x, y] - (mb.modes[x, y] > predicted))
            bits.ue(mb.chroma_mode)
        else:
            self.write_motion_cavlc(mb)
        if mb.kind != "I16":
            bits.ue([pair[not mb.intra] for pair in PATTERNS].index(mb.pattern))
            if self.may_choose_transform(mb):
                bits.u(1, mb.transform8)
        if mb.pattern or mb.kind == "I16":
            bits.se(mb.qp_delta)
            self.write_residual_cavlc(mb)

    def write_motion_cavlc(self, mb):
        bits, active = self.bits, self.slice.active
        for sub in mb.subs or []:
            bits.ue(sub)
        for which in range(2):
            if active[which] < 2 or (self.slice.type == "P" and mb.type == 4):
                continue
            for x, y, ref in self.coded_references(mb, which):
                if active[which] == 2:
                    bits.u(1, 1 - ref)
                else:
                    bits.ue(ref)
        for which in range(2):
            for *_, mvd in mb.pieces[which]:
                bits.se(mvd[0])
                bits.se(mvd[1])

    def coded_references(self, mb, which):
        """One for each partition or quadrant."""
        seen = set()
        for x, y, *_ in mb.pieces[which]:
            place = quadrant(x, y)
            if place not in seen:
                yield x, y, mb.refs[which][place]
            seen.add(place)

    def context_cavlc(self, mb, component, x, y):
        size = 2 if component else 4
        counts = []
        for owner, i, j in (self.block(mb, x - 1, y, size), self.block(mb, x, y - 1, size)):
            if owner:
                counts.append(owner.count.get((component, (i, j)), 0))
        return (sum(counts) + len(counts) - 1) // len(counts) if counts else 0

    def write_residual_cavlc(self, mb):
        if mb.kind == "I16":
            write_level_block(self.bits, self.context_cavlc(mb, 0, 0, 0), mb.levels[LUMA_DC, 0, 0])
        for q in range(4):
            for i in range(4):
                x, y = 2 * (q & 1) + (i & 1), 2 * (q >> 1) + (i >> 1)
                if mb.transform8:
                    levels = mb.levels.get((LUMA_8X8, x & 2, y & 2))
                    levels = levels and levels[i::4]
                else:
                    levels = mb.levels.get((LUMA_AC if mb.kind == "I16" else LUMA_4X4, x, y))
                if levels:
                    mb.count[0, (x, y)] = write_level_block(self.bits, self.context_cavlc(mb, 0, x, y), levels)
        for category in (CHROMA_DC, CHROMA_AC):
            for (kind, c, b), levels in sorted(mb.levels.items()):
                if kind != category:
                    continue
                if kind == CHROMA_DC:
                    write_level_block(self.bits, -1, levels)
                else:
                    x, y = b & 1, b >> 1
                    context = self.context_cavlc(mb, c + 1, x, y)
                    mb.count[c + 1, (x, y)] = write_level_block(self.bits, context, levels)

    # CABAC

    def write_cabac(self, mb):
        coder, left_top = self.cabac, self.sides(mb)
        count = lambda test: sum(bool(n and test(n)) for n in left_top)
        if self.slice.type != "I":
            context = 11 if self.slice.type == "P" else 24
            coder.bin(context + count(lambda n: n.kind != "skip"), int(mb.kind == "skip"))
            if mb.kind == "skip":
                self.last_delta = 0
                return
        self.write_type_cabac(mb, count)
        if mb.kind == "PCM":
            return
        if mb.intra:
            if mb.kind != "I16":
                if self.slice.pps.transform8:
                    coder.bin(399 + count(lambda n: n.transform8), int(mb.transform8))
                for x, y in self.blocks(mb):
                    predicted = self.predicted_mode(mb, x, y)
                    mode = mb.modes[x, y]
                    coder.bin(68, int(mode == predicted))
                    if mode != predicted:
                        mode -= mode > predicted
                        coder.bins((69, mode >> i & 1) for i in range(3))
            coder.bin(64 + count(lambda n: n.intra and n.chroma_mode), int(mb.chroma_mode > 0))
            if mb.chroma_mode:
                coder.bins((67, bit == "1") for bit in ("0", "10", "11")[mb.chroma_mode - 1])
        else:
            self.write_motion_cabac(mb)
        if mb.kind != "I16":
            self.write_pattern_cabac(mb)
            if self.may_choose_transform(mb):
                coder.bin(399 + count(lambda n: n.transform8), int(mb.transform8))
        if not mb.pattern and mb.kind != "I16":
            self.last_delta = 0
            return
        code = 2 * mb.qp_delta - 1 if mb.qp_delta > 0 else -2 * mb.qp_delta
        context = 60 + (self.last_delta != 0)
        for i in range(code):
            coder.bin(context, 1)
            context = 62 if i == 0 else 63
        coder.bin(context, 0)
        self.last_delta = mb.qp_delta
        self.write_residual_cabac(mb)

    def write_type_cabac(self, mb, count):
        coder = self.cabac
        if self.slice.type == "P":
            coder.bin(14, int(mb.intra))
            if not mb.intra:
                bits = ["000", "011", "010", "001"][mb.type]
                coder.bin(15, int(bits[1]))
                coder.bin(16 if bits[1] == "0" else 17, int(bits[2]))
        elif self.slice.type == "B":
            bits = "111101" if mb.intra else B_TYPE_BINS[mb.type]
            coder.bin(27 + count(lambda n: not (n.kind == "skip" or (n.kind == "inter" and n.type == 0))), int(bits[0]))
            for i, bit in enumerate(bits[1:], 1):
                coder.bin(30 if i == 1 else 31 if i == 2 and bits[1] == "1" else 32, int(bit))
        if not mb.intra:
            return
        first, rest = {"I": (3 + count(lambda n: n.kind not in ("I4", "I8")), (6, 7, 8, 9, 10)),
                       "P": (17, (18, 19, 19, 20, 20)), "B": (32, (33, 34, 34, 35, 35))}[self.slice.type]
        coder.bin(first, int(mb.kind in ("I16", "PCM")))
        if mb.kind == "PCM":
            coder.terminate(1)
            self.bits.u(1, 1)
            self.bits.align("0")
            self.bits.put("".join(format(b, "08b") for b in mb.samples))
            coder.start()
            self.last_delta = 0
        elif mb.kind == "I16":
            coder.terminate(0)
            coder.bin(rest[0], int(mb.pattern & 15 > 0))
            coder.bin(rest[1], int(mb.pattern >> 4 > 0))
            if mb.pattern >> 4:
                coder.bin(rest[2], int(mb.pattern >> 4 == 2))
            coder.bin(rest[3], mb.mode16 >> 1)
            coder.bin(rest[4], mb.mode16 & 1)

    def write_motion_cabac(self, mb):
        coder, active = self.cabac, self.slice.active
        for sub in mb.subs or []:
            if self.slice.type == "P":
                coder.bins(zip((21, 22, 23), map(int, ("1", "00", "011", "010")[sub])))
            else:
                bits = B_SUB_BINS[sub]
                for i, bit in enumerate(bits):
                    coder.bin(36 if i == 0 else 37 if i == 1 else 38 if i == 2 and bits[1] == "1" else 39, int(bit))
        for which in range(2):
            if active[which] > 1:
                for x, y, ref in self.coded_references(mb, which):
                    self.write_reference_cabac(mb, which, x, y, ref)
        for which in range(2):
            for x, y, w, h, mvd in mb.pieces[which]:
                for c, base in enumerate((40, 47)):
                    self.write_difference_cabac(mb, which, x, y, c, base, mvd[c])
                for j in range(y, y + h):
                    for i in range(x, x + w):
                        mb.mvd[which][i, j] = mvd

    def write_reference_cabac(self, mb, which, x, y, ref):
        context = 54
        for weight, (owner, i, j) in ((1, self.block(mb, x - 1, y)), (2, self.block(mb, x, y - 1))):
            if owner and not owner.direct[quadrant(i, j)] and owner.refs[which][quadrant(i, j)] > 0:
                context += weight
        for i in range(ref):
            self.cabac.bin(context, 1)
            context = 58 if i == 0 else 59
        self.cabac.bin(context, 0)

    def write_difference_cabac(self, mb, which, x, y, component, base, value):
        total = 0
        for owner, i, j in (self.block(mb, x - 1, y), self.block(mb, x, y - 1)):
            if owner:
                total += abs(owner.mvd[which].get((i, j), (0, 0))[component])
        size = abs(value)
        contexts = [base + (total > 2) + (total > 32)] + [base + i for i in (3, 4, 5, 6, 6, 6, 6, 6)]
        self.cabac.bins((contexts[i], 1) for i in range(min(size, 9)))
        if size < 9:
            self.cabac.bin(contexts[size], 0)
        else:
            self.cabac.golomb(3, size - 9)
        if value:
            self.cabac.bypass(value < 0)

    def write_pattern_cabac(self, mb):
        done = 0
        for q in range(4):
            x, y = 2 * (q & 1), 2 * (q >> 1)
            context = 73
            for weight, (owner, i, j) in ((1, self.block(mb, x - 1, y)), (2, self.block(mb, x, y - 1))):
                pattern = done if owner is mb else 15 if not owner or owner.kind == "PCM" else owner.pattern
                context += weight * (not pattern >> quadrant(i, j) & 1)
            self.cabac.bin(context, mb.pattern >> q & 1)
            done |= mb.pattern & 1 << q
        chroma = [2 if n and n.kind == "PCM" else n.pattern >> 4 if n else 0 for n in self.sides(mb)]
        self.cabac.bin(77 + (chroma[0] > 0) + 2 * (chroma[1] > 0), int(mb.pattern >> 4 > 0))
        if mb.pattern >> 4:
            self.cabac.bin(81 + (chroma[0] == 2) + 2 * (chroma[1] == 2), int(mb.pattern >> 4 == 2))

    def coded_flag_context(self, mb, category, place):
        def flag(owner, known):
            if not owner:
                return mb.intra
            return owner.kind == "PCM" or bool(known(owner))

        if category in (LUMA_DC, CHROMA_DC):
            index = 0 if category == LUMA_DC else 1 + place[0]
            a, b = (flag(n, lambda n: n.dc_coded[index]) for n in self.sides(mb))
        else:
            component, size = (0, 4) if category != CHROMA_AC else (1 + place[0], 2)
            x, y = place if not component else (place[1] & 1, place[1] >> 1)
            a, b = (flag(owner, lambda n: n.count.get((component, (i, j))))
                    for owner, i, j in (self.block(mb, x - 1, y, size), self.block(mb, x, y - 1, size)))
        return 85 + 4 * category + a + 2 * b

    def write_residual_cabac(self, mb):
        order = [(LUMA_DC, 0, 0)]
        order += [(k, x, y) for x, y in self.blocks(mb) for k in (LUMA_AC, LUMA_4X4, LUMA_8X8)]
        order += [(CHROMA_DC, c, 0) for c in range(2)] + [(CHROMA_AC, c, b) for c in range(2) for b in range(4)]
        for category, *place in order:
            levels = mb.levels.get((category, *place))
            if levels is None:
                continue
            coded = any(levels)
            if category != LUMA_8X8:
                self.cabac.bin(self.coded_flag_context(mb, category, place), int(coded))
            if category in (LUMA_DC, CHROMA_DC):
                mb.dc_coded[0 if category == LUMA_DC else 1 + place[0]] = coded
            elif category == LUMA_8X8:
                for i in range(4):
                    mb.count[0, (place[0] + (i & 1), place[1] + (i >> 1))] = 1
            elif category == CHROMA_AC:
                mb.count[1 + place[0], (place[1] & 1, place[1] >> 1)] = coded
            else:
                mb.count[0, tuple(place)] = coded
            if coded:
                self.write_levels_cabac(category, levels)

    def write_levels_cabac(self, category, levels):
        coder, field = self.cabac, self.slice.field
        significant = ((105, 120, 134, 149, 152, 402), (277, 292, 306, 321, 324, 436))[field][category]
        last = ((166, 181, 195, 210, 213, 417), (338, 353, 367, 382, 385, 451))[field][category]
        places = [i for i, level in enumerate(levels) if level]
        for i in range(len(levels) - 1):
            large = category == LUMA_8X8
            coder.bin(significant + (SIGNIFICANT_8X8[field][i] if large else i), int(levels[i] != 0))
            if levels[i]:
                coder.bin(last + (LAST_8X8[i] if large else i), int(i == places[-1]))
                if i == places[-1]:
                    break
        base = (227, 237, 247, 257, 266, 426)[category]
        ones = above = 0
        for i in reversed(places):
            size = abs(levels[i]) - 1
            context = base + (0 if above else min(4, 1 + ones))
            coder.bin(context, int(size > 0))
            if size:
                context = base + 5 + min(4 - (category == CHROMA_DC), above)
                for _ in range(min(size, 14) - 1):
                    coder.bin(context, 1)
                if size < 14:
                    coder.bin(context, 0)
                else:
                    coder.golomb(0, size - 14)
                above += 1
            else:
                ones += 1
            coder.bypass(levels[i] < 0)
