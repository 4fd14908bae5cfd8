#!/bin/sh
# Makes picture.rgb: how ffmpeg shows picture 30 of ../player/plain.mp4, as the average colours of its 22 x 18 squares
# of 16 pixels.
set -e
cd "$(dirname "$0")"
ffmpeg -v error -y -i ../player/plain.mp4 -frames:v 1 -f rawvideo -vf "select=eq(n\,30),\
scale=flags=bilinear+accurate_rnd+full_chroma_int:in_color_matrix=bt601:in_range=tv,format=gbrp,\
scale=22:18:flags=area+accurate_rnd,format=rgb24" picture.rgb
