#!/usr/bin/env bash
# heard_recordings.sh HEARD-RECORDINGS COUNT: gives it that many spoken clips, 50 at most: people at
# their own microphones, readers, synthetic voices, and the prompts of a telephone exchange.
set -euo pipefail
count=$2
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
mkdir "$folder/clips"

tests=/usr/share/pocketsphinx/test/data
inputs=()
for file in "$tests"/*.raw "$tests"/tidigits/*.raw; do inputs+=("-f s16le -ar 16000 -ac 1 -i $file"); done
for file in "$tests"/{cards,librivox}/*.wav; do inputs+=("-i $file"); done
for voice in kal16 awb rms slt; do
  for text in "yes" "call me back tomorrow" "the meeting has been moved to three in the afternoon"; do
    file=$folder/${#inputs[@]}.wav
    flite -voice "$voice" -t "$text" -o "$file"
    inputs+=("-i $file")
  done
done
prompts=(/usr/share/asterisk/sounds/en_US_f_Allison/{vm-,conf-,digits/}*.g722)
while [ ${#inputs[@]} -lt 50 ]; do inputs+=("-f g722 -i ${prompts[${#inputs[@]} * ${#prompts[@]} / 50]}"); done

read_all=() write_all=()
for ((clip = 0; clip < count; clip++)); do
  read -ra input <<<"${inputs[clip * 50 / count]}"
  read_all+=("${input[@]}")
  write_all+=(-map "$clip" -t 8 -ar 16000 -ac 1 -f f32le "$folder/clips/$(printf %02d "$clip")")
done
ffmpeg -nostdin -v error "${read_all[@]}" "${write_all[@]}"
"$1" "$folder/clips"
