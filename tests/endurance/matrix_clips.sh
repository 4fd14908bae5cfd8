#!/bin/sh
# matrix_clips.sh FOLDER: makes the clips that `matrix` plays, muxed as ffmpeg does by itself, and what ffmpeg finds in
# them. A folder that is complete is left alone.
#   clips.txt          a line a clip: video, sound, container, width, height, sound codec, sample rate, channels
#   VIDEO.txt          a checksum for each picture (Y, V, U), in the order of display
#   VIDEO.264, SOUND   the bare streams, from which the containers are written that ffmpeg doesn't know; NAME.txt
#                      lists their frames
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

# video WIDTH HEIGHT BIT_RATE B_PICTURES: with a camera's noise, or the bit rate would not be used
video() {
  video=$1x$2-b$4
  echo "making $video"
  run -f lavfi -i "testsrc2=s=$1x$2:r=25:d=$seconds,noise=alls=6:allf=t" -c:v libx264 -pix_fmt yuv420p -b:v "$3" \
    -bf "$4" -g 30 "$video.mp4"
  run -i "$video.mp4" -c copy "$video.264"
  "$tests/data/clips/describe.sh" "$video.264"
  mv "$video.264.sums" "$video.txt"

  for clip in aac.mp4 aac.fast.mp4 aac16.fast.mp4 alaw.fast.mov mulaw.fast.mov aac.avi aac16.avi \
    aac.ts aac16.ts mp2.ts mp3.ts aac.ps aac16.ps mp2.ps alaw.ps mulaw.ps mp2.own alaw.own mulaw.own; do
    sound "${clip%%.*}"
    case $clip in
      *.avi) [ "$4" = 0 ] || continue; options="$options -r 25 -bsf:v h264_mp4toannexb" ;;
      *.fast.*) options="$options -movflags +faststart" ;;
    esac
    echo "$video ${clip%%.*} ${clip#*.} $1 $2 $codec $rate $channels" >> clips.part
    case $clip in *.ps | *.own) continue ;; esac
    run -i "$video.mp4" -f lavfi -i "$source" -c:v copy $options "$video-$clip"
    describe "$video-$clip"
  done
}

for b_pictures in 0 3; do
  video 352 288 512k $b_pictures
  video 704 576 1536k $b_pictures
  video 1920 1080 4M $b_pictures
  video 1920 1088 4M $b_pictures
done
mv clips.part clips.txt
