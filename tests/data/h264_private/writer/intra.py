"""Intra prediction. Modes go by name, because the two syntaxes number them differently."""
from planes import sample

JM20_MODES = ["dc", None, "vertical", None, "horizontal", None]
JM90_MODES = ["vertical", "horizontal", "dc", "down left", "down right", "vertical right", "horizontal down",
              "vertical left", "horizontal up"]
MODES_16X16 = ["vertical", "horizontal", "dc", "plane"]
CHROMA_MODES = ["dc", "horizontal", "vertical", "plane"]

# JM2.0 codes two blocks' modes at once, each as its rank in a list that the upper and the left mode choose.
RANK_PAIRS = [(int(a), int(b)) for a, b in (
    "00 10 01 02 11 20 30 21 12 03 04 13 22 31 40 50 41 32 23 14 05 15 24 33 42 51 52 43 34 25 35 44 53 54 45 55").split()]
_RANKED_MODES = [row.split() for row in (
    "000000 045000 045000 045000 045000 405000 504000",
    "021000 041352 014325 012345 304152 403512 540312",
    "102000 104325 102435 102345 310425 401532 015432",
    "201000 230415 203145 210345 231054 240351 201453",
    "012000 304215 032145 302145 304215 430512 530412",
    "012000 043152 041325 042135 403512 403512 450312",
    "012000 043512 014352 013245 305412 405312 504132")]


def jm20_mode(upper, left, rank):
    return int(_RANKED_MODES[upper + 1][left + 1][rank])


def possible(mode, x, y):
    if mode in ("vertical", "down left", "vertical left"):
        return y > 0
    if mode in ("horizontal", "horizontal up"):
        return x > 0
    return mode == "dc" or (mode is not None and x > 0 and y > 0)


def _mean(values):
    return (sum(values) + len(values) // 2) // len(values) if values else 128


def _chroma_dc(top, left):
    upper = [_mean(top[:4] + left[:4])] * 4 + [_mean(top[4:] or left[:4])] * 4
    lower = [_mean(left[4:] or top[:4])] * 4 + [_mean(top[4:] + left[4:])] * 4
    return [upper] * 4 + [lower] * 4


def _plane(top, left, corner):
    half = len(top) // 2

    def slope(edge):
        edge = edge + [corner]
        weighted = sum((i + 1) * (edge[half + i] - edge[half - 2 - i]) for i in range(half))
        return (5 * weighted + 32) >> 6 if half == 8 else (17 * weighted + 16) >> 5

    a, b, c = 16 * (top[-1] + left[-1]), slope(top), slope(left)
    return [[sample((a + b * (x - half + 1) + c * (y - half + 1) + 16) >> 5) for x in range(2 * half)]
            for y in range(2 * half)]


def _diagonal(mode, top, left, corner, x, y):
    def two(edge, i):
        return (edge[i] + edge[i + 1] + 1) >> 1

    def three(edge, i):
        return (edge[i - 1] + 2 * edge[i] + edge[i + 1] + 2) >> 2

    if mode == "down left":
        return three(top + top[-1:], x + y + 1)
    if mode == "vertical left":
        return three(top, x + y // 2 + 1) if y & 1 else two(top, x + y // 2)
    if mode == "horizontal up":
        left = left + left[-1:] * 3
        return three(left, y + x // 2 + 1) if x & 1 else two(left, y + x // 2)
    if mode == "horizontal down":
        top, left, x, y = left, top[:4], y, x
    around = left[::-1] + [corner] + top
    if mode == "down right":
        return three(around, 4 + x - y)
    if 2 * x - y < -1:
        return three(around, 5 - y)
    return (three if y & 1 else two)(around, 4 + x - y // 2)


def predict(plane, x, y, size, mode, chroma=False, top_right=False):
    """A mode that has no predictor, or lacks its neighbours, falls back to DC."""
    top = plane.window(x, y - 1, size, 1)[0] if y else []
    left = [row[0] for row in plane.window(x - 1, y, 1, size)] if x else []
    corner = plane.window(x - 1, y - 1, 1, 1)[0][0]
    if mode == "dc" or not possible(mode, x, y):
        rows = _chroma_dc(top, left) if chroma else [[_mean(top + left)] * size] * size
    elif mode == "vertical":
        rows = [top] * size
    elif mode == "horizontal":
        rows = [[value] * size for value in left]
    elif mode == "plane":
        rows = _plane(top, left, corner)
    else:
        top = top + (plane.window(x + 4, y - 1, 4, 1)[0] if top_right else top[-1:] * 4)
        rows = [[_diagonal(mode, top, left, corner, i, j) for i in range(4)] for j in range(4)]
    plane.put(x, y, rows)
