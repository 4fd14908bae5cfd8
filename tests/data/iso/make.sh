#!/bin/sh
# Makes small MP4 and QuickTime files, and beside each a list of its packets as ffmpeg sees them: stream, dts, pts,
# duration, size, checksum, flags. Of video packets only the picture is listed. What belongs in front of each key
# frame stands in the line "head".
set -e
cd "$(dirname "$0")"

packets() {
  ffmpeg -v error -i "$1" -c copy -bsf:v "$2" -f framecrc -
}
encode() {
  name=$1
  head=$2
  picture=$3
  rate=$4
  shift 4
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=176x144:r=25" -f lavfi -i "sine=sample_rate=$rate" \
    -fflags +bitexact -flags:v +bitexact -flags:a +bitexact "$@" "$name"
  {
    packets "$name" "$head" | grep '^0,' | sed -n '1s/.*, *\([0-9]*, 0x[0-9a-f]*\).*/head \1/p'
    packets "$name" "$picture" | grep '^[0-9]\|^#tb'
  } > "$name.txt"
}
h264() {
  name=$1
  shift
  encode "$name" h264_mp4toannexb,filter_units=pass_types=7-8 h264_mp4toannexb,filter_units=pass_types=1-5 "$@" \
    -c:v libx264 -crf 40
}

h264 h264.mp4 16000 -t 1 -x264-params keyint=10:scenecut=0 -c:a aac -b:a 24k
h264 start.mp4 48000 -t 1 -x264-params keyint=10:scenecut=0:bframes=0 -c:a aac -b:a 24k -ac 2 -movflags +faststart
h264 intra.mp4 8000 -frames:v 3 -map 0:v -g 1
h264 alaw.mov 8000 -t 1 -x264-params keyint=10:scenecut=0:bframes=0 -c:a pcm_alaw
h264 ulaw.mov 16000 -t 1 -x264-params keyint=10:scenecut=0:bframes=0 -c:a pcm_mulaw -ac 2
h264 fragments.mp4 16000 -t 1 -x264-params keyint=10:scenecut=0:bframes=0 -c:a aac -b:a 24k \
  -movflags +frag_keyframe+empty_moov
# The description of this stream holds the encoder's settings, and is longer than most.
encode h265.mp4 hevc_mp4toannexb,filter_units=pass_types=32-34 hevc_mp4toannexb,filter_units=pass_types=0-31 8000 \
  -frames:v 12 -map 0:v -c:v libx265 -crf 40 -x265-params keyint=6:scenecut=0:log-level=none -tag:v hvc1
encode mpeg4.mp4 null null 8000 -frames:v 12 -map 0:v -c:v mpeg4 -q:v 20 -g 6
# Its head is in the file's description only.
ffmpeg -v error -i mpeg4.mp4 -c copy -f framecrc - | sed -n 's/#extradata 0: */head /p' > head
sed 1d mpeg4.mp4.txt >> head && mv head mpeg4.mp4.txt
