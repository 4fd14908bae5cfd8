#!/bin/sh
# Makes the recordings that the player tests play, and what ffmpeg finds in them: PICTURES.txt holds a checksum for
# each picture (Y, V, U) in the order of display, sound.txt the bytes of each file's sound and what sound_cut.sh says
# of it. NAME.264.txt lists the frames of a stream: size, type and place in the order of display.
set -e
cd "$(dirname "$0")"
exact="-fflags +bitexact -flags:v +bitexact -flags:a +bitexact"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

pictures() {
  ffmpeg -v error -skip_loop_filter noref -i "$1" -fps_mode passthrough -vf shuffleplanes=0:2:1,format=yuv420p \
    -f framecrc - | sed -n 's/^0,.*, *0x//p' > "$2.txt"
}
# video NAME SIZE FRAMES OPTIONS: what all the containers below carry; $source may be its pictures
video() {
  name=$1
  size=$2
  frames=$3
  shift 3
  ffmpeg -v error -y -f lavfi -i "${source:-testsrc2=s=$size:r=25}" -frames:v "$frames" $exact -c:v libx264 -threads 1 \
    -pix_fmt yuv420p "$@" "$work/$name.mp4"
  ffmpeg -v error -y -i "$work/$name.mp4" -c copy -bsf:v h264_mp4toannexb "$name.264"
  ffprobe -v error -show_entries frame=pkt_pos,pkt_size,pict_type -of csv=p=0 "$name.264" | grep , |
    awk -F, '{ print $0 "," NR - 1 }' | sort -t, -n -k1,1 | cut -d, -f2- | tr , ' ' > "$name.264.txt"
  pictures "$name.264" "$name"
}
# file NAME VIDEO OPTIONS: two seconds and a bit, so that the last sound frame isn't full
file() {
  name=$1
  video=$2
  shift 2
  ffmpeg -v error -y -i "$work/$video.mp4" -f lavfi -i "sine=sample_rate=16000:duration=1.99" -map 0 -map 1 -c:v copy \
    $exact "$@" "$name"
  echo "$name $(ffmpeg -v error -flags2 +skip_manual -i "$name" -f s16le - | wc -c)" \
    "$(./sound_cut.sh "$name")" >> sound.txt
}
# tone SUFFIX OPTIONS: a bare stream of sound, and the list of its frames
tone() {
  name=tone.$1
  shift
  ffmpeg -v error -y -f lavfi -i "sine=sample_rate=16000:duration=1.9" $exact "$@" "$name"
  ffprobe -v error -show_entries packet=size -of csv=p=0 "$name" | sed -n 's/^\([0-9][0-9]*\).*/\1 S/p' > "$name.txt"
}

rm -f sound.txt
video plain 352x288 50 -crf 42 -bf 0 -x264-params keyint=12:scenecut=0
video reordered 352x288 50 -crf 42 -bf 3 -x264-params keyint=12:scenecut=0:b-adapt=0
video large 1920x1080 5 -crf 45 -bf 2 -x264-params keyint=12:scenecut=0:b-adapt=0
source="color=s=1920x1080:r=25[all];color=white:s=64x64:r=25[square];[all][square]overlay=8*n:4*n" \
  video walk 1920x1080 200 -crf 45 -bf 4 -x264-params open-gop=1:keyint=25:scenecut=0:b-adapt=0
video open 352x288 50 -crf 42 -bf 3 -x264-params open-gop=1:keyint=12:scenecut=0:b-adapt=0
video deep 352x288 50 -crf 45 -bf 11 -x264-params keyint=25:scenecut=0:b-adapt=0
for video in plain reordered; do
  file $video.mp4 $video -c:a aac -b:a 24k -movflags +faststart
  file $video.ts $video -c:a aac -b:a 24k -pes_payload_size 0
done
file open.mp4 open -c:a aac -b:a 24k
file open.ts open -c:a aac -b:a 24k -pes_payload_size 0
file deep.mp4 deep -c:a aac -b:a 24k
rm deep.264 deep.264.txt
file alaw.mov plain -c:a pcm_alaw -movflags +faststart
file large.mp4 large -t 0.2 -c:a aac -b:a 24k -movflags +faststart
file walk.mp4 walk -c:a aac -b:a 8k -ar 8000
file mp2.ts plain -c:a mp2 -b:a 32k
file plain.avi plain -r 25 -bsf:v h264_mp4toannexb -c:a aac -b:a 24k
# Layouts that ffmpeg writes only when told to. Sound that lies far from its pictures, or all in front of them; silence
# in frames of one size; fragments behind a first part.
video small 176x144 50 -crf 45 -bf 0 -x264-params keyint=12:scenecut=0
rm small.264 small.264.txt
chunks="-chunk_duration 1000000 -chunk_size 1000000"
file small_chunks.mp4 small -c:a aac -b:a 12k $chunks -movflags +faststart
file small_chunks.mov small -c:a pcm_alaw -ar 8000 $chunks -movflags +faststart
file small_early.mp4 small -c:a aac -b:a 12k -audio_preload 3000000 -movflags +faststart
file small_quiet.mp4 small -af volume=0 -c:a aac $chunks -movflags +faststart
file small_parts.mp4 small -c:a aac -b:a 12k -movflags +frag_keyframe
# The encoder's settings change in the middle.
video cavlc 176x144 12 -crf 45 -bf 0 -coder 0
video cabac 176x144 12 -crf 45 -bf 0
cat cavlc.264 cabac.264 | ffmpeg -v error -y -r 25 -i - $exact -c copy -tag:v avc3 -movflags +faststart changing.mp4
rm cavlc.* cabac.*
pictures changing.mp4 changing
tone aac -c:a aac -b:a 12k
tone mp2 -c:a mp2 -b:a 16k
tone mp3 -c:a libmp3lame -b:a 16k -write_xing 0 -id3v2_version 0
pictures ../demux/h264.264 h264
./smart.py
pictures smart.264 smart
./smart_hevc.py
pictures smart_hevc.265 smart_hevc

# A bar that moves between the fields of a picture, and one that doesn't in a sequence that may have fields.
scene="color=s=704x480:r=50:c=gray[back];color=s=64x200:r=50:c=white[bar];[back][bar]overlay=x=100+n*12:y=100"
mpeg2="-frames:v 3 -threads 1 $exact -c:v mpeg2video -q:v 8"
ffmpeg -v error -y -f lavfi -i "$scene,tinterlace=interleave_top" $mpeg2 -flags:v +ildct+ilme+bitexact combed.ts
ffmpeg -v error -y -f lavfi -i "$scene" $mpeg2 -r 25 film.ts
perl -0777 -pi -e 's/\0\0\x01\xB5\x14\K(.)/chr(ord($1) & 0xF7)/gse' film.ts
pictures film.ts film
