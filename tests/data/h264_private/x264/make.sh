#!/bin/sh
# Makes the recordings of this folder, and the one of tests/player/Clips.cpp.
set -eu
cd "$(dirname "$0")"

hashes() {
  ffmpeg -v error -nostdin "$@" -fps_mode passthrough -f framemd5 - | sed -n 's/^0,.*, *//p'
}

# recording NAME SOURCE FRAMES QP B_PICTURES [OPTIONS...]
recording() {
  name=$1
  ffmpeg -v error -nostdin -y -f lavfi -i "$2" -frames:v "$3" -pix_fmt yuv420p "$name.y4m"
  shift 3
  ./private_from_x264.py "$name.y4m" "$name.rec" "$@"
  [ "$2" = 0 ] || hashes -i "$name.264" > "$name.b_deblock.md5"
  rm "$name.y4m"
}

recording fine testsrc2=s=96x64:r=25,noise=alls=30:allf=t 3 10 1
recording cropped testsrc2=s=128x90:r=25,scroll=h=0.11:v=-0.07 13 30 2 --me umh --merange 64 --keyint 7
recording groups testsrc2=s=176x144:r=25 30 38 2 --keyint 10
../../clips/describe.sh groups.264
mv groups.264.sums ../../clips/groups.rec.sums
mv groups.rec ../../clips/
rm ./*.264 groups.*md5 groups.264.txt
