#!/bin/sh
# Makes clip.mp4, the recording that play.sh shows. Needs ffmpeg.
cd "$(dirname "$0")"
ffmpeg -v error -y -f lavfi -i 'testsrc2=size=640x360:rate=25:duration=8' \
  -f lavfi -i 'sine=frequency=440:beep_factor=2:sample_rate=16000:duration=8,volume=0.3' \
  -c:v libx264 -preset veryslow -crf 30 -bf 2 -pix_fmt yuv420p -c:a aac -b:a 24k -movflags +faststart clip.mp4
