#!/bin/sh
# Makes small images with cjpeg and ffmpeg, and images.txt: for each the MD5 of the picture that ffmpeg finds in it with
# the transform of our portable kernels.
set -eu
cd "$(dirname "$0")"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
rm -f ./*.jpg images.txt

scene() { echo "mandelbrot=s=$1,noise=alls=6"; }
judge() { echo "$1 $(./jpeg_planes.py "$1.jpg" | md5sum | cut -d' ' -f1)" >> images.txt; }
# by_cjpeg NAME SIZE OPTIONS...
by_cjpeg() {
  name=$1
  ffmpeg -v error -y -f lavfi -i "$(scene "$2")" -frames:v 1 "$work/scene.ppm"
  shift 2
  cjpeg "$@" -outfile "$name.jpg" "$work/scene.ppm"
}
image() { by_cjpeg "$@" && judge "$1"; }
# by_ffmpeg NAME SIZE FORMAT OPTIONS...
by_ffmpeg() {
  name=$1 size=$2 format=$3
  shift 3
  ffmpeg -v error -y -f lavfi -i "$(scene "$size")" -frames:v 1 -pix_fmt "$format" -q:v 5 -flags +bitexact "$@" "$name.jpg"
  judge "$name"
}
script() { echo "$1" > "$work/script" && echo "$work/script"; }

image 420 64x48 -sample 2x2
image 420_odd 49x33 -sample 2x2 -optimize
image 422 49x33 -sample 2x1
image 440 49x33 -sample 1x2
image 444 49x33 -sample 1x1 -quality 100
image 422_doubled 56x40 -sample 2x2,1x2,1x2
image grey 49x33 -grayscale -quality 10 -baseline
image grey_doubled 56x40 -grayscale -sample 2x2
image restart_rows 64x48 -restart 1
image restart_blocks 49x33 -sample 2x1 -restart 7B
image three_scans 49x33 -scans "$(script '0; 2; 1;')" -restart 4B
image progressive 49x33 -progressive
image progressive_grey 49x33 -progressive -grayscale
image progressive_doubled 56x40 -progressive -sample 2x2,1x2,1x2 -restart 3B
image progressive_bands 49x33 -sample 1x1 -scans "$(script '0 1 2: 0-0,0,0; 0: 1-5,0,0; 0: 6-63,0,0; 1: 1-63,0,0; 2: 1-63,0,0;')"
image progressive_late_dc 49x33 -scans "$(script '0 1 2: 0-0,0,1; 0: 1-1,0,1; 0: 1-1,1,0; 0: 2-63,0,0; 1: 1-63,0,0; 2: 1-63,0,0; 0 1 2: 0-0,1,0;')"
image progressive_low_bands 49x33 -scans "$(script '0 1 2: 0-0,0,0; 0: 1-9,0,0;')"
by_ffmpeg doubled_422 56x40 yuvj422p
by_ffmpeg doubled_444 56x40 yuvj444p
by_ffmpeg standard_codes 64x48 yuvj420p -huffman default

# ffmpeg is no judge of these; their planes are those of 422 and 440.
by_cjpeg mixed_cb_tall 49x33 -sample 2x2,1x2,2x1
by_cjpeg mixed_cb_wide 49x33 -sample 2x2,2x1,1x2

by_cjpeg refused_411 32x16 -sample 4x1
by_cjpeg refused_rgb 32x16 -rgb
by_cjpeg refused_arithmetic 32x16 -arithmetic
by_cjpeg refused_wide_tables 32x16 -quality 10 2> /dev/null
