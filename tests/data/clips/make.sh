#!/bin/sh
# Makes the bare streams of tests/player/Clips.cpp that come from Debian's encoders. No two pictures of one are alike.
set -eu
cd "$(dirname "$0")"

# clip NAME FRAMES OPTIONS...
clip() {
  name=$1
  frames=$2
  shift 2
  ffmpeg -v error -nostdin -y -f lavfi -i testsrc2=s=176x144:r=25 -frames:v "$frames" -threads 1 -fflags +bitexact \
    "$@" "$name"
  ./describe.sh "$name"
}

clip open.264 30 -c:v libx264 -crf 36 -x264-params keyint=12:scenecut=0:bframes=2:b-adapt=0:open-gop=1
clip open.265 30 -c:v libx265 -crf 36 -x265-params keyint=12:min-keyint=12:scenecut=0:b-adapt=0:bframes=3:repeat-headers=1:info=0:log-level=0
clip plain.265 30 -c:v libx265 -crf 36 -x265-params keyint=12:scenecut=0:bframes=0:open-gop=0:repeat-headers=1:info=0:log-level=0
clip slips.265 30 -c:v libx265 -crf 36 -x265-params keyint=12:min-keyint=12:scenecut=0:b-adapt=0:bframes=3:ref=5:open-gop=0:repeat-headers=1:info=0:log-level=0
./slips.py < slips.265 > slipped && mv slipped slips.265
./describe.sh slips.265
clip open.m2v 30 -c:v mpeg2video -q:v 24 -g 12 -bf 2
clip plain.m2v 30 -c:v mpeg2video -q:v 24 -g 12
# No encoder here writes field pictures.
../mpeg2/random_stream.py fields.m2v 2 mixed 176 144 seekable
./describe.sh fields.m2v
clip open.m4v 30 -c:v mpeg4 -q:v 24 -g 12 -bf 2 -f m4v
clip plain.m4v 30 -c:v mpeg4 -q:v 24 -g 12 -f m4v
# Flat blocks come out alike from every inverse transform; no other decoder has exactly ours.
clip flat.mjpeg 12 -c:v mjpeg -f mjpeg \
  -vf "format=yuvj420p,geq=i=n:lum='mod(37*floor(X/8)+11*floor(Y/8)+N*9,256)':cb='20*floor(X/8)+N':cr='25*floor(Y/8)'"

# Of random syntax, whose headers don't say how far pictures are reordered.
noise() {
  python3 -B ../avc/writer/random_stream.py "$2" "$1" width=6 height=4 poc_type=0 cabac=0 slices=1 refs=3 unannounced=1 \
    "$3" "$4" "$5" "$6"
  ./describe.sh "$1"
}
noise fields.264 1 pictures=12 fields=1 b=1 marking=0
noise resets.264 1 pictures=18 fields=0 b=0 marking=1 # the order counts begin anew without a key frame
