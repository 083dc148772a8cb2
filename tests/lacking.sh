#!/usr/bin/env bash
# lacking.sh KX: where a library that a feature needs can't be loaded, the error names it. The loader finds an empty file
# of its name first.
set -euo pipefail
kx=$(realpath "$1")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"
cat >window.kxs <<'END'
-- till.sra --
global type till from application
end type
event open
   open(w_till)
end event
-- w_till.srw --
global type w_till from window
end type
event open
   close(this)
end event
END
cat >client.kxs <<'END'
-- till.sra --
global type till from application
end type
event open
   connection store
   store = create connection
   store.driver = "tamrix"
   store.connecttoserver()
   messagebox("", store.errtext)
end event
END
cat >form.kxs <<'END'
-- till.sra --
global type till from application
end type
event open
   string why
   xmlparsestring("<till/>", why)
   messagebox("", why)
end event
END
cat >native.kxs <<'END'
-- till.sra --
global type till from application
end type
external prototypes
function long check () native "libkxcomponents.so"
end prototypes
event open
   check()
end event
END
wrong=0
lacks() {  # SCRIPT LIBRARY: the file that the loader wants, or the beginning of its name
  mkdir -p "$2"
  local file
  for file in $(ldconfig -p | sed -n "s/^\t\($2[0-9.]*\) .*/\1/p"); do : >"$2/$file"; done
  DISPLAY=:nowhere LD_LIBRARY_PATH=$PWD/$2 "$kx" run "$1.kxs" >said 2>&1 </dev/null || true
  grep -q "$2" said || { echo "without $2: $(cat said)"; wrong=1; }
}
lacks window libgtk-3.so.
lacks window libSM.so.
lacks window libwayland-client.so.
lacks window libpangocairo-1.0.so.
lacks client libomniORB4.so.
lacks form libxml2.so.
lacks native libomniORB4.so.
# A library of the application lacks one that it needs, whose name contains its own.
cat >orders.kxs <<'END'
-- till.sra --
global type till from application
end type
external prototypes
function long check () library "a.dll"
end prototypes
event open
   check()
end event
END
mkdir orders
LC_ALL=C sed 's/libc\.so\.6/liba.so.9/g' "$(ldconfig -p | sed -n 's/.*libm\.so\.6 .*=> //p' | head -1)" >orders/liba.so
LD_LIBRARY_PATH=$PWD/orders "$kx" run orders.kxs >said 2>&1 </dev/null || true
grep -q 'a\.dll (liba\.so\.9: ' said || { echo "without liba.so.9: $(cat said)"; wrong=1; }
exit $wrong
