#!/usr/bin/env bash
# desktop.sh lose_desktop.sh KX: when the desktop dies, the application still ends in order.
set -uo pipefail
log=$(mktemp) || exit
trap 'rm -f "$log"' EXIT
"$1" run "$(dirname "$0")/form.kxs" "$log" &
application=$!
until xdotool search --onlyvisible --name '^Order$' >/dev/null 2>&1; do
  kill -0 $application || exit
  sleep 0.02
done
kill "$KX_TEST_DESKTOP_PID"
wait $application && grep -q ended "$log"
