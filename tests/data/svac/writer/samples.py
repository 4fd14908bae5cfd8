"""Prediction and residuals. An image is a frame or a field of one layer: three planes of rows, without borders."""
import tables
from coverage import note
from macroblock import DC, HORIZONTAL, LUMA_BLOCKS, VERTICAL, wrapped

DOWN_LEFT, DOWN_RIGHT, DC_LEFT, DC_ABOVE, GREY, PLANE = 3, 4, 5, 6, 7, 8
CHROMA_MODES = [DC, HORIZONTAL, VERTICAL, PLANE]

# Taps from two samples before to three behind, and their scale as a shift, by quarter.
LUMA_TAPS = [((0, 0, 1, 0, 0, 0), 0), ((-1, -2, 96, 42, -7, 0), 7), ((0, -1, 5, 5, -1, 0), 3),
             ((0, -7, 42, 96, -2, -1), 7)]


def new_image(width, height):
    return [[bytearray(width >> shift) for _ in range(height >> shift)] for shift in (0, 1, 1)]


def clamp(value, low, high):
    return low if value < low else high if value > high else value


def window(plane, x, y, size):
    columns = [clamp(i, 0, len(plane[0]) - 1) for i in range(x, x + size)]
    rows = (plane[clamp(j, 0, len(plane) - 1)] for j in range(y, y + size))
    return [[row[i] for i in columns] for row in rows]


def store(plane, x, y, block):
    for j, row in enumerate(block):
        plane[y + j][x:x + len(row)] = bytes(clamp(value, 0, 255) for value in row)


def copy_macroblock(target, source, x, y):
    for plane, side in enumerate((16, 8, 8)):
        store(target[plane], side * x, side * y, window(source[plane], side * x, side * y, side))


def filter_and_turn(block, taps):
    """Filters along the rows and transposes, so that twice is both directions."""
    count = len(taps)
    return [[sum(map(int.__mul__, taps, row[i:i + count])) for row in block] for i in range(len(block[0]) - count + 1)]


