"""A slice, its macroblocks, and what a macroblock's modes and vectors are predicted to be."""
import dataclasses

MISSING, INTRA = -1, -2
VERTICAL, HORIZONTAL, DC = 0, 1, 2

# Per partition: its 8x8 blocks, where its corner candidate lies, and the candidate (left, upper, corner) it prefers.
PARTITIONS = {
    "16x16": [((0, 1, 2, 3), (2, -1), None)],
    "16x8": [((0, 1), (2, -1), 1), ((2, 3), (-1, 0), 0)],
    "8x16": [((0, 2), (1, -1), 0), ((1, 3), (2, -1), 2)],
    "8x8": [((0,), (1, -1), None), ((1,), (2, -1), None), ((2,), (1, 0), None), ((3,), (0, 0), None)],
    "skip": [((0, 1, 2, 3), (2, -1), None)],
}

# Where the luma blocks lie, in coding order.
LUMA_BLOCKS = {8: [(0, 0), (8, 0), (0, 8), (8, 8)]}
LUMA_BLOCKS[4] = [(x + i, y + j) for x, y in LUMA_BLOCKS[8] for j in (0, 4) for i in (0, 4)]


def wrapped(value, bits):
    half = 1 << bits - 1
    return (value + half & 2 * half - 1) - half


@dataclasses.dataclass
class Slice:
    parameters: object
    number: int
    is_p: bool
    qp: int
    refresh_id: int = None
    layer: int = 0
    field: int = None  # 0 or 1; None in a frame
    tells_field: bool = True  # a second field may leave it to be inferred
    region: int = 0
    one_reference: bool = False
    fixed_qp: bool = False
    offsets: tuple = None  # of alpha and beta
    distances: list = ()  # to each reference
    macroblocks: dict = dataclasses.field(default_factory=dict)  # by (x, y), in coding order

    @property
    def sequence(self):
        return self.parameters.sequence

    @property
    def may_predict(self):
        return self.is_p or self.field == 1


class Macroblock:
    """Its neighbours are those of its own slice; all others are None."""

    def __init__(self, owner, x, y, kind, qp):
        self.slice, self.x, self.y, self.kind, self.qp = owner, x, y, kind, qp
        self.is_intra = kind not in PARTITIONS
        self.size = 4 if kind == "intra 4x4" else 8
        self.left, self.above, self.above_right, self.above_left = (
            owner.macroblocks.get((x + i, y + j)) for i, j in ((-1, 0), (0, -1), (1, -1), (-1, -1)))
        self.upsampled = False
        self.modes = {}  # by the place of each 4x4 block
        self.chroma_mode = 0
        self.references = [INTRA if self.is_intra else 0] * 4
        self.vectors = [(0, 0)] * 4
        self.differences = [(0, 0)] * 4
        self.pattern = 0
        self.sub_patterns = [0] * 4
        self.residuals = {}  # (plane, x, y) -> [(level, run)] from the lowest frequency up
        owner.macroblocks[x, y] = self

    def coded_blocks(self):
        for index, (x, y) in enumerate(LUMA_BLOCKS[self.size]):
            if self.pattern >> index & 1 if self.size == 8 else self.sub_patterns[index // 4] >> index % 4 & 1:
                yield 0, x, y
        if self.slice.sequence.chroma_format:
            yield from ((plane, 0, 0) for plane in (1, 2) if self.pattern >> 3 + plane & 1)

    def holder(self, x, y):
        """The macroblock that holds a luma sample of this one's surroundings."""
        if y < 0:
            return self.above_left if x < 0 else self.above if x < 16 else self.above_right
        return self.left if x < 0 else self

    def block(self, column, row):
        """The macroblock that holds an 8x8 block of the surroundings, and the block's number there."""
        return self.holder(8 * column, 8 * row), column % 2 + row % 2 * 2

    def predicted_mode(self, x, y):
        modes = []
        for i, j in ((x - self.size, y), (x, y - self.size)):
            holder = self.holder(i, j)
            if not holder:
                return DC
            modes.append(holder.modes[i % 16, j % 16] if holder.is_intra else DC)
        return min(modes)

    def set_mode(self, x, y, mode):
        for j in range(y, y + self.size, 4):
            for i in range(x, x + self.size, 4):
                self.modes[i, j] = mode

    def motion(self, column, row):
        holder, block = self.block(column, row)
        return (holder.references[block], holder.vectors[block]) if holder else (MISSING, (0, 0))

    def predicted_vector(self, partition, reference):
        blocks, corner_place, preferred = partition
        column, row = blocks[0] % 2, blocks[0] // 2
        left, upper, corner = self.motion(column - 1, row), self.motion(column, row - 1), self.motion(*corner_place)
        if corner[0] == MISSING:
            corner = self.motion(column - 1, row - 1)
        if self.kind == "skip" and left[0] == upper[0] == MISSING:
            return 0, 0
        candidates = left, upper, corner
        moving = [vector for index, vector in candidates if index >= 0]
        if len(moving) == 1:
            return moving[0]
        if preferred is not None and candidates[preferred][0] == reference:
            return candidates[preferred][1]
        left, upper, corner = (self.scaled(*candidate, reference) for candidate in candidates)
        gaps = [abs(a[0] - b[0]) + abs(a[1] - b[1]) for a, b in ((left, upper), (upper, corner), (corner, left))]
        return tuple(wrapped(value, 16) for value in (corner, left, upper)[gaps.index(sorted(gaps)[1])])

    def scaled(self, index, vector, reference):
        if index < 0:
            return 0, 0
        distances = self.slice.distances
        factor = distances[reference] * (512 // distances[index] if distances[index] else 0)
        # References 0 and 2 of a field have the other parity.
        shift = {None: 0, 0: 2, 1: -2}[self.slice.field]
        x, y = vector
        return (wrapped(x * factor + 256 - (x < 0), 32) >> 9,
                (wrapped((y + shift * (index % 2 == 0)) * factor + 256 - (y < 0), 32) >> 9)
                - shift * (reference % 2 == 0))

    def set_motion(self, partition, reference, difference):
        vector = tuple(wrapped(a + b, 16) for a, b in zip(self.predicted_vector(partition, reference), difference))
        for block in partition[0]:
            self.references[block], self.vectors[block], self.differences[block] = reference, vector, difference
