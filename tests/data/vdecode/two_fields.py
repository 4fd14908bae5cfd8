#!/usr/bin/env python3
"""two_fields.py OUT COLUMNS ROWS: an H.264 key frame of two field pictures, which no encoder here writes.

The first macroblock of each row is noise, and the others repeat its last column.
"""
import pathlib
import random
import sys

sys.dont_write_bytecode = True
sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "avc/writer"))
import codes

columns, rows = int(sys.argv[2]), int(sys.argv[3]) // 2
rng = random.Random(1)

sps = codes.Bits()
sps.u(24, 77 << 16 | 30)
for value in (0, 0, 2, 1):  # id, 4 bits of frame_num, order as decoded, one reference
    sps.ue(value)
sps.u(1, 0)
sps.ue(columns - 1)
sps.ue(rows - 1)
sps.put("00100")  # fields, no MBAFF
pps = codes.Bits()
pps.put("1100111000111100")  # CAVLC; slices may turn the filter off
stream = codes.nal_unit(3, 7, sps.payload()) + codes.nal_unit(3, 8, pps.payload())

for bottom in (0, 1):
    b = codes.Bits()
    for value in (0, 7, 0):
        b.ue(value)
    b.u(6, 2 + bottom)  # frame_num 0, a field
    b.put("0" if bottom else "100")  # the usual marking
    b.se(0)
    b.ue(1)
    for column in list(range(columns)) * rows:
        if column == 0:
            b.ue(25)
            b.align("0")
            for _ in range(384):
                b.u(8, rng.randint(16, 235))
        else:
            b.ue(2)
            b.ue(1)
            b.se(0)
            b.put("000011" if column == 1 else "1")  # no coefficients; the code depends on the neighbour
    stream += codes.nal_unit(3, 1 if bottom else 5, b.payload())
pathlib.Path(sys.argv[1]).write_bytes(stream)
