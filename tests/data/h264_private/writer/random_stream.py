#!/usr/bin/python3
"""random_stream.py NAME SEED WIDTHxHEIGHT GROUPS [jm20] [jm90] [fields] [standard] [library]

Writes a recording of the private H.264 profile with random legal choices, NAME.rec, and from its own reconstruction
NAME.md5, NAME.b_deblock.md5, NAME.de_noise.md5 and NAME.watermarks. Of the decoders it uses only the CAVLC tables.

  jm20, jm90   the syntaxes that key frames choose from
  fields       interlaced
  standard     only what H.264 reads alike; the same slices go to NAME.264, and ffmpeg must agree with the hashes
  library      also what only a direct caller of the codec gets to see: B pictures behind a key frame, which the
               splitters drop, and the upper bits of the flags, which they read as a kind of encryption
"""
import hashlib
import pathlib
import struct
import subprocess
import sys
from random import Random

from de_noise import DeNoise
from loop_filter import filter_picture
from macroblocks import (E_FRAME, INTERLACED, JM90, SINGLE_FIELD, SIX_TAP, STANDARD_SCALES, TRANSFORM_8X8, Jm20Picture,
                         Jm90Picture)
from planes import blank, clip, cropped, woven
from run_level import watermark_payload
from standard_codes import Bits, nal_unit


class Parity:
    """What frames, or the fields of one parity, leave for later pictures."""

    def __init__(self, size, shown_height):
        self.forward = self.backward = blank(*size)
        self.vectors = {}
        self.de_noise = DeNoise(size[0], shown_height, size[1])


