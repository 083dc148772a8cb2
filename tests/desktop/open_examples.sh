#!/usr/bin/env bash
# desktop.sh open_examples.sh KX: the gallery and the shop open their frames, and end well when they are closed.
set -euo pipefail
examples=$(dirname "$(realpath "$0")")/../../examples
folder=$(mktemp -d) application=
trap 'kill $application 2>/dev/null || true; rm -rf "$folder"' EXIT
cd "$folder"
cp "$examples"/gallery/*.gif .
for name in gallery shop; do
  "$1" compile -o $name.kxl "$examples"/$name/*.sr?
  "$1" run $name.kxl $name &
  application=$!
  until [[ $(xdotool getactivewindow getwindowname 2>/dev/null) = "${name^}"* ]]; do
    kill -0 $application
    sleep 0.02
  done
  wmctrl -c :ACTIVE:
  wait $application
done
