#!/usr/bin/env python3
"""Writes smart.264 and its list: a smart-coded stream, which no common encoder makes. Key frames are rare and stay as
long-term references; every sixth picture refers to the key frame alone, the others to the picture before. Each picture
paints one macroblock and keeps the rest, so a wrong or missing reference shows."""
import re

WIDTH, HEIGHT, PICTURES, KEY_EVERY, SMART_EVERY = 6, 4, 50, 30, 6
BLOCKS = WIDTH * HEIGHT


def u(value, bits):
    return format(value, f"0{bits}b")


def ue(*values):
    return "".join(u(v + 1, 2 * (v + 1).bit_length() - 1) for v in values)


def aligned(bits):
    return bits + "0" * (-len(bits) % 8)


def unit(header, bits):
    bits = aligned(bits + "1")
    body = int(bits, 2).to_bytes(len(bits) // 8, "big")
    return b"\0\0\0\1" + bytes([header]) + re.sub(b"\0\0(?=[\0-\3])", b"\0\0\3", body)


def painted(bits, picture):
    return aligned(bits) + u(21 + 4 * picture, 8) * 384


UNFILTERED = ue(0, 1)
with open("smart.264", "wb") as stream, open("smart.264.txt", "w") as frames:
    for picture in range(PICTURES):
        number = picture % KEY_EVERY
        if number == 0:
            frame = unit(0x67, u(66, 8) + u(0, 8) + u(30, 8) + ue(0, 4, 2, 2) + "1" + ue(WIDTH - 1, HEIGHT - 1) + "1100")
            frame += unit(0x68, ue(0, 0) + "00" + ue(0, 0, 0) + "000" + ue(0, 0, 0) + "100")
            head = ue(0, 7, 0) + u(0, 8) + ue(picture) + "01" + UNFILTERED
            frame += unit(0x65, painted(head + (ue(3, 0, 0) + "1") * (BLOCKS - 1) + ue(25), picture))
        else:
            smart = number % SMART_EVERY == 0
            head = ue(0, 5, 0) + u(number, 8) + "0" + ("1" + ue(2, 0, 3) if smart else "0") + "0" + UNFILTERED
            at = picture % (BLOCKS - 1)
            frame = unit(0x41 if smart else 0x21, painted(head + ue(at, 30), picture) + ue(BLOCKS - 1 - at))
        stream.write(frame)
        print(len(frame), "P" if number else "I", file=frames)
