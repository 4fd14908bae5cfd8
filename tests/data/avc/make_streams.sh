#!/usr/bin/env bash
# Makes the H.264 streams of this folder, with x264 or, for what no common encoder writes, with writer/. Beside each lies
# the CRC-32 of its pictures in display order as ffmpeg decodes them: .crc with every picture deblocked, .spared.crc
# without the deblocking of unused B pictures.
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
clip step "color=gray:s=64x64:r=25,geq=lum=128:cb='255*gte(X,16)':cr=128"
clip board "color=white:s=64x64:r=25,geq=lum='255*mod(floor(X/3)+floor(Y/5)+N,2)':cb=128:cr=128"

# judge FILE MODE [FILTER]: what ffmpeg sees in a stream.
judge() {
  ffmpeg -v error -threads 1 -flags2 +ignorecrop -skip_loop_filter "$2" -i "$1" -fps_mode passthrough \
    -vf "${3:-null}" -pix_fmt yuv420p -f framehash -hash crc32 - | sed -n 's/^[^#].*, *//p'
}
hash() {
  judge "$1.264" none "${2:-null}" >"$1.crc"
  judge "$1.264" noref "${2:-null}" >"$1.spared.crc"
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
stream open_gop zoom --open-gop --keyint 6 --min-keyint 6 --bframes 2 --b-adapt 0
stream cropped odd --bframes 2 --b-adapt 0 --frames 6
hash cropped crop=116:96:0:0 # the decoder leaves the lower edge to its caller
# A chroma DC level that outgrows 16 bits on its way.
stream chroma_step step --qp 36 --ipratio 1 --trellis 0 --no-psy --aq-mode 0 --no-8x8dct --no-deblock --frames 1
stream long_levels board --preset ultrafast --no-cabac --8x8dct --qp 1 --frames 2

# noise NAME SEED SETTINGS...
noise() {
  python3 writer/random_stream.py "$2" "$1.264" width=4 height=4 pictures=8 "${@:3}"
  judge "$1.264" none >"$1.crc"
}

noise noise_fields 1 fields=1 cabac=1 b=1 transform8=1 marking=1 refs=4 slices=2 weighted=2
noise noise_fields_cavlc 2 fields=1 cabac=0 b=1 transform8=1 marking=0 refs=2 slices=1 weighted=1 poc_type=1
noise noise_scaling 14 fields=0 cabac=1 transform8=1 scaling=1 slices=1
noise noise_weighted 3 fields=0 cabac=1 b=1 refs=3 slices=3 weighted=1 direct_8x8_inference=0 poc_type=0
noise noise_cavlc 4 fields=0 cabac=0 b=1 refs=3 slices=1 weighted=0 direct_8x8_inference=0 transform8=1 scaling=1
noise noise_marking 5 fields=0 cabac=0 b=1 refs=5 slices=1 marking=1 poc_type=0 pictures=18
noise noise_order 8 fields=0 b=0 refs=2 slices=1 marking=1 poc_type=2 pictures=16
noise noise_gaps 6 fields=0 cabac=1 refs=4 slices=1 gaps=1 poc_type=0 constrained_intra=1
# ffmpeg takes the spare copy of a slice for a new picture, so it sees the same stream without them.
noise noise_redundant 7 fields=0 cabac=1 slices=2 redundant=1
python3 writer/random_stream.py 7 noise_redundant.264 width=4 height=4 pictures=8 fields=0 cabac=1 slices=2 redundant=2
noise watermark_chroma 9 fields=0 slices=1 watermark=1 transform8=0 pictures=3 width=6
noise watermark_modes 10 fields=0 slices=1 watermark=2 cabac=0 pictures=3 width=6
# These go through the whole player, and so need its least width and the list of their frames.
for name in watermark_chroma watermark_modes; do
  ../clips/describe.sh $name.264
  rm $name.264.sums
done
