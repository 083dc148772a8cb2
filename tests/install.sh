#!/usr/bin/env bash
# install.sh BUILD_FOLDER: a program that an installed kx has built starts where it was built, and with the runtime
# beside it; without a library it names that.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"
cat >hello.sra <<'END'
global type hello from application
end type
event open
   string name = "n_late"
   nonvisualobject late
   late = create using name
   messagebox("", "started " + late.classname())
   sqlca.dbms = "sqlite"
   sqlca.database = ":memory:"
   connect;
   messagebox("", sqlca.sqlcode)
   getfocus()
   messagebox("", "windows")
end event
END
printf 'global type n_late from nonvisualobject\nend type\n' >n_late.sru
(umask 077; cmake --install "$1" --prefix "$folder/tools" >/dev/null)
[ -z "$(find tools -type d ! -perm -5)" ]  # others can run it, too
tools/bin/kx compile -o hello.kxl *.sr*
mkdir shipped
tools/bin/kx build -o shipped/hello hello.kxl hello *.sr*  # only the script names n_late
[ "$(shipped/hello | xargs)" = "started n_late 0 windows" ]
rm -r tools
cmake --install "$1" --component runtime --prefix "$folder/shipped" >/dev/null
[ "$(shipped/hello | xargs)" = "started n_late 0 windows" ]
mkdir older  # has a runtime without the function that programs call
cc -shared -o older/libkxvm100.so -x c /dev/null
{ LD_LIBRARY_PATH=older shipped/hello 2>&1 || true; } | grep 'newer version'
rm shipped/lib/kx/libkxtoolkit.so
{ shipped/hello 2>&1 || true; } | grep 'libkxwindows.so (libkxtoolkit.so'
rm shipped/lib/kx/libkxwindows.so
{ shipped/hello 2>&1 || true; } | grep libkxwindows.so
