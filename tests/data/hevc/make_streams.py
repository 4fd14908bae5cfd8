#!/usr/bin/env python3
"""Makes the streams of this folder, each with one MD5 a picture in the order of display. Needs x265, ffmpeg, libde265.

No decoder at hand is right everywhere. A stream by x265 gets the pictures on which two of its own reconstruction,
ffmpeg and libde265 agree; one of random syntax those of the decoders named beside its seed.
"""
import hashlib
import os
import subprocess
import tempfile

X265 = {
    'default': '',
    'ultrafast': '--preset ultrafast',
    'zero_latency': '--tune zerolatency --no-wpp --intra-refresh --keyint 6',
    'many_b': '--bframes 16 --b-adapt 0 --temporal-layers --hrd --aud --vbv-maxrate 90 --vbv-bufsize 90 --sar 4:3',
    'open_groups': '--keyint 4 --min-keyint 4 --no-scenecut --b-adapt 0 --repeat-headers',
    'closed_groups': '--keyint 6 --min-keyint 6 --no-scenecut --no-open-gop --radl 2',
    'slices': '--slices 4 --ctu 32 --bframes 0 --keyint 4 --no-open-gop --no-scenecut --repeat-headers',
    'partitions': '--preset slow --rect --amp --tskip --tu-inter-depth 3 --tu-intra-depth 3 --qg-size 16 --weightb',
    'large_blocks': '--ctu 32 --min-cu-size 16 --scaling-list default --constrained-intra --no-strong-intra-smoothing',
    'small_blocks': '--ctu 16',
    'coarse': '--qp 51 --deblock 6:6 --cbqpoffs 12 --crqpoffs -12',
    'lossless': '--lossless --frames 2',
    'ten_bits': '-D 10 --rect --amp --weightb --tskip --keyint 6 --no-open-gop --repeat-headers',
}

# ffmpeg 5.1 errs where the slices of a picture differ in their filters, in constrained intra prediction, in chroma
# offsets (CTBs of 16, unfiltered blocks) and where the collocated picture has other tiles. libde265 1.0.11 errs in
# weights, in scaling lists, in offsets at closed slice edges, and in some P slices that take motion from a B slice.
BOTH, FFMPEG, LIBDE265 = ('ffmpeg', 'libde265'), ('ffmpeg',), ('libde265',)
RANDOM = {
    **dict.fromkeys((8, 9, 28, 63, 82, 100, 110, 124, 144, 196, 198), BOTH),
    **dict.fromkeys((40, 74, 180), FFMPEG),
    **dict.fromkeys((50, 80, 85, 152, 199, 232), LIBDE265),
}


def run(command, data=None):
    return subprocess.run(command.split(), input=data, capture_output=True, check=True, timeout=120).stdout


def written_by(command, data=None):
    with tempfile.NamedTemporaryFile(suffix='.yuv') as file:
        run(f'{command} {file.name}', data)
        return file.read()


def decode(judge, name):
    if judge == 'ffmpeg':
        return run(f'ffmpeg -cpuflags 0 -i {name}.265 -fps_mode passthrough -f rawvideo -')
    return written_by(f'libde265-dec265 -q -0 {name}.265 -o')


def write_hashes(name, votes):
    pictures = max(votes, key=votes.count)
    assert 2 * votes.count(pictures) > len(votes), name
    size = len(run(f'ffmpeg -i {name}.265 -frames:v 1 -f rawvideo -'))
    with open(name + '.md5', 'w') as out:
        for at in range(0, len(pictures), size):
            print(hashlib.md5(pictures[at:at + size]).hexdigest(), file=out)


def encode(name, source, frames, options):
    clip = run(f'ffmpeg -f lavfi -i {source} -frames:v {frames} -pix_fmt yuv420p -f yuv4mpegpipe -')
    own = written_by(f'x265 --y4m - --frame-threads 1 --no-info --crf 34 {options} -o {name}.265 --recon', clip)
    write_hashes(name, [own] + [decode(judge, name) for judge in BOTH])


os.chdir(os.path.dirname(os.path.abspath(__file__)))
for name, options in X265.items():
    size = '72x64' if name == 'lossless' else '198x134'
    encode(name, f'testsrc2=s={size},fade=out:2:24', 18 if name == 'many_b' else 13, options)
for seed, judges in RANDOM.items():
    run(f'python3 random_syntax.py random_{seed}.265 {seed}')
    write_hashes(f'random_{seed}', [decode(judge, f'random_{seed}') for judge in judges])
run('python3 random_syntax.py many_slices.265 508 1')
write_hashes('many_slices', [decode('ffmpeg', 'many_slices')])
run('python3 long_term.py .')
run('python3 kernel_limits.py .')
