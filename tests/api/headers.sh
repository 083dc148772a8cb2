#!/usr/bin/env bash
# headers.sh FOLDER CC CXX: each header compiles when it comes first, with nothing but the headers beside it, as C++14,
# C++17 and, if it is meant for that, C; and all go together.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cp "$1"/*.h "$folder"
strict=(-fsyntax-only -Wall -Wextra -Wpedantic -Werror)
for header in "$1"/*.h; do
  echo "$header"
  echo "#include \"$(basename "$header")\"" >"$folder/user"
  for standard in 14 17; do "$3" "${strict[@]}" -std=c++$standard -x c++ "$folder/user"; done
  echo "#include \"$header\"" >>"$folder/all.cpp"
  if grep -q '^#ifdef __cplusplus' "$header"; then
    "$2" "${strict[@]}" -std=c11 -x c "$folder/user"
    echo "#include \"$header\"" >>"$folder/all.c"
  fi
done
for standard in 14 17; do "$3" "${strict[@]}" -std=c++$standard "$folder/all.cpp"; done
"$2" "${strict[@]}" -std=c11 "$folder/all.c"
