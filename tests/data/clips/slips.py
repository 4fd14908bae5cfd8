#!/usr/bin/env python3
"""slips.py < STREAM > STREAM: H.265 whose headers announce a single picture of memory, more pictures out of order than
that, and a crop larger than the picture. The pictures are what they were."""
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).parent.parent))
import bit_writer  # noqa: E402

VPS, SPS = 32, 33


class Reader:
    def __init__(self, unit):
        data = re.sub(b'\0\0\3', b'\0\0', unit)
        self.text = ''.join(format(byte, '08b') for byte in data)
        self.at = 0

    def skip(self, count):
        self.at += count

    def ue(self):
        zeros = self.text.index('1', self.at) - self.at
        self.at += 2 * zeros + 1
        return int(self.text[self.at - zeros - 1:self.at], 2) - 1


def with_slips(unit):
    kind = unit[0] >> 1 & 63
    if kind not in (VPS, SPS):
        return unit
    bits, out = Reader(unit), bit_writer.Bits()
    bits.skip(16 + (32 if kind == VPS else 8) + 96)  # of one sub-layer
    if kind == SPS:
        for _ in range(4):  # number, chroma, width, height
            bits.ue()
        out.put(bits.text[:bits.at] + '1')
        if bits.text[bits.at] == '1':
            bits.skip(1)
            for _ in range(4):
                bits.ue()
        else:
            bits.skip(1)
        for side in (0, 100, 0, 80):
            out.ue(side)
        start = bits.at
        for _ in range(3):  # depths, order counts
            bits.ue()
        out.put(bits.text[start:bits.at + 1])
    else:
        out.put(bits.text[:bits.at + 1])
    bits.skip(1)
    bits.ue()
    out.ue(0)
    out.put(bits.text[bits.at:].rstrip('0')[:-1])
    return bit_writer.escaped(out.payload())


parts = re.split(b'(\0?\0\0\1)', sys.stdin.buffer.read())
sys.stdout.buffer.write(b''.join(part if i % 2 == 0 and not part or i % 2 else with_slips(part)
                                 for i, part in enumerate(parts)))
