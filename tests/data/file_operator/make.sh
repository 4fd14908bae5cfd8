#!/bin/sh
# Lists the key frames of files that other tests use, as ffprobe sees them: number from 0, position of the first
# packet, size, and milliseconds since the first key frame.
set -e
cd "$(dirname "$0")"

for file in demux/h264.ts demux/mpeg2.ts demux/mpeg4.ts iso/h264.mp4 iso/start.mp4 iso/mpeg4.mp4 avi/h264.avi avi/xvid.avi; do
  ffprobe -v error -select_streams v -show_entries packet=pts_time,dts_time,pos,size,flags -of csv=p=0 "../$file" |
    awk -F, 'NF < 5 { next }
      { time = ($1 == "N/A" ? $2 : $1) * 1000; ++count }
      $5 ~ /K/ {
        if (count == 1) first = time
        printf "%d %d %d %d\n", count - 1, $4, $3, time - first + 0.5
      }' > "$(basename "$file").keys"
done
