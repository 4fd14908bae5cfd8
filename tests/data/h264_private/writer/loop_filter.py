"""The two loop filters, and the strengths that they share."""
from planes import clip, sample
from transform import CHROMA_QP_JM20, CHROMA_QP_JM90

_ALPHA_JM20 = [0] * 8 + [4, 4, 5, 6, 7, 9, 10, 12, 14, 17, 20, 24, 28, 33, 39, 46, 55, 65, 76, 90, 106, 126, 148, 175, 207,
                         245] + [255] * 6
_BETA_JM20 = [0] * 8 + [3, 3, 3, 4, 4, 4] + [6 + i // 2 for i in range(26)]
_CLIP_JM20 = [(0, 0, 0)] * 5 + [(0, 0, 1)] * 4 + [(0, 1, 1)] * 2 + [(1, 1, 1)] * 4 + [(1, 1, 2)] * 4 + [(1, 2, 3)] * 2 + [
    (2, 2, 3), (2, 2, 4), (2, 3, 4), (2, 3, 4), (3, 3, 5), (3, 4, 6), (3, 4, 6), (4, 5, 7), (4, 5, 8), (4, 6, 9),
    (5, 7, 10), (6, 8, 11), (6, 8, 13), (7, 10, 14), (8, 11, 16), (9, 12, 18), (10, 13, 20), (11, 15, 23), (13, 17, 25)]
_ALPHA_JM61 = [0] * 16 + [4, 4, 5, 6, 7, 8, 9, 10, 12, 13, 15, 17, 20, 22, 25, 28, 32, 36, 40, 45, 50, 56, 63, 71, 80, 90,
                          101, 113, 127, 144, 162, 182, 203, 226, 255, 255]
_BETA_JM61 = [0] * 16 + [2, 2, 2, 3] + _BETA_JM20[8:]
_CLIP_JM61 = [(0, 0, 0)] * 12 + _CLIP_JM20


def _moved(picture, here, there):
    limit = 2 if picture.jm90 and picture.interlaced else 4
    if picture.kind == "B" and picture.jm90:
        if [v is None for v in here.vectors] != [v is None for v in there.vectors]:
            return True
    if picture.kind == "B" and not picture.jm90 and here.direct:
        pairs = zip(here.direct, there.direct or [None, None])
    else:
        pairs = zip(here.vectors, there.vectors)
    pairs = ((a or (0, 0), b or (0, 0)) for a, b in pairs)
    return any(abs(a[0] - b[0]) >= 4 or abs(a[1] - b[1]) >= limit for a, b in pairs)


def _strengths(picture, here, neighbour, down, edge):
    there = here if edge else neighbour
    if there is None or (edge & 1 and picture.large):
        return [0] * 4
    if here.intra or there.intra:
        return [3 if edge or (down and picture.jm90 and picture.interlaced) else 4] * 4
    across, along = (4, 1) if down else (1, 4)
    moved = int(edge == 0 and _moved(picture, here, there))
    return [2 if edge * across + s * along in here.coded or (edge - 1) % 4 * across + s * along in there.coded else moved
            for s in range(4)]


def _delta(p, q, limit):
    delta = clip(-limit, limit, (4 * (q[0] - p[0]) + p[1] - q[1] + 4) >> 3)
    return sample(p[0] + delta), sample(q[0] - delta)


def _second(side, towards, limit):
    return side[1] + clip(-limit, limit, (side[2] + towards - 2 * side[1]) >> 1)


def _strong(s, t):
    """The first and the third sample of side s, which both filters agree on."""
    return (s[2] + 2 * s[1] + 2 * s[0] + 2 * t[0] + t[1] + 4) >> 3, (2 * s[3] + 3 * s[2] + s[1] + s[0] + t[0] + 4) >> 3


def _jm20_line(p, q, strength, chroma, qp, alpha, beta, c0):
    flat = [abs(side[0] - side[2]) < beta for side in (p, q)]
    if strength == 4 and all(flat) and 2 <= abs(p[0] - q[0]) < qp >> 2:
        sides = []
        for s, t in (p, q), (q, p):
            first, third = _strong(s, t)
            sides.append([first, (s[3] + 2 * s[2] + 2 * s[1] + 2 * s[0] + t[0] + 4) >> 3] + ([] if chroma else [third]))
        return sides
    return [[first, _second(side, first, c0)] if is_flat and not chroma else [first]
            for side, is_flat, first in zip((p, q), flat, _delta(p, q, c0 + sum(flat)))]


def _jm61_line(p, q, strength, chroma, qp, alpha, beta, c0):
    flat = [not chroma and abs(side[0] - side[2]) < beta for side in (p, q)]
    if strength == 4:
        sides = []
        for s, t, is_flat in zip((p, q), (q, p), flat):
            if is_flat and abs(p[0] - q[0]) < (alpha >> 2) + 2:
                first, third = _strong(s, t)
                sides.append([first, (s[2] + s[1] + s[0] + t[0] + 2) >> 2, third])
            else:
                sides.append([(2 * s[1] + s[0] + t[1] + 2) >> 2])
        return sides
    return [[first, _second(side, (p[0] + q[0] + 1) >> 1, c0)] if is_flat else [first]
            for side, is_flat, first in zip((p, q), flat, _delta(p, q, c0 + (1 if chroma else sum(flat))))]


def _filter_edge(plane, x, y, down, strengths, chroma, line, qp, alpha, beta, clips):
    data = plane.data
    across, along = (plane.width, 1) if down else (1, plane.width)
    for i in range(8 if chroma else 16):
        strength = strengths[i >> 1 if chroma else i >> 2]
        if not strength:
            continue
        at = y * plane.width + x + i * along
        p, q = data[at - 4 * across:at:across][::-1], data[at:at + 4 * across:across]
        if abs(p[0] - q[0]) < alpha and abs(p[0] - p[1]) < beta and abs(q[0] - q[1]) < beta:
            p, q = line(p, q, strength, chroma, qp, alpha, beta, clips[min(strength, 3) - 1])
            data[at - len(p) * across:at + len(q) * across:across] = p[::-1] + q


def filter_picture(picture, planes):
    if picture.deblock_mode == 7:
        return
    if picture.deblock_mode in (0, 1):
        qp = clip(0, 39, picture.qp)
        limits = [(q, _ALPHA_JM20[q], _BETA_JM20[q], _CLIP_JM20[q]) for q in (qp, CHROMA_QP_JM20[qp])]
    else:
        qp = picture.qp + (0 if picture.jm90 else 12)
        limits = [(q, _ALPHA_JM61[q], _BETA_JM61[q], _CLIP_JM61[q]) for q in (qp, CHROMA_QP_JM90[qp])]
    line = _jm61_line if picture.deblock_mode else _jm20_line
    for (column, row), here in picture.macroblocks.items():
        for down in False, True:
            neighbour = picture.macroblocks.get((column, row - 1) if down else (column - 1, row))
            for edge in range(4):
                strengths = _strengths(picture, here, neighbour, down, edge)
                x, y = 16 * column + 4 * edge * (not down), 16 * row + 4 * edge * down
                _filter_edge(planes[0], x, y, down, strengths, False, line, *limits[0])
                for plane in planes[1:] if edge % 2 == 0 else ():
                    _filter_edge(plane, x // 2, y // 2, down, strengths, True, line, *limits[1])
