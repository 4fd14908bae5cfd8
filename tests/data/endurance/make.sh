#!/bin/sh
# Makes the smallest pictures whose frame rate the player doubles, and beside them a list of the frames: size and type.
set -e
cd "$(dirname "$0")"
ffmpeg -v error -y -f lavfi -i "testsrc2=s=368x256:r=25" -frames:v 24 -fflags +bitexact -flags:v +bitexact \
  -c:v libx264 -threads 1 -crf 48 -bf 0 -x264-params keyint=8:scenecut=0 wide.264
ffprobe -v error -show_entries frame=pkt_size,pict_type -of csv=p=0 wide.264 | grep , | cut -d, -f1,2 | tr , ' ' \
  > wide.264.txt
