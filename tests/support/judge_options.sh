#!/bin/sh
# judge_options.sh FILE [speed]: prints the options, to stand in front of -i, with which ffmpeg gives the pictures that
# our decoder of that codec must give. With "speed": those with which it does the same work as fast as it can, on as
# many threads as the caller adds.
set -eu
codec=$(ffprobe -v error -select_streams v:0 -show_entries stream=codec_name -of default=nw=1:nk=1 "$1" | head -n 1)
exact="-threads 1"
case $codec in
  h264) same="-skip_loop_filter noref" ;; # we don't deblock pictures that nothing refers to
  hevc) same= ;;
  mpeg2video | mjpeg) same="-idct 14" ;; # our packed transform; JPEG's differs from it by 1 in a few samples
  mpeg4) same="-idct 14" exact="$exact -cpuflags 0" ;; # its vector code rounds some predictions otherwise
  *)
    echo "ffmpeg is no judge of $1" >&2
    exit 1
    ;;
esac
if [ "${2:-}" = speed ]; then echo "$same"; else echo "$exact $same"; fi
