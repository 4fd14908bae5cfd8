#!/usr/bin/env python3
"""judged_clip.py WIDTHxHEIGHT-CODING.svac GROUP REPEATS: a bare stream of real size, in vlc or arithmetic coding.

NAME.txt lists its frames, NAME.sums has the Adler-32 (from 0) of the writer's own pictures (Y, V, U). Reconstructing is
slow, so one group of so many pictures is repeated.
"""
import pathlib
import re
import sys
import zlib

from headers import Sequence
from random_stream import Stream
from units import Units


class Group(Stream):
    """Plays wherever it stands: it opens with an intra picture, and refers to nothing before that."""

    def __init__(self, columns, rows, arithmetic):
        super().__init__(8 * arithmetic, (columns, rows))
        self.is_grey = self.jumps = False
        self.units = Units(self.chance, 0)

    def draw_sequence(self):
        return Sequence(self.columns, self.rows, timing=(3600, 90000))

    def draw_refresh(self):
        return False

    def draw_p_share(self, is_refresh):
        return 0 if is_refresh else 1

    def reference_list(self, layer, field):
        images, distances = super().reference_list(layer, field)
        return [image if i < len(self.earlier) else None for i, image in enumerate(images)], distances


def main(path, group, repeats):
    width, height, coding = re.match(r"(\d+)x(\d+)-(\w+)", pathlib.Path(path).name).groups()
    stream = Group(int(width) // 16, int(height) // 16, coding == "arithmetic")
    luma = int(width) * int(height)
    pictures = [stream.next_picture() for _ in range(group)] * repeats
    pathlib.Path(path).write_bytes(b"".join(data for data, _ in pictures))
    pathlib.Path(f"{path}.txt").write_text(
        "".join(f"{len(data)} {'P' if i % group else 'I'} {i}\n" for i, (data, _) in enumerate(pictures)))
    pathlib.Path(f"{path}.sums").write_text("".join(
        f"{zlib.adler32(p[:luma] + p[luma * 5 // 4:] + p[luma:luma * 5 // 4], 0):08x}\n" for _, p in pictures))


if __name__ == "__main__":
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    main(sys.argv[1], *map(int, sys.argv[2:]))
