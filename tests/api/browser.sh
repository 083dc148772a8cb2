#!/usr/bin/env bash
# browser.sh KX BROWSER: the example class browser renames classes of the shop, which goes on selling.
set -euo pipefail
sources=$(dirname "$(realpath "$0")")/../../examples/shop
folder=$(realpath "$(mktemp -d)")
trap 'rm -rf "$folder"' EXIT
cd "$folder"
unset DISPLAY WAYLAND_DISPLAY
"$1" compile -o shop.kxl "$sources"/*
"$1" run shop.kxl shop >before
rm shop.db

"$2" shop.kxl w_sheet w_page  # an ancestor, whose grid its descendants inherit
"$2" shop.kxl n_refusal n_no
"$2" shop.kxl m_shop m_main
"$2" shop.kxl | grep -A3 -x '  w_page' | diff - <(printf '  w_page\n    w_articles\n    w_order\n    w_sales\n')
"$2" shop.kxl n_books | grep -x '  decimal sell (string customer, long article, long quantity, date due)'
! "$2" shop.kxl n_no w_page 2>refused
grep "'w_page' is in use" refused

"$1" run shop.kxl shop | diff before -
"$1" build -o shop.kxd shop.kxl shop
