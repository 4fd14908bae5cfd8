#!/bin/sh
# Builds the library and runs its tests. An argument names a preset of CMakePresets.json: release, asan, tsan.
cd "$(dirname "$0")"
. scripts/prepare.sh
preset=${1:-release}
build=build
[ "$preset" = release ] || build=build-$preset
# Every new compiler finds new things to warn of: only CI, which knows its own, takes warnings for errors.
cmake --preset "$preset" -G Ninja ${CI:+-DZELVO_WERROR=ON}
cmake --build "$build"
# Tests that draw need a screen; they bring their own.
ctest --test-dir "$build" --output-on-failure -j "$(nproc)"
