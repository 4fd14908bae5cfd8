"""Motion compensation of whole macroblocks."""
from planes import average, sample

_BICUBIC = {1: ((-4, 53, 18, -3), 6), 2: ((-1, 9, 9, -1), 4), 3: ((-3, 18, 53, -4), 6)}


def _turned(rows):
    return list(zip(*rows))


def _across(rows, taps):
    if len(taps) == 6:
        return [[a + f - 5 * (b + e) + 20 * (c + d) for a, b, c, d, e, f in zip(r, r[1:], r[2:], r[3:], r[4:], r[5:])]
                for r in rows]
    s, t, u, v = taps
    return [[s * a + t * b + u * c + v * d for a, b, c, d in zip(r, r[1:], r[2:], r[3:])] for r in rows]


def _down(rows, taps):
    return _turned(_across(_turned(rows), taps))


def _rounded(rows, offset, shift):
    return [[sample((value + offset) >> shift) for value in row] for row in rows]


def two_tap(plane, x, y, fx, fy):
    rows = plane.window(x, y, 16, 17)
    if fx & 2:
        rows = average(rows, plane.window(x + 1, y, 16, 17))
    return average(rows, rows[1:]) if fy & 2 else rows[:16]


def six_tap(plane, x, y, fx, fy):
    taps = (1, -5, 20, 20, -5, 1)

    def half(qx, qy):
        """At an even number of quarter samples from the block."""
        u, v = x + qx // 4, y + qy // 4
        if qx & 2 and qy & 2:
            return _rounded(_down(_across(plane.window(u - 2, v - 2, 21, 21), taps), taps), 512, 10)
        if qx & 2:
            return _rounded(_across(plane.window(u - 2, v, 21, 16), taps), 16, 5)
        if qy & 2:
            return _rounded(_down(plane.window(u, v - 2, 16, 21), taps), 16, 5)
        return plane.window(u, v, 16, 16)

    if fx & 1 and fy & 1:
        return average(half(2, 2 * fy - 2), half(2 * fx - 2, 2))
    if fx & 1:
        return average(half(fx - 1, fy), half(fx + 1, fy))
    if fy & 1:
        return average(half(fx, fy - 1), half(fx, fy + 1))
    return half(fx, fy)


def bicubic(plane, x, y, fx, fy):
    if fx and fy:
        shift = _BICUBIC[fx][1] + _BICUBIC[fy][1] - 7
        rows = _down(plane.window(x - 1, y - 1, 19, 19), _BICUBIC[fy][0])
        rows = [[(value + (1 << shift - 1)) >> shift for value in row] for row in rows]
        return _rounded(_across(rows, _BICUBIC[fx][0]), 63, 7)
    if fx:
        taps, shift = _BICUBIC[fx]
        return _rounded(_across(plane.window(x - 1, y, 19, 16), taps), (1 << shift - 1) - 1, shift)
    if fy:
        taps, shift = _BICUBIC[fy]
        return _rounded(_down(plane.window(x, y - 1, 16, 19), taps), 1 << shift - 1, shift)
    return plane.window(x, y, 16, 16)


def _chroma(plane, x, y, mx, my):
    rows = plane.window(x + (mx >> 3), y + (my >> 3), 9, 9)
    dx, dy = mx & 7, my & 7
    rows = [[(8 - dx) * a + dx * b for a, b in zip(row, row[1:])] for row in rows]
    return [[((8 - dy) * a + dy * b + 32) >> 6 for a, b in zip(*pair)] for pair in zip(rows, rows[1:])]


def predict(planes, x, y, sources, luma_filter, chroma_offset):
    """sources: one or two pairs of reference picture and vector."""
    for i, plane in enumerate(planes):
        blocks = [_chroma(reference[i], x // 2, y // 2, mx, my + chroma_offset) if i else
                  luma_filter(reference[0], x + (mx >> 2), y + (my >> 2), mx & 3, my & 3)
                  for reference, (mx, my) in sources]
        plane.put(x >> (i > 0), y >> (i > 0), average(blocks[0], blocks[-1]))
