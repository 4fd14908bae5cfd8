"""Legal choices for the macroblocks of a slice, drawn at random."""
from macroblock import DC, HORIZONTAL, LUMA_BLOCKS, PARTITIONS, VERTICAL, Macroblock, wrapped
from samples import clamp
from syntax import INTER_TYPES, family_of, table_after


class Chooser:
    """`wildness` is the share of extreme choices: many of them leave noise, which the loop filter doesn't touch."""

    def __init__(self, chance, wildness, skips):
        self.chance, self.wildness, self.skips = chance, wildness, skips

    def is_wild(self):
        return self.chance.random() < self.wildness

    def kind(self, owner, usable):
        if 0 in usable and self.chance.random() < self.skips:
            return "skip"
        if usable and self.chance.random() < 0.8:
            return self.chance.choice(INTER_TYPES)
        return self.chance.choice(("intra 4x4", "intra 8x8"))

    def mode(self, allowed, likely):
        return self.chance.choice(allowed)

    def difference(self, mb, predicted):
        if self.is_wild():
            reach = self.chance.choice((40, 150, 400, 3000, 32767))
            return self.chance.randint(-reach, reach)
        if abs(predicted) > 100 and self.chance.random() < 0.7:
            return clamp(wrapped(self.chance.randint(-20, 20) - predicted, 16), -32767, 32767)
        return self.chance.choice((0, self.chance.randint(-4, 4), self.chance.randint(-18, 18)))

    def pattern(self, mb, bits):
        return 0 if self.chance.random() < 0.25 else self.chance.getrandbits(bits)

    def qp(self, last):
        return self.chance.randint(0, 55) if self.is_wild() else last + self.chance.choice((0, 0, 1, -1, 2, -3))

    def residual(self, mb, plane, room):
        chance = self.chance
        if not self.is_wild():
            reach = 1 + (55 - mb.qp) // 12
            least = 1 if mb.slice.parameters.arithmetic else chance.random() < 0.9
            return [(chance.choice((1, -1)) * chance.randint(1, reach), chance.choice((0, 0, 0, 1, 2)))
                    for _ in range(chance.randint(least, 3))]
        if chance.random() < 0.1:
            return [(chance.choice((1, -1, 2, -3, 5)), 0) for _ in range(room)]
        pairs, largest = [], 0
        while room and (not pairs or chance.random() < 0.85):
            if chance.random() < 0.85:
                magnitude, run = chance.choice(table_after(family_of(mb, plane), largest).entries)
            else:
                magnitude, run = self.escaped_magnitude(mb), chance.randrange(chance.choice((3, room)))
            run = min(run, room - 1)
            pairs.append((chance.choice((1, -1)) * magnitude, run))
            largest, room = max(largest, magnitude), room - run - 1
        return pairs[::-1]

    def escaped_magnitude(self, mb):
        chance = self.chance
        # Arithmetic slices spell levels in unary, which takes long.
        if chance.random() < (0.002 if mb.slice.parameters.arithmetic else 0.1):
            return chance.choice((32767, chance.randint(1000, 32767)))
        return chance.choice((255, 256, 257, 260, 512)) if chance.random() < 0.15 else chance.randint(1, 30)

    def choose_modes(self, mb):
        mb.upsampled = mb.slice.layer == 1 and self.chance.random() < 0.4
        for x, y in LUMA_BLOCKS[mb.size]:
            has_left, has_top = bool(x or mb.left), bool(y or mb.above)
            modes = [DC] + [HORIZONTAL] * has_left + [VERTICAL] * has_top + [3, 4] * (has_left and has_top)
            predicted = mb.predicted_mode(x, y)
            mb.set_mode(x, y, predicted if mb.upsampled else self.mode(modes, predicted))
        if mb.slice.sequence.chroma_format and not mb.upsampled:
            has_left, has_top = bool(mb.left), bool(mb.above)
            mb.chroma_mode = self.mode([0] + [1] * has_left + [2] * has_top + [3] * (has_left and has_top), 0)

    def choose_motion(self, mb, usable):
        for partition in PARTITIONS[mb.kind]:
            reference, difference = 0, (0, 0)
            if mb.kind != "skip":
                reference = self.chance.choice(usable)
                difference = tuple(self.difference(mb, value) for value in mb.predicted_vector(partition, reference))
            mb.set_motion(partition, reference, difference)

    def choose_residuals(self, mb):
        owner = mb.slice
        mb.pattern = self.pattern(mb, 6 if owner.parameters.arithmetic or owner.sequence.chroma_format == 1 else 4)
        if mb.size == 4:
            mb.sub_patterns = [self.chance.getrandbits(4) * (mb.pattern >> block & 1) for block in range(4)]
        if mb.pattern and not owner.fixed_qp:
            mb.qp = clamp(self.qp(mb.qp), owner.sequence.lowest_qp, 55)
        for block in mb.coded_blocks():
            mb.residuals[block] = self.residual(mb, block[0], 64 if block[0] else mb.size ** 2)

    def fill(self, owner, places, usable):
        """`usable` are the indices of the references that may be predicted from."""
        qp = owner.qp
        for x, y in places:
            mb = Macroblock(owner, x, y, self.kind(owner, usable), qp)
            if mb.is_intra:
                self.choose_modes(mb)
            else:
                self.choose_motion(mb, usable)
            if mb.kind != "skip":
                self.choose_residuals(mb)
            qp = mb.qp
