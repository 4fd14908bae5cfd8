#!/bin/sh
# matrix_clips.sh FOLDER: makes the clips that `matrix` plays, muxed as ffmpeg does by itself, and what ffmpeg finds in
# them. A folder that is complete is left alone.
#   clips.txt          a line a clip: video, sound, container, codec, width, height, sound codec, sample rate, channels
#   VIDEO, SOUND       the bare streams, from which the containers are written that ffmpeg doesn't know; NAME.txt
#                      lists their frames
#   VIDEO.sums         a checksum for each picture (Y, V, U), in the order of display
#   NAME.pcm           all the sound in a file
#   NAME.cut           how much of it is not played
set -e
tests=$(cd "$(dirname "$0")/.." && pwd)
mkdir -p "$1"
cd "$1"
[ ! -f clips.txt ] || exit 0
seconds=4
rm -f clips.part

run() { ffmpeg -v error -nostdin -y "$@"; }

# sound NAME: sets what is known of it. Noise that the AAC decoder makes up would differ between decoders.
sound() {
  case $1 in
    mute) codec=0 rate=0 channels=0 ;;
    aac) codec=8193 rate=48000 channels=2 raw=adts options="-c:a aac -aac_pns 0" ;;
    aac16) codec=8193 rate=16000 channels=1 raw=adts options="-c:a aac -aac_pns 0 -b:a 32k" ;;
    mp2) codec=8192 rate=16000 channels=1 raw=mp2 options="-c:a mp2 -b:a 64k" ;;
    mp3) codec=8192 rate=44100 channels=2 raw= options="-c:a libmp3lame" ;;
    alaw) codec=28945 rate=8000 channels=1 raw=alaw options="-af asetnsamples=320 -c:a pcm_alaw" ;;
    mulaw) codec=28944 rate=8000 channels=1 raw=mulaw options="-af asetnsamples=320 -c:a pcm_mulaw" ;;
  esac
  source="aevalsrc=0.4*sin(2*PI*(200+150*t)*t)|0.3*sin(2*PI*(900-80*t)*t):s=$rate:d=$seconds"
  options="$options -ac $channels"
}

# Nothing is cut from the sound: the player knows neither edit lists nor the encoder's delay.
describe() {
  case $1 in
    *.mp4 | *.mov) whole="-ignore_editlist 1" ;;
    *) whole= ;;
  esac
  run $whole -flags2 +skip_manual -i "$1" -vn -f s16le "$1.pcm"
  "$tests/data/player/sound_cut.sh" "$1" > "$1.cut"
}

for name in aac aac16 mp2 alaw mulaw; do
  sound $name
  run -f lavfi -i "$source" $options -f $raw $name
  case $raw in
    *law)
      run -f $raw -ar $rate -i $name -f s16le $name.pcm
      yes "320 S" | head -n $((seconds * 25)) > $name.txt
      ;;
    *)
      run -flags2 +skip_manual -i $name -f s16le $name.pcm
      ffprobe -v error -show_entries packet=size -of csv=p=0 $name | sed -n 's/^\([0-9][0-9]*\).*/\1 S/p' > $name.txt
      ;;
  esac
done

# view SIZE: with a camera's noise, or the bit rate would not be used
view() { echo "testsrc2=s=$1:r=25:d=$seconds,noise=alls=6:allf=t"; }

# clips VIDEO CODEC SOUND.CONTAINER...: the name of the video begins with its size. ffmpeg copies it from $master.
clips() {
  video=$1
  about="$2 $(echo "${1%%-*}" | tr x ' ')"
  shift 2
  for clip; do
    sound "${clip%%.*}"
    echo "$video ${clip%%.*} ${clip#*.} $about $codec $rate $channels" >> clips.part
    case $clip in
      *.ps | *.own | mute.*) continue ;;
      *.avi) options="$options -r 25 -bsf:v $in_band -vtag $handler" ;;
      *.ts) options="$options -bsf:v $in_band" ;;
      *.fast.*) options="$options -movflags +faststart" ;;
    esac
    run -i "$master" -f lavfi -i "$source" -c:v copy $options "$video-$clip"
    describe "$video-$clip"
  done
}

