"""The macroblocks of one picture or field: random choices, their bits and their samples."""
import inter
import intra
import run_level
import transform
from planes import blank, clip
from standard_codes import write_level_block

SIX_TAP, BICUBIC, STANDARD_SCALES, TRANSFORM_8X8, JM90, INTERLACED, E_FRAME, SINGLE_FIELD = (1 << i for i in range(8))

_INTRA_CBP = [47, 31, 15, 0, 23, 27, 29, 30, 7, 11, 13, 14, 39, 43, 45, 46, 16, 3, 5, 10, 12, 19, 21, 26, 28, 35, 37, 42,
              44, 1, 2, 4, 8, 17, 18, 20, 24, 6, 9, 22, 25, 32, 33, 34, 36, 40, 38, 41]
_INTER_CBP = [0, 16, 1, 2, 4, 8, 32, 3, 5, 10, 12, 15, 47, 7, 11, 13, 14, 6, 9, 31, 35, 37, 42, 44, 33, 34, 36, 40, 39,
              43, 45, 46, 17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41]
_QUADRANTS = [(0, 1, 4, 5), (2, 3, 6, 7), (8, 9, 12, 13), (10, 11, 14, 15)]
_FIRST_INTRA_CODE = {"I": 0, "P": 5, "B": 23}


class Macroblock:
    def __init__(self):
        self.intra = False
        self.coded = set()  # luma 4x4 blocks, in raster order
        self.vectors = [None, None]
        self.direct = None  # JM2.0 keeps direct vectors apart from coded ones


