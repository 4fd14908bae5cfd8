"""Sequence headers, parameter sets and their regions."""
import dataclasses

from bits import Bits
from tables import CHROMA_QP


@dataclasses.dataclass(eq=False)
class Sequence:
    columns: int  # of the base layer, in macroblocks
    rows: int
    id: int = 0
    profile: int = 0x11
    level: int = 0x40
    chroma_format: int = 1
    extra_bits: tuple = (0, 0)  # luma and chroma depth above 8
    progressive: bool = True
    has_regions: bool = False
    scalable: bool = False
    timing: tuple = None  # (units, scale), or () for the flag without numbers

    def chroma_qp(self, qp):
        plain = qp - 7 * self.extra_bits[0]
        return (CHROMA_QP[plain] if plain >= 0 else plain) + 7 * self.extra_bits[1]

    @property
    def lowest_qp(self):
        """Below it the chroma QP would be negative."""
        return max(0, 7 * (self.extra_bits[0] - self.extra_bits[1]))

    @property
    def qp_bits(self):
        return 7 if self.extra_bits[0] else 6

    def payload(self):
        bits = Bits()
        bits.u(8, self.profile)
        bits.u(8, self.level)
        bits.ue(self.id)
        bits.u(2, self.chroma_format)
        for value in (*self.extra_bits, self.columns - 1, self.rows - 1):
            bits.ue(value)
        for flag in (self.progressive, self.has_regions, self.scalable, self.timing is not None):
            bits.u(1, flag)
        if self.timing is not None:
            bits.u(1, bool(self.timing))
            if self.timing:
                bits.u(32, self.timing[0])
                bits.u(32, self.timing[1])
                bits.u(1, 1)
            bits.u(1, 0)
            bits.ue(2)
        return bits.payload()


@dataclasses.dataclass(eq=False)
class Regions:
    corners: list = ()  # addresses of the top-left and bottom-right macroblocks in the base frame
    skips_background: tuple = (False, False)  # per layer

    def cells(self, columns):
        """The macroblocks of each region."""
        return [[(x, y) for y in range(first // columns, last // columns + 1)
                 for x in range(first % columns, last % columns + 1)] for first, last in self.corners]

    def suit_fields(self, sequence):
        counts = [len(cells) for cells in self.cells(sequence.columns)] + [sequence.columns * sequence.rows]
        return not any(count % 2 for count in counts)

    def members(self, sequence, layer, is_field):
        """Region number -> its macroblocks in a frame or field of a layer, in raster order; 0 is the background."""
        owner = {cell: number for number, cells in enumerate(self.cells(sequence.columns), 1) for cell in cells}
        members = {}
        for y in range(sequence.rows << layer >> is_field):
            for x in range(sequence.columns << layer):
                members.setdefault(owner.get((x >> layer, y << is_field >> layer), 0), []).append((x, y))
        return members


@dataclasses.dataclass(eq=False)
class Parameters:
    sequence: Sequence
    id: int = 0
    arithmetic: bool = False
    qp: int = 30
    regions: Regions = dataclasses.field(default_factory=Regions)
    region_qp: int = 30
    fixed_qp: bool = False
    weighted: bool = False
    deblocks: bool = True

    def payload(self):
        bits, sequence, regions = Bits(), self.sequence, self.regions
        bits.ue(self.id)
        bits.ue(sequence.id)
        bits.u(1, self.arithmetic)
        bits.u(sequence.qp_bits, self.qp)
        if sequence.has_regions:
            bits.ue(len(regions.corners))
        if regions.corners:
            bits.u(1, regions.skips_background[0])
            if sequence.scalable and not regions.skips_background[0]:
                bits.u(1, regions.skips_background[1])
            bits.u(sequence.qp_bits, self.region_qp)
            for first, last in regions.corners:
                bits.ue(first)
                bits.ue(last)
        for flag in (self.fixed_qp, self.weighted, not self.deblocks):
            bits.u(1, flag)
        return bits.payload()
