#!/bin/sh
# sound_cut.sh FILE: how many bytes of the file's decoded sound are not played, by ffprobe's list of packets. Prints
# those at the start of the file, those at its end, and the same two for the file pushed as a stream.
#
# Sound begins behind the first picture; in MP4 it begins and ends with the time of the pictures. What of an MP4 stream
# is later than that is still played when its bytes come before the last picture's.
set -e
case $1 in
  *.mp4 | *.mov) iso=1 whole="-ignore_editlist 1" ;;
  *) iso=0 whole= ;;
esac
bytes=$(ffmpeg -v error -nostdin $whole -flags2 +skip_manual -i "$1" -vn -f s16le - | wc -c)
g711=$(ffprobe -v error -show_entries stream=codec_name -of csv=p=0 "$1" | grep -c law || true)
ffprobe -v error $whole -show_entries packet=stream_index,pts_time,duration_time,size,pos -of csv=p=0 "$1" |
  awk -F, -v iso=$iso -v bytes="$bytes" -v g711="$g711" '
    NF < 5 { next }
    $1 == 0 {
      if (!pictures++) first = $5
      last = $5
      span += $3
      if ($2 + 0 > latest) latest = $2 + 0
    }
    $1 == 1 {
      time[++frames] = $2
      size[frames] = $4
      # Of the frames in one packet of a transport stream only the first tells its place.
      place[frames] = $5 == "N/A" ? place[frames - 1] : $5
    }
    END {
      for (i = 1; i <= frames; ++i) {
        decoded = g711 ? 2 * size[i] : bytes / frames
        if (!iso && place[i] < first) before += decoded
        if (iso && place[i] > last && time[i] > span - 0.0005) behind += decoded
        if (iso && time[i] >= latest) later += decoded
      }
      print before + 0, later + 0, before + 0, behind + 0
    }'
