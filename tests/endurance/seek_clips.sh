#!/bin/sh
# seek_clips.sh FOLDER: makes recordings of real size for the program seeks. Needs ffmpeg with x264.
set -e
mkdir -p "$1"
cd "$1"

# clip NAME SIZE RATE FRAMES X264_OPTIONS
clip() {
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=$2:r=$3" -f lavfi -i sine=sample_rate=16000 -frames:v "$4" -shortest \
    -c:v libx264 -preset veryfast -crf 30 -pix_fmt yuv420p -x264-params "scenecut=0:$5" -c:a aac -b:a 32k "$1.mp4"
  copy="ffmpeg -v error -y -i $1.mp4 -c copy"
  $copy -output_ts_offset 1234.567 "$1.ts"
  case $5 in *bframes=0*) $copy -r "$3" -bsf:v h264_mp4toannexb "$1.avi" ;; esac
  $copy -bsf:v h264_mp4toannexb "$1.264"
  ffprobe -v error -show_entries frame=pkt_pos,pkt_size,pict_type -of csv=p=0 "$1.264" | grep , |
    awk -F, '{ print $1, $2, $3, NR - 1 }' | sort -n | cut -d' ' -f2- > "$1.264.txt"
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
