#!/bin/sh
# Makes small AVI files, and beside each a list of its packets as ffmpeg sees them: stream, dts, pts, duration, size,
# checksum, flags.
set -e
cd "$(dirname "$0")"

encode() {
  name=$1
  rate=$2
  shift 2
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=176x144:r=25" -f lavfi -i "sine=sample_rate=$rate" \
    -fflags +bitexact -flags:v +bitexact -flags:a +bitexact "$@" "$name"
  ffmpeg -v error -i "$name" -c copy -copyts -f framecrc - | grep '^[0-9]\|^#tb' > "$name.txt"
}

encode h264.avi 16000 -t 1 -c:v libx264 -crf 40 -bf 0 -g 10 -c:a aac -b:a 24k
encode xvid.avi 48000 -t 1 -c:v mpeg4 -vtag XVID -q:v 20 -g 6 -r 30000/1001 -c:a aac -b:a 24k -ac 2
encode alaw.avi 8000 -t 1 -c:v libx264 -crf 40 -bf 0 -g 10 -c:a pcm_alaw
# Where pictures are missing, the index lists empty chunks.
encode gaps.avi 8000 -t 1 -map 0:v -vf "select='not(between(n,5,9))'" -vsync vfr -c:v libx264 -crf 40 -bf 0
encode mjpeg.avi 44100 -t 0.2 -c:v mjpeg -q:v 20 -c:a libmp3lame -b:a 32k
