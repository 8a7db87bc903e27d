#!/usr/bin/env bash
# The program's answers to arguments that start nothing.
set -u
program=$1
failures=0

expect() {  # status, text that the answer holds, arguments
  local status=$1 text=$2 answer; shift 2
  answer=$("$program" "$@" 2>&1 </dev/null); local got=$?
  if [ $got != "$status" ] || [[ $answer != *"$text"* ]]; then
    printf 'quillvox %s: status %s instead of %s, answer: %s\n' "$*" $got "$status" "$answer"
    failures=$((failures + 1))
  fi
}

expect 0 "Disable the system tray icon" --help
expect 2 "Unsupported command in this build." --json
expect 2 "Unsupported command in this build." -df
expect 2 "--help" --no-such-option
expect 0 "" --transcribe-worker
expect 0 "" --transcribe-worker --cpu-only
expect 2 "Unsupported command in this build." --transcribe-worker --gpu-only
expect 2 "Unsupported command in this build." --transcribe-worker --cpu-only --json
expect 2 "--help" --debug --transcribe-worker
expect 0 "" --no-such-option local.quillvox.desktop://auth/complete  # a link starts something only alone
switches=$("$program" --help | grep -c '^  *--')
[ "$switches" = 6 ] || { echo "help lists $switches switches instead of 6"; failures=$((failures + 1)); }
exit $((failures > 0))
