"""Bits, NAL units and the two entropy coders of H.264, as an encoder writes them.

The long tables are read from the decoder's source: another decoder judges the streams, so a fault in them shows.
"""
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2]))
from bit_writer import Bits, escaped  # noqa: E402, F401

SOURCE = pathlib.Path(__file__).resolve().parents[4] / "codecs/avc"


def nal_unit(ref_idc, kind, payload):
    return bytes([0, 0, 0, 1, ref_idc << 5 | kind]) + escaped(payload)


def _table(file, name):
    text = (SOURCE / file).read_text()
    return re.search(rf"\b{name}(?:\[[^=]*\])+ = \{{(.*?)\n?\}};", text, re.S).group(1)


def _strings(name):
    """Rows of codes; a row ends with its brace."""
    rows = re.findall(r"\{([^{}]*)\}", _table("avc_cavlc_tables.cpp", name))
    return [re.findall(r'"([01]*)"', row) for row in rows]


COEFF_TOKEN = [_strings(name) for name in ("kToken0", "kToken2", "kToken4", "kTokenDc")]
TOTAL_ZEROS = _strings("kTotalZeros")
TOTAL_ZEROS_DC = _strings("kTotalZerosDc")
RUN_BEFORE = _strings("kRunBefore")


def _contexts(name):
    text = re.sub(r"//.*", "", _table("avc_cabac_contexts.cpp", name))
    numbers = [int(n) for n in re.findall(r"-?\d+", text)]
    return [list(zip(numbers[i:i + 920:2], numbers[i + 1:i + 920:2])) for i in range(0, len(numbers), 920)]


CONTEXTS_I = _contexts("cabac_context_init_I")[0]
CONTEXTS_PB = _contexts("cabac_context_init_PB")


def _numbers(name):
    return [int(n) for n in re.findall(r"\d+", _table("../support/cabac.cpp", name))]


LPS_RANGE = _numbers("lps_range")
LPS_STATE = _numbers("lps_state")


def write_level_block(bits, context, levels):
    """residual_block_cavlc. levels in scan order; context: nC, -1 for chroma DC. Returns TotalCoeff."""
    places = [i for i, level in enumerate(levels) if level]
    values = [levels[i] for i in reversed(places)]
    total = len(values)
    ones = 0
    while ones < min(total, 3) and abs(values[ones]) == 1:
        ones += 1
    if context >= 8:
        bits.u(6, 4 * (total - 1) + ones if total else 3)
    else:
        bits.put(COEFF_TOKEN[3 if context < 0 else 0 if context < 2 else 1 if context < 4 else 2][total][ones])
    if not total:
        return 0
    for value in values[:ones]:
        bits.u(1, value < 0)
    suffix = 1 if total > 10 and ones < 3 else 0
    for i, value in enumerate(values[ones:]):
        code = 2 * value - 2 if value > 0 else -2 * value - 1
        if i == 0 and ones < 3:
            code -= 2
        write_level(bits, code, suffix)
        suffix = max(suffix, 1)
        if abs(value) > 3 << (suffix - 1) and suffix < 6:
            suffix += 1
    zeros = places[-1] + 1 - total
    if total < len(levels):
        bits.put((TOTAL_ZEROS_DC if context < 0 else TOTAL_ZEROS)[total - 1][zeros])
    for place, before in zip(reversed(places), list(reversed(places))[1:]):
        if not zeros:
            break
        run = place - before - 1
        if zeros > 6 and run > 6:
            bits.put("0" * (run - 4) + "1")
        else:
            bits.put(RUN_BEFORE[min(zeros, 7) - 1][run])
        zeros -= run
    return total


def write_level(bits, code, suffix):
    if code < (14 if suffix == 0 else 15 << suffix):
        bits.put("0" * (code >> suffix) + "1")
        bits.u(suffix, code & ((1 << suffix) - 1))
        return
    if suffix == 0 and code < 30:
        bits.put("0" * 14 + "1")
        bits.u(4, code - 14)
        return
    code -= 30 if suffix == 0 else 15 << suffix
    prefix = 15
    while code >= 1 << (prefix - 3):
        code -= 1 << (prefix - 3)
        prefix += 1
    bits.put("0" * prefix + "1")
    bits.u(prefix - 3, code)


class Cabac:
    """The arithmetic encoder (clause 9.3.4)."""

    def __init__(self, bits, contexts, qp):
        self.bits = bits
        self.states = []
        for m, n in contexts:
            state = min(max(((m * qp) >> 4) + n, 1), 126)
            self.states.append([63 - state, 0] if state <= 63 else [state - 64, 1])
        self.start()

    def start(self):
        self.low = 0
        self.range = 510
        self.first = True
        self.outstanding = 0

    def _put(self, bit):
        if self.first:
            self.first = False
        else:
            self.bits.put(str(bit))
        self.bits.put(str(1 - bit) * self.outstanding)
        self.outstanding = 0

    def _renormalise(self):
        while self.range < 256:
            self._shift()
            self.range *= 2

    def _shift(self):
        if self.low < 256:
            self._put(0)
        elif self.low >= 512:
            self.low -= 512
            self._put(1)
        else:
            self.low -= 256
            self.outstanding += 1
        self.low *= 2

    def bin(self, context, value):
        state = self.states[context]
        lps = LPS_RANGE[4 * state[0] + (self.range >> 6 & 3)]
        self.range -= lps
        if value != state[1]:
            self.low += self.range
            self.range = lps
            if state[0] == 0:
                state[1] = 1 - state[1]
            state[0] = LPS_STATE[state[0]]
        elif state[0] < 62:
            state[0] += 1
        self._renormalise()

    def bins(self, pairs):
        for context, value in pairs:
            self.bin(context, int(value))

    def bypass(self, value):
        self.low *= 2
        if value:
            self.low += self.range
        if self.low >= 1024:
            self._put(1)
            self.low -= 1024
        elif self.low < 512:
            self._put(0)
        else:
            self.low -= 512
            self.outstanding += 1

    def terminate(self, value):
        self.range -= 2
        if not value:
            self._renormalise()
            return
        self.low += self.range
        self.range = 2
        self._renormalise()
        self._put(self.low >> 9 & 1)
        # Behind this comes a 1, which is the slice's stop bit or, before PCM samples, the caller's to write.
        self.bits.u(1, self.low >> 8 & 1)

    def golomb(self, order, value):
        while value >= 1 << order:
            self.bypass(1)
            value -= 1 << order
            order += 1
        self.bypass(0)
        for i in reversed(range(order)):
            self.bypass(value >> i & 1)
