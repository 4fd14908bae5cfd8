#!/usr/bin/env bash
# Makes the H.264 streams of the decode tests. Needs ffmpeg. NAME.txt holds a line "in MS" for each access unit, in the
# order of the stream, and then a line "out CHECKSUM" for each picture (Y, V, U), in the order of display.
set -eu
cd "$(dirname "$0")"
dir=$(mktemp -d)
trap 'rm -rf "$dir"' EXIT

# stream NAME SIZE SECONDS X264_OPTIONS
stream() {
  ffmpeg -v error -f lavfi -i "testsrc2=size=$2:rate=25:duration=$3" -pix_fmt yuv420p -c:v libx264 -threads 1 \
    -x264-params "aud=1:scenecut=0:$4" "$dir/$1.mkv"
  ffmpeg -v error -y -i "$dir/$1.mkv" -c copy -bsf:v h264_mp4toannexb "$1.264"
  {
    ffprobe -v error -show_entries packet=pts_time -of csv=p=0 "$dir/$1.mkv" | awk -F, '{ printf "in %d\n", $1 * 1000 + 0.5 }'
    ffmpeg -v error -skip_loop_filter noref -i "$dir/$1.mkv" -vf shuffleplanes=0:2:1,format=yuv420p -f framecrc - |
      awk -F', *' '!/^#/ { print "out " $6 }'
  } > "$1.txt"
}

stream reordered 176x144 2 "keyint=20:bframes=3:b-adapt=0:crf=32"
stream cropped 180x120 1 "keyint=10:bframes=0:crf=32"
stream other_sets 176x140 0.2 "ref=1:bframes=0:crf=32:sps-id=1"
