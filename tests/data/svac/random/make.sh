#!/bin/sh
# Writes the streams of this folder. The seeds are few and small, and together reach all that the writer counts; after
# a change to its choices, pick others.
set -e
cd "$(dirname "$0")"
rm -f seed_*
python3 -B ../writer/random_stream.py --covered . \
  3 7 20 23 48 51 101 108 116 118 134 137 207 213 230 241 250 289 290 312 314 318 365 369 386 395
