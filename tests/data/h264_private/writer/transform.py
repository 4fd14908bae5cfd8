"""Scales, scans and inverse transforms. A block is a list of coefficients, column by column."""

CHROMA_QP_JM20 = list(range(18)) + [17, 18, 19, 20, 20, 21, 22, 22, 23, 23, 24, 24, 25, 25, 26, 26, 26, 27, 27, 27, 28, 28]
CHROMA_QP_JM90 = list(range(30)) + [29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39]

_BASE_JM20 = [(16, 20, 26), (18, 23, 29), (20, 25, 32), (22, 28, 36), (25, 32, 40), (28, 36, 45)]
_BASE_JM90 = [(10, 13, 16), (11, 14, 18), (13, 16, 20), (14, 18, 23), (16, 20, 25), (18, 23, 29)]
_BASE_8X8 = [(20, 18, 32, 19, 25, 24), (22, 19, 35, 21, 28, 26), (26, 23, 42, 24, 33, 31), (28, 25, 45, 26, 35, 33),
             (32, 28, 51, 30, 40, 38), (36, 32, 58, 34, 46, 43)]


def _zigzag(size):
    places = sorted((u + v, v if (u + v) & 1 else u, u * size + v) for u in range(size) for v in range(size))
    return [place[2] for place in places]


ZIGZAG = _zigzag(4)
FIELD_SCAN = [0, 1, 4, 2, 3] + list(range(5, 16))
DOUBLE_SCAN = [0, 4, 8, 9, 10, 12, 13, 14, 1, 2, 5, 6, 3, 7, 11, 15]
SINGLE_SCANS_8X8 = [_zigzag(8)[group::4] for group in range(4)]
DOUBLE_SCANS_8X8 = [[0, 17, 40, 41, 42, 50, 44, 53, 1, 3, 12, 20, 14, 29, 31, 39],
                    [8, 18, 33, 48, 35, 57, 52, 54, 2, 4, 5, 27, 7, 37, 38, 47],
                    [16, 25, 26, 56, 36, 58, 59, 61, 9, 11, 6, 28, 15, 30, 45, 55],
                    [24, 32, 34, 49, 43, 51, 60, 62, 10, 19, 13, 21, 22, 23, 46, 63]]


def _entry(base, index):
    return [base[index % 6][i] << index // 6 for i in (0, 1, 0, 1, 1, 2, 1, 2)]


def _spread_8x8(groups):
    return [scale for group in (0, 1, 2, 1, 0, 1, 2, 1) for scale in groups[group]]


def standard_scales(qp, large):
    """The scale of each luma and of each chroma coefficient."""
    chroma = _entry(_BASE_JM90, CHROMA_QP_JM90[qp]) * 2
    if not large:
        return _entry(_BASE_JM90, qp) * 2, chroma
    groups = ((0, 3, 4, 3), (3, 1, 5, 1), (4, 5, 2, 5))
    return _spread_8x8([[_BASE_8X8[qp % 6][i] << qp // 6 - 2 for i in group * 2] for group in groups]), chroma


def jm20_scales(qp, large):
    chroma = _entry(_BASE_JM20, CHROMA_QP_JM20[qp] + 8) * 2
    if not large:
        return _entry(_BASE_JM20, qp + 8) * 2, chroma
    # There is no 8x8 table of this kind: the entries of the next two QPs serve, and behind QP 39 stand zeros.
    return _spread_8x8([_entry(_BASE_JM20, q + 8) if q < 40 else [0] * 8 for q in range(qp, qp + 3)]), chroma


def scaled(levels, scales):
    return [level * scale for level, scale in zip(levels, scales)]


def _four(d0, d1, d2, d3):
    e0, e1, e2, e3 = d0 + d2, d0 - d2, (d1 >> 1) - d3, d1 + (d3 >> 1)
    return e0 + e3, e1 + e2, e1 - e2, e0 - e3


def _eight(d0, d1, d2, d3, d4, d5, d6, d7):
    b0, b2, b4, b6 = _four(d0, d2, d4, d6)
    a1, a3 = d5 - d3 - d7 - (d7 >> 1), d1 + d7 - d3 - (d3 >> 1)
    a5, a7 = d7 - d1 + d5 + (d5 >> 1), d3 + d5 + d1 + (d1 >> 1)
    b1, b3, b5, b7 = a1 + (a7 >> 2), a3 + (a5 >> 2), (a3 >> 2) - a5, a7 - (a1 >> 2)
    return b0 + b7, b2 + b5, b4 + b3, b6 + b1, b6 - b1, b4 - b3, b2 - b5, b0 - b7


def _hadamard(a, b, c, d):
    return a + b + c + d, a + b - c - d, a - b - c + d, a - b + c - d


def _both_ways(block, size, step):
    rows = [step(*block[v::size]) for v in range(size)]
    return list(zip(*(step(*column) for column in zip(*rows))))


def add_block(plane, x, y, block):
    if any(block):
        residual = _both_ways(block, 4, _four) if len(block) == 16 else _both_ways(block, 8, _eight)
        assert all(abs(value) < 32700 for row in residual for value in row), "recorders stay within 16 bits"
        plane.add(x, y, residual)


def luma_dc(levels, scale):
    """The DC of each block of an intra 16x16 macroblock, in raster order."""
    return [(value * scale + 2) >> 2 for row in _both_ways(levels, 4, _hadamard) for value in row]


def add_chroma(plane, x, y, levels, scales):
    blocks = [scaled(block, scales) for block in levels]
    a, b, c, d = (block[0] for block in blocks)
    for i, dc in enumerate((a + b + c + d, a - b + c - d, a + b - c - d, a - b - c + d)):
        add_block(plane, x + 4 * (i & 1), y + 4 * (i >> 1), [dc >> 1] + blocks[i][1:])
