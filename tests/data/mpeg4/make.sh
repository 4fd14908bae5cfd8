#!/bin/sh
# Makes the streams here and, as NAME.md5, the hash of each picture (Y, Cb, Cr) that ffmpeg finds, in the order of display.
set -eu
cd "$(dirname "$0")"

judge() {
  # shellcheck disable=SC2046
  ffmpeg -v error -nostdin $(../../support/judge_options.sh "$1.m4v") -i "$1.m4v" -fps_mode passthrough -f framemd5 - |
    sed -n 's/^0,.*, //p' > "$1.md5"
}

# encode NAME FILTER OPTIONS...: a scene that moves across all four borders.
encode() {
  name=$1
  scene="testsrc2=s=200x160:r=25,noise=alls=20:allf=u,rotate=0.25*sin(t*2),crop=96:64:50+45*sin(t*3):48+40*cos(t*4)$2"
  shift 2
  ffmpeg -v error -nostdin -y -f lavfi -i "$scene" -frames:v 13 -threads 1 -c:v mpeg4 -g 6 -sc_threshold 1000000000 \
    "$@" -f m4v "$name.m4v"
  judge "$name"
}

fields=,tinterlace=interleave_top
matrix=$(seq -s, 12 75)
encode four_vectors "" -q:v 8 -bf 2 -flags +mv4+aic -ps 60
encode quarter_samples "" -q:v 8 -bf 2 -flags +mv4+qpel
encode top_field_first $fields -q:v 10 -bf 2 -flags +ildct+ilme+mv4+bitexact -top 1 -ps 60
encode bottom_field_first $fields -q:v 10 -bf 2 -flags +ildct+ilme+qpel -top 0 -alternate_scan 1
encode changing_quantiser "" -b:v 60k -lumi_mask 0.3 -p_mask 0.4 -scplx_mask 0.4 -bf 2
encode own_matrices "" -q:v 6 -mpeg_quant 1 -intra_matrix "$matrix" -inter_matrix "$matrix"
encode long_codes ,scale=48:32 -q:v 1 -qmin 1 -flags +aic
encode cut_macroblocks ,scale=90:54 -q:v 8
# Still but for a corner, so that packets of B-VOPs end in skipped macroblocks.
encode skipped ,drawbox=x=32:w=64:h=64:t=fill -q:v 8 -bf 2 -threads 4
# Key frames one second after the reference before them: only the group's time code tells the two times apart.
encode whole_seconds ,scale=48:32,fps=2 -q:v 12 -bf 1 -g 100 -force_key_frames 0,0.5,2.5,4.5
# With a global header it doesn't pack B-VOPs.
encode other_encoder "" -c:v libxvid -q:v 9 -bf 2 -mpeg_quant 1 -flags +mv4+aic+qpel+global_header -bsf:v dump_extra

for seed in 0 3 5 6 9 14; do
  ./random_syntax.py random_$seed.m4v $seed 128 96
  judge random_$seed
done

printf 'camera 7' | ./random_syntax.py watermark.m4v 0 160 96 /dev/stdin
judge watermark
ffprobe -v error -show_entries frame=pkt_size,pict_type -of csv=p=0 watermark.m4v | tr , ' ' > watermark.m4v.txt

# The clips of the player's tests as other programs store them.
for clip in plain open; do
  for container in avi mp4; do
    ffmpeg -v error -nostdin -y -f lavfi -i testsrc2=s=176x144:r=25 -frames:v 30 -threads 1 -fflags +bitexact \
      -c:v mpeg4 -q:v 24 -g 12 -bf "$([ $clip = open ] && echo 2 || echo 0)" \
      $([ $clip.$container = open.avi ] && echo -vtag DX50) $clip.$container
  done
done

# Packed B-VOPs.
ffmpeg -v error -nostdin -y -f lavfi -i testsrc2=s=176x144:r=25 -frames:v 32 -c:v libxvid -q:v 28 -g 12 -bf 2 \
  -f m4v packed.m4v
../clips/describe.sh packed.m4v
rm packed.m4v.txt
ffmpeg -v error -nostdin -y -fflags +genpts -r 25 -i packed.m4v -c copy -fflags +bitexact parted.avi
# A still scene whose times all lie at the beginning of their seconds. The encoder spoils a later picture.
ffmpeg -v error -nostdin -y -f lavfi -i color=s=96x64:r=1:c=teal -frames:v 20 -c:v libxvid -q:v 10 -g 10 -bf 1 \
  whole.mp4
ffmpeg -v error -nostdin -y -i whole.mp4 -c copy -frames:v 9 -fflags +bitexact still.mp4
rm whole.mp4
