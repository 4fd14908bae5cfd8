#!/bin/sh
# Makes the streams of tests/mpeg2/ and, for those that we decode, the MD5 of each frame by ffmpeg (Y, Cb, Cr, in the
# order of display).
set -eu
cd "$(dirname "$0")"

judge() {
  ffmpeg -v error -nostdin -threads 1 -idct 14 -i "$1.m2v" -fps_mode passthrough -f framemd5 - |
    sed -n 's/^0,.*, *//p' > "$1.md5"
}
moving() {
  echo "testsrc2=s=320x240:r=25,scroll=h=0.011:v=0.017,scale=$1"
}
# encode NAME SOURCE FRAMES OPTIONS...
encode() {
  name=$1 source=$2 frames=$3
  shift 3
  ffmpeg -v error -nostdin -y -f lavfi -i "$source" -frames:v "$frames" -threads 1 -fflags +bitexact \
    -c:v mpeg2video -f mpeg2video "$@" "$name.m2v"
}

encode cropped "$(moving 118x70)" 13 -bf 2 -g 6 -q:v 4
encode tools "$(moving 96x64)" 7 -bf 1 -intra_vlc 1 -non_linear_quant 1 -qmax 28 -dc 11 -ps 100 -lumi_mask 0.3 -b:v 150k
encode interlaced "$(moving 128x80),tinterlace=interleave_top" 7 -bf 2 -q:v 6 -flags +ildct+ilme -alternate_scan 1
encode still color=s=96x64:c=teal 4 -q:v 8
ffmpeg -v error -nostdin -f lavfi -i "$(moving 128x96),tinterlace=interleave_top,setsar=1" -frames:v 8 -r 25 \
  -pix_fmt yuv420p -f yuv4mpegpipe - | mpeg2enc -v 0 -f 3 -I 1 -R 0 --dualprime-mpeg2 -a 2 -q 10 -b 2000 -g 4 -G 4 -K tmpgenc \
  -o dual_prime.m2v
for seed in 0 1 2 3; do ./random_stream.py "random$seed.m2v" "$seed" mixed; done
./random_stream.py fields.m2v 4 field 96 64
./random_stream.py wide.m2v 7 mixed 720 16
for name in cropped tools interlaced still dual_prime random0 random1 random2 random3 fields wide; do judge "$name"; done

encode chroma422 "$(moving 96x64)" 3 -q:v 31 -pix_fmt yuv422p
encode mpeg1 "$(moving 96x64)" 3 -q:v 31 -c:v mpeg1video
