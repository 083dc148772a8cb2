#!/bin/sh
# How signals end `kx run FILE.kxs`: ended.sh KX. SIGHUP does so at once. SIGTERM lets the application end in order, but
# waits only so long for scripts. Neither leaves anything of the compiled bundle.
TMPDIR=$(mktemp -d) && export TMPDIR && cd "$TMPDIR" && mkfifo told || exit
trap 'rm -rf "$TMPDIR"' EXIT
cat > a.kxs <<'END'
-- a.sra --
global type a from application
end type
event open
   post endless()
   post never()
   open(w_main)
   open(w_next)
end event
event close
   messagebox("", "close")
end event
subroutine endless ()
   messagebox("", "endless")
   while true
   end while
end subroutine
subroutine never ()
   messagebox("", "never")
end subroutine
-- w_main.srw --
global type w_main from window
end type
event open
   timer(1000)
end event
event closequery
   messagebox("", "asked")
   while true
   end while
end event
event close
   messagebox("", "window")
   while true
   end while
end event
-- w_next.srw --
global type w_next from window
end type
event close
   messagebox("", "next")
end event
END
run() {  # KX SIGNAL STATUS OUTPUT
  "$1" run a.kxs > told 2> errors &
  { read -r line; kill "-$2" $!; output="$line $(tr '\n' ' ')"; } < told
  wait $!
  status=$?
  [ $status = "$3" ] && [ "$output" = "$4" ] && [ "$(echo *)" = "a.kxs errors told" ] && return
  echo "$2: status $status, $output"; ls; cat errors
  exit 1
}
run "$1" HUP 129 'endless '
run "$1" TERM 1 'endless asked window next close '
grep -q 'a.endless .*halted' errors && grep -q 'a.never .*waiting' errors && grep -q 'w_main.closequery .*halted' errors && grep -q 'w_main.close .*halted' errors || exit 1
# Windows are asked before what was posted, so nothing is lost when one refuses.
cat > a.kxs <<'END'
-- a.sra --
global type a from application
end type
event open
   post one()
   post two()
   post three()
end event
subroutine one ()
   open(w_main)
   messagebox("", "one")
   sleep(1)
end subroutine
subroutine two ()
   messagebox("", "two")
end subroutine
subroutine three ()
   close(w_main)
end subroutine
-- w_main.srw --
global type w_main from window
   long asked
end type
event closequery
   asked++
   messagebox("", "asked")
   if asked = 1 then return 1
end event
END
run "$1" TERM 0 'one asked two asked '
[ ! -s errors ] || { cat errors; exit 1; }
# An application ends although shared objects post to it all the time.
cat > a.kxs <<'END'
-- a.sra --
global type a from application
end type
event open
   n_home home
   n_worker w
   long i
   home = create n_home
   for i = 1 to 8
      sharedobjectregister("n_worker", string(i))
      sharedobjectget(string(i), w)
      w.post work(home)
   end for
   sleep(1)
end event
-- n_home.sru --
global type n_home from nonvisualobject
end type
subroutine progress ()
end subroutine
-- n_worker.sru --
global type n_worker from nonvisualobject
end type
subroutine work (n_home home)
   long i
   for i = 1 to 100
      home.post progress()
   end for
   post work(home)
end subroutine
END
"$1" run a.kxs 2> errors && grep -q 'n_home.progress .*waiting' errors
