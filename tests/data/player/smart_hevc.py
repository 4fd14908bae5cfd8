#!/usr/bin/env python3
"""Writes smart_hevc.265 and its list: smart-coded H.265, which no common encoder makes. Every 25th picture is a key
frame and stays as a long-term reference; every sixth P picture refers to it alone, the others to the picture before.
Needs ffmpeg and x265.

Each run of P pictures is coded behind the key frame as a stream of its own. Then the headers are rewritten; the slice
data, and so the pictures, stay as they are."""
import sys

sys.path.insert(0, "../hevc")
from long_term import Bits, escaped, padded, run, ue  # noqa: E402

WIDTH, HEIGHT, PICTURES, KEY_EVERY, RUN = 96, 64, 50, 25, 6
COUNT_BITS = 8


def sequence_set(unit):
    bits = Bits(unit)
    bits.u(4 + 3)
    bits.replace(bits.at - 3, "010")  # three temporal layers
    bits.u(1 + 96)
    bits.replace(bits.at, "0" * 16)  # of which nothing more is said
    for _ in range(4):  # identifier, chroma format, width, height
        bits.ue()
    bits.u(1), bits.ue(), bits.ue()  # no window; bit depths
    old_bits = 4 + bits.replace_ue(COUNT_BITS - 4)
    bits.u(1)
    bits.replace(bits.at - 1, "0")
    bits.replace_ue(2)  # room for the key frame and another
    for _ in range(2 + 6):  # reordering, latency; block sizes
        bits.ue()
    bits.u(4), bits.ue()  # tools; no short-term sets
    bits.u(1)
    bits.replace(bits.at - 1, "1" + ue(0))  # long-term pictures, none listed here
    return escaped(padded(bits.text.rstrip("0"))), old_bits


def p_slice(unit, old_bits, count, refers_to_key):
    bits = Bits(unit)
    bits.u(1), bits.ue(), bits.ue()
    start = bits.at
    bits.u(old_bits + 1)
    for _ in range(bits.ue() + bits.ue()):
        bits.ue(), bits.u(1)
    key = "0" * COUNT_BITS + ("1" if refers_to_key else "0") + "0"
    before = ue(0) + ue(0) if refers_to_key else ue(1) + ue(0) + ue(0) + "1"
    bits.replace(start, f"{count:0{COUNT_BITS}b}0" + before + ue(1) + key)
    if bits.u(1):  # number of references
        bits.ue()
    bits.ue(), bits.ue(), bits.u(1)  # merge candidates, QP, filtering across slices
    rest = bits.text[bits.at:]
    data = rest[(len(rest) - 1) % 8 + 1:]
    return bytes([2, 2 if refers_to_key else 3]) + escaped(padded(bits.text[:bits.at] + "1") + data)[2:]


source = run(f"ffmpeg -v error -f lavfi -i testsrc2=s={WIDTH}x{HEIGHT} -frames:v {PICTURES} -f yuv4mpegpipe -")
head, *pictures = source.split(b"FRAME\n")
command = ("x265 --y4m - --log-level error --no-progress --no-info --qp 36 --ipratio 1 --aq-mode 0 --bframes 0 --ref 1 "
           "--keyint -1 --no-scenecut --no-open-gop --no-temporal-mvp --no-wpp --no-weightp --no-sao -o -")
frames = []
for key in range(0, PICTURES, KEY_EVERY):
    for first in range(key + 1, key + KEY_EVERY, RUN):
        clip = b"FRAME\n".join([head, pictures[key], *pictures[first:first + RUN]])
        frame = b""
        count = first - key
        coded = []
        for unit in run(command, clip).split(b"\0\0\1")[1:]:
            unit = unit.rstrip(b"\0")
            kind = unit[0] >> 1
            if kind == 33:
                unit, old_bits = sequence_set(unit)
            if kind == 1:
                unit = p_slice(unit, old_bits, count, count == first - key)
                count += 1
            frame += b"\0\0\0\1" + unit
            if kind < 32:
                coded.append((frame, "P" if kind == 1 else "I"))
                frame = b""
        if first == key + 1:
            frames.append(coded[0])
        assert coded[0] == frames[key], "the key frame is always coded alike"
        frames += coded[1:]
with open("smart_hevc.265", "wb") as stream, open("smart_hevc.265.txt", "w") as sizes:
    for frame, kind in frames:
        stream.write(frame)
        print(len(frame), kind, file=sizes)
