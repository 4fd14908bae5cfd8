#!/bin/sh
# Makes the shortest recordings that are decoded on several threads. The other files here were written by hand:
#   huge_picture.ps           key frames of one macroblock that claim 8192x4352 and 16 reference frames
#   huge_pictures_in_turn.ps  twenty of them, of two sizes in turn
#   unknown_container.bin     a media header that names container 9, and one byte
#   samples_behind_end.mp4    tables that claim 16,777,216 samples of one size; one is there
#   adif_rate_15.aac          an ADIF header with a sample rate that doesn't exist
set -e
cd "$(dirname "$0")"
ffmpeg -v error -y -f lavfi -i testsrc2=s=96x64:r=60 -f lavfi -i sine=r=32000 -t 0.06 -c:v libx264 -crf 40 -c:a aac \
  -fflags +bitexact threads_h264.mp4
ffmpeg -v error -y -f lavfi -i color=s=1920x1080:r=25 -frames:v 1 -c:v libx265 -preset ultrafast \
  -x265-params log-level=error:info=0 -fflags +bitexact threads_h265.mp4
