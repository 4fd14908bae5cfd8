"""Writes a slice whose macroblocks have been chosen, in either entropy coding."""
import tables
from bits import ArithmeticEncoder, Bits, signed_code
from coverage import note
from macroblock import LUMA_BLOCKS, PARTITIONS

INTER_TYPES = ["16x16", "16x8", "8x16", "8x8"]


class RunLevelTable:
    def __init__(self, order, threshold, end, entries):
        self.order, self.threshold, self.end = order, threshold, end
        self.entries = [tuple(map(int, entry.split("/"))) for entry in entries.split()]
        signed = [(sign * magnitude, run) for magnitude, run in self.entries for sign in (1, -1)]
        self.codes = dict(zip(signed, (code for code in range(59) if code != end)))

    def first_escaped(self, run):
        return 1 + max((magnitude for magnitude, listed in self.entries if listed == run), default=0)


FAMILIES = {name: [RunLevelTable(*row) for row in rows] for name, rows in tables.RUN_LEVEL.items()}


def family_of(mb, plane):
    return "chroma" if plane else "intra" if mb.is_intra else "inter"


def table_after(family, largest):
    """The table in force once a magnitude has been written in a block."""
    return next(table for table in FAMILIES[family] if table.threshold is None or largest <= table.threshold)


class VlcWriter:
    def __init__(self, owner, bits):
        self.slice, self.bits = owner, bits
        self.skipped = 0

    def skip(self, is_skipped):
        if not is_skipped:
            self.bits.ue(self.skipped)
        self.skipped = self.skipped + 1 if is_skipped else 0

    def pattern_code(self, mb):
        name = ("INTRA" if mb.is_intra else "INTER") + ("" if self.slice.sequence.chroma_format == 1 else "_LUMA")
        note("pattern code", (name, mb.pattern))
        return getattr(tables, name + "_PATTERNS").index(mb.pattern)

    def kind(self, mb):
        if mb.is_intra:
            self.bits.ue(4 * self.slice.may_predict + (0 if mb.size == 4 else 1 + self.pattern_code(mb)))
        else:
            self.bits.ue(INTER_TYPES.index(mb.kind))

    def upsampled(self, flag):
        self.bits.u(1, flag)

    def luma_mode(self, remainder):
        self.bits.u(1, remainder is None)
        if remainder is not None:
            self.bits.u(2, remainder)

    def chroma_mode(self, mb):
        self.bits.ue(mb.chroma_mode)

    def reference(self, mb, block):
        self.bits.u(2 if self.slice.is_p and self.slice.field is not None else 1, mb.references[block])

    def difference(self, mb, block, axis):
        self.bits.se(mb.differences[block][axis])

    def pattern(self, mb):
        if mb.kind != "intra 8x8":
            self.bits.ue(self.pattern_code(mb))

    def sub_pattern(self, mb, pattern):
        note("pattern code", ("sub", pattern))
        self.bits.ue(tables.INTRA_LUMA_PATTERNS.index(pattern))

    def qp_delta(self, delta):
        self.bits.se(delta)

    def residual(self, mb, plane, pairs):
        family, largest = family_of(mb, plane), 0
        for level, run in reversed(pairs):
            table = table_after(family, largest)
            if (level, run) in table.codes:
                note("run-level code", (table, level, run))
                self.bits.ue(table.codes[level, run], table.order)
            else:
                note("escape", table)
                self.bits.ue(59 + 2 * run + (level > 0), table.order)
                self.bits.ue(abs(level) - table.first_escaped(run), int(family == "intra"))
            largest = max(largest, abs(level))
        table = table_after(family, largest)
        note("end of block", table)
        self.bits.ue(table.end, table.order)

    def end_of_macroblock(self, mb, is_last):
        if is_last and self.skipped:
            self.bits.ue(self.skipped)


