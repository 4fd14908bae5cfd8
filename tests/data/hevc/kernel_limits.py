#!/usr/bin/env python3
"""kernel_limits.py FOLDER: four small H.265 streams that ordinary clips don't give, each with one MD5 a picture.

constrained_edge  constrained intra prediction of 32x32 blocks beside inter blocks at the picture's edge
half_sample_peak  a half-sample prediction in both directions whose value passes 32767
half_sample_pair  the mean of such a prediction and of its opposite
nine_bits         9-bit samples

The hashes of the first three are those of x265's own reconstruction, because ffmpeg 5.1 gives other pictures.
"""
import hashlib, math, os, random, re, subprocess, sys

TAPS = (-1, 4, -11, 40, 40, -11, 4, -1)


def run(*words):
    return subprocess.run(" ".join(words).split(), check=True, capture_output=True).stdout


def write_hashes(name, pictures, size):
    with open(name + ".md5", "w") as out:
        for at in range(0, len(pictures), size):
            print(hashlib.md5(pictures[at:at + size]).hexdigest(), file=out)


def encode(name, side, lumas, options):
    with open("in.yuv", "wb") as out:
        for luma in lumas:
            out.write(bytes(luma) + b"\x80" * (side * side // 2))
    run(f"x265 --pools none --frame-threads 1 --no-info --hash 1 --fps 25 --input in.yuv --input-res {side}x{side}",
        f"--bframes 0 --ref 1 --no-weightp --no-scenecut {options} --recon out.yuv -o {name}.265")
    with open("out.yuv", "rb") as pictures:
        write_hashes(name, pictures.read(), side * side * 3 // 2)
    os.remove("in.yuv")
    os.remove("out.yuv")


def constrained_edge():
    # The noise in the last 8 columns and rows stands still and is coded inter; the smooth rest changes and is intra.
    random.seed(2)
    noise = [random.choice((16, 235)) for _ in range(120 * 120)]
    lumas = []
    for number in range(16):
        phase, pitch, slope = random.uniform(0, 6), random.uniform(.03, .12), random.choice((1, 1, .5, 2))
        luma = list(noise)
        for y in range(112):
            for x in range(112):
                luma[y * 120 + x] = int((188 if number & 1 else 68) + 40 * math.sin(phase + pitch * (x + slope * y)))
        lumas.append(luma)
    encode("constrained_edge", 120, lumas, "--qp 38 --constrained-intra")


def peak_picture(inverted):
    # White under the positive taps and black under the negative, or the reverse.
    luma = [[random.choice((0, 255)) for _ in range(64)] for _ in range(64)]
    for top in range(4, 56, 12):
        for left in range(4, 56, 12):
            for y in range(8):
                luma[top + y][left:left + 8] = [255 if (tap * TAPS[y] > 0) != inverted else 0 for tap in TAPS]
    return luma


def inside(value, limit):
    return max(0, min(limit, value))


def half_sample(luma):
    rows = [[sum(TAPS[k] * row[inside(x + k - 3, 63)] for k in range(8)) for x in range(64)] for row in luma]
    return [sum(TAPS[k] * rows[inside(y + k - 3, 63)][x] for k in range(8)) >> 6 for y in range(64) for x in range(64)]


def half_sample_peak():
    # The second picture is the first one's prediction.
    random.seed(1)
    first = peak_picture(False)
    second = [inside(value + 32 >> 6, 255) for value in half_sample(first)]
    encode("half_sample_peak", 64, [sum(first, []), second],
           "--ctu 32 --qp 15 --ipratio 6 --subme 7 --me full --no-deblock --no-sao --psy-rd 0")


def half_sample_pair():
    random.seed(1)
    before, after = peak_picture(False), peak_picture(True)
    mean = [inside(a + b + 64 >> 7, 255) for a, b in zip(half_sample(before), half_sample(after))]
    encode("half_sample_pair", 64, [sum(before, []), mean, sum(after, [])],
           "--ctu 32 --lossless --subme 7 --me full --bframes 1 --b-adapt 0 --no-open-gop")


def nine_bits():
    # No encoder writes 9 bits. The codes of depth 10 and 9 are equally long, so two bits of the SPS are cleared.
    # The slice data stays lawful while every sample adaptive offset is below 15, hence the fine quantiser.
    name = "nine_bits"
    run("ffmpeg -y -f lavfi -i testsrc2=s=136x120:d=0.4,fade=in:0:12 -pix_fmt yuv420p10le -c:v libx265 -x265-params",
        f"pools=none:frame-threads=1:info=0:qp=16:amp=1:rect=1:tskip=1:weightb=1:keyint=99 {name}.265")
    trace = subprocess.run(f"ffmpeg -i {name}.265 -c copy -bsf:v trace_headers -f null -".split(),
                           capture_output=True, text=True).stderr
    with open(name + ".265", "rb") as stream:
        data = bytearray(stream.read())
    sps = data.index(b"\0\0\1\x42") + 3
    unescaped = [at for at in range(sps, sps + 64) if data[at - 2:at + 1] != b"\0\0\3"]
    for bit in {int(at) + 2 for at in re.findall(r"(\d+) +bit_depth_\w+_minus8 ", trace)}:
        data[unescaped[bit // 8]] &= ~(0x80 >> bit % 8)
    with open(name + ".265", "wb") as stream:
        stream.write(data)
    write_hashes(name, run(f"ffmpeg -i {name}.265 -f rawvideo -"), 136 * 120 * 3)


os.chdir(sys.argv[1])
constrained_edge()
half_sample_peak()
half_sample_pair()
nine_bits()
