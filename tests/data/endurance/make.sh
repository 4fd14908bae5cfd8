#!/bin/sh
# Makes the smallest pictures whose frame rate the player doubles, and beside them a list of the frames: size and type.
set -e
cd "$(dirname "$0")"
ffmpeg -v error -y -f lavfi -i "testsrc2=s=368x256:r=25" -frames:v 24 -fflags +bitexact -flags:v +bitexact \
  -c:v libx264 -threads 1 -crf 48 -bf 0 -x264-params keyint=8:scenecut=0 wide.264
ffprobe -v error -show_entries frame=pkt_size,pict_type -of csv=p=0 wide.264 | grep , | cut -d, -f1,2 | tr , ' ' \
  > wide.264.txt

# The smallest H.265 pictures that the player decodes on several threads.
ffmpeg -v error -y -f lavfi -i "testsrc2=s=96x54:r=25,scale=1920:1080" -frames:v 8 -fflags +bitexact -c:v libx265 \
  -preset veryfast -crf 48 -x265-params keyint=4:scenecut=0:bframes=2:b-adapt=0:repeat-headers=1:info=0:log-level=0 large.265
../clips/describe.sh large.265
