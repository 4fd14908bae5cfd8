#!/usr/bin/env python3
"""camera_clips.py BUILD FOLDER: writes svac_vlc.ps and svac_arith.ps, to measure speed with.

Ten seconds of 1080p at about 4 Mbit/s, with the mix that x264 gives a camera's scene at that rate: a refresh picture of
some 200 KB every two seconds, and between them two thirds skipped, a fifth moved, a tenth intra. A few pictures are
repeated, and nothing is reconstructed: these clips prove nothing about samples.
"""
import pathlib
import random
import subprocess
import sys
import tempfile

from bits import unit
from choices import Chooser
from headers import Parameters, Sequence
from macroblock import Slice
from syntax import slice_unit
from units import PARAMETERS, SEQUENCE

COLUMNS, ROWS, GROUP, GROUPS, DIFFERENT = 120, 68, 50, 5, 7
KINDS = {"16x16": 200, "16x8": 5, "8x16": 5, "8x8": 4, "intra 8x8": 60, "intra 4x4": 24}

# Share of coded blocks and most coefficients in one, in I and P pictures: VLC and arithmetic, for the same bit rate.
DENSITY = [((0.87, 17), (0.33, 5)), ((0.92, 23), (0.41, 6))]


class CameraChooser(Chooser):
    def __init__(self, chance, coded_share, coefficients):
        super().__init__(chance, 0, 0)
        self.coded_share, self.coefficients = coded_share, coefficients
        self.is_skipping = True

    def kind(self, owner, usable):
        if not usable:
            return self.chance.choice(("intra 8x8", "intra 8x8", "intra 4x4"))
        # Skipped macroblocks come in runs.
        self.is_skipping = self.chance.random() < (0.85 if self.is_skipping else 0.35)
        return "skip" if self.is_skipping else self.chance.choices(list(KINDS), KINDS.values())[0]

    def mode(self, allowed, likely):
        return likely if self.chance.random() < 0.6 else self.chance.choice(allowed)

    def difference(self, mb, predicted):
        return self.chance.choice((0, 0, 0, 0, 1, -1, self.chance.randint(-9, 9) - predicted))

    def pattern(self, mb, bits):
        return sum((self.chance.random() < self.coded_share / (1 + bit // 4)) << bit for bit in range(bits))

    def qp(self, last):
        return last if self.chance.random() < 0.6 else self.chance.randint(31, 35)

    def residual(self, mb, plane, room):
        chance = self.chance
        count = chance.randint(1, 1 + (self.coefficients - 1) * room // 64)
        magnitudes = [chance.choice((1, 1, 1, 2, 3)) if k < 2 else 1 for k in range(count)]
        return [(chance.choice((1, -1)) * magnitude, chance.choice((0, 0, 1, 2) if k < room // 4 else (0,)))
                for k, magnitude in enumerate(magnitudes)]


def picture(parameters, number, chance):
    is_p = number > 0
    owner = Slice(parameters, number, is_p, 33, None if is_p else 0, one_reference=is_p, distances=(2, 4))
    chooser = CameraChooser(chance, *DENSITY[parameters.arithmetic][is_p])
    chooser.fill(owner, [(x, y) for y in range(ROWS) for x in range(COLUMNS)], [0] * is_p)
    return slice_unit(owner)


def renumbered(kind, payload, number):
    """The number follows the one bit of parameter set 0."""
    return unit(kind, (0x8000 | number << 7 | payload[1] & 0x7F).to_bytes(2, "big") + payload[2:])


def main(build, folder):
    for name, arithmetic in (("vlc", False), ("arith", True)):
        chance = random.Random(1)
        parameters = Parameters(Sequence(COLUMNS, ROWS, timing=(3600, 90000)), arithmetic=arithmetic, qp=33)
        refresh, *others = (picture(parameters, number, chance) for number in range(1 + DIFFERENT))
        headers = unit(SEQUENCE, parameters.sequence.payload()) + unit(PARAMETERS, parameters.payload())
        group = [headers + unit(*refresh)]
        group += [renumbered(*others[number % DIFFERENT], number) for number in range(1, GROUP)]
        print(f"{name}: I {len(group[0])} bytes, P {len(group[1])}, {sum(map(len, group)) * 200 // GROUP} bit/s")
        with tempfile.TemporaryDirectory() as scratch:
            bare = pathlib.Path(scratch) / "camera.svac"
            bare.write_bytes(b"".join(group * GROUPS))
            pathlib.Path(f"{bare}.txt").write_text(
                "".join(f"{len(data)} {'P' if i % GROUP else 'I'} {i}\n" for i, data in enumerate(group * GROUPS)))
            subprocess.run([next(build.rglob("record")), "6", "1920", "1080", bare, folder / f"svac_{name}.ps"],
                           check=True)


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    main(*map(pathlib.Path, sys.argv[1:]))
