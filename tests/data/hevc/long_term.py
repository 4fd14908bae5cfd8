#!/usr/bin/env python3
"""long_term.py FOLDER: H.265 streams with long-term references, which x265 doesn't write. Needs ffmpeg and x265.

The headers of a stream of P pictures are rewritten; its slice data, and so its pictures, stay as they are. Picture
order counts have four low bits, and a group has 40 pictures.

long_term_low_bits  each picture names the two before it as long-term references, by the low bits alone
long_term_key       each picture names the one before it, and the key frame by its full count
"""
import hashlib
import re
import subprocess
import sys

WIDTH, HEIGHT, GROUP = 128, 96, 40


class Bits:
    def __init__(self, unit):
        self.text = ''.join(f'{byte:08b}' for byte in unit.replace(b'\0\0\3', b'\0\0'))
        self.at = 16

    def u(self, count):
        self.at += count
        return int(self.text[self.at - count:self.at], 2)

    def ue(self):
        zeros = self.text.index('1', self.at) - self.at
        return self.u(2 * zeros + 1) - 1

    def replace(self, start, text):
        """What was read from start on becomes the text."""
        self.text = self.text[:start] + text + self.text[self.at:]
        self.at = start + len(text)

    def replace_ue(self, value):
        start = self.at
        old = self.ue()
        self.replace(start, ue(value))
        return old


def ue(value):
    code = f'{value + 1:b}'
    return '0' * (len(code) - 1) + code


def padded(text):
    return text + '0' * (-len(text) % 8)


def escaped(text):
    return re.sub(b'\0\0(?=[\0-\3])', b'\0\0\3', int(text, 2).to_bytes(len(text) // 8, 'big'))


def sequence_set(unit):
    bits = Bits(unit)
    bits.u(8 + 96)
    for _ in range(4):  # identifier, chroma format, width, height
        bits.ue()
    bits.u(1), bits.ue(), bits.ue()  # no window; bit depths
    low_bits = 4 + bits.replace_ue(0)
    bits.u(1)
    for _ in range(3 + 6):  # buffering; block sizes
        bits.ue()
    bits.u(4), bits.ue()  # tools; no short-term sets
    bits.u(1)
    bits.replace(bits.at - 1, '1' + ue(0))  # long-term pictures, none listed here
    return escaped(padded(bits.text.rstrip('0'))), low_bits


def p_slice(unit, low_bits, kind):
    bits = Bits(unit)
    bits.u(1), bits.ue(), bits.ue()
    start = bits.at
    count = bits.u(low_bits)
    bits.u(1)
    for _ in range(bits.ue() + bits.ue()):
        bits.ue(), bits.u(1)
    head = f'{count % 16:04b}' + '0'
    if kind == 'low_bits':
        before = [count - back for back in (1, 2) if back <= count]
        head += ue(0) + ue(0) + ue(len(before)) + ''.join(f'{other % 16:04b}' + '10' for other in before)
    else:
        head += ue(1) + ue(0) + ue(0) + '1'
        head += ue(1) + '0000' + '11' + ue(count // 16) if count > 1 else ue(0)
    bits.replace(start, head)
    if bits.u(1):  # number of references
        bits.ue()
    bits.ue(), bits.ue(), bits.u(1)  # merge candidates, QP, filtering across slices
    rest = bits.text[bits.at:]
    data = rest[(len(rest) - 1) % 8 + 1:]
    return escaped(padded(bits.text[:bits.at] + '1') + data)


def run(command, data=None):
    return subprocess.run(command.split(), input=data, stdout=subprocess.PIPE, check=True).stdout


def main():
    source = run(f'ffmpeg -v error -f lavfi -i testsrc2=s={WIDTH}x{HEIGHT} -frames:v {2 * GROUP} -f yuv4mpegpipe -')
    stream = run(f'x265 --y4m - --log-level error --no-progress --no-info --crf 36 --bframes 0 --ref 1 --keyint {GROUP} '
                 '--no-scenecut --no-open-gop --no-temporal-mvp --no-wpp --no-weightp --no-sao -o -', source)
    decode = 'ffmpeg -v error -f hevc -i - -fps_mode passthrough -f rawvideo -'
    pictures = run(decode, stream)
    for kind in 'low_bits', 'key':
        out = b''
        for unit in stream.split(b'\0\0\1')[1:]:
            unit = unit.rstrip(b'\0')
            if unit[0] >> 1 == 33:
                unit, low_bits = sequence_set(unit)
            elif unit[0] >> 1 == 1:
                unit = p_slice(unit, low_bits, kind)
            out += b'\0\0\0\1' + unit
        assert run(decode, out) == pictures, kind
        open(f'{sys.argv[1]}/long_term_{kind}.265', 'wb').write(out)
    size = WIDTH * HEIGHT * 3 // 2
    for kind in 'low_bits', 'key':
        with open(f'{sys.argv[1]}/long_term_{kind}.md5', 'w') as sums:
            for at in range(0, len(pictures), size):
                print(hashlib.md5(pictures[at:at + size]).hexdigest(), file=sums)


if __name__ == '__main__':
    main()
