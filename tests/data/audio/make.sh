#!/bin/sh
# Makes short recordings of sound, and beside each the samples that ffmpeg decodes from it.
set -e
cd "$(dirname "$0")"

# Tones with sudden bursts, so that every kind of window is used; the channels differ.
source="aevalsrc=0.3*sin(2*PI*t*(300+900*t))+0.5*random(0)*lt(mod(t*9\,1)\,0.06)|0.3*sin(2*PI*t*700)+0.4*random(1)*lt(mod(t*7\,1)\,0.05)"
encode() {
  name=$1
  rate=$2
  channels=$3
  shift 3
  ffmpeg -v error -y -f lavfi -i "$source:sample_rate=$rate:d=0.2" -ac "$channels" -fflags +bitexact "$@" "$name"
  ffmpeg -v error -y -i "$name" -f s16le "$name.pcm"
}

encode mono8.aac 8000 1 -c:a aac -b:a 12k -aac_pns 0
encode mono16.aac 16000 1 -c:a aac -b:a 24k -aac_pns 0
encode stereo44.aac 44100 2 -c:a aac -b:a 96k -aac_pns 0
encode stereo48.aac 48000 2 -c:a aac -b:a 64k -aac_pns 0 -aac_tns 1
encode stereo96.aac 96000 2 -c:a aac -b:a 128k -aac_pns 0
encode stereo32.aac 32000 2 -c:a aac -b:a 24k -aac_pns 0
encode mono.mp2 16000 1 -c:a mp2 -b:a 32k
encode mono_dense.mp2 48000 1 -c:a mp2 -b:a 256k -t 0.1
encode stereo.mp2 48000 2 -c:a mp2 -b:a 128k
encode mono.mp3 22050 1 -c:a libmp3lame -b:a 32k -write_xing 0 -id3v2_version 0
encode stereo.mp3 44100 2 -c:a libmp3lame -b:a 96k -write_xing 0 -id3v2_version 0

# Most of its bands are sent as nothing but their loudness.
source="anoisesrc=a=0.3:seed=1"
encode noise.aac 32000 1 -c:a aac -b:a 24k

# Every code of both G.711 laws.
for law in alaw mulaw; do
  awk 'BEGIN { for (i = 0; i < 256; ++i) printf "%02x", i }' | xxd -r -p | ffmpeg -v error -y -f $law -ar 8000 -ac 1 -i - -f s16le "$law.pcm"
done

# G.726 from libspandsp: code words and the samples that it decodes from them.
if [ -e /usr/include/spandsp ]; then
  cc -o g726 g726.c -lspandsp -lm && ./g726
  rm -f g726
fi
