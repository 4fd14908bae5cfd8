#!/bin/sh
# Makes recordings whose order of pictures, or whose key frames, aren't what they seem, and the checksums of the
# pictures that ffmpeg finds in them.
set -eu
cd "$(dirname "$0")"

# recording NAME FILTER OPTIONS...
recording() {
  name=$1
  filter=$2
  shift 2
  ffmpeg -v error -nostdin -y -f lavfi -i "testsrc2=s=176x144:r=25,$filter" -frames:v 30 -threads 1 -fflags +bitexact \
    "$@" "$name"
  ../clips/describe.sh "$name"
  rm "$name.txt"
}
x264="-c:v libx264 -crf 36"

# shellcheck disable=SC2086
{
  # Stamped in the order of decoding.
  recording pyramid.avi null $x264 -x264-params keyint=12:scenecut=0:b-adapt=0:open-gop=1
  # A B picture lies in one chunk with its anchor. The encoder leaves the last one unfinished.
  recording packed.avi null -c:v libxvid -q:v 24 -g 12 -bf 2 -vtag XVID -frames:v 31 \
    -bsf:v "noise=drop=gte(n\,28),setts=ts=N"
  # Later pictures refer past the I picture of a flash.
  recording flash.ts "negate=enable='eq(n,10)'" $x264 -bf 0 -refs 4
  # An I picture in the midst of a group.
  recording cut.mp4 "negate=enable='gte(n,10)'" $x264 -bf 0
}

# Two groups of pictures whose fields are frames of their own.
for seed in 2 3; do
  python3 -B ../avc/writer/random_stream.py $seed group.264 width=6 height=4 poc_type=0 cabac=0 slices=1 refs=3 \
    pictures=5 fields=1 b=1 marking=0 >&2
  cat group.264
done > fields.264
../clips/describe.sh fields.264
ffmpeg -v error -nostdin -y -r 50 -i fields.264 -c copy -bsf:v setts=ts=N:duration=1 -fflags +bitexact fields.avi
ffmpeg -v error -nostdin -y -i fields.avi -c copy -bsf:v setts=pts=DTS -fflags +bitexact fields.mp4
mv fields.264.sums fields.sums
rm group.264 fields.264 fields.264.txt

ffmpeg -v error -nostdin -y -f lavfi -i color=s=96x64 -frames:v 3 -fflags +bitexact -c:v libx264 -g 1 \
  -pix_fmt yuv420p10le ten_bits.mp4
