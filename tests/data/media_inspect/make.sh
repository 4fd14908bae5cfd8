#!/bin/sh
# Makes files of the formats that no other test has, and lists what ffprobe says of all that are inspected: a line for
# each of their streams.
set -e
cd "$(dirname "$0")"

make() {
  name=$1
  shift
  ffmpeg -v error -y -f lavfi -i "testsrc2=s=176x144:r=25" -f lavfi -i "sine=sample_rate=44100" \
    -fflags +bitexact -flags:v +bitexact -flags:a +bitexact "$@" "$name"
}
make wmv1.wmv -t 0.2 -c:v wmv1 -q:v 20 -c:a libmp3lame -b:a 32k
make tagged.mp3 -t 2.6 -map 1:a -c:a libmp3lame -b:a 32k -id3v2_version 3 -metadata title=Tone
make picture.jpg -map 0:v -frames:v 1 -q:v 20 -pix_fmt yuvj420p

# Session descriptions of the same pictures as in another file, and of MPEG-4.
describe() {
  name=$1
  shift
  ffmpeg -v error -y "$@" -map 0:v -c copy -f rtp rtp://127.0.0.1:5004 -map 1:a -c:a pcm_alaw -ar 8000 -t 0.1 \
    -f rtp rtp://127.0.0.1:5006 -sdp_file "$name"
}
describe h264.sdp -i ../iso/h264.mp4 -f lavfi -i sine
describe mpeg4.sdp -i ../iso/mpeg4.mp4 -f lavfi -i sine

cd ..
for file in demux/*.ts iso/*.mp4 iso/*.mov avi/*.avi media_inspect/wmv1.wmv media_inspect/tagged.mp3 \
  media_inspect/picture.jpg; do
  ffprobe -v error -of compact -show_entries \
    stream=codec_name,codec_type,width,height,avg_frame_rate,nb_frames,duration,sample_rate,channels "$file" |
    sed -n "s,^stream|codec,$file|codec,p"
done | sort -u > media_inspect/streams.txt
