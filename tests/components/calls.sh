#!/usr/bin/env bash
# calls.sh KX SERVER: the script prints what calls.txt has, with the naming service of omniORB and that server.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd) folder=$(mktemp -d) loopback="-ORBendPoint giop:tcp:127.0.0.1:"
trap 'kill $(jobs -p) 2>/dev/null; wait; rm -rf "$folder"' EXIT
# With one thread for each connection, the server finishes a call without an answer before it reads the next one.
"$2" $loopback -ORBmaxServerThreadPerConnection 1 >"$folder/server" &
omniNames -start -ignoreport -datadir "$folder" $loopback >"$folder/names" 2>&1 &
reference() {
  until grep -qs '^IOR:.*$' <(grep -os 'IOR:[0-9a-f]*' "$folder/$1"); do sleep 0.1; done
  grep -o 'IOR:[0-9a-f]*' "$folder/$1" | head -n 1
}
diff "$here/calls.txt" <("$1" run "$here/calls.kxs" "$(reference server)" "$(reference names)")
