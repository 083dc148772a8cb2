# Sourced by ./run and ./test: installs missing packages, then builds a preset.

# Installs what packages.txt lists and this machine lacks; waits for another installer's lock.
install_packages() {
  local wanted missing=() sudo=()
  mapfile -t wanted < <(grep -v '^#' packages.txt)
  local have
  have=$(dpkg-query -W -f '${Package} ${db:Status-Status}\n' "${wanted[@]}" 2>/dev/null | sed -n 's/ installed$//p') || true
  for package in "${wanted[@]}"; do
    grep -qxF "$package" <<<"$have" || missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return 0
  [ "$(id -u)" -eq 0 ] || sudo=(sudo)
  echo "Installing: ${missing[*]}"
  "${sudo[@]}" apt-get -o DPkg::Lock::Timeout=600 -qq update >/dev/null || echo 'The package lists could not be refreshed; going on with the old ones.' >&2
  "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600 -qq install -y \
    --no-install-recommends "${missing[@]}" >/dev/null
}

# for_preset PRESET COMMAND ...: the sanitizers crash at the start where the kernel scatters addresses widely, so their
# programs get fixed ones, if the machine allows it.
for_preset() {
  if [ "$1" != release ] && setarch -R true 2>/dev/null; then setarch -R "${@:2}"; else "${@:2}"; fi
}

# build PRESET [TARGET ...]: prints nothing but errors; KX_JOBS limits the parallel jobs.
build() {
  local preset=$1 log
  shift
  mkdir -p "build/$preset"
  log=build/$preset/build.log
  # ccache ends the build if it can't write to its folder, as for a user without a home.
  local cache=${CCACHE_DIR:-$(ccache --get-config cache_dir 2>/dev/null)}
  mkdir -p "$cache" 2>/dev/null && [ -w "$cache" ] || local -x CCACHE_DIR=$PWD/build/ccache
  [ -f "build/$preset/build.ninja" ] || cmake --preset "$preset" >"$log" 2>&1 || { cat "$log" >&2; return 1; }
  for_preset "$preset" ninja -C "build/$preset" -j "${KX_JOBS:-$(nproc)}" "$@" >"$log" 2>&1 || { grep -v '^\[' "$log" | head -n 100 >&2; return 1; }
}
