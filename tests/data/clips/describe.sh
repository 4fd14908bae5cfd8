#!/bin/sh
# describe.sh STREAM: writes what ffmpeg finds in a bare stream beside it.
#   STREAM.txt    a line a frame: its size, its type, its place in the order of display
#   STREAM.sums   the Adler-32 (from 0) of each picture (Y, V, U), in the order of display
set -eu
case $1 in
  *.mjpeg) # ffmpeg tells only about where its images lie
    ffprobe -v error -show_entries packet=size -of csv=p=0 "$1" | awk '{ print $1, "I", NR - 1 }'
    ;;
  *) # A frame reaches to the next one: ffmpeg's own size is that of its first field.
    {
      ffprobe -v error -show_entries frame=pkt_pos,pict_type -of csv=p=0 "$1" | grep , |
        awk -F, '{ print $1, $2, NR - 1 }'
      wc -c < "$1"
    } | sort -n | awk 'NR > 1 { print $1 - at, frame } { at = $1; frame = $2 " " $3 }'
    ;;
esac > "$1.txt"
# shellcheck disable=SC2046
ffmpeg -v error -nostdin $("$(dirname "$0")/../../support/judge_options.sh" "$1") -i "$1" -fps_mode passthrough \
  -vf mergeplanes=0x000201:yuv420p -f framecrc - | sed -n 's/^0,.*, *0x//p' > "$1.sums"
