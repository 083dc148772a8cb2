#!/usr/bin/env bash
# desktop.sh drag.sh KX: a file in a component is dragged into a text field of GTK, which gets its text, and into a second
# application, which takes it away.
set -uo pipefail
folder=$(mktemp -d) || exit
printf 'Tea and cake' >"$folder/order.txt"
script=$(dirname "$0")/drag.kxs
"$1" run "$script" "$folder/order.txt" & giver=$!
"$1" run "$script" & taker=$!
/usr/bin/python3 - >"$folder/typed" <<'END' & field=$!
import gi
gi.require_version("Gtk", "3.0")
from gi.repository import Gtk
window, entry = Gtk.Window(title="Field"), Gtk.Entry()
entry.connect("changed", lambda entry: print(entry.get_text(), flush=True))
window.add(entry)
window.show_all()
Gtk.main()
END
trap 'kill $giver $taker $field 2>/dev/null; wait; rm -rf "$folder"' EXIT

end=$((SECONDS + 120))
until_so() {  # COMMAND [-- ACTION]: until the first succeeds, after each try of the second
  until eval "$1" >/dev/null 2>&1; do
    if ((SECONDS > end)); then echo "In vain: $1" >&2; exit 1; fi
    eval "${2:-sleep 0.05}"
  done
}
place() {  # TITLE X Y
  until_so "xdotool search --onlyvisible --name '^$1$'"
  xdotool search --onlyvisible --name "^$1$" windowmove "$2" "$3"
}
drag_to() {  # X Y: slowly, since each program on the way is asked
  local step
  xdotool mousemove 60 140 mousedown 1
  for step in 1 2 3 4 5; do xdotool mousemove $((60 + ($1 - 60) * step / 5)) $((140 + ($2 - 140) * step / 5)) sleep 0.1; done
  xdotool sleep 0.3 mouseup 1 sleep 0.5
}

place Giver 20 100
place Taker 420 100
place Field 820 100
until_so "grep -q 'Tea and cake' '$folder/typed'" "drag_to 860 135"
xdotool search --onlyvisible --name '^Giver$' >/dev/null || { echo "A text field took the whole component" >&2; exit 1; }
until_so "xdotool search --onlyvisible --name '^Taken: Tea and cake$'" "drag_to 500 230"
until_so "xdotool search --onlyvisible --name '^Given$'"