class Stream:
    def __init__(self, seed, width, height, options):
        self.random = Random(seed)
        self.options = options
        self.standard, self.interlaced = "standard" in options, "fields" in options
        self.width, self.height = width, height
        self.size = width, (height + 15) // 16 * 16 >> self.interlaced
        self.shown_height = height >> self.interlaced
        self.parities = [Parity(self.size, self.shown_height) for _ in range(1 + self.interlaced)]
        self.jm90 = self.single_field = self.e_mode = False
        self.e_state = self.b_index = self.anchor_order = self.frame_num = self.number = self.key_number = 0
        self.last_kind = "I"
        self.recording = b"IMRZ" + struct.pack("<HHHHHBBII16x", 0x0101, 0, 1, 1, 0, 1, 16, 8000, 64000)
        self.twin = self.parameter_sets()
        self.frames = {"": [], ".b_deblock": [], ".de_noise": []}
        self.watermarks = []

    def liberty(self, share):
        return not self.standard and self.random.random() < share

    def parameter_sets(self):
        """Those that JM9.0 implies."""
        sequence, picture = Bits(), Bits()
        sequence.u(24, 77 << 16 | 30)
        for value in 0, 11 - 4, 0, 14 - 4, 2:
            sequence.ue(value)
        sequence.put("0")
        sequence.ue(self.size[0] // 16 - 1)
        sequence.ue(self.size[1] // 16 - 1)
        sequence.put(("00" if self.interlaced else "1") + "100")
        picture.put("11" "00" "111" "000" "111" "000")
        return nal_unit(3, 7, sequence.payload()) + nal_unit(3, 8, picture.payload())

    def choose_flags(self, kind):
        if self.standard:
            self.jm90 = True
            return SIX_TAP | STANDARD_SCALES | JM90 | INTERLACED * self.interlaced
        if kind == "I":
            self.jm90 = self.random.choice([name for name in ("jm20", "jm90") if name in self.options]) == "jm90"
        flags = self.random.randrange(8 if self.jm90 else 16) | INTERLACED * self.interlaced
        flags |= JM90 * (self.jm90 if kind == "I" else self.liberty(0.5))
        flags |= E_FRAME * self.liberty(0.6 if kind == "I" else 0.15 if self.e_state == 2 else 0.5)
        flags |= SINGLE_FIELD * self.liberty(0.2 if kind == "I" else 0.04)
        return flags | self.random.getrandbits(24) << 8 if "library" in self.options and self.liberty(0.1) else flags

    def choose_qp(self, flags):
        low, high = 0, 39
        if flags & STANDARD_SCALES:
            low, high = (6, 51) if self.jm90 else (0 if flags & TRANSFORM_8X8 else -6, 39)
        return self.random.choice((low, high, 23, 24)) if self.random.random() < 0.15 else self.random.randint(low, high)

    def follow_header(self, kind, flags):
        if kind == "I":
            self.e_mode = bool(flags & E_FRAME)
            self.e_state = 1 if self.e_mode else self.e_state
            self.single_field = False
        elif kind == "P" and self.e_mode and flags & E_FRAME:
            self.e_mode, self.e_state = (False, 0) if self.e_state == 2 else (True, 1)
        self.single_field |= self.interlaced and bool(flags & SINGLE_FIELD)

    def slice_header(self, kind, bottom, order, qp):
        def ignored(text):
            bits.put("".join(self.random.choice("01") for _ in text) if self.liberty(0.2) else text)

        bits = Bits()
        frame_num = self.random.randrange(2048) if self.liberty(0.3) else self.frame_num
        idr = kind == "I" and frame_num == 0
        ignored("1")
        bits.ue("PBI".index(kind) + 5 * self.liberty(0.5))
        ignored("1")
        bits.u(11, frame_num)
        if self.interlaced:
            bits.put("11" if bottom else "0" if self.liberty(0.2) else "10")
        if idr:
            bits.ue(self.number)
        bits.u(14, order)
        ignored("0" * {"I": 1 + idr, "P": 3, "B": 4}[kind])
        bits.se(qp - 26)
        return bits

    def payload(self, bits):
        """Recorders need no stop bit."""
        if not self.liberty(0.5):
            return bits.payload()
        text = "".join(bits.parts) + "0" * (-bits.size % 8)
        return int(text, 2).to_bytes(len(text) // 8, "big")

    def plan_fields(self, kind):
        """The parity and the slice type of each field, in coding order."""
        first = "I" if kind == "P" and self.jm90 and self.liberty(0.08) else kind
        if not self.interlaced or self.single_field:
            return [(0, first)]
        second = "B" if kind == "B" else "I" if self.jm90 and self.liberty(0.2) else "P"
        if self.jm90 and self.number and self.liberty(0.15):
            return [(1, "P"), (0, "I")] if kind == "I" else [(1, first), (0, second)]
        return [(0, first), (1, second)]

    def choose_references(self, picture, parity, from_top_field):
        if picture.kind == "B":
            picture.references, picture.colocated = [parity.forward, parity.backward], parity.vectors
        elif from_top_field:
            picture.references = [self.parities[0].backward]
        elif picture.kind == "P":
            if self.e_state == 1:
                parity.forward, parity.backward = parity.backward, parity.forward
            picture.references = [parity.backward]

    def finish(self, picture, filtered):
        planes = cropped(picture.planes, picture.height)
        if filtered:
            filter_picture(picture, planes)
        for i, plane in enumerate(planes):
            plane.repeat_downwards((picture.height // 16 * 16 >> (i > 0)) - 1)
        return planes

    def store(self, picture, parity, planes):
        if not self.e_mode or self.e_state == 2:
            parity.forward = parity.backward
        parity.backward = planes
        if picture.kind == "P":
            parity.vectors = {place: macroblock.vectors[0] for place, macroblock in picture.macroblocks.items()}

    def shown(self, fields):
        if self.single_field:
            fields = [fields[0], [plane.other_field() for plane in fields[0]]]
        return [cropped(fields[i], self.shown_height) for i in range(len(self.parities))]

    def write_picture(self, kind, order, group_size):
        """Gives the picture's fields as they are shown, without and with the loop filter of B pictures."""
        flags = header_flags = self.choose_flags(kind)
        mode = header_mode = 2 if self.standard else self.random.choice((0, 0, 0, 1, 1, 2, 2, 6, 7, -1))
        self.qp = header_qp = self.choose_qp(flags)
        self.follow_header(kind, flags)
        payloads, plain, filtered, kind_before = [], {}, {}, kind
        for bottom, slice_kind in self.plan_fields(kind):
            parity, bits = self.parities[bottom], Bits()
            if self.jm90:
                if slice_kind == "I":
                    flags, mode = flags | SIX_TAP | STANDARD_SCALES, 2
                self.qp = self.choose_qp(flags)
                bits = self.slice_header(slice_kind, bottom, order, self.qp)
                if kind != "B" and not bottom:
                    self.anchor_order = order
            from_top_field = kind == "I" and bottom
            self.kind = "P" if from_top_field else slice_kind
            if self.kind != "I":
                self.b_index = 0 if self.kind == "P" else self.b_index + (not bottom)
            picture = (Jm90Picture if self.jm90 else Jm20Picture)(self.random, self.standard, self.size, self.kind, flags,
                                                                  self.qp, mode)
            self.choose_references(picture, parity, from_top_field)
            if self.jm90:
                picture.chroma_offset = 2 * (self.interlaced and (kind_before, slice_kind) == ("I", "P"))
                inverse = (16384 + group_size // 2) // group_size
                picture.direct_scale = clip(-1024, 1023, ((order - self.anchor_order + group_size) * inverse + 32) >> 6)
            else:
                picture.distances = self.b_index, group_size
                picture.to_hide, picture.hidden = (iter(()), []) if kind == "B" else (self.to_hide, self.hidden)
            picture.write(bits)
            payloads.append(self.payload(bits))
            self.twin += nal_unit(int(kind != "B"), 5 if slice_kind == "I" else 1, payloads[-1])
            filtered[bottom] = self.finish(picture, True)
            plain[bottom] = self.finish(picture, False) if kind == "B" else filtered[bottom]
            if kind != "B":
                self.store(picture, parity, filtered[bottom])
            kind_before = slice_kind
        self.e_state = 2 if self.e_state == 1 else 0
        second_field = len(payloads[0]) if len(payloads) == 2 else self.random.getrandbits(32)
        self.recording += struct.pack("<HHIIbbHI", 0x1003 + "IPB".index(kind), 7, second_field, header_flags, header_qp,
                                      header_mode, 0, sum(map(len, payloads))) + b"".join(payloads)
        return self.shown(plain), self.shown(filtered)

    def choose_watermark(self):
        payload = self.random.randbytes(self.random.randint(1, 12))
        record = self.random.choice((b"ZWMI", b"UWMI")) + struct.pack("<H", len(payload)) + payload
        self.to_hide = iter([half for byte in record for half in (byte & 15, byte >> 4)] if self.liberty(0.6) else ())
        self.hidden = []

    def write_group(self):
        key = self.number == 0 or self.random.random() < 0.2
        size = self.random.choice((1, 1, 2, 3))
        if key:
            size = size if self.number and "library" in self.options else 1
            self.key_number, self.frame_num = self.number - 20 * (not self.standard), 0
        group_type = 0x1001 if key and size == 1 else 0x1002 + size
        self.recording += struct.pack("<8I16x", 1, 0x1000 + self.number, self.number * 64 // 25, 0x1000, 0x1000 + size,
                                      self.width | self.height << 16, group_type, 0x1000 + 25)
        self.choose_watermark()
        first = self.number - self.key_number
        anchor = self.write_picture("I" if key else "P", first + size - 1, size)
        kinds = [self.last_kind] + ["B"] * (size - 1) + [self.kind]
        self.frame_num += 1
        orders = [first + k + (self.random.randint(-15, 15) if self.liberty(0.15) else 0) for k in range(size - 1)]
        plain, filtered = zip(*[self.write_picture("B", order, size) for order in orders], anchor)
        self.frames[""] += map(woven, plain)
        self.frames[".b_deblock"] += map(woven, filtered)
        for i, parity in enumerate(self.parities):
            lumas = [fields[i][0] for fields in plain]
            parity.de_noise.filter_group(lumas, kinds, self.qp, parity.vectors, group_type == 0x1001)
        self.frames[".de_noise"] += map(woven, plain)
        payload = watermark_payload(self.hidden, self.size[0] * self.size[1] // 256)
        if payload:
            self.watermarks.append(f"{self.number} {payload.hex()}\n")
        self.last_kind = kinds[-1]
        self.number += size

    def hashes(self, variant):
        return [hashlib.md5(frame).hexdigest() for frame in self.frames[variant]]


def check_with_ffmpeg(stream, name):
    pathlib.Path(name + ".264").write_bytes(stream.twin)
    for variant, skipped in ("", "bidir"), (".b_deblock", "none"):
        command = ["ffmpeg", "-v", "error", "-threads", "1", "-skip_loop_filter", skipped, "-strict", "1", "-f", "h264",
                   "-i", name + ".264", "-fps_mode", "passthrough", "-f", "framemd5", "-"]
        lines = subprocess.check_output(command, text=True).splitlines()
        if [line.split()[-1] for line in lines if line[0] != "#"] != stream.hashes(variant):
            sys.exit(f"{name}{variant}: ffmpeg disagrees")


def main(name, seed, size, groups, *options):
    stream = Stream(int(seed), *map(int, size.split("x")), options)
    for _ in range(int(groups)):
        stream.write_group()
    pathlib.Path(name + ".rec").write_bytes(stream.recording)
    for variant in stream.frames:
        pathlib.Path(name + variant + ".md5").write_text("".join(line + "\n" for line in stream.hashes(variant)))
    if stream.watermarks:
        pathlib.Path(name + ".watermarks").write_text("".join(stream.watermarks))
    if stream.standard:
        check_with_ffmpeg(stream, name)
    return stream


if __name__ == "__main__":
    main(*sys.argv[1:])
