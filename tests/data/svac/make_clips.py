#!/usr/bin/env python3
"""make_clips.py BUILD: joins streams of this folder to the SVAC clips in ../clips/, and writes the
checksums of those and of the program streams here.

The writer left MD5s where the clips need Adler-32s, so those are taken of the player's pictures, each only after it
has shown the writer's MD5.
"""
import hashlib
import pathlib
import struct
import subprocess
import sys
import tempfile
import zlib

HERE = pathlib.Path(__file__).resolve().parent
BUILD = pathlib.Path(sys.argv[1])
CLIPS = {'plain.svac': (176, 144, ['regions', 'intra_arithmetic']), 'layers.svac': (192, 256, ['layers_regions_fields'])}


def access_units(name):
    data = (HERE / f'{name}.au').read_bytes()
    while data:
        end = 4 + struct.unpack_from('<I', data)[0]
        yield data[4:end]
        data = data[end:]


def is_key(unit):
    return any(part and part[0] >> 2 & 15 == 2 for part in unit.split(b'\0\0\1')[1:])


def write_sums(recording, names, path):
    hashes = [line for name in names for line in (HERE / f'{name}.md5').read_text().split()]
    with tempfile.NamedTemporaryFile() as out:
        subprocess.run([BUILD / 'zelvoplay', '--pictures', out.name, recording], check=True)
        pictures = pathlib.Path(out.name).read_bytes()
    size = len(pictures) // len(hashes)
    sums = ''
    for i, expected in enumerate(hashes):
        picture = pictures[i * size:][:size]
        assert hashlib.md5(picture).hexdigest() == expected, (path, i)
        y, u, v = picture[:size * 4 // 6], picture[size * 4 // 6:size * 5 // 6], picture[size * 5 // 6:]
        sums += f'{zlib.adler32(y + v + u, 0):08x}\n'
    pathlib.Path(f'{path}.sums').write_text(sums)


for clip, (width, height, names) in CLIPS.items():
    path = HERE.parent / 'clips' / clip
    units = [unit for name in names for unit in access_units(name)]
    path.write_bytes(b''.join(units))
    pathlib.Path(f'{path}.txt').write_text(
        ''.join(f'{len(unit)} {"I" if is_key(unit) else "P"} {i}\n' for i, unit in enumerate(units)))
    with tempfile.NamedTemporaryFile(suffix='.ps') as wrapped:
        subprocess.run([next(BUILD.rglob('record')), '6', str(width), str(height), path, wrapped.name], check=True)
        write_sums(wrapped.name, names, path)

for path in HERE.glob('*.ps'):
    write_sums(path, [path.name.split('.')[0]], path)