def moved_luma(plane, x, y, vector):
    across, down = vector[0] & 3, vector[1] & 3
    note("luma phase", (across, down))
    area = window(plane, x + (vector[0] >> 2) - 2, y + (vector[1] >> 2) - 2, 13)
    is_diagonal = across & down & 1
    (first, first_shift), (second, second_shift) = (LUMA_TAPS[2 if is_diagonal else at] for at in (across, down))
    sums, shift = filter_and_turn(filter_and_turn(area, first), second), first_shift + second_shift
    if is_diagonal:
        sums = [[sums[j][i] + 64 * area[j + 2 + down // 2][i + 2 + across // 2] for i in range(8)] for j in range(8)]
        shift += 1
    return [[value + (1 << shift >> 1) >> shift for value in row] for row in sums]


def moved_chroma(plane, x, y, vector):
    across, down = vector[0] & 7, vector[1] & 7
    note("chroma phase", (across, down))
    area = window(plane, x + (vector[0] >> 3), y + (vector[1] >> 3), 5)
    sums = filter_and_turn(filter_and_turn(area, (8 - across, across)), (8 - down, down))
    return [[value + 32 >> 6 for value in row] for row in sums]


def upsample_macroblock(target, base, x, y):
    def doubled(line):
        return [value for a, b, c, d in zip(line, line[1:], line[2:], line[3:])
                for value in (b, clamp(9 * (b + c) - a - d + 8 >> 4, 0, 255))]

    for plane, side in enumerate((8, 4, 4)):
        columns = [doubled(column) for column in zip(*window(base[plane], side * x - 1, side * y - 1, side + 3))]
        store(target[plane], 2 * side * x, 2 * side * y, [doubled(row) for row in zip(*columns)])


def intra_block(mode, size, top, left):
    """`top` and `left` begin with the corner; a missing side is None."""
    def smooth(line, k):
        return line[k - 1] + 2 * line[k] + line[k + 1] + 2 >> 2

    if mode == DOWN_RIGHT:
        line = left[size:0:-1] + top
    if mode == PLANE:
        across, down = (17 * sum(k * (side[4 + k] - side[4 - k]) for k in range(1, 5)) + 16 >> 5
                        for side in (top, left))
    sample = {
        VERTICAL: lambda x, y: top[x + 1],
        HORIZONTAL: lambda x, y: left[y + 1],
        DC: lambda x, y: smooth(top, x + 1) + smooth(left, y + 1) >> 1,
        DOWN_LEFT: lambda x, y: smooth(top, x + y + 2) + smooth(left, x + y + 2) >> 1,
        DOWN_RIGHT: lambda x, y: smooth(line, size + x - y),
        DC_LEFT: lambda x, y: smooth(left, y + 1),
        DC_ABOVE: lambda x, y: smooth(top, x + 1),
        GREY: lambda x, y: 128,
        PLANE: lambda x, y: 16 * (top[8] + left[8]) + across * (x - 3) + down * (y - 3) + 16 >> 5,
    }[mode]
    return [[sample(x, y) for x in range(size)] for y in range(size)]


def predict_intra(image, mb, plane, x, y, size, mode):
    side = 8 if plane else 16
    order = LUMA_BLOCKS[size]

    def exists(i, j):
        if j >= side or (i >= side and j >= 0):
            return False
        if i < 0 or j < 0:
            return mb.holder(i * 16 // side, j * 16 // side) is not None
        return order.index((i - i % size, j - j % size)) < order.index((x, y))

    def at(i, j):
        return image[plane][side * mb.y + j][side * mb.x + i]

    def edge(places):
        if not exists(*places[0]):
            return None
        line = [at(*place) for place in (places if exists(*places[size]) else places[:size])]
        return line + line[-1:] * (2 * size + 1 - len(line))

    top = edge([(x + k, y - 1) for k in range(2 * size)])
    left = edge([(x - 1, y + k) for k in range(2 * size)])
    firsts = [line[0] for line in (top, left) if line] or [0]
    corner = at(x - 1, y - 1) if exists(x - 1, y - 1) else firsts[0] + firsts[-1] + 1 >> 1
    if mode == DC:
        mode = DC if top and left else DC_ABOVE if top else DC_LEFT if left else GREY
    note("chroma mode" if plane else "luma mode", (size, mode))
    store(image[plane], side * mb.x + x, side * mb.y + y,
          intra_block(mode, size, top and [corner] + top, left and [corner] + left))


def add_residual(image, mb, plane, x, y):
    pairs = mb.residuals.get((plane, x, y))
    if not pairs:
        return
    size, side, qp = (8, 8, mb.slice.sequence.chroma_qp(mb.qp)) if plane else (mb.size, 16, mb.qp)
    note("qp", mb.qp)
    scan_name = f"{'FRAME' if mb.slice.field is None else 'FIELD'}_SCAN_{size}"
    basis, scale, shift, last_shift = (
        (tables.BASIS_8, tables.SCALE_8, 3, 8) if size == 8 else (tables.BASIS_4, tables.SCALE_4, 0, 10))
    block, position = [[0] * size for _ in range(size)], -1
    for level, run in pairs:
        position += run + 1
        note("scan position", (scan_name, position))
        j, i = divmod(getattr(tables, scan_name)[position], size)
        block[j][i] = level * scale[qp % 7][4 * (i % 4) + j % 4] << qp // 7
    for _ in range(2):
        block = [[wrapped(sum(map(int.__mul__, weights, row)), 32) >> shift for row in block] for weights in basis]
    x, y, limit = side * mb.x + x, side * mb.y + y, (256 << last_shift) - 1
    store(image[plane], x, y,
          [[old + (clamp(value, -limit, limit) + (1 << last_shift - 1) >> last_shift) for old, value in zip(*rows)]
           for rows in zip(window(image[plane], x, y, size), block)])


def reconstruct(image, mb, references, base):
    """Into the unfiltered image."""
    is_spatial = mb.is_intra and not mb.upsampled
    note("neighbours", tuple(other is None for other in (mb.left, mb.above, mb.above_right, mb.above_left)))
    if mb.upsampled:
        upsample_macroblock(image, base, mb.x, mb.y)
    elif not mb.is_intra:
        for (x, y), index, vector in zip(LUMA_BLOCKS[8], mb.references, mb.vectors):
            note("reference", (mb.slice.field, index))
            x, y, source = 16 * mb.x + x, 16 * mb.y + y, references[index]
            store(image[0], x, y, moved_luma(source[0], x, y, vector))
            for plane in (1, 2):
                store(image[plane], x // 2, y // 2, moved_chroma(source[plane], x // 2, y // 2, vector))
    for x, y in LUMA_BLOCKS[mb.size]:
        if is_spatial:
            predict_intra(image, mb, 0, x, y, mb.size, mb.modes[x, y])
        add_residual(image, mb, 0, x, y)
    for plane in (1, 2):
        if is_spatial:
            predict_intra(image, mb, plane, 0, 0, 8, CHROMA_MODES[mb.chroma_mode])
        add_residual(image, mb, plane, 0, 0)
