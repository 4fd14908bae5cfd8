#!/usr/bin/env python3
"""random_syntax.py OUT SEED [CUTS]: an H.265 stream in which every choice of syntax is made by chance.

It shows nothing, but uses what no encoder at hand does: uneven tiles, dependent segments inside rows, slices that
differ in their filters, PCM, modified lists, long-term references, predicted sets, shared merge lists. Prints which.
It takes one liberty: tiles and wavefronts come and go within a sequence. CUTS: how often a slice ends, up to 1.
No segment is dependent then and nothing filtered, since the judges err between so many slices.
The constants of the arithmetic coder are read from the decoder's source; other decoders judge them with the rest.
"""
import os
import random
import re
import sys
from types import SimpleNamespace as Record

CODECS = os.path.join(os.path.dirname(os.path.abspath(__file__)), '../../../codecs/')
B, P, I = range(3)
rand, pick = random.randint, random.choice
used = set()
cuts = [float(cut) for cut in sys.argv[3:]] * 3 or [0, .1, .3]
filtered = int(not cuts[0])


def chance(p=.5):
    return int(random.random() < p)


def table(file, name):
    text = re.search(name + r'\[.*?= \{(.*?)\n\};', open(CODECS + file).read(), re.S)[1]
    return [int(number) for number in re.findall(r'\d+', re.sub('//.*', '', text))]


CTX = {name: int(at) for name, at in re.findall(r'kHevc(\w+) = (\d+)', open(CODECS + 'hevc/hevc_cabac.h').read())}
INIT = table('hevc/hevc_cabac.cpp', 'init_values')
LPS_RANGE, LPS_STATE = table('support/cabac.cpp', 'lps_range'), table('support/cabac.cpp', 'lps_state')


