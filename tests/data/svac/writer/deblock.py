"""The loop filter, one line of samples at a time. It stops at the edges of a slice."""
from coverage import note
from samples import clamp
from tables import ALPHA, BETA, CLIP


def strength(mb, before, after):
    (other, p), (_, q) = mb.block(*before), mb.block(*after)
    if other.is_intra or mb.is_intra:
        return 2 if other is mb else 3
    if other.pattern >> p & 1 or mb.pattern >> q & 1:
        return 2
    return int(other.references[p] != mb.references[q]
               or any(abs(a - b) >= 4 for a, b in zip(other.vectors[p], mb.vectors[q])))


def strong_side(p, q, is_smooth, is_luma):
    if not is_smooth:
        return [2 * p[1] + p[0] + q[1] + 2 >> 2]
    new = [p[2] + p[1] + 3 * p[0] + 2 * q[0] + q[1] + 4 >> 3, p[2] + p[1] + p[0] + q[0] + 2 >> 2,
           2 * (p[3] + p[2] + p[1]) + p[0] + q[0] + 4 >> 3]
    return new if is_luma else new[:1]


def normal_side(p, q, delta, bound, moves_second):
    new = [p[0] + delta, p[1] + clamp(p[3] + p[2] - 4 * p[1] + p[0] + q[0] + 2 >> 2, -bound, bound)]
    return new if moves_second else new[:1]


def filter_line(p, q, force, alpha, beta, bound, is_luma):
    """The new samples of both sides, from the edge outwards."""
    step = abs(p[0] - q[0])
    if step >= alpha or abs(p[1] - p[0]) >= beta or abs(q[1] - q[0]) >= beta:
        return [], []
    if step:
        note("filtered", (is_luma, force))
    flat_p, flat_q = abs(p[2] - p[0]) < beta, abs(q[2] - q[0]) < beta
    if force == 3:
        is_small = step < (alpha >> 2) + 2
        return strong_side(p, q, flat_p and is_small, is_luma), strong_side(q, p, flat_q and is_small, is_luma)
    limit = bound + (flat_p + flat_q if is_luma else 1)
    delta = clamp(4 * (q[0] - p[0]) + p[1] - q[1] + 4 >> 3, -limit, limit)
    return normal_side(p, q, delta, bound, is_luma and flat_p), normal_side(q, p, -delta, bound, is_luma and flat_q)


def filter_edge(image, mb, other, plane, is_vertical, offset):
    sequence, side = mb.slice.sequence, 8 if plane else 16
    extra_bits = sequence.extra_bits[plane > 0]
    qp = (sum(sequence.chroma_qp(one.qp) if plane else one.qp for one in (mb, other)) + 1 >> 1) - 7 * extra_bits
    alpha_index, beta_index = (qp + shift for shift in mb.slice.offsets or (0, 0))
    alpha, beta = ALPHA[clamp(alpha_index, 0, 55)] << extra_bits, BETA[clamp(beta_index, 0, 55)] << extra_bits
    rows = image[plane]

    def turned(across, along):
        return (across, along) if is_vertical else (along, across)

    for half in (0, 1):
        force = strength(mb, turned((offset - 1) // 8, half), turned(offset // 8, half))
        if not force:
            continue
        bound = CLIP[clamp(alpha_index + force - 1, 0, 55)] << extra_bits
        for along in range(half * side // 2, (half + 1) * side // 2):
            line = [(side * mb.x + x, side * mb.y + y) for x, y in (turned(offset + k, along) for k in range(-4, 4))]
            sides = line[3::-1], line[4:]
            p, q = ([rows[y][x] for x, y in places] for places in sides)
            for places, new in zip(sides, filter_line(p, q, force, alpha, beta, bound, plane == 0)):
                for (x, y), value in zip(places, new):
                    rows[y][x] = clamp(value, 0, 255)


def deblock(image, mb):
    for is_vertical, neighbour in ((True, mb.left), (False, mb.above)):
        if neighbour:
            for plane in range(3):
                filter_edge(image, mb, neighbour, plane, is_vertical, 0)
        for offset in range(mb.size, 16, mb.size):
            filter_edge(image, mb, mb, 0, is_vertical, offset)