# encode VIDEO OPTIONS...
encode() {
  video=$1
  shift
  echo "making $video"
  case $video in
    *.264) master=$video.mp4 bare=h264 in_band=h264_mp4toannexb handler=avc1 ;;
    *.265) master=$video.mp4 bare=hevc in_band=hevc_mp4toannexb ;;
    *.m4v) master=$video.mp4 bare=m4v in_band=dump_extra handler=FMP4 ;;
    *.m2v) master=$video.ts bare=mpeg2video in_band=null ;;
    *.mjpeg) master=$video.avi bare=mjpeg in_band=null ;;
  esac
  run -f lavfi -i "$(view "${video%%-*}")" -g 30 "$@" "$master"
  run -i "$master" -c copy -bsf:v $in_band -f $bare "$video"
  "$tests/data/clips/describe.sh" "$video"
}

# Sound doesn't know of the video's codec: H.264 meets every sound in every container, the others each container.
for b in 0 3; do
  for kind in 352x288:512k 704x576:1536k 1920x1080:4M 1920x1088:4M; do
    encode "${kind%:*}-b$b.264" -c:v libx264 -b:v "${kind#*:}" -bf $b
    clips "$video" 256 aac.mp4 aac.fast.mp4 aac16.fast.mp4 alaw.fast.mov mulaw.fast.mov aac.ts aac16.ts mp2.ts mp3.ts \
      aac.ps aac16.ps mp2.ps alaw.ps mulaw.ps mp2.own alaw.own mulaw.own
    [ $b != 0 ] || clips "$video" 256 aac.avi aac16.avi
  done
done

for kind in 704x576-b0:1M 1920x1080-b3:3M; do
  name=${kind%:*}
  b=${name#*-b}
  encode "$name.265" -c:v libx265 -preset veryfast -b:v "${kind#*:}" -x265-params "bframes=$b:log-level=0"
  clips "$video" 5 aac.mp4 aac16.fast.mp4 aac.ts alaw.ps
done

for kind in 704x576-b0:3M 1920x1080-b2:10M; do
  name=${kind%:*}
  b=${name#*-b}
  encode "$name.m2v" -c:v mpeg2video -b:v "${kind#*:}" -bf "$b"
  clips "$video" 2 mp2.ts mp2.ps alaw.own
  encode "$name.m4v" -c:v mpeg4 -b:v "${kind#*:}" -bf "$b"
  clips "$video" 3 aac.mp4 aac16.fast.mp4 aac.avi mp3.ts mulaw.ps mp2.own
done

for size in 704x576 1920x1080; do
  encode "$size-b0.mjpeg" -c:v mjpeg -pix_fmt yuvj420p -q:v 8
  rm "$video.sums" # no other decoder has exactly our transform
  clips "$video" 4 aac16.ps mulaw.own mute.ts
done

# private SIZE B_PICTURES SOUND.CONTAINER...: its judge decodes the standard stream that it is made from.
private() {
  name=$1-b$2-private
  echo "making $name.rec"
  run -f lavfi -i "$(view "$1")" "$name.y4m"
  "$tests/data/h264_private/x264/private_from_x264.py" "$name.y4m" "$name.rec" 28 "$2"
  rm "$name.y4m"
  "$tests/data/clips/describe.sh" "$name.264"
  mv "$name.264.sums" "$name.rec.sums"
  shift 2
  clips "$name.rec" 1 "$@"
}
private 352x288 0 mp2.own alaw.ps mute.ts
private 704x576 2 alaw.own mute.ps mute.ts

for kind in 352x288-vlc 704x576-arithmetic; do
  echo "making $kind.svac"
  python3 -B "$tests/data/svac/writer/judged_clip.py" "$kind.svac" 4 $((seconds * 25 / 4))
  clips "$kind.svac" 6 alaw.ps aac16.ps mute.ts
done
mv clips.part clips.txt
