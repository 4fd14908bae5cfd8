#!/bin/sh
# Makes the key frames of tests/vdecode/. NAME.md5 is the hash of what an adapter must give (Y, V, U), by ffmpeg.
set -eu
cd "$(dirname "$0")"

# encode NAME SIZE FILTER OPTIONS...
encode() {
  name=$1 scene="mandelbrot=s=$2:start_scale=0.5,format=yuv420p,$3"
  shift 3
  ffmpeg -v error -nostdin -y -f lavfi -i "$scene" -frames:v 1 -threads 1 -fflags +bitexact "$@" "$name"
}
# judge NAME [FILTER]
judge() {
  # shellcheck disable=SC2046
  ffmpeg -v error -nostdin $(../../support/judge_options.sh "$1") -flags unaligned -i "$1" \
    -vf "${2:-null},swapuv" -f framemd5 - | sed -n 's/^0,.*, //p' > "$1.md5"
}

encode narrow.m2v 120x70 null -q:v 12
judge narrow.m2v
encode odd.m2v 120x70 scale=119:71 -q:v 12
judge odd.m2v crop=118:70:0:0
encode unaligned.m2v 112x70 null -q:v 12
judge unaligned.m2v

# Flat blocks come out alike from every inverse transform.
encode odd.mjpeg 96x64 "scale=97:65,format=yuvj420p,geq=i=n:lum='16*floor(X/8)+7*floor(Y/8)':cb='20*floor(X/8)':cr='25*floor(Y/8)'"
judge odd.mjpeg crop=96:64:0:0

encode interlaced.m4v 96x64 null -q:v 12 -flags +ildct -f m4v
judge interlaced.m4v
encode stacked.m4v 96x64 il=l=d:c=d -q:v 12 -f m4v
judge stacked.m4v il=l=i:c=i

x265="-c:v libx265 -crf 34 -x265-params info=0:log-level=0:keyint=9"
# shellcheck disable=SC2086
{
  encode eight_bits.265 200x136 null $x265
  encode ten_bits.265 200x136 format=yuv420p10 $x265
  encode cropped.265 200x136 format=yuv420p10 $x265 -bsf:v hevc_metadata=crop_left=2:crop_right=6:crop_top=4:crop_bottom=4
}
rounded="min(trunc((val+2)/4),255)*4"
for name in ten_bits cropped; do judge $name.265 "lutyuv=y='$rounded':u='$rounded':v='$rounded',format=yuv420p"; done

encode low.264 176x132 null -crf 34
encode tall.264 176x144 null -crf 34 -bsf:v h264_metadata=crop_right=6:crop_top=4:crop_bottom=8
encode uneven.264 100x66 null -crf 34
for name in low tall uneven; do judge $name.264; done
encode many_references.264 96x64 null -crf 40 -refs 16 -bsf:v filter_units=remove_types=6
./two_fields.py small_fields.264 6 4
judge small_fields.264
./two_fields.py large_fields.264 44 30
judge large_fields.264
ffmpeg -v error -nostdin -i large_fields.264 -vf field=top,extractplanes=y -f framemd5 - |
  sed -n 's/^0,.*, //p' > large_fields.264.top.md5
