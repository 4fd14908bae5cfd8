#!/bin/sh
# Builds the library and plays a file, or a small clip when none is named. Without a display it decodes the
# file and says what it found.
here=$(dirname "$0")
file=${1:-$here/examples/clip.mp4}
file=$(realpath -e -- "$file") || exit 1
cd "$here"
. scripts/prepare.sh
cmake --preset release -G Ninja >/dev/null
cmake --build build --target zelvoplay
if [ -n "${DISPLAY:-}" ]; then
  exec build/zelvoplay "$file"
fi
echo "No display: decoding the pictures of $file"
exec build/zelvoplay --pictures /dev/null "$file"
