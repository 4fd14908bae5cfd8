#!/bin/sh
# Makes the elementary streams that the demultiplexer tests wrap, and beside each a list of its frames as
# ffprobe sees them: size in bytes and picture type, in stream order.
set -e
cd "$(dirname "$0")"

source="testsrc2=s=176x144:r=25"
encode() {
  name=$1
  shift
  ffmpeg -v error -y -f lavfi -i "$source" -fflags +bitexact -flags:v +bitexact "$@" "$name"
  ffprobe -v error -show_entries frame=pkt_pos,pkt_size,pict_type -of csv=p=0 "$name" |
    grep , | sort -t, -n -k1,1 | cut -d, -f2,3 | tr , ' ' > "$name.txt"
}

encode h264.264 -frames:v 24 -c:v libx264 -crf 36 -bf 0 -x264-params keyint=8:scenecut=0
encode h264_b.264 -frames:v 24 -c:v libx264 -crf 36 -bf 2 -x264-params keyint=8:scenecut=0:b-adapt=0
encode hevc.265 -frames:v 16 -c:v libx265 -crf 36 -x265-params keyint=8:scenecut=0:bframes=0:info=0:log-level=none
# Here it counts the first zero of a start code to the frame before.
awk 'NR == 1 { $1 -= 1 } NR > 1 { print last } { last = $0; size = $1; type = $2 } END { print size + 1, type }' \
  hevc.265.txt > list && mv list hevc.265.txt
encode mpeg4.m4v -frames:v 16 -c:v mpeg4 -q:v 12 -g 8 -f m4v
encode mpeg2.m2v -frames:v 16 -c:v mpeg2video -q:v 12 -g 8 -bf 0
source="testsrc2=s=704x576:r=30000/1001"
encode interlaced.264 -frames:v 2 -c:v libx264 -crf 45 -x264-params keyint=8:tff=1
ffmpeg -v error -y -f lavfi -i "sine=frequency=440:sample_rate=16000:duration=1" -c:a aac -b:a 24k -f adts tone.aac
ffmpeg -v error -y -f lavfi -i "sine=frequency=440:sample_rate=8000:duration=1" -c:a pcm_alaw -f alaw tone.al

# Transport streams, and beside each a list of its packets as ffmpeg sees them.
wrap() {
  name=$1
  shift
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=176x144:r=25" -f lavfi -i "sine=frequency=440:sample_rate=16000" -t 0.6 \
    -fflags +bitexact -flags:v +bitexact -flags:a +bitexact "$@" -pes_payload_size 0 "$name"
  ffmpeg -v error -i "$name" -c copy -copyts -f framecrc - | grep '^[0-9]\|^#tb' > "$name.txt"
}

wrap h264.ts -c:v libx264 -crf 36 -bf 2 -x264-params keyint=8:scenecut=0:b-adapt=0 -c:a aac -b:a 24k
wrap mpeg2.ts -c:v mpeg2video -q:v 12 -g 8 -bf 2 -c:a mp2 -b:a 32k
wrap mpeg4.ts -c:v mpeg4 -q:v 12 -g 8 -an
ffmpeg -v error -y -r 25 -i hevc.265 -c copy -fflags +bitexact hevc.ts

ffmpeg -v error -y -f lavfi -i "testsrc2=s=176x144:r=25" -frames:v 3 -fflags +bitexact -flags:v +bitexact \
  -pix_fmt yuvj420p -huffman default -q:v 8 -c:v mjpeg -f mjpeg jpeg.mjpeg
./capture.py h264.rtp -r 25 -i h264.264 -c copy -payload_type 96
./capture.py hevc.rtp -r 25 -i hevc.265 -c copy -payload_type 96
./capture.py mpeg4.rtp -r 25 -i mpeg4.m4v -c copy -payload_type 96
./capture.py mpeg2.rtp -r 25 -i mpeg2.m2v -c copy -payload_type 32
./capture.py jpeg.rtp -r 25 -f mjpeg -i jpeg.mjpeg -c copy
./capture.py tone_al.rtp -f alaw -ar 8000 -ac 1 -i tone.al -c copy
ffmpeg -v error -y -i tone.aac -c copy -bsf:a aac_adtstoasc tone.m4a
./capture.py tone_aac.rtp -i tone.m4a -c copy -payload_type 104 -muxdelay 0
rm tone.m4a

./encipher.py h264 10 h264.264 h264.aes10
./encipher.py h264-own 10 h264.264 h264own.aes10
./encipher.py h264 3 h264.264 h264.aes3
./encipher.py hevc 10 hevc.265 hevc.aes10
./encipher.py hevc 3 hevc.265 hevc.aes3
# A watermark of "mark" text behind the head "ZWMI" and its length, for the first picture of h264.264.
./encipher.py watermark 3 h264.264 watermark.aes3
./encipher.py watermark 10 h264.264 watermark.aes10
