#!/bin/sh
# A signal that ends `kx run FILE.kxs` leaves nothing of the compiled bundle: ended.sh KX
TMPDIR=$(mktemp -d) && export TMPDIR && cd "$TMPDIR" && mkfifo told || exit
trap 'rm -rf "$TMPDIR"' EXIT
printf '%s\n' '-- a.sra --' 'global type a from application' 'end type' 'event open' 'messagebox("", 1)' 'sleep(60)' \
  'end event' > a.kxs
"$1" run a.kxs > told &
read -r line < told
kill $! && wait $!
[ $? = 143 ] && [ "$(echo *)" = "a.kxs told" ] || { ls; exit 1; }
