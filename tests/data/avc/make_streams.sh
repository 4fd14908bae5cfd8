#!/usr/bin/env bash
# Makes the H.264 streams of this folder with x264, and beside each the CRC-32 of its pictures in display order as
# ffmpeg decodes them: .crc with every picture deblocked, .spared.crc without the deblocking of unused B pictures.
set -eu
cd "$(dirname "$0")"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

# clip NAME FILTER: the source pictures.
clip() {
  ffmpeg -v error -f lavfi -i "$2" -frames:v 16 -pix_fmt yuv420p "$work/$1.y4m"
}
# A zoom, which moves and changes everywhere; the same fading out; sharp edges at the limits of the sample range.
zoom="mandelbrot=s=128x96:r=25:start_scale=0.5:end_scale=0.3:end_pts=16"
clip zoom "$zoom"
clip fade "$zoom,fade=out:2:12"
clip odd "mandelbrot=s=116x90:r=25:start_scale=0.5:end_scale=0.3:end_pts=16"
clip board "color=white:s=64x64:r=25,geq=lum='255*mod(floor(X/3)+floor(Y/5)+N,2)':cb=128:cr=128"

# hash NAME [FILTER]: what ffmpeg sees in a stream.
hash() {
  local filter=${2:-null}
  for form in "none crc" "noref spared.crc"; do
    ffmpeg -v error -threads 1 -flags2 +ignorecrop -skip_loop_filter "${form% *}" -i "$1.264" -fps_mode passthrough \
      -vf "$filter" -pix_fmt yuv420p -f framehash -hash crc32 - | sed -n 's/^[^#].*, *//p' >"$1.${form#* }"
  done
  cmp -s "$1.crc" "$1.spared.crc" && rm "$1.spared.crc" || true
}

# stream NAME CLIP OPTIONS...
stream() {
  local name=$1 source=$2
  shift 2
  x264 --quiet --threads 1 "$@" -o "$name.264" "$work/$source.y4m" 2>/dev/null
  hash "$name"
}

stream intra_baseline zoom --profile baseline --keyint 1 --frames 3
stream p_baseline zoom --profile baseline --ref 3 --slices 3 --constrained-intra --partitions all --crf 26
stream b_cavlc zoom --profile main --no-cabac --ref 2 --bframes 3 --b-adapt 0 --direct temporal --partitions all
stream b_pyramid zoom --profile main --ref 4 --bframes 7 --b-adapt 0 --b-pyramid normal --direct temporal --weightb
stream b_spatial zoom --ref 3 --bframes 3 --b-adapt 0 --direct spatial --partitions all --slices 2 --crf 20
stream fade_weighted fade --ref 3 --bframes 2 --b-adapt 0 --weightp 2 --weightb --keyint 8
stream scaling_lists zoom --cqm jvt --no-cabac --bframes 2 --b-adapt 0 --crf 16 --frames 8
stream scaling_lists_cabac zoom --cqm jvt --bframes 2 --b-adapt 0 --crf 16 --frames 8 --chroma-qp-offset -6
stream small_slices zoom --slice-max-mbs 5 --bframes 2 --b-adapt 0 --deblock 3:-3 --crf 24 --frames 10
stream cropped odd --bframes 2 --b-adapt 0 --frames 6
hash cropped crop=116:96:0:0 # the decoder leaves the lower edge to its caller
stream long_levels board --preset ultrafast --no-cabac --8x8dct --qp 1 --frames 2