class Bits:
    """Every call answers the value that it wrote."""

    def __init__(self):
        self.text = ''

    def u(self, value, count=1):
        self.text += f'{value:0{count}b}' if count else ''
        return value

    def ue(self, value):
        self.u(value + 1, 2 * (value + 1).bit_length() - 1)
        return value

    def se(self, value):
        self.ue(2 * value - 1 if value > 0 else -2 * value)
        return value

    def index(self, value, count):
        return self.u(value, (count - 1).bit_length())

    def align(self):
        self.text += '0' * (-len(self.text) % 8)

    def escaped(self):
        return re.sub(b'\0\0(?=[\0-\3])', b'\0\0\3', int(self.text, 2).to_bytes(len(self.text) // 8, 'big'))

    def unit(self, kind):
        self.u(1)
        self.align()
        return b'\0\0\0\1' + bytes([kind << 1, 1]) + self.escaped()


class Cabac(Bits):
    def __init__(self, states):
        super().__init__()
        self.states = states
        self.start()

    def start(self):
        self.low, self.range, self.length = 0, 510, 9

    def shift(self, places):
        self.low <<= places
        self.length += places

    def renormalise(self):
        places = 9 - self.range.bit_length()
        self.range <<= places
        self.shift(places)

    def bin(self, name, increment, value):
        at = CTX[name] + increment
        state, likely = self.states[at]
        lps = LPS_RANGE[4 * state + (self.range >> 6 & 3)]
        self.range -= lps
        if value == likely:
            self.states[at] = min(state + 1, 62), likely
        else:
            self.low, self.range = self.low + self.range, lps
            self.states[at] = LPS_STATE[state], likely ^ (state == 0)
        self.renormalise()
        return value

    def bypass(self, value, count=1):
        self.shift(count)
        self.low += value * self.range
        return value

    def unary(self, value, most, name=None, contexts=()):
        for i in range(min(value + 1, most)):
            self.bin(name, contexts[i], int(i < value)) if i < len(contexts) else self.bypass(int(i < value))
        return value

    def golomb(self, value, k):
        while self.bypass(int(value >= 1 << k)):
            value, k = value - (1 << k), k + 1
        self.bypass(value, k)

    def terminate(self, value):
        self.range -= 2
        if value:
            self.u(self.low + self.range | 1, self.length)
            self.align()
            self.start()
        self.renormalise()
        return value


def initial_states(sh):
    kind = 0 if sh.type == I else (2 - sh.type) ^ (3 * sh.cabac_init)
    states = []
    for value in INIT[kind * CTX['ContextCount']:][:CTX['ContextCount']]:
        pre = min(max((((value >> 4) * 5 - 45) * max(sh.qp, 0) >> 4) + ((value & 15) << 3) - 16, 1), 126)
        states.append((pre - 64, 1) if pre > 63 else (63 - pre, 0))
    return states


def note(name, value):
    if value:
        used.add(name)
    return value


# ---- Parameter sets ----

def plan_pictures(count, log2_lsb, long_term):
    """Order counts, and the short-term and long-term references of each, with whether it may use them."""
    order = [0]
    while len(order) < count:
        length = rand(1, 4)
        order += random.sample(range(len(order), len(order) + length), length)
    pictures, short, long = [], [], []
    for poc in order:
        before = short + long + [picture.poc for picture in pictures[-1:]]
        short, long = ([other for other in held if chance(.85)][-3:] for held in (short, long))
        if pictures:
            short.append(pictures[-1].poc)
        if long_term and short and chance(.3):
            long.append(short.pop(random.randrange(len(short))))
        ambiguous = lambda other: len({p for p in before + [poc] if (p - other) % (1 << log2_lsb) == 0}) > 1
        deltas = sorted((other - poc for other in short), key=lambda delta: (delta > 0, abs(delta)))
        pictures.append(Record(poc=poc, short=[(delta, chance(.8)) for delta in deltas],
                               long=[(other, chance(.8), ambiguous(other) or chance()) for other in sorted(long)[::-1]]))
    return pictures


def short_term_set(bits, wanted, before, in_slice):
    ways = [(back, delta) for back in range(1, len(before) + 1 if in_slice else min(len(before), 1) + 1)
            for delta in range(-9, 10)
            if delta and {d for d, _ in wanted} <= {d + delta for d, _ in before[-back] + [(0, 0)]}]
    if before and bits.u(note('predicted sets', int(bool(ways)))):
        back, delta = pick(ways)
        if in_slice:
            bits.ue(back - 1)
        bits.u(int(delta < 0)), bits.ue(abs(delta) - 1)
        for d, _ in before[-back] + [(0, 0)]:
            if not bits.u(dict(wanted).get(d + delta, 0)):
                bits.u(int(d + delta in dict(wanted)))
        return
    sides = [[(abs(d), use) for d, use in wanted if (d > 0) == positive] for positive in (False, True)]
    bits.ue(len(sides[0])), bits.ue(len(sides[1]))
    for side in sides:
        for (last, _), (distance, use) in zip([(0, 0)] + side, side):
            bits.ue(distance - last - 1), bits.u(use)


def scaling_lists(bits):
    note('scaling lists', 1)
    for size in range(4):
        for matrix in range(2 if size == 3 else 6):
            if not bits.u(chance(.3)):
                bits.ue(rand(0, matrix))
                continue
            value = 8 + bits.se(rand(-7, 40)) if size >= 2 else 8
            for _ in range(64 if size else 16):
                value += bits.se(min(max(value + rand(-3, 4), 1), 255) - value)


def profile_and_level(bits, depth):
    bits.u(1 + (depth > 8), 8), bits.u(0x20000000, 32), bits.u(9 << 44, 48), bits.u(186, 8)


def buffering(bits):
    bits.u(1), bits.ue(12), bits.ue(4), bits.ue(0)


def video_and_sequence_set():
    sps = Record(depth=pick((8, 8, 8, 10)), ctb=rand(4, 6), lsb=rand(4, 6), long_term=chance())
    sps.min_cb = min(pick((3, 3, 3, 4, 5)), sps.ctb)
    sps.min_tb = min(pick((2, 2, 2, 3, 4)), sps.min_cb - 1)
    sps.max_tb = rand(max(sps.min_tb, sps.ctb - 2), min(sps.ctb, 5))
    sps.width, sps.height = (rand(1 << sps.ctb, min(5 << sps.ctb, 200)) >> sps.min_cb << sps.min_cb for _ in 'xy')
    sps.columns, sps.rows = (-(-side >> sps.ctb) for side in (sps.width, sps.height))
    pictures = plan_pictures(20 if sps.ctb == 4 else 8, sps.lsb, sps.long_term)
    note(f'{sps.depth} bits, CTB {1 << sps.ctb}', 1)

    vps = Bits()
    vps.u(3, 6), vps.u(1, 10), vps.u(0xFFFF, 16), profile_and_level(vps, sps.depth), buffering(vps)
    vps.u(0, 6), vps.ue(0), vps.u(0, 2)
    bits = Bits()
    bits.u(1, 8), profile_and_level(bits, sps.depth), bits.ue(0), bits.ue(1)
    bits.ue(sps.width), bits.ue(sps.height), bits.u(0), bits.ue(sps.depth - 8), bits.ue(sps.depth - 8)
    bits.ue(sps.lsb - 4), buffering(bits)
    bits.ue(sps.min_cb - 3), bits.ue(sps.ctb - sps.min_cb), bits.ue(sps.min_tb - 2), bits.ue(sps.max_tb - sps.min_tb)
    sps.tree_depth = [bits.ue(rand(0, sps.ctb - sps.min_tb)) for _ in ('inter', 'intra')]
    sps.scaling = bits.u(chance(.3))
    if sps.scaling and bits.u(chance()):
        scaling_lists(bits)
    sps.amp, sps.sao, sps.pcm = bits.u(chance(.7)), bits.u(chance(.7)), bits.u(chance(.4))
    if sps.pcm:
        sps.pcm_depths = [bits.u(rand(0, sps.depth - 1), 4) + 1 for _ in 'yc']
        sps.pcm_min = bits.ue(sps.min_cb - 3) + 3
        sps.pcm_max = sps.pcm_min + bits.ue(rand(0, min(sps.ctb, 5) - sps.pcm_min))
        note('unfiltered PCM', bits.u(chance()))
    sps.sets = [picture.short for picture in pictures if chance(.4)]
    bits.ue(len(sps.sets))
    for i, wanted in enumerate(sps.sets):
        short_term_set(bits, wanted, sps.sets[:i], False)
    sps.long = []
    if bits.u(sps.long_term):
        sps.long = sorted({(poc % (1 << sps.lsb), use) for p in pictures for poc, use, _ in p.long if chance(.3)})
        bits.ue(len(sps.long))
        for lsb, use in sps.long:
            bits.u(lsb, sps.lsb), bits.u(use)
    sps.temporal = bits.u(chance(.8))
    bits.u(chance()), bits.u(0, 2)
    return sps, pictures, vps.unit(32) + bits.unit(33)


def picture_set(sps):
    bits = Bits()
    pps = Record(id=bits.ue(rand(0, 3)))
    bits.ue(0)
    pps.dependent, pps.output, pps.extra = bits.u(filtered and chance()), bits.u(chance(.2)), bits.u(pick((0, 0, 2)), 3)
    pps.sign_hiding, pps.cabac_init = bits.u(chance()), bits.u(chance())
    pps.refs = [bits.ue(rand(0, 3)) + 1 for _ in range(2)]
    pps.qp = 26 + bits.se(rand(-20, 20))
    note('constrained intra', bits.u(chance(.1)))
    pps.skip, pps.qp_delta = bits.u(chance()), bits.u(chance())
    pps.qp_depth = bits.ue(rand(0, sps.ctb - sps.min_cb)) if pps.qp_delta else 0
    bits.se(rand(-6, 6)), bits.se(rand(-6, 6))
    pps.chroma_offsets = bits.u(chance())
    pps.weighted = {P: bits.u(chance(.3)), B: bits.u(chance(.3))}
    pps.bypass = bits.u(note('lossless', chance(.15)))
    counts = rand(1, min(sps.columns, 3)), rand(1, min(sps.rows, 3))
    pps.tiles = bits.u(note('tiles', chance(.4) if max(counts) > 1 else 0))
    pps.wavefronts = bits.u(note('wavefronts', 0 if pps.tiles else chance()))
    bounds = [[0, sps.columns], [0, sps.rows]]
    if pps.tiles:
        bits.ue(counts[0] - 1), bits.ue(counts[1] - 1)
        uniform = bits.u(chance())
        for bound, count in zip(bounds, counts):
            side = bound[1]
            bound[1:1] = [i * side // count for i in range(1, count)] if uniform else sorted(
                random.sample(range(1, side), count - 1))
            for i in range(0 if uniform else count - 1):
                bits.ue(bound[i + 1] - bound[i] - 1)
        bits.u(chance())
    spans = [[range(*pair) for pair in zip(bound, bound[1:])] for bound in bounds]
    tiles = [(columns, rows) for rows in spans[1] for columns in spans[0]]
    pps.order = [(x, y, tile) for tile, (columns, rows) in enumerate(tiles) for y in rows for x in columns]
    pps.across_slices = bits.u(chance(.8))
    pps.override = pps.no_deblocking = 0
    if bits.u(chance()):
        pps.override, pps.no_deblocking = bits.u(filtered and chance()), bits.u(chance(.2) if filtered else 1)
        if not pps.no_deblocking:
            bits.se(rand(-6, 6)), bits.se(rand(-6, 6))
    if bits.u(sps.scaling and chance(.2)):
        scaling_lists(bits)
    pps.modification = bits.u(chance())
    note('parallel merge', bits.ue(pick((0, rand(0, sps.ctb - 2)))))
    pps.extension = bits.u(chance(.2))
    bits.u(0)
    return pps, bits.unit(34)


# ---- Slice headers ----

def reference_sets(sps, picture):
    """The bits, which all slices of a picture share, and the order counts of its candidates for each list."""
    bits = Bits()
    size = 1 << sps.lsb
    bits.u(picture.poc % size, sps.lsb)
    if bits.u(int(picture.short in sps.sets)):
        bits.index(sps.sets.index(picture.short), len(sps.sets))
    else:
        short_term_set(bits, picture.short, sps.sets, True)
    long = note('long-term', picture.long)
    listed = [entry for entry in long if (entry[0] % size, entry[1]) in sps.long]
    groups = listed, [entry for entry in long if entry not in listed]
    if sps.long:
        bits.ue(len(listed))
    if sps.long_term:
        bits.ue(len(groups[1]))
    for group in groups:
        cycle = 0
        for poc, use, whole in group:
            if group is listed:
                bits.index(sps.long.index((poc % size, use)), len(sps.long))
            else:
                bits.u(poc % size, sps.lsb), bits.u(use)
            step = picture.poc // size - poc // size - cycle
            if bits.u(int(whole and step >= 0)):
                cycle += bits.ue(step)
    picture.temporal = sps.temporal and bits.u(chance(.9))
    before, after = ([picture.poc + d for d, use in picture.short if use and (d > 0) == side] for side in (False, True))
    long = [poc for group in groups for poc, use, _ in group if use]
    return bits.text, (before + after + long, after + before + long)


def weight_table(bits, sh):
    note('weights', 1)
    luma = bits.ue(rand(0, 7))
    chroma = luma + bits.se(rand(0, 7) - luma)
    for count in sh.refs:
        flags = [[bits.u(chance(.4)) for _ in range(count)] for _ in 'yc']
        for has_luma, has_chroma in zip(*flags):
            for denominator in [luma] * has_luma + [chroma] * 2 * has_chroma:
                bits.se(rand(-1 << denominator, 1 << denominator) // 3), bits.se(rand(-20, 20))


def inter_fields(sps, pps, picture, sh):
    """None when the lists lack the picture's collocated one."""
    bits = Bits()
    sh.refs = pps.refs[:2 - sh.type]
    if bits.u(chance()):
        sh.refs = [bits.ue(rand(0, 4)) + 1 for _ in sh.refs]
    lists = []
    for count, candidates in zip(sh.refs, picture.candidates):
        entries = [i % len(candidates) for i in range(count)]
        if pps.modification and len(candidates) > 1 and bits.u(note('modified lists', chance())):
            entries = [bits.index(random.randrange(len(candidates)), len(candidates)) for _ in entries]
        lists.append([candidates[entry] for entry in entries])
    sh.mvd_l1_zero = sh.type == B and bits.u(chance(.3))
    sh.cabac_init = pps.cabac_init and bits.u(chance())
    if picture.temporal:
        collocated = lists[1 - bits.u(chance()) if sh.type == B else 0]
        if picture.collocated not in collocated:
            return None
        if len(collocated) > 1:
            bits.ue(collocated.index(picture.collocated))
    if pps.weighted[sh.type]:
        weight_table(bits, sh)
    sh.merge = 5 - bits.ue(pick((0, 0, rand(0, 4))))
    return bits.text


def slice_fields(bits, sps, pps, picture):
    sh = Record(type=pick((B, B, B, P, P, I)) if picture.candidates[0] else I)
    bits.u(0, pps.extra), bits.ue(sh.type), bits.u(1, pps.output)
    bits.text += picture.set_bits
    sh.sao = [sps.sao and bits.u(filtered and chance(.8)) for _ in 'yc']
    while sh.type != I:
        if text := inter_fields(sps, pps, picture, sh):
            bits.text += text
            break
    sh.qp = pps.qp + bits.se(pick((rand(20, 40), rand(20, 40), rand(-6 * (sps.depth - 8), 51))) - pps.qp)
    if pps.chroma_offsets:
        bits.se(rand(-6, 6)), bits.se(rand(-6, 6))
    disabled = pps.no_deblocking
    if pps.override and bits.u(note('deblocking by slice', chance())):
        disabled = bits.u(chance(.3))
        if not disabled:
            bits.se(rand(-6, 6)), bits.se(rand(-6, 6))
    if pps.across_slices and (any(sh.sao) or not disabled):
        bits.u(chance())
    return sh


def cut_into_segments(pps):
    """Lists of CTBs, each with whether it is dependent. One that begins inside a tile or wavefront ends in it."""
    part = lambda ctb: ctb[1] if pps.wavefronts else ctb[2]
    segments, eagerness = [], pick(cuts)
    for ctb, last in zip(pps.order, [None] + pps.order):
        fresh = not last or part(ctb) != part(last)
        if not last or (fresh and slice_start[1]):
            cut = 'slice'
        elif fresh and segment_start[1]:
            cut = 'segment'
        else:
            may = lambda start: fresh or pps.wavefronts or start[0] == part(ctb)
            cut = chance(eagerness) and pick(['slice'] * may(slice_start) +
                                             ['segment'] * (pps.dependent and may(segment_start)) or [None])
        if cut:
            segment_start = part(ctb), not fresh
            segments.append((note('dependent segments', cut == 'segment'), []))
        if cut == 'slice':
            slice_start = segment_start
        segments[-1][1].append(ctb)
    return segments


# ---- Slice data ----

def scan(kind, side):
    places = [(x, y) for y in range(side) for x in range(side)]
    return sorted(places, key=(lambda p: (p[0] + p[1], p[0]), lambda p: p[::-1], lambda p: p)[kind])


class Coder:
    """Writes the CTUs of one picture."""

    def __init__(self, sps, pps):
        self.sps, self.pps = sps, pps
        self.owner, self.blocks = {}, {}
        self.busy = pick((.1, .25, .5))  # how much residual there is

    def same_region(self, x, y):
        return self.owner.get((x, y)) == self.region

    def neighbours(self, x, y):
        return [self.blocks[a >> 2, b >> 2] if self.same_region(a >> self.sps.ctb, b >> self.sps.ctb) else None
                for a, b in ((x - 1, y), (x, y - 1))]

    def store(self, x, y, size, **fields):
        block = Record(**fields)
        self.blocks.update({(x + i >> 2, y + j >> 2): block for i in range(0, size, 4) for j in range(0, size, 4)})

    def sao(self, x, y):
        c = self.cabac
        if any(self.same_region(*other) and c.bin('SaoMergeFlag', 0, chance(.3)) for other in ((x - 1, y), (x, y - 1))):
            return
        for component in range(3):
            if component < 2:
                kind = self.sh.sao[component] and c.unary(pick((0, 1, 2, 2)), 2, 'SaoTypeIdx', [0])
            most = (1 << self.sps.depth - 5) - 1
            offsets = [c.unary(pick((0, 1, 2, rand(0, most))), most) for _ in range(4 if kind else 0)]
            if kind == 1:
                [c.bypass(chance()) for offset in offsets if offset], c.bypass(rand(0, 31), 5)
            elif kind == 2 and component < 2:
                c.bypass(rand(0, 3), 2)

    def quadtree(self, x, y, log2, depth):
        sps, size = self.sps, 1 << log2
        split = log2 > sps.min_cb
        if split and x + size <= sps.width and y + size <= sps.height:
            deeper = sum(bool(other) and other.depth > depth for other in self.neighbours(x, y))
            split = self.cabac.bin('SplitCuFlag', deeper, chance(.6))
        if depth <= self.pps.qp_depth:
            self.delta_coded = not self.pps.qp_delta
        if not split:
            return self.coding_unit(x, y, log2, depth)
        for b in y, y + size // 2:
            for a in x, x + size // 2:
                if a < sps.width and b < sps.height:
                    self.quadtree(a, b, log2 - 1, depth + 1)

    def coding_unit(self, x, y, log2, depth):
        c, size, inter_slice = self.cabac, 1 << log2, self.sh.type != I
        self.bypass = self.pps.bypass and c.bin('CuTransquantBypassFlag', 0, chance(.2))
        skipped = sum(bool(other) and other.skip for other in self.neighbours(x, y))
        skip = inter_slice and c.bin('CuSkipFlag', skipped, chance(.3))
        self.intra = not skip and (not inter_slice or c.bin('PredModeFlag', 0, chance(.2)))
        self.store(x, y, size, depth=depth, skip=skip, mode=1)
        if skip:
            self.merge_index()
        elif self.intra:
            self.intra_unit(x, y, log2, depth)
        else:
            parts = self.partition(log2)
            merged = [self.prediction_unit(size * part // 4 == 12, depth) for part in parts]
            self.parted = len(parts) > 1
            if merged == [1] or c.bin('RqtRootCbf', 0, chance(self.busy)):
                self.transform_tree(x, y, log2, 0, (1, 1), 0)

    def intra_unit(self, x, y, log2, depth):
        c, sps = self.cabac, self.sps
        self.parted = log2 == sps.min_cb and not c.bin('PartMode', 0, chance())
        if sps.pcm and not self.parted and sps.pcm_min <= log2 <= sps.pcm_max and c.terminate(chance(.4 / log2 ** 1.5)):
            note('PCM', 1)
            for bits, count in zip(sps.pcm_depths, (1 << 2 * log2, 1 << 2 * log2 - 1)):
                level = random.getrandbits(bits)
                [c.u(level ^ chance(), bits) for _ in range(count)]
            return
        size = 1 << log2 - self.parted
        places = [(x + i % 2 * size, y + i // 2 * size) for i in range(4 if self.parted else 1)]
        for (a, b), probable in zip(places, [c.bin('PrevIntraLumaPredFlag', 0, chance()) for _ in places]):
            left, above = (other.mode if other else 1 for other in self.neighbours(a, b))
            above = above if b % (1 << sps.ctb) else 1
            if left != above:
                modes = [left, above, next(mode for mode in (0, 1, 26) if mode not in (left, above))]
            else:
                modes = [0, 1, 26] if left < 2 else [left, 2 + (left + 29) % 32, 2 + (left - 1) % 32]
            others = [mode for mode in range(35) if mode not in modes]
            mode = modes[c.unary(rand(0, 2), 2)] if probable else others[c.bypass(rand(0, 31), 5)]
            self.store(a, b, size, depth=depth, skip=0, mode=mode)
        self.chroma_mode = luma = self.blocks[x >> 2, y >> 2].mode
        if c.bin('IntraChromaPredMode', 0, chance()):
            mode = (0, 26, 10, 1)[c.bypass(rand(0, 3), 2)]
            self.chroma_mode = 34 if mode == luma else mode
        self.transform_tree(x, y, log2, 0, (1, 1), 0)

    def partition(self, log2):
        """Width plus height of each block, in quarters of the unit."""
        c = self.cabac
        if c.bin('PartMode', 0, chance(.4)):
            return [8]
        wide = c.bin('PartMode', 1, chance())
        if log2 == self.sps.min_cb:
            return [6, 6] if wide or log2 == 3 or c.bin('PartMode', 2, chance()) else [4] * 4
        if not self.sps.amp or c.bin('PartMode', 3, chance()):
            return [6, 6]
        return [7, 5] if c.bypass(chance()) else [5, 7]

    def merge_index(self):
        self.cabac.unary(random.randrange(self.sh.merge), self.sh.merge - 1, 'MergeIdx', [0])

    def prediction_unit(self, smallest, depth):
        c, sh = self.cabac, self.sh
        if c.bin('MergeFlag', 0, chance()):
            self.merge_index()
            return 1
        lists = [0]
        if sh.type == B:
            both = not smallest and c.bin('InterPredIdc', depth, chance())
            lists = [0, 1] if both else [c.bin('InterPredIdc', 4, chance())]
        for i, which in enumerate(lists):
            c.unary(random.randrange(sh.refs[which]), sh.refs[which] - 1, 'RefIdx', [0, 1])
            if not (i and sh.mvd_l1_zero):
                sizes = [rand(0, pick((1, 1, 4, 4, 4, 30, 30, 900))) for _ in 'xy']
                [c.bin('AbsMvdGreater0Flag', 0, int(size > 0)) for size in sizes]
                [c.bin('AbsMvdGreater1Flag', 0, int(size > 1)) for size in sizes if size]
                for size in filter(None, sizes):
                    size > 1 and c.golomb(size - 2, 1), c.bypass(chance())
            c.bin('MvpFlag', 0, chance())
        return 0

    def transform_tree(self, x, y, log2, depth, chroma, index):
        c, sps = self.cabac, self.sps
        deepest = sps.tree_depth[self.intra] + (self.intra and self.parted)
        split = log2 > sps.max_tb or (self.parted and depth == 0 and (self.intra or deepest == 0))
        if not split and log2 > sps.min_tb and depth < deepest:
            split = c.bin('SplitTransformFlag', 5 - log2, chance(.4))
        if log2 > 2:
            chroma = [parent and c.bin('CbfCbCr', depth, chance(self.busy)) for parent in chroma]
        if split:
            for i in range(4):
                self.transform_tree(x + (i % 2 << log2 - 1), y + (i // 2 << log2 - 1), log2 - 1, depth + 1, chroma, i)
            return
        luma = c.bin('CbfLuma', int(depth == 0), chance(self.busy)) if self.intra or depth or any(chroma) else 1
        if (luma or any(chroma)) and not self.delta_coded:
            self.delta_coded = True
            size = rand(0, pick((1, 3, 3, 25)))
            c.unary(min(size, 5), 5, 'CuQpDeltaAbs', [0, 1, 1, 1, 1])
            size >= 5 and c.golomb(size - 5, 0), size and c.bypass(chance())
        kind = lambda mode: 2 * (6 <= mode <= 14) + (22 <= mode <= 30)
        by_mode = self.intra and log2 <= 3
        if luma:
            self.residual(log2, 0, kind(self.blocks[x >> 2, y >> 2].mode) if by_mode else 0)
        for coded in chroma:
            if coded and (log2 > 2 or index == 3):
                self.residual(max(log2 - 1, 2), 1, kind(self.chroma_mode) if by_mode else 0)

    def last_position(self, log2, chroma, place):
        offset, shift = (15, log2 - 2) if chroma else (3 * (log2 - 2) + (log2 - 1 >> 2), log2 + 1 >> 2)
        lengths = [max(value.bit_length() - 2, 0) for value in place]
        for name, value, length in zip('XY', place, lengths):
            self.cabac.unary(2 * length + (value >> length), 2 * log2 - 1, f'LastSigCoeff{name}Prefix',
                             [offset + (i >> shift) for i in range(9)])
        for value, length in zip(place, lengths):
            self.cabac.bypass(value % (1 << length), length)

    def residual(self, log2, chroma, kind):
        c = self.cabac
        if self.pps.skip and log2 == 2 and not self.bypass:
            c.bin('TransformSkipFlag', chroma, chance(.3))
        outer, inner = scan(kind, 1 << log2 - 2), scan(kind, 4)
        last_block, last = divmod(int((1 << 2 * log2) ** random.random() ** 2 - chance(.9)) % (1 << 2 * log2), 16)
        place = [4 * a + b for a, b in zip(outer[last_block], inner[last])]
        self.last_position(log2, chroma, place[::-1] if kind == 2 else place)
        coded, greater, density = set(), False, pick((.1, .3, .9))
        for i in range(last_block, -1, -1):
            bx, by = outer[i]
            around = ((bx + 1, by) in coded) + 2 * ((bx, by + 1) in coded)
            if 0 < i < last_block and not c.bin('CodedSubBlockFlag', 2 * chroma + (around > 0), chance(.3)):
                continue
            coded.add(outer[i])
            found = [last] if i == last_block else []
            for n in range(last - 1 if found else 15, -1, -1):
                x, y = inner[n]
                if log2 == 2:
                    context = (0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8)[4 * y + x]
                elif i == n == 0:
                    context = 0
                else:
                    context = ((x + y == 0) + (x + y < 3), max(2 - y, 0), max(2 - x, 0), 2)[around]
                    context += (9 if log2 == 3 else 12) if chroma else 3 * (i > 0) + (21 if log2 > 3 else 15 if kind else 9)
                if (n == 0 and i > 0 and not found) or c.bin('SigCoeffFlag', 27 * chroma + context, chance(density)):
                    found.append(n)
            if found:
                greater = self.levels(found, 4 * chroma + 2 * (i > 0 and not chroma) + greater)

    def levels(self, found, context_set):
        c = self.cabac
        most = pick((1,) * 60 + (3,) * 30 + (20,) * 8 + (400, 32767))
        levels = [int((most + 1) ** random.random()) for _ in found]
        first = None
        for j, level in enumerate(levels[:8]):
            context = 4 * context_set + (min(j + 1, 3) if first is None else 0)
            if c.bin('CoeffAbsLevelGreater1Flag', context, int(level > 1)) and first is None:
                first = j
        if first is not None:
            c.bin('CoeffAbsLevelGreater2Flag', context_set, int(levels[first] > 2))
        signs = len(found) - (self.pps.sign_hiding and not self.bypass and found[0] - found[-1] > 3)
        c.bypass(random.getrandbits(signs), signs)
        rice = 0
        for j, level in enumerate(levels):
            rest = level - (1 if j >= 8 else 3 if j == first else 2)
            if rest < 0:
                continue
            if c.unary(min(rest >> rice, 4), 4) < 4:
                c.bypass(rest % (1 << rice), rice)
            else:
                c.golomb(rest - (4 << rice), rice + 1)
            rice = min(rice + (level > 3 << rice), 4)
        return first is not None

    def segment(self, ctbs, dependent, address):
        """Its substreams."""
        pps, substreams = self.pps, []
        if not dependent:
            self.slice = address
        for ctb in ctbs:
            x, y, tile = ctb
            new_tile = all(other != tile for _, other in self.owner.values())
            self.region = self.owner[x, y] = self.slice, tile
            fresh = new_tile or (pps.wavefronts and x == 0)
            if fresh and ctb != ctbs[0]:
                self.cabac.terminate(1)
            if fresh or ctb == ctbs[0]:
                if fresh or not dependent:
                    synced = fresh and pps.wavefronts and self.same_region(1, y - 1)
                    states = list(self.saved) if synced else initial_states(self.sh)
                else:
                    states = self.cabac.states
                self.cabac = Cabac(states)
                substreams.append(self.cabac)
            if any(self.sh.sao):
                self.sao(x, y)
            self.quadtree(x << self.sps.ctb, y << self.sps.ctb, self.sps.ctb, 0)
            if x == 1:
                self.saved = list(self.cabac.states)
            self.cabac.terminate(ctb == ctbs[-1])
        return [substream.escaped() for substream in substreams]


def picture_units(sps, pps, picture):
    idr = picture.poc == 0
    picture.set_bits, picture.candidates = ('', ([], [])) if idr else reference_sets(sps, picture)
    picture.collocated = pick(picture.candidates[0][:2] or [None])
    coder, out = Coder(sps, pps), b''
    for dependent, ctbs in cut_into_segments(pps):
        bits = Bits()
        address = ctbs[0][1] * sps.columns + ctbs[0][0]
        bits.u(int(address == 0)), bits.u(0, int(idr)), bits.ue(pps.id)
        if address:
            bits.u(int(dependent), pps.dependent), bits.index(address, sps.columns * sps.rows)
        if not dependent:
            coder.sh = slice_fields(bits, sps, pps, picture)
        substreams = coder.segment(ctbs, dependent, address)
        if (pps.tiles or pps.wavefronts) and bits.ue(len(substreams) - 1):
            length = bits.ue(rand(max(map(len, substreams)).bit_length(), 31)) + 1
            [bits.u(len(substream) - 1, length) for substream in substreams[:-1]]
        if pps.extension:
            bits.u(0, 8 * bits.ue(rand(0, 4)))
        out += bits.unit(19 if idr else 1) + b''.join(substreams)
    return out


def main(path, seed):
    random.seed(int(seed))
    sps, pictures, out = video_and_sequence_set()
    for picture in pictures:
        if picture.poc == 0 or chance(.3):
            pps, unit = picture_set(sps)
            out += unit
        out += picture_units(sps, pps, picture)
    with open(path, 'wb') as file:
        file.write(out)
    print(', '.join(sorted(used)))


main(*sys.argv[1:3])
