"""Bits, the arithmetic encoder and units."""
import pathlib
import sys

from coverage import note

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2]))
from bit_writer import Bits, escaped, signed_code  # noqa: E402, F401

START_CODE = b"\0\0\1"


class ArithmeticEncoder:
    """An interval of plain integers, where the decoder has exponents and mantissas."""
    END, EVEN = 326, 331

    def __init__(self):
        self.likely = [0] * 332
        self.size = [1023] * 332
        self.size[self.END] = 4
        self.age = [0] * 332
        self.low, self.range, self.count = 0, 511, 9
        self.shed = []

    def narrow(self, is_likely, size):
        split = self.range - (size >> 2)
        if split < 256:
            self.double()
            split += 256
        if is_likely:
            self.range = split
            return
        self.low += split
        self.range -= split
        while self.range < 256:
            self.double()

    def double(self):
        self.low *= 2
        self.range *= 2
        self.count += 1
        if self.count == 1024:
            # Keeps the integer short in large slices; the carries are added up at the end.
            self.shed.append(self.low >> 512)
            self.low &= (1 << 512) - 1
            self.count = 512

    def adapt(self, context, value):
        note("context", context)
        age, size = self.age[context], self.size[context]
        speed = max(age, 1) + 2
        if value == self.likely[context]:
            self.age[context] = max(age, 1)
            size -= (size >> speed) + (size >> speed + 2)
        else:
            self.age[context] = min(age + 1, 3)
            size += (197, 95, 46)[speed - 3]
            if size >= 1024:
                self.likely[context] ^= 1
                size = 2047 - size
        self.size[context] = size

    def bin(self, context, value):
        self.narrow(value == self.likely[context], self.size[context])
        self.adapt(context, value)

    def fixed_bin(self, context, value):
        note("context", context)
        self.narrow(not value, self.size[context])

    def paired_bin(self, first, second, value):
        surer, other = sorted((second, first), key=lambda context: self.size[context])
        if self.likely[first] == self.likely[second]:
            size = self.size[first] + self.size[second] >> 1
        else:
            size = 1023 - (self.size[other] - self.size[surer] >> 1)
        self.narrow(value == self.likely[surer], size)
        self.adapt(first, value)
        self.adapt(second, value)

    def unary(self, contexts, count, stop=1, most=None):
        """The last context serves all further bins; at `most` no stop bin follows."""
        for k in range(count + (count != most)):
            self.bin(contexts[min(k, len(contexts) - 1)], stop if k == count else 1 - stop)

    def finish(self, bits):
        high = 0
        for part in self.shed:
            high = (high << 512) + part
        bits.u(512 * len(self.shed) + self.count - 7, (high << self.count) + self.low + 127 >> 7)


def unit(kind, payload, top_bits=1, signature=None, encrypted=False):
    """Only slices and extensions have emulation bytes. A signature's first byte isn't counted in its length."""
    if signature is not None:
        payload = bytes([len(signature) - 1]) + payload + signature + b"\x80"
    header = top_bits << 6 | kind << 2 | encrypted << 1 | (signature is not None)
    return START_CODE + bytes([header]) + (escaped(payload) if 1 <= kind <= 5 else payload)
