#!/usr/bin/env python3
"""Writes SVAC streams of random legal choices, and the hashes of its own reconstruction.

    random_stream.py [--pictures N] [--size COLUMNS ROWS] [--covered] FOLDER SEED...

FOLDER/seed_SEED.au holds the access units, each behind its length; seed_SEED.library.md5 one hash a picture, as the
library gives it. The seed's low bits choose regions (1), layers (2), fields (4) and arithmetic coding (8).
With --covered it fails unless the streams together reach all that coverage.py counts.
"""
import argparse
import hashlib
import pathlib
import random
import sys

import coverage
from bits import START_CODE
from choices import Chooser
from deblock import deblock
from headers import Parameters, Regions, Sequence
from macroblock import Slice
from samples import copy_macroblock, new_image, reconstruct, upsample_macroblock
from syntax import slice_unit
from units import SEQUENCE, Units


class Picture:
    def __init__(self, number):
        self.number = number
        self.images = {}  # by (layer, field); a frame's field is None


class Stream:
    def __init__(self, seed, size=None):
        chance = self.chance = random.Random(seed)
        self.has_regions, self.scalable, self.interlaced, self.arithmetic = (bool(seed >> k & 1) for k in range(4))
        self.columns = chance.randint(1, 4 if self.scalable else 7)
        self.rows = chance.randint(1, 3 if self.scalable else 5)
        if self.interlaced:
            self.rows = chance.choice((2, 3, 4) if self.scalable else (2, 4, 6, 8))
            self.columns += self.has_regions and self.columns * self.rows % 2
        self.columns, self.rows = size or (self.columns, self.rows)
        # Base fields of an odd number of rows leave half a row unwritten: it is known only while no frame came.
        self.mixes_structures = self.interlaced and self.rows % 2 == 0 and chance.random() < 0.4
        self.drops_layers = self.scalable and not (self.interlaced and self.rows % 2) and chance.random() < 0.3
        self.is_grey = chance.random() < 0.12
        self.is_deep = chance.random() < 0.3
        self.mixes_codings = chance.random() < 0.3
        self.shuffles = chance.random() < 0.3
        self.jumps = chance.random() < 0.5
        self.wildness = chance.choice((0, 0.02, 0.1, 0.6))
        self.units = Units(chance, chance.choice((0, 0.05, 0.3)))
        self.sequence = self.draw_sequence()
        self.choose_parameters()
        self.uses_fields = self.interlaced
        self.number = chance.randrange(256)
        self.earlier = []  # the two references, newest first
        self.picture = None
        self.may_fill = True

    def draw_id(self):
        return self.chance.randrange(self.chance.choice((2, 40, 1000)))

    def draw_sequence(self):
        chance = self.chance
        sequence = Sequence(
            self.columns, self.rows, self.draw_id(), chance.randint(1, 255), chance.randint(1, 255),
            chroma_format=0 if self.is_grey else chance.choice((1, 1, 1, 3)),
            extra_bits=tuple(chance.choice((0, 1, 2, 2, 4, 7)) if self.is_deep else 0 for _ in range(2)),
            progressive=not self.interlaced and chance.random() < 0.8,
            has_regions=self.has_regions and chance.random() < 0.9, scalable=self.scalable,
            timing=chance.choice((None, (), (3600, 90000), (3 << chance.randrange(16), 75 << 16))))
        # Headers have no emulation bytes.
        return self.draw_sequence() if START_CODE in sequence.payload() else sequence

    def draw_regions(self, sequence):
        chance, total = self.chance, self.columns * self.rows
        if not sequence.has_regions:
            return Regions()
        skips = chance.random() < 0.6
        regions = Regions([], (skips, skips or (self.scalable and chance.random() < 0.6)))
        may_overlap = chance.random() < 0.25
        for _ in range(chance.choice((0, 2, 4, 8, 60))):
            first = chance.randrange(total)
            last = min(first + chance.randrange(3) + self.columns * chance.randrange(4), total - 1)
            wider = Regions(regions.corners + [(first, last)], regions.skips_background)
            cells = sum(wider.cells(self.columns), [])
            if (len(wider.corners) <= 16 and (may_overlap or len(cells) == len(set(cells)))
                    and (not self.interlaced or wider.suit_fields(sequence))):
                regions = wider
        return regions

    def draw_qp(self, sequence):
        return self.chance.randint(max(sequence.lowest_qp, self.chance.choice((0, 24, 32))), 55)

    def draw_parameters(self, sequence, regions):
        chance = self.chance
        is_fixed = chance.random() < 0.25
        qp, region_qp = (self.draw_qp(sequence) if is_fixed else chance.getrandbits(sequence.qp_bits) for _ in range(2))
        parameters = Parameters(
            sequence, self.draw_id(), self.arithmetic ^ (self.mixes_codings and chance.random() < 0.4), qp, regions,
            region_qp, is_fixed, chance.random() < 0.3, chance.random() < 0.85)
        return self.draw_parameters(sequence, regions) if START_CODE in parameters.payload() else parameters

    def choose_parameters(self):
        self.regions = self.draw_regions(self.sequence)
        self.parameters = [self.draw_parameters(self.sequence, self.regions) for _ in range(self.chance.randint(1, 3))]

    def send_unused_headers(self):
        """They push others out of the decoder's rings."""
        for _ in range(self.chance.choice((1, 20))):
            sequence = self.draw_sequence()
            self.units.provide(self.draw_parameters(sequence, self.draw_regions(sequence)))

    def blank(self, layer, field):
        return new_image(16 * self.columns << layer, 16 * self.rows << layer >> (field is not None))

    def reference_list(self, layer, field):
        """Images and distances. An image is None where its picture has the other structure or lacks the layer."""
        now = self.picture
        newer, older = (self.earlier + [None, None])[:2]
        entries = {None: [(newer, None), (older, None)], 0: [(newer, 1), (newer, 0), (older, 1), (older, 0)],
                   1: [(now, 0), (newer, 1), (newer, 0), (older, 1)]}[field]
        images = [picture.images.get((layer, part)) if picture else self.blank(layer, part)
                  for picture, part in entries]
        return images, [(2 * now.number + (field or 0) - 2 * (picture.number if picture else 0) - (part or 0)) % 512
                        for picture, part in entries]

    def cut(self, places):
        count = min(self.chance.choice((0, 0, 1, 3)), len(places) - 1)
        ends = [0, *sorted(self.chance.sample(range(1, len(places)), count)), len(places)]
        return [places[start:end] for start, end in zip(ends, ends[1:])]

    def draw_slice(self, layer, field, region, is_p, refresh_id, distances):
        chance = self.chance
        parameters = chance.choice(self.parameters)
        owner = Slice(parameters, self.picture.number, is_p, self.draw_qp(self.sequence), refresh_id, layer, field,
                      chance.random() < 0.7, region, is_p and chance.random() < 0.25,
                      parameters.fixed_qp or chance.random() < 0.25, distances=distances)
        if parameters.fixed_qp:
            owner.qp = parameters.region_qp if region else parameters.qp
        if parameters.deblocks and chance.random() < 0.6:
            reach = chance.choice((4, 12, 12, 70))
            owner.offsets = chance.randint(-reach, reach), chance.randint(-reach, reach)
        return owner

    def write_image(self, layer, field, p_share, refresh_id, chooser):
        chance = self.chance
        unfiltered, image = self.blank(layer, field), self.blank(layer, field)
        base = self.picture.images.get((0, field))
        references, distances = self.reference_list(layer, field)
        members = self.regions.members(self.sequence, layer, field is not None)
        background = members.pop(0, [])
        pieces = [(region, places) for region in sorted(members) for places in self.cut(members[region])]
        rest = [(0, places) for places in self.cut(background)] if background else []
        skips_background = bool(pieces) and self.regions.skips_background[layer]
        if not skips_background:
            pieces, rest = pieces + rest, []
        if self.shuffles:
            chance.shuffle(pieces)
        is_upsampled = layer == 1 and field is None
        still = references[field is not None]
        known = 1  # an I slice of a second field has the first field, or the list of a P slice before it

        def write_slice(region, places, is_p):
            nonlocal known
            owner = self.draw_slice(layer, field, region, is_p, refresh_id, distances)
            known = len(references) if is_p else known
            self.may_fill &= owner.may_predict
            reach = 1 if owner.one_reference else known if is_p or owner.parameters.arithmetic else min(known, 2)
            chooser.fill(owner, places, [index for index in range(reach) if owner.may_predict and references[index]])
            for mb in owner.macroblocks.values():
                reconstruct(unfiltered, mb, references, base)
                copy_macroblock(image, unfiltered, mb.x, mb.y)
                if owner.parameters.deblocks:
                    deblock(image, mb)
            self.units.provide(owner.parameters)
            self.units.put(*slice_unit(owner, chance))
            self.units.put_bystanders()

        for piece in pieces:
            could_fill = skips_background and piece is pieces[-1]
            is_p = chance.random() < p_share and not (could_fill and not is_upsampled and not still)
            write_slice(*piece, is_p)
        if skips_background and is_p and self.may_fill:
            for x, y in background:
                coverage.note("background", (layer, field is None))
                if is_upsampled:
                    upsample_macroblock(image, base, x, y)
                else:
                    copy_macroblock(image, still, x, y)
        else:
            for piece in rest:
                write_slice(*piece, chance.random() < p_share)
        self.picture.images[layer, field] = image

    def draw_refresh(self):
        return self.chance.random() < 0.1

    def draw_p_share(self, is_refresh):
        return self.chance.choice((0, 0, 0, 0.3) if is_refresh else (1, 1, 1, 0.7, 0.5))

    def next_picture(self):
        """The access unit and the picture's bytes."""
        chance = self.chance
        is_refresh = not self.earlier or self.draw_refresh()
        if self.earlier and chance.random() < 0.4:
            if chance.random() < 0.4:
                self.sequence = self.draw_sequence()
            self.choose_parameters()
        if is_refresh:
            self.units.send(SEQUENCE, self.sequence)
        if self.units.is_odd():
            self.send_unused_headers()
        self.units.put_bystanders()
        if self.mixes_structures and chance.random() < 0.3:
            self.uses_fields = not self.uses_fields
        self.number = (self.number + (chance.choice((0, 1, 2, 3, 7, 100, 255)) if self.jumps else 1)) % 256
        self.picture, self.may_fill = Picture(self.number), True
        fields = (0, 1) if self.uses_fields else (None,)
        layers = (0, 1) if self.scalable and not (self.drops_layers and chance.random() < 0.3) else (0,)
        parts = [(layer, field) for field in fields for layer in layers]
        if chance.random() < 0.3:
            parts.sort(key=lambda part: part[0])
        p_share = self.draw_p_share(is_refresh)
        refresh_id = self.draw_id() if is_refresh else None
        chooser = Chooser(chance, self.wildness, chance.choice((0, 0.2, 0.2, 0.5, 0.8, 1)))
        for layer, field in parts:
            self.write_image(layer, field, p_share, refresh_id, chooser)
        self.earlier = [self.picture] + self.earlier[:1]
        planes = [b"".join(row for field in fields for row in self.picture.images[layers[-1], field][plane])
                  for plane in range(3)]
        if self.is_grey:
            planes[1:] = [b"\x80" * len(planes[1])] * 2
        return self.units.take(), b"".join(planes)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--pictures", type=int, default=8)
    parser.add_argument("--size", type=int, nargs=2, help="of the base layer, in macroblocks; even for fields")
    parser.add_argument("--covered", action="store_true")
    parser.add_argument("folder", type=pathlib.Path)
    parser.add_argument("seeds", type=int, nargs="+")
    arguments = parser.parse_args()
    for seed in arguments.seeds:
        stream = Stream(seed, arguments.size)
        pictures = [stream.next_picture() for _ in range(arguments.pictures)]
        (arguments.folder / f"seed_{seed}.au").write_bytes(
            b"".join(len(data).to_bytes(4, "little") + data for data, _ in pictures))
        (arguments.folder / f"seed_{seed}.library.md5").write_text(
            "".join(hashlib.md5(samples).hexdigest() + "\n" for _, samples in pictures))
    if arguments.covered and not coverage.report():
        sys.exit("not all was reached")


if __name__ == "__main__":
    main()
