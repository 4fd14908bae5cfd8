#!/usr/bin/env bash
# search.sh AVC_HASHES FROM TO [NAME=VALUE...]
# Looks for random streams (see writer/random_stream.py) that the decoder and ffmpeg see differently. Those found stay
# in the folder in which this is called.
set -eu
here=$(cd "$(dirname "$0")" && pwd)
program=$1
for seed in $(seq "$2" "$3"); do
  python3 "$here/writer/random_stream.py" "$seed" "$seed.264" "${@:4}"
  if "$program" "$seed.264" | cmp -s - <(
    ffmpeg -v error -threads 1 -i "$seed.264" -fps_mode passthrough -pix_fmt yuv420p -f framehash -hash crc32 - |
      sed -n 's/^[^#].*, *//p'
  ); then
    rm "$seed.264"
  else
    echo "seed $seed differs"
  fi
done
