"""The temporal filter over the luma that is delivered: one for frames, or one for each field."""
from planes import Plane, clip


class DeNoise:
    def __init__(self, width, height, coded_height):
        self.previous = Plane(width, height)
        self.energies = [[0xFFFF] * (width // 4) for _ in range(coded_height // 4)]

    def filter_group(self, lumas, kinds, qp, vectors, key):
        """kinds begins with that of the picture before the group; vectors are the last P picture's."""
        if qp < 7:
            return
        unit = int((qp - 6) * (1.5 if qp < 15 else 1.75 if qp < 20 else 2))
        for luma, before, kind in zip(lumas, kinds, kinds[1:]):
            if (before, kind) != ("I", "I"):
                for row in range(luma.height // 16):
                    for column in range(luma.width // 16):
                        vector = vectors.get((column, row), (0, 0))
                        still = key or (vector is not None and max(map(abs, vector)) < 4)
                        self._filter_macroblock(luma, column, row, unit, still)
            self.previous = luma

    def _energy(self, x, y):
        return self.energies[clip(0, len(self.energies) - 1, y)][clip(0, len(self.energies[0]) - 1, x)]

    def _filter_macroblock(self, luma, column, row, unit, still):
        blocks = [(4 * column + i % 4, 4 * row + i // 4) for i in range(16)]
        energies = [self._filter_block(luma, x, y, unit) if still else 32 * unit for x, y in blocks]
        for (x, y), energy in zip(blocks, energies):
            self.energies[y][x] = energy

    def _filter_block(self, luma, x, y, unit):
        rows = [list(zip(*pair)) for pair in zip(luma.window(4 * x, 4 * y, 4, 4), self.previous.window(4 * x, 4 * y, 4, 4))]
        energy = sum((now - then) ** 2 for row in rows for now, then in row) >> 4
        noise = 4 * energy + sum(self._energy(x + i, y + j) for i, j in ((-1, 0), (1, 0), (0, -1), (0, 1)))
        k = sum(noise <= limit * unit for limit in (8, 16, 32))
        luma.put(4 * x, 4 * y, [[(now + ((1 << k) - 1) * then + (1 << k >> 1)) >> k for now, then in row] for row in rows])
        return energy
