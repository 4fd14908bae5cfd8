"""Samples: a plane, and a picture or field of three planes."""


def clip(low, high, value):
    return low if value < low else high if value > high else value


def sample(value):
    return 0 if value < 0 else 255 if value > 255 else value


class Plane:
    def __init__(self, width, height, data=None):
        self.width = width
        self.height = height
        self.data = bytearray(width * height) if data is None else bytearray(data)

    def row(self, y):
        return self.data[y * self.width:(y + 1) * self.width]

    def rows(self):
        return [self.row(y) for y in range(self.height)]

    def cropped(self, height):
        return Plane(self.width, height, self.data[:self.width * height])

    def window(self, x, y, width, height):
        """Rows of samples; outside the plane the nearest sample stands in."""
        columns = [clip(0, self.width - 1, x + i) for i in range(width)]
        rows = (self.row(clip(0, self.height - 1, y + j)) for j in range(height))
        return [[row[i] for i in columns] for row in rows]

    def put(self, x, y, rows):
        for j, row in enumerate(rows):
            at = (y + j) * self.width + x
            self.data[at:at + len(row)] = bytes(row)

    def add(self, x, y, residual):
        for j, row in enumerate(residual):
            for at, value in enumerate(row, (y + j) * self.width + x):
                self.data[at] = sample(self.data[at] + ((value + 32) >> 6))

    def repeat_downwards(self, y):
        self.put(0, y + 1, [self.row(y)] * (self.height - y - 1))

    def other_field(self):
        rows = self.rows()
        return Plane(self.width, self.height, b"".join(bytes(row) for row in average(rows, rows[1:] + rows[-1:])))


def average(first, second):
    return [[(a + b + 1) >> 1 for a, b in zip(*rows)] for rows in zip(first, second)]


def blank(width, height):
    return [Plane(width, height), Plane(width // 2, height // 2), Plane(width // 2, height // 2)]


def cropped(planes, height):
    return [plane.cropped(height >> (i > 0)) for i, plane in enumerate(planes)]


def woven(fields):
    """The bytes of a frame, from its one picture or its two fields."""
    return b"".join(row for planes in zip(*fields) for rows in zip(*(plane.rows() for plane in planes)) for row in rows)
