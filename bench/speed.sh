#!/bin/sh
# speed.sh FOLDER: the speed of the whole player with each codec, beside ffmpeg on one thread. Makes its clips in that
# folder, unless they are there. Needs the release build, ffmpeg, x264 and Python, and a quiet machine.
set -eu
top=$(cd "$(dirname "$0")/.." && pwd)
mkdir -p "$1"
cd "$1"

view() { [ -f "$1" ] || "$top/bench/camera_view.sh" "$@"; }
measure() {
  echo "$1"
  shift
  "$top/build/bench_player" "$@" speed
}

view h264.ts -c:v libx264 -preset veryfast -b:v 4M -bf 0 -g 50
view hevc_p.ts -c:v libx265 -preset veryfast -b:v 3M -x265-params bframes=0:log-level=0
view hevc_b.ts -c:v libx265 -preset veryfast -b:v 3M -x265-params log-level=0
view mpeg4.ts -c:v mpeg4 -b:v 6M -g 50
view mpeg2.ts -c:v mpeg2video -b:v 12M -bf 2 -g 25
view jpeg.mjpeg -pix_fmt yuvj420p -c:v mjpeg -q:v 6 -f mjpeg
if [ ! -f jpeg.ps ]; then
  ffprobe -v error -show_entries packet=size -of csv=p=0 jpeg.mjpeg | sed 's/$/ I/' > jpeg.mjpeg.txt
  "$top/build/record" 4 1920 1080 jpeg.mjpeg jpeg.ps
fi
if [ ! -f private.rec ]; then
  # Pictures of this size need to be many, or the measure is of starting up.
  view small.y4m -s 704x576
  ffmpeg -v error -y -stream_loop 7 -i small.y4m long.y4m
  "$top/tests/data/h264_private/x264/private_from_x264.py" long.y4m private.rec 26 2
  rm small.y4m long.y4m
fi
[ -f svac_arith.ps ] || "$top/tests/data/svac/writer/camera_clips.py" "$top/build" .

measure "H.264, 1080p, 4 Mbit/s" h264.ts
measure "H.265, 1080p, 3 Mbit/s" hevc_p.ts
measure "H.265, 1080p, 3 Mbit/s, B pictures" hevc_b.ts
measure "MPEG-4, 1080p, 6 Mbit/s" mpeg4.ts
measure "MPEG-2, 1080p, 12 Mbit/s, B pictures" mpeg2.ts
measure "Motion JPEG, 1080p" jpeg.ps --twin jpeg.mjpeg
measure "private H.264, 704x576, B pictures" private.rec --twin private.264
# ffmpeg doesn't know SVAC: the yardstick is H.264 above.
measure "SVAC, 1080p, 4 Mbit/s, variable-length codes" svac_vlc.ps --twin /dev/null 2> /dev/null
measure "SVAC, 1080p, 4 Mbit/s, arithmetic coding" svac_arith.ps --twin /dev/null 2> /dev/null
