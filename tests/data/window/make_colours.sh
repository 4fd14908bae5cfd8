#!/bin/sh
# Makes recordings of the same five coloured stripes, whose streams name their range and matrix, or don't.
set -e
cd "$(dirname "$0")"
stripes=$(for row in $(seq 96); do for colour in '\004\004\004' '\017\017\017' '\300\040\040' '\040\240\100' '\050\074\310'; do
  for column in $(seq 32); do printf "$colour"; done; done; done | base64 -w0)

# name, range and matrix in ffmpeg's words, encoder and what it is told
make() {
  name=$1 range=$2 matrix=$3
  shift 3
  for picture in 1 2 3 4 5; do echo "$stripes" | base64 -d; done |
    ffmpeg -v error -y -f rawvideo -pix_fmt rgb24 -s 160x96 -r 25 -i - \
      -vf "scale=out_range=$range:out_color_matrix=$matrix:flags=accurate_rnd,format=yuv420p" -g 5 "$@" "colours_$name"
}
x264="-c:v libx264 -qp 8 -bf 0"
x265="-c:v libx265 -x265-params qp=8:bframes=0:log-level=none"
make untagged.mp4 tv bt601 $x264
make full.mp4 pc bt601 $x264 -color_range pc -colorspace smpte170m
make hd.mp4 tv bt709 $x264 -color_range tv -colorspace bt709
make hevc_full.mp4 pc bt709 $x265 -color_range pc -colorspace bt709
make hevc_wide.mp4 tv bt2020 $x265 -color_range tv -colorspace bt2020nc
make picture.jpg pc bt601 -q:v 2 -frames:v 1 -update 1
make mpeg2.ts tv bt709 -c:v mpeg2video -q:v 2 -colorspace bt709 -color_primaries bt709 -color_trc bt709
