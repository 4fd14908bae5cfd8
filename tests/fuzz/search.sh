#!/bin/sh
# search.sh SECONDS [SEARCH...]: runs each search for that long, $JOBS at a time. Without names, all but `video`, which
# takes any codec:
#   avc hevc h264_private svac mpeg2 mpeg4 jpeg video audio splitters files analysis
# $MORE_SEEDS may name a folder of further streams and recordings. What the searches have learnt stays in
# build-fuzz/search/corpus/ for the next time; logs and findings lie beside it. A target that is given a finding as its
# argument shows the fault again.
[ $# -gt 0 ] || { echo "usage: $0 SECONDS [SEARCH...]" >&2; exit 2; }
more_seeds=${MORE_SEEDS:+$(realpath "$MORE_SEEDS")}
cd "$(dirname "$0")/../.."
more_packages="clang-19 libclang-rt-19-dev llvm-19 time"
. scripts/prepare.sh
codecs="avc hevc h264_private svac mpeg2 mpeg4 jpeg"
seconds=$1
shift
searches=${*:-$codecs audio splitters files analysis}
jobs=${JOBS:-$(nproc)}
work=build-fuzz/search

cmake --preset fuzz -G Ninja
cmake --build build-fuzz -j "$jobs" --target fuzz_seeds fuzz_video fuzz_audio fuzz_splitters fuzz_files fuzz_analysis
rm -rf $work/seeds
build-fuzz/fuzz_seeds $work/seeds ${more_seeds:+"$more_seeds"}
mkdir -p $work/seeds/video $work/findings
for codec in $codecs; do cp $work/seeds/"$codec"/* $work/seeds/video; done
for name in $searches; do
  [ -d $work/seeds/"$name" ] || { echo "There is no search named $name." >&2; exit 2; }
done

search() {
  target=$1
  case " $codecs " in *" $1 "*) target=video && export ZELVO_FUZZ_CODEC="$1" ;; esac
  mkdir -p $work/corpus/"$1"
  # A short quarantine keeps picture-sized blocks from being mapped anew for each input.
  ASAN_OPTIONS=quarantine_size_mb=32:malloc_context_size=8 UBSAN_OPTIONS=print_stacktrace=1 \
    env time -f 'processor: %U %S' build-fuzz/fuzz_"$target" -max_total_time="$seconds" -max_len=32768 -timeout=25 \
    -malloc_limit_mb=256 -entropic_scale_per_exec_time=1 -print_final_stats=1 -artifact_prefix=$work/findings/"$1"- \
    $work/corpus/"$1" $work/seeds/"$1" >/dev/null 2>$work/"$1".log || true
}

report() {
  awk -v name="$1" -v file=$work/"$1".log '
    / cov: / { sub(/.* cov: /, ""); edges = $1 }
    /^stat::number_of_executed_units/ { runs = $2 }
    /^processor: / { minutes = ($2 + $3) / 60 }
    /^Done [0-9]+ runs/ { done = 1 }
    /^reached: / { missed += $2 == 0; $1 = ""; reached = reached "\n   " $0 }
    END {
      verdict = !done ? "FAILED, see " file : missed ? "FELL SHORT" : "nothing found"
      printf "%s: %.1f processor minutes, %d runs, %d edges, %s%s\n", name, minutes, runs, edges, verdict, reached
      exit !done || missed
    }' $work/"$1".log
}

running=0
for name in $searches; do
  search "$name" &
  running=$((running + 1))
  [ $((running % jobs)) != 0 ] || wait
done
wait
result=0
for name in $searches; do report "$name" || result=1; done
exit $result
