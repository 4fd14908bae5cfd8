#!/bin/sh
# Needs Python 3 and ffmpeg. The seeds are picked for what their few pictures happen to hold.
set -e
cd "$(dirname "$0")"
write() { python3 -B ../writer/random_stream.py "$@"; }

write standard_fields 2 96x352 4 standard fields
rm standard_fields.264
write frames_72 16 96x72 16 jm20 jm90
# Fields of 360 rows end in half a macroblock, like those of 720; those of 376 are cropped, like those of 1080.
write fields_360 2 96x360 6 jm20 jm90 fields
write bottom_first_376 14 96x376 6 jm20 jm90 fields
write single_fields_376 15 96x376 6 jm20 jm90 fields
