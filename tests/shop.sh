#!/usr/bin/env bash
# shop.sh KX: without a display the shop does its batch work and writes its report; the next day builds on the first.
set -euo pipefail
sources=$(dirname "$(realpath "$0")")/../examples/shop
folder=$(realpath "$(mktemp -d)")
trap 'rm -rf "$folder"' EXIT
cd "$folder"
unset DISPLAY WAYLAND_DISPLAY
"$1" compile -o shop.kxl "$sources"/*
"$1" run shop.kxl shop >first_day
diff - first_day <<END
Anna Berg pays 12.75 for 3 x Hinge, brass
Lund & Sons must wait for Door, oak. Only 11 are in stock.
Lund & Sons pays 25.80 for 2 x Handle
Sold since the shop opened: 1,396.55
The report is in $folder/sales.pdf
END
[ "$(head -c 4 sales.pdf)" = %PDF ]
"$1" run shop.kxl shop | grep 1,435.10