class ArithmeticWriter:
    """Many values have several spellings; with `chance` it draws among them."""

    def __init__(self, owner, bits, chance):
        self.slice, self.bits, self.chance = owner, bits, chance
        self.coder = ArithmeticEncoder()
        self.last_delta = 0
        bits.u(-bits.size % 8, self.any_below(1 << -bits.size % 8))

    def any_below(self, limit):
        return self.chance.randrange(limit) if self.chance else 0

    def surplus(self):
        return self.any_below(30) if self.any_below(12) == 1 else 0

    def skip(self, is_skipped):
        self.coder.unary((0, 1), 1 + self.surplus() if is_skipped else 0)

    def kind(self, mb):
        if not mb.is_intra:
            count = 1 + INTER_TYPES.index(mb.kind)
        elif self.slice.may_predict:
            count = 5 + self.surplus() if mb.size == 4 else 0
        else:
            count = 1 if mb.size == 4 else (0, 2, 3, 4, 5, 9)[self.any_below(6)]
        self.coder.unary(range(3, 8), count)

    def upsampled(self, flag):
        self.coder.unary(range(18, 58), 1 + self.surplus() if flag else 0)

    def luma_mode(self, remainder):
        self.coder.bin(20, remainder is None)
        if remainder is not None:
            self.coder.unary((21, 22, 23), (remainder - 1) % 4, most=3)

    def chroma_mode(self, mb):
        around = sum(1 for other in (mb.left, mb.above) if other and other.chroma_mode)
        self.coder.unary((327 + around, 330), mb.chroma_mode, stop=0, most=3)

    def reference(self, mb, block):
        column, row = block % 2, block // 2
        around = (mb.motion(column - 1, row)[0] > 0) + 2 * (mb.motion(column, row - 1)[0] > 0)
        self.coder.unary((52 + around, 56, 57), mb.references[block])

    def difference(self, mb, block, axis):
        coder, first, value = self.coder, 40 + 6 * axis, mb.differences[block][axis]
        holder, index = mb.block(block % 2 - 1, block // 2)
        beside = abs(holder.differences[index][axis]) if holder else 0
        coder.bin(first + (beside >= 2) + (beside >= 16), value != 0)
        if not value:
            return
        coder.bin(first + 3, abs(value) > 8)
        if abs(value) <= 8:
            coder.unary((first + 4, first + 5), abs(value) - 1, most=7)
        else:
            digits = format(abs(value) - 1, "b")[1:]
            for digit in "1" * (len(digits) - 3) + "0" + digits:
                coder.fixed_bin(coder.EVEN, digit == "1")
        coder.fixed_bin(coder.EVEN, value < 0)

    def pattern_bins(self, mb, pattern):
        def is_empty(column, row):
            holder, block = mb.block(column, row)
            return holder is not None and not (pattern if holder is mb else holder.pattern) >> block & 1

        for block in range(4):
            column, row = block % 2, block // 2
            self.coder.bin(28 + is_empty(column - 1, row) + 2 * is_empty(column, row - 1), pattern >> block & 1)
        left, above = (other.pattern >> 4 if other else 0 for other in (mb.left, mb.above))
        chroma, only_cr = pattern >> 4, (left == 2) + 2 * (above == 2)
        self.coder.bin(32 + (left > 0) + 2 * (above > 0), chroma > 0)
        if chroma:
            self.coder.bin(32 + only_cr, chroma == 3)
        if chroma in (1, 2):
            self.coder.bin(36 + only_cr, chroma == 2)

    def pattern(self, mb):
        note("arithmetic pattern", mb.pattern)
        self.pattern_bins(mb, mb.pattern)

    def sub_pattern(self, mb, pattern):
        self.pattern_bins(mb, pattern + 16 * self.any_below(4))

    def qp_delta(self, delta):
        self.coder.unary((24 + (self.last_delta != 0), 26, 27), signed_code(delta), stop=0)
        self.last_delta = delta

    def residual(self, mb, plane, pairs):
        coder = self.coder
        first = 58 + 67 * ((plane > 0) + 2 * (self.slice.field is not None))
        last_position = 15 if mb.size == 4 and not plane else 63
        position = largest = 0
        for level, run in [*reversed(pairs), (0, 0)]:
            own = first + 7 * (0, 1, 2, 3, 3, 4)[min(largest, 5)]
            count = abs(level) - (position == 0)
            if largest:
                coder.paired_bin(own, first + 35 + position // 2, count == 0)
                count -= 1
            if count >= 0:
                coder.unary((own + 1, own + 2), count)
            if level:
                coder.fixed_bin(coder.EVEN, level < 0)
                coder.unary((own + 3, own + 4) if abs(level) == 1 else (own + 5, own + 6), run)
                largest = max(largest, abs(level)) % 256
                position = min(position + run + 1, last_position)

    def end_of_macroblock(self, mb, is_last):
        if not mb.pattern:
            self.last_delta = 0
        sequence, layer = self.slice.sequence, self.slice.layer
        ends_picture = (mb.x + 1, mb.y + 1) == (sequence.columns << layer,
                                                sequence.rows << layer >> (self.slice.field is not None))
        self.coder.fixed_bin(self.coder.END, is_last and not (ends_picture and self.any_below(2)))
        if is_last:
            self.coder.finish(self.bits)


def write_header(bits, owner, high_type_code):
    parameters, sequence = owner.parameters, owner.sequence
    bits.ue(parameters.id)
    bits.u(8, owner.number)
    if owner.refresh_id is not None:
        bits.ue(owner.refresh_id)
    if not sequence.progressive:
        bits.u(1, owner.field is not None)
    if owner.field is not None:
        bits.u(1, owner.field and owner.tells_field)
    x, y = next(iter(owner.macroblocks))
    bits.ue(y * (sequence.columns << owner.layer) + x)
    bits.ue((0 if owner.is_p else 2) + 3 * high_type_code)
    if owner.is_p:
        bits.u(1, owner.one_reference)
    if not parameters.fixed_qp:
        bits.u(1, owner.fixed_qp)
        bits.se(owner.qp - (parameters.region_qp if owner.region else parameters.qp))
    if parameters.deblocks:
        bits.u(1, owner.offsets is not None)
        for offset in owner.offsets or ():
            bits.se(offset)


def write_prediction(writer, mb):
    if not mb.is_intra:
        firsts = [blocks[0] for blocks, _, _ in PARTITIONS[mb.kind]]
        if not mb.slice.one_reference:
            for block in firsts:
                writer.reference(mb, block)
        for block in firsts:
            writer.difference(mb, block, 0)
            writer.difference(mb, block, 1)
        return
    if mb.slice.layer:
        writer.upsampled(mb.upsampled)
    if mb.upsampled:
        return
    for place in LUMA_BLOCKS[mb.size]:
        mode, predicted = mb.modes[place], mb.predicted_mode(*place)
        writer.luma_mode(None if mode == predicted else mode - (mode > predicted))
    if mb.slice.sequence.chroma_format:
        writer.chroma_mode(mb)


def write_macroblock(writer, mb, last_qp):
    writer.kind(mb)
    write_prediction(writer, mb)
    writer.pattern(mb)
    if mb.size == 4:
        for block in range(4):
            if mb.pattern >> block & 1:
                writer.sub_pattern(mb, mb.sub_patterns[block])
    if mb.pattern and not mb.slice.fixed_qp:
        writer.qp_delta(mb.qp - last_qp)
    for block in mb.coded_blocks():
        pairs = mb.residuals[block]
        assert sum(run + 1 for _, run in pairs) <= (64 if block[0] else mb.size ** 2)
        writer.residual(mb, block[0], pairs)


def slice_unit(owner, chance=None):
    """The unit's type and payload."""
    bits, arithmetic = Bits(), owner.parameters.arithmetic
    note("slice", (arithmetic, owner.field, owner.layer, owner.is_p, owner.region > 0))
    write_header(bits, owner, chance.randrange(2) if chance else 0)
    writer = ArithmeticWriter(owner, bits, chance) if arithmetic else VlcWriter(owner, bits)
    qp = owner.qp
    for count, mb in enumerate(owner.macroblocks.values(), 1):
        if owner.may_predict:
            writer.skip(mb.kind == "skip")
        if mb.kind != "skip":
            write_macroblock(writer, mb, qp)
        qp = mb.qp
        writer.end_of_macroblock(mb, count == len(owner.macroblocks))
    return 1 + 2 * owner.layer + (owner.refresh_id is not None), bits.payload()
