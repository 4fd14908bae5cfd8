#!/bin/sh
# seek_clips.sh FOLDER: makes recordings of real size for the program seeks. Needs ffmpeg with x264 and x265,
# x264 itself and Python.
set -e
data=$(cd "$(dirname "$0")/../data" && pwd)
describe=$data/clips/describe.sh
mkdir -p "$1"
cd "$1"

# clip NAME SIZE RATE FRAMES X264_OPTIONS
clip() {
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=$2:r=$3" -f lavfi -i sine=sample_rate=16000 -frames:v "$4" -shortest \
    -c:v libx264 -preset veryfast -crf 30 -pix_fmt yuv420p -x264-params "scenecut=0:$5" -c:a aac -b:a 32k "$1.mp4"
  copy="ffmpeg -v error -y -i $1.mp4 -c copy"
  $copy -output_ts_offset 95440.567 "$1.ts" # the clock turns in its midst
  $copy -r "$3" -bsf:v h264_mp4toannexb "$1.avi"
  $copy -bsf:v h264_mp4toannexb "$1.264"
  "$describe" "$1.264"
}

clip plain 704x576 25 200 keyint=50:bframes=0
clip plain30 704x576 30 200 keyint=30:bframes=0
clip pyramid 704x576 30000/1001 200 keyint=50:bframes=3:b-adapt=0
clip long 704x576 25 600 keyint=250:bframes=3
clip open 704x576 25 200 keyint=24:bframes=3:b-adapt=0:open-gop=1
clip open_b2 704x576 30000/1001 200 keyint=30:bframes=2:b-pyramid=none:b-adapt=0:open-gop=1
clip open_b8 704x576 25 200 keyint=45:bframes=8:b-adapt=0:open-gop=1
clip open_60 704x576 60 200 keyint=30:bframes=1:b-adapt=0:open-gop=1
clip large 1920x1088 25 150 keyint=50:bframes=0
clip large_open 1920x1088 25 120 keyint=24:bframes=3:b-adapt=0:open-gop=1

# Cut at a key frame of an open group.
ffmpeg -v error -y -i open.mp4 -c:v libx264 -preset veryfast -c:a copy \
  -x264-params keyint=24:scenecut=0:b-adapt=0:open-gop=1 open_headers.ts
ffmpeg -v error -y -i open_headers.ts -ss 2.3 -c copy open_cut.ts

# other NAME SUFFIXES FILTER OPTIONS...
other() {
  name=$1
  suffixes=$2
  filter=$3
  shift 3
  for suffix in $suffixes; do
    bare=$(test "$suffix" != m4v || echo "-f m4v") # else that suffix means MP4
    # shellcheck disable=SC2086
    ffmpeg -v error -y -f lavfi -i "testsrc2=s=704x576:r=25,$filter" -frames:v 100 "$@" $bare "$name.$suffix"
    case $suffix in 265 | m2v | m4v | mjpeg) "$describe" "$name.$suffix" ;; esac
  done
}

# I pictures in the midst of a group; later ones refer past that of the flash.
other flash "ts avi mp4" "negate=enable='eq(n,10)'" -c:v libx264 -preset veryfast -bf 0 -refs 4
other cut "ts avi mp4" "negate=enable='gte(n,10)'" -c:v libx264 -preset veryfast -bf 0

x265="-c:v libx265 -preset veryfast -x265-params log-level=0:repeat-headers=1:b-adapt=0"
groups=keyint=24:min-keyint=24:scenecut=0
# shellcheck disable=SC2086
{
  other hevc_open "mp4 265" null $x265:$groups:bframes=7
  other hevc_closed "mp4 265" null $x265:$groups:bframes=3:open-gop=0:radl=2
  other hevc_flash "mp4 265" "negate=enable='eq(n,10)'" $x265:bframes=0:ref=4:open-gop=0:min-keyint=25
}
other mpeg2_open "ts m2v" null -c:v mpeg2video -q:v 8 -g 15 -bf 2
other mpeg2_closed "ts m2v" null -c:v mpeg2video -q:v 8 -g 15 -bf 2 -flags +cgop -sc_threshold 1000000000
other mpeg4_open "ts avi mp4 m4v" null -c:v mpeg4 -q:v 8 -g 15 -bf 2
other mpeg4_closed "ts avi mp4 m4v" null -c:v mpeg4 -q:v 8 -g 15 -bf 2 -flags +cgop -sc_threshold 1000000000

# Flat blocks come out alike from every inverse transform; no other decoder has exactly ours.
other flat mjpeg "scale=88:72,format=yuvj420p,scale=704:576:flags=neighbor" -c:v mjpeg -q:v 4

ffmpeg -v error -y -f lavfi -i testsrc2=s=704x576:r=25 -frames:v 100 private.y4m
for b in 0 2; do
  "$data/h264_private/x264/private_from_x264.py" private.y4m "private_b$b.rec" 30 $b
  "$describe" "private_b$b.264"
done
rm private.y4m

python3 -B "$data/svac/writer/judged_clip.py" 352x288-vlc.svac 12 8
