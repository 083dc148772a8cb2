#!/usr/bin/env bash
# headers.sh FOLDER CC CXX: each header compiles when it comes first, with nothing but the headers beside it, as C++ and,
# if it is meant for that, as C; and all go together.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cp "$1"/*.h "$folder"
strict=(-fsyntax-only -Wall -Wextra -Wpedantic -Werror)
for header in "$1"/*.h; do
  echo "$header"
  echo "#include \"$(basename "$header")\"" >"$folder/user"
  "$3" "${strict[@]}" -std=c++17 -x c++ "$folder/user"
  echo "#include \"$header\"" >>"$folder/all.cpp"
  if grep -q '^#ifdef __cplusplus' "$header"; then
    "$2" "${strict[@]}" -std=c11 -x c "$folder/user"
    echo "#include \"$header\"" >>"$folder/all.c"
  fi
done
"$3" "${strict[@]}" -std=c++17 "$folder/all.cpp"
"$2" "${strict[@]}" -std=c11 "$folder/all.c"
