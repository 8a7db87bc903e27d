#!/usr/bin/env bash
# voice_activity.sh VAD-TABLE: measures the voice detectors on the spoken prompts that Debian ships
# for telephone exchanges, down to single letters and digits.
set -euo pipefail
clips=$(mktemp -d)
trap 'rm -rf "$clips"' EXIT
sounds=/usr/share/asterisk/sounds/en_US_f_Allison
# "name: what is said"; texts in brackets are tones, those in parentheses silence.
zcat /usr/share/doc/asterisk-core-sounds-en/core-sounds-en.txt.gz |
  sed -n 's/^\([^;: ]*\): [^[(].*/\1/p' | while read -r name; do
  [ ! -f "$sounds/$name.g722" ] || printf '%s\n' "$name"
done | xargs -P 4 -I NAME sh -c '
  # Cut tight: nothing quieter than -45 dB stays at the ends.
  cut="silenceremove=start_periods=1:start_threshold=-45dB"
  ffmpeg -nostdin -v error -f g722 -i "$0/NAME.g722" -af "$cut,areverse,$cut,areverse" \
    -ar 16000 -ac 1 -f f32le "$1/$(echo NAME | tr / _)"' "$sounds" "$clips"
"$1" "$clips"
