#!/usr/bin/env bash
# memory.sh KX: where memory is limited, whatever uses it up is an error that scripts catch, and a server's other clients
# go on.
set -euo pipefail
kx=$1 server=
folder=$(mktemp -d)
trap '[ -z "$server" ] || kill "$server" 2>/dev/null; rm -rf "$folder"' EXIT
cd "$folder"
cat >hungry.kxs <<'END_OF_SOURCE'
-- hungry.sra --
global type hungry from application
end type

event open
  n_larder own
  long i, caught
  if commandline <> "" then
    visit(commandline)
    return
  end if
  own = create n_larder
  for i = 1 to 30
    try
      own.fill(mod(i, 5))
    catch (runtimeerror e)
      if e.number = 108 then caught += 1
    end try
  end for
  messagebox("", caught)
end event

// One client's hunger is its own affair.
subroutine visit (string pipe)
  connection c[2]
  n_larder near, far
  long i
  for i = 1 to 2
    c[i] = create connection
    c[i].driver = "NamedPipes"
    c[i].options = "PipeFolder='" + getcurrentdirectory() + "'"
    c[i].application = pipe
    c[i].connecttoserver()
  end for
  c[1].createinstance(near)
  c[2].createinstance(far)
  try
    near.fill(1)
  catch (runtimeerror refused)
    messagebox("", string(near.visit()) + string(far.visit()))
  end try
end subroutine
END_OF_SOURCE
cat >larder.kxs <<'END_OF_SOURCE'
-- larder.sra --
global type larder from application
end type

-- n_larder.sru --
global type n_larder from nonvisualobject
  string kept[]
  long visits
end type

function long visit ()
  visits += 1
  return visits
end function

// One way leaves all memory full.
function long fill (long way)
  string texts[], text = "abcdefgh"
  blob blobs[]
  any values[], one[]
  n_larder objects[]
  long i
  for i = 1 to 100000000
    if way = 0 then kept[upperbound(kept) + 1] = text + string(i)
    if way = 1 then texts[i] = text + string(i)
    if way = 2 then text += text
    if way = 3 then objects[i] = create n_larder
    if way = 4 then one[1] = i
    if way = 4 then values[i] = one
  end for
  return i
end function
END_OF_SOURCE
"$kx" compile -o larder.kxl larder.kxs
"$kx" compile -o hungry.kxl:larder.kxl hungry.kxs
"$kx" build -o hungry hungry.kxl:larder.kxl hungry
within() { (ulimit -v "$1" -c 0 && exec "${@:2}"); }  # KILOBYTES COMMAND ...
start() {  # KILOBYTES COMMAND ...
  : >said  # now: the server begins later, and what the one before has said isn't meant
  (ulimit -v "$1" -c 0 && exec "${@:2}") >said 2>&1 & server=$!
  until grep -q listening said; do kill -0 $server; sleep 0.1; done
}
stop() {
  kill $server
  wait $server
  server=
}
for size in 150000 190000; do
  [ "$(within $size "$kx" run hungry.kxl:larder.kxl hungry)" = 30 ]
  [ "$(within $size ./hungry)" = 30 ]
done
start 900000 "$kx" serve pipe:larder larder.kxl larder "PipeFolder=$folder"
[ "$("$kx" run hungry.kxl:larder.kxl hungry larder)" = 11 ]
stop
# While there is room, a host doesn't wait for others to make some.
SECONDS=0
start 900000 "$kx" host 127.0.0.1:0 "$folder"
[ $SECONDS -le 8 ]
stop

# A large application has room, too: 270,000 variables that all sessions of a server could have.
{
  printf '%s\n' '-- large.sra --' 'global type large from application' 'end type' 'event open' 'n_base part' \
    'long i, sum' 'for i = 1 to 1200' 'part = create using "n_" + string(mod(i, 600))' 'sum += part.count()' 'end for' \
    'messagebox("", sum)' 'end event' '-- n_base.sru --' 'global type n_base from nonvisualobject' 'end type' \
    'function long count ()' 'return 0' 'end function'
  for ((i = 0; i < 600; ++i)); do
    printf '%s\n' "-- n_$i.sru --" "global type n_$i from n_base" 'end type' 'shared variables'
    printf 'long v%d\n' {1..450}
    printf '%s\n' 'end variables' 'function long count ()'
    printf 'v%d++\n' {1..450}
    printf '%s\n' 'return v1 + v450' 'end function'
  done
} >large.kxs
"$kx" compile -o large.kxl large.kxs
start 300000 "$kx" serve pipe:large large.kxl large "PipeFolder=$folder"
grep -qx 3600 said  # each object counts to 1 in the first round, and to 2 in the second
stop