class Picture:
    """What a subclass adds is a syntax: intra modes, skip and direct vectors, coefficients."""

    def __init__(self, random, standard, size, kind, flags, qp, deblock_mode):
        self.random, self.standard = random, standard
        self.width, self.height = size
        self.kind, self.flags, self.qp, self.deblock_mode = kind, flags, qp, deblock_mode
        self.interlaced, self.large = bool(flags & INTERLACED), bool(flags & TRANSFORM_8X8)
        self.luma_filter = inter.bicubic if flags & BICUBIC else inter.six_tap if flags & SIX_TAP else inter.two_tap
        self.luma_scales, self.chroma_scales = (
            transform.standard_scales(qp + (0 if self.jm90 else 12), self.large) if flags & STANDARD_SCALES else
            transform.jm20_scales(qp, self.large))
        self.planes = blank(*size)
        self.macroblocks = {}
        self.modes = {}
        self.references = []  # P: the one; B: forward and backward
        self.colocated = {}
        self.chroma_offset = 0
        # Calm pictures give the loop filters and the de-noise filter work; loud ones reach long codes and clipping.
        self.loudness = random.choice((150, 400, 400, 1500, 6000))
        self.skips = random.choice((0.1, 0.3, 0.6, 0.9))
        self.stray = random.choice((0, 0.1, 0.5))

    def chance(self, share):
        return self.random.random() < share

    def liberty(self, share):
        """The chance of something that standard H.264 reads differently or forbids."""
        return not self.standard and self.chance(share)

    def write(self, bits):
        self.bits = bits
        run = 0
        for row in range(self.height // 16):
            for column in range(self.width // 16):
                self.column, self.row, self.x, self.y = column, row, 16 * column, 16 * row
                self.here = self.macroblocks[column, row] = Macroblock()
                if self.kind != "I" and self.chance(self.skips):
                    run += 1
                    self.infer_vectors()
                    self.compensate()
                    continue
                if self.kind != "I":
                    bits.ue(run)
                    run = 0
                if self.kind == "I" or self.chance(0.2):
                    self.here.intra = True
                    self.write_intra()
                else:
                    self.write_inter()
        if run:
            bits.ue(run + 5 * self.liberty(0.1))

    # Vectors

    def predicted_vector(self, direction):
        def at(right, down):
            return self.macroblocks.get((self.column + right, self.row + down))

        around = [other and other.vectors[direction] for other in (at(-1, 0), at(0, -1), at(1, -1) or at(-1, -1))]
        present = [vector for vector in around if vector]
        if len(present) == 1:
            return present[0]
        return tuple(sorted(components)[1] for components in zip(*(vector or (0, 0) for vector in around)))

    def write_vector(self, direction):
        predicted = self.predicted_vector(direction)
        base, reach = self.random.choice(((predicted, 0), (predicted, 4), ((0, 0), 0), ((0, 0), 4), ((0, 0), 40)))
        stray = self.chance(self.stray)
        vector = []
        for start, guess, place, size in zip(base, predicted, (self.x, self.y), (self.width, self.height)):
            value = start + self.random.randint(-reach, reach)
            if stray:
                value = self.random.randint(-4 * place - 200, 4 * (size - place) + 140) * (300 if self.chance(0.03) else 1)
            if self.standard:
                value = clip(-112, 112, value)
            self.bits.se(value - guess)
            vector.append(clip(-4 * place - 126, 4 * (size - place) + 62, value))
        self.here.vectors[direction] = tuple(vector)

    def limited_at_edges(self, vector, low, high):
        limited = []
        for value, place, size in zip(vector, (self.x, self.y), (self.width, self.height)):
            value = max(value, low) if place == 0 else value
            limited.append(min(value, high) if place == size - 16 else value)
        return tuple(limited)

    def infer_vectors(self):
        if self.kind == "P":
            self.here.vectors[0] = self.skip_vector()
        else:
            self.infer_direct(self.colocated.get((self.column, self.row)) or (0, 0))

    def compensate(self):
        sources = [pair for pair in zip(self.references, self.here.direct or self.here.vectors) if pair[1]]
        inter.predict(self.planes, self.x, self.y, sources, self.luma_filter, self.chroma_offset)

    def write_inter(self):
        if self.kind == "P":
            self.bits.ue(self.random.randint(1, 4) if self.liberty(0.3) else 0)
            directions = (0,)
        else:
            code = self.random.randrange(4)
            self.bits.ue(code)
            directions = ((), (0,), (1,), (0, 1))[code]
        for direction in directions:
            self.write_vector(direction)
        if not directions:
            self.infer_vectors()
        self.compensate()
        cbp = self.write_cbp(_INTER_CBP)
        for i, block in enumerate(self.write_luma(cbp)):
            self.add_luma(i, block)
        self.add_chroma(cbp)

    # Intra macroblocks

    def choose_mode(self, names, x, y):
        blind = self.liberty(0.2)
        return self.random.choice([i for i, name in enumerate(names) if blind or intra.possible(name, x, y)])

    def write_16x16_type(self):
        """Gives the mode, and the coded-block pattern that the type implies."""
        mode = self.choose_mode(intra.MODES_16X16, self.x, self.y)
        chroma, luma = self.random.randrange(3), self.random.randrange(2)
        self.bits.ue(_FIRST_INTRA_CODE[self.kind] + 1 + mode + 4 * chroma + 12 * luma)
        return intra.MODES_16X16[mode], 16 * chroma + 15 * luma

    def block_place(self, i):
        size = 8 if self.large else 4
        return self.x + size * (i % (16 // size)), self.y + size * (i // (16 // size))

    def build_blocks(self, names, blocks):
        for i, block in enumerate(blocks):
            x, y = self.block_place(i)
            top_right = y > 0 and x + 4 < self.width and i not in (5, 7, 11, 13, 15)
            mode = names[self.modes.get((x, y), 0)]
            intra.predict(self.planes[0], x, y, 8 if self.large else 4, mode, top_right=top_right)
            self.add_luma(i, block)

    def build_chroma(self, mode, cbp):
        for plane in self.planes[1:]:
            intra.predict(plane, self.x // 2, self.y // 2, 8, mode, chroma=True)
        self.add_chroma(cbp)

    # Residuals

    def write_cbp(self, column):
        cbp = 0 if self.chance(0.25) else self.random.randrange(48)
        self.bits.ue(column.index(cbp))
        if cbp:
            self.write_qp_delta()
        return cbp

    def write_qp_delta(self):
        self.bits.se(self.random.randint(-26, 25) if self.liberty(0.2) else 0)

    def random_levels(self, count, scales, room):
        """Levels in scan order, whose scaled magnitudes add up to at most room."""
        scale = max(scales)
        levels = [0] * count
        if self.chance(0.3):
            return levels
        wanted = count if self.chance(0.05) else self.random.randint(1, count if self.chance(0.2) else 2)
        span = count if self.chance(0.4) else max(wanted, 3)
        loudness = room if self.chance(0.005) else self.loudness
        left = room // scale
        for place in self.random.sample(range(span), wanted):
            magnitude = min(1 + int(self.random.random() ** 3 * loudness / scale / wanted), left, 2000)
            levels[place] = self.random.choice((-1, 1)) * magnitude
            left -= magnitude
        return levels

    def add_luma(self, i, levels):
        transform.add_block(self.planes[0], *self.block_place(i), transform.scaled(levels, self.luma_scales))

    def add_chroma(self, cbp):
        if cbp < 16:
            return
        components = [[[level] + [0] * 15 for level in self.write_chroma_dc()] for _ in range(2)]
        for component, blocks in enumerate(components, 1):
            for i, block in enumerate(blocks if cbp >= 32 else ()):
                self.write_chroma_ac(component, i, block)
            transform.add_chroma(self.planes[component], self.x // 2, self.y // 2, blocks, self.chroma_scales)


class Jm20Picture(Picture):
    jm90 = False
    distances = None  # B: from the earlier anchor, and between the anchors
    to_hide = iter(())  # nibbles of a watermark
    hidden = None

    def skip_vector(self):
        return 0, 0

    def infer_direct(self, colocated):
        tb, td = self.distances
        vectors = [tuple(int(value * factor / td) for value in colocated) for factor in (tb, tb - td)]
        if self.luma_filter is inter.two_tap:
            self.here.direct = [tuple(2 * int(value / 2) for value in vector) for vector in vectors]
        else:
            limits = (-120, 116) if self.flags & SIX_TAP else (-124, 120)
            self.here.direct = [self.limited_at_edges(vector, *limits) for vector in vectors]

    def write_modes(self):
        size = 8 if self.large else 4
        for first in (0, 2) if self.large else (0, 4, 2, 6, 8, 12, 10, 14):
            code = self.random.randrange(36)
            self.bits.ue(code)
            for i, rank in enumerate(intra.RANK_PAIRS[code], first):
                x, y = self.block_place(i)
                upper = self.modes.get((x, y - size), 0) if y else -1
                left = self.modes.get((x - size, y), 0) if x else -1
                self.modes[x, y] = intra.jm20_mode(upper, left, rank)

    def write_intra(self):
        in_blocks = self.chance(0.6)
        if in_blocks:
            self.bits.ue(_FIRST_INTRA_CODE[self.kind])
            self.write_modes()
        else:
            mode, _ = self.write_16x16_type()
        cbp = self.write_cbp(_INTRA_CBP)
        blocks = self.write_luma(cbp, double=in_blocks and self.qp < 24)
        if in_blocks or self.large:
            self.build_blocks(intra.JM20_MODES, blocks)
        else:
            intra.predict(self.planes[0], self.x, self.y, 16, mode)
            for i, block in enumerate(blocks):
                self.add_luma(i, block)
        self.build_chroma("dc", cbp)

    def write_scan(self, mapping, block, scan, first, levels, may_wrap=True):
        """levels belong at scan[first:]. Now and then a run is too long, and goes round to the scan's start."""
        pairs = run_level.pairs_of(levels)
        place = first - 1
        for level, run in pairs:
            if may_wrap and self.chance(0.02):
                run = self.random.randrange(1 << mapping.run_bits)
            self.bits.put(mapping.code(level, run))
            place = (place + run + 1) % len(scan)
            block[scan[place]] = level
        # Behind a full scan any code ends it.
        self.bits.put(mapping.code(-12, 1) if len(pairs) == len(levels) and self.chance(0.5) else run_level.END_OF_BLOCK)

    def write_luma(self, cbp, double=False):
        blocks = [[0] * 64 for _ in range(4)] if self.large else [[0] * 16 for _ in range(16)]
        room = 3500 if self.large else 30000
        for k in (k for k in range(4) if cbp >> k & 1):
            for group, i in enumerate(_QUADRANTS[k]):
                block = blocks[k if self.large else i]
                if double:
                    scan = transform.DOUBLE_SCANS_8X8[group] if self.large else transform.DOUBLE_SCAN
                    for first, part in (0, scan[:8] if self.large else scan), (8, scan):
                        levels = self.random_levels(8, self.luma_scales, room // 2)
                        self.write_scan(run_level.INTRA, block, part, first, levels)
                else:
                    scan = transform.SINGLE_SCANS_8X8[group] if self.large else transform.ZIGZAG
                    self.write_scan(run_level.INTER, block, scan, 0, self.random_levels(16, self.luma_scales, room))
                if self.large or any(block):
                    self.here.coded.add(i)
        return blocks

    def write_chroma_dc(self):
        levels = [0] * 4
        self.write_scan(run_level.CHROMA_DC, levels, range(4), 0, self.random_levels(4, self.chroma_scales, 8000))
        return levels

    def write_chroma_ac(self, component, i, block):
        wanted = [0] * 16
        for place, level in zip(transform.ZIGZAG[1:], self.random_levels(15, self.chroma_scales, 6000)):
            wanted[place] = level
        nibble = next(self.to_hide, None)
        if nibble is not None:
            run_level.hide_nibble(wanted, nibble)
        levels = [wanted[place] for place in transform.ZIGZAG[1:]]
        self.write_scan(run_level.INTER, block, transform.ZIGZAG, 1, levels, may_wrap=nibble is None)
        self.hidden.append(run_level.watermark_nibble(block))


class Jm90Picture(Picture):
    jm90 = True
    direct_scale = None

    def __init__(self, *arguments):
        super().__init__(*arguments)
        self.scan = transform.FIELD_SCAN if self.interlaced else transform.ZIGZAG
        self.counts = {}

    def skip_vector(self):
        neighbours = [self.macroblocks.get(place) for place in ((self.column - 1, self.row), (self.column, self.row - 1))]
        if any(other is None or other.vectors[0] == (0, 0) for other in neighbours):
            return 0, 0
        return self.predicted_vector(0)

    def infer_direct(self, colocated):
        self.here.vectors = [self.limited_at_edges([(scale * value + 128) >> 8 for value in colocated], -120, 116)
                             for scale in (self.direct_scale, self.direct_scale - 256)]

    def write_modes(self):
        for x, y in (self.block_place(i) for quadrant in _QUADRANTS for i in quadrant):
            predicted = min(self.modes.get((x - 4, y), 2), self.modes.get((x, y - 4), 2)) if x and y else 2
            mode = self.modes[x, y] = self.choose_mode(intra.JM90_MODES, x, y)
            self.bits.put("1" if mode == predicted else format(mode - (mode > predicted), "04b"))

    def write_chroma_mode(self):
        mode = self.choose_mode(intra.CHROMA_MODES, self.x, self.y)
        self.bits.ue(mode)
        return intra.CHROMA_MODES[mode]

    def write_intra(self):
        if self.chance(0.6):
            self.bits.ue(_FIRST_INTRA_CODE[self.kind])
            self.write_modes()
            chroma_mode = self.write_chroma_mode()
            cbp = self.write_cbp(_INTRA_CBP)
            self.build_blocks(intra.JM90_MODES, self.write_luma(cbp))
        else:
            mode, cbp = self.write_16x16_type()
            chroma_mode = self.write_chroma_mode()
            self.write_qp_delta()
            levels = [0] * 16
            self.write_block(levels, 0, (0, self.x, self.y), self.luma_scales, 24000)
            intra.predict(self.planes[0], self.x, self.y, 16, mode)
            del self.counts[0, self.x, self.y]
            dcs = transform.luma_dc(levels, self.luma_scales[0])
            for i, (dc, block) in enumerate(zip(dcs, self.write_luma(cbp, first=1))):
                ac = transform.scaled(block, self.luma_scales)[1:]
                transform.add_block(self.planes[0], *self.block_place(i), [dc] + ac)
        self.build_chroma(chroma_mode, cbp)

    def write_block(self, block, first, place, scales, room):
        component, x, y = place
        around = [self.counts.get((component, u, v), 0) for u, v in ((x - 4, y), (x, y - 4)) if u >= 0 and v >= 0]
        levels = self.random_levels(16 - first, scales, room)
        context = (sum(around) + 1) >> 1 if len(around) == 2 else sum(around)
        self.counts[place] = write_level_block(self.bits, context, levels)
        for index, level in zip(self.scan[first:], levels):
            block[index] = level

    def write_luma(self, cbp, first=0):
        blocks = [[0] * 16 for _ in range(16)]
        for i in (i for k in range(4) if cbp >> k & 1 for i in _QUADRANTS[k]):
            self.write_block(blocks[i], first, (0, *self.block_place(i)), self.luma_scales, 24000)
            if any(blocks[i]):
                self.here.coded.add(i)
        return blocks

    def write_chroma_dc(self):
        levels = self.random_levels(4, self.chroma_scales, 8000)
        write_level_block(self.bits, -1, levels)
        return levels

    def write_chroma_ac(self, component, i, block):
        place = component, self.x // 2 + 4 * (i & 1), self.y // 2 + 4 * (i >> 1)
        self.write_block(block, 1, place, self.chroma_scales, 20000)
