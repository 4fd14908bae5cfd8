#!/usr/bin/env python3
"""Enciphers the units of a raw stream as a recorder does: encipher.py h264|h264-own|hevc ROUNDS IN OUT.
The own stream format knows four-byte start codes only. With "watermark" OUT is a watermark for the first picture
of an H.264 stream.

Ten rounds are checked against openssl; three rounds are the same cipher cut short, which openssl hasn't."""
import re
import subprocess
import sys

KEY = bytes.fromhex("00112233445566008899aabbccddeeff")  # a zero inside, as no text key has


def double(a):
    return (a << 1 ^ (0x11B if a & 0x80 else 0)) & 0xFF


def multiply(a, b):
    product = 0
    while b:
        product ^= a if b & 1 else 0
        a, b = double(a), b >> 1
    return product


def rotate(x, n):
    return (x << n | x >> (8 - n)) & 0xFF


INVERSE = [0] + [next(y for y in range(1, 256) if multiply(x, y) == 1) for x in range(1, 256)]
BOX = [i ^ rotate(i, 1) ^ rotate(i, 2) ^ rotate(i, 3) ^ rotate(i, 4) ^ 0x63 for i in INVERSE]


def expand(key, rounds):
    words, constant = [key[i:i + 4] for i in range(0, 16, 4)], 1
    for i in range(4, 4 * (rounds + 1)):
        word = words[-1]
        if i % 4 == 0:
            word = bytes(BOX[b] for b in word[1:] + word[:1])
            word = bytes([word[0] ^ constant]) + word[1:]
            constant = double(constant)
        words.append(bytes(a ^ b for a, b in zip(words[i - 4], word)))
    return [b"".join(words[i:i + 4]) for i in range(0, len(words), 4)]


def encipher_block(keys, block):
    state = bytes(a ^ b for a, b in zip(block, keys[0]))
    for number, key in enumerate(keys[1:], 1):
        state = [BOX[b] for b in state]
        state = [state[4 * ((i // 4 + i % 4) % 4) + i % 4] for i in range(16)]
        if number < len(keys) - 1:
            state = [
                multiply(state[c + i], 2) ^ multiply(state[c + (i + 1) % 4], 3) ^ state[c + (i + 2) % 4] ^
                state[c + (i + 3) % 4] for c in (0, 4, 8, 12) for i in range(4)
            ]
        state = bytes(a ^ b for a, b in zip(state, key))
    return state


def encipher(data, rounds, key=KEY):
    keys = expand(key, rounds)
    end = min(len(data), 4096) // 16 * 16
    out = b"".join(encipher_block(keys, data[i:i + 16]) for i in range(0, end, 16))
    if rounds == 10 and end:
        judge = subprocess.run(["openssl", "enc", "-aes-128-ecb", "-nopad", "-K", key.hex()],
                               input=data[:end], capture_output=True, check=True).stdout
        assert judge == out
    return out + data[end:]


def h264(unit, rounds):
    if rounds == 10:
        return encipher(unit, rounds)
    head = encipher(unit[:16], rounds)
    return head + (unit[16:] if unit[0] & 31 in (1, 5) else encipher(unit[16:], rounds))


def hevc(unit, rounds):
    if rounds == 10:
        return unit[:2] + encipher(unit[2:], rounds) if len(unit) >= 6 else unit
    return unit[:2] + encipher(unit[2:18], rounds) + unit[18:] if len(unit) >= 18 else unit


def checksum(data):
    crc = 0xFFFFFFFF
    for byte in data:
        crc ^= byte << 24
        for _ in range(8):
            crc = (crc << 1 ^ (0x04C11DB7 if crc & 0x80000000 else 0)) & 0xFFFFFFFF
    return crc


def watermark(stream, size, rounds):
    slice_at = stream.index(b"\x00\x00\x01\x65") + 3
    sample = stream[slice_at:slice_at + 32] + stream[size - 32:size]
    key = b"watermarkkey" + checksum(sample).to_bytes(4, "little")
    text = b"a mark that nobody sees    "[:26]
    return encipher(b"ZWMI" + len(text).to_bytes(2, "little") + text, rounds, key)


codec, rounds, source, target = sys.argv[1:]
stream = open(source, "rb").read()
if codec == "watermark":
    first = int(open(source + ".txt").readline().split()[0])
    open(target, "wb").write(watermark(stream, first, int(rounds)))
    sys.exit()
code = rb"\x00\x00\x00\x01" if codec == "h264-own" else rb"\x00?\x00\x00\x01"
parts = re.split(b"(" + code + b")", stream)
with open(target, "wb") as out:
    for part in parts:
        marker = re.fullmatch(code, part) or not part
        out.write(part if marker else (hevc if codec == "hevc" else h264)(part, int(rounds)))
