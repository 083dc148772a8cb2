# Sourced by ./run, ./test and bench/run: installs missing packages, then builds a preset.

as_root() { if [ "$(id -u)" -eq 0 ]; then "$@"; else sudo "$@"; fi; }
may_be_root() { [ "$(id -u)" -eq 0 ] || { command -v sudo >/dev/null && sudo true; }; }

enabled_services() { find /etc/systemd/system -path '*.wants/*' -type l 2>/dev/null | sort; }

# without_services COMMAND ...: servers that it installs are neither started nor left to start with the machine, since
# the tests run their own. Debian's packages ask policy-rc.d before they start one; an administrator's is left alone.
without_services() {
  local policy=/usr/sbin/policy-rc.d ours= before status=0 link
  before=$(enabled_services)
  if [ ! -e $policy ]; then
    ours=yes
    printf '#!/bin/sh\nexit 101\n' | as_root install -m 755 /dev/stdin $policy
    trap "as_root rm -f $policy" EXIT
  fi
  "$@" || status=$?
  [ -z "$ours" ] || { as_root rm -f $policy; trap - EXIT; }
  for link in $(comm -13 <(echo "$before") <(enabled_services)); do as_root rm -f "$link"; done
  return $status
}

# install_packages [FOLDER ...]: what packages.txt lists, and that of each folder, and this machine lacks. Waits for
# another installer's lock. Ends with the one line for an administrator if the user may not install them.
install_packages() {
  local wanted have package missing=() guard=() folder lists=(packages.txt)
  for folder in "$@"; do lists+=("$folder/packages.txt"); done
  mapfile -t wanted < <(grep -hvE '^(#|$)' "${lists[@]}" | sort -u)
  have=$(dpkg-query -W -f '${Package} ${db:Status-Status}\n' "${wanted[@]}" 2>/dev/null | sed -n 's/ installed$//p') || true
  for package in "${wanted[@]}"; do
    grep -qxF "$package" <<<"$have" || missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return 0
  if ! command -v apt-get >/dev/null; then
    echo "This system has no apt-get. It needs what these Debian packages hold: ${missing[*]}" >&2
    return 0
  fi
  if ! may_be_root; then
    printf '%s\n' 'Packages are missing, which an administrator can install with this line:' \
      "apt-get install --no-install-recommends ${missing[*]}" >&2
    return 1
  fi
  [ $# -eq 0 ] || guard=(without_services)
  echo "Installing: ${missing[*]}"
  as_root apt-get -o DPkg::Lock::Timeout=600 -qq update >/dev/null ||
    echo 'The package lists could not be refreshed; going on with the old ones.' >&2
  "${guard[@]}" as_root env DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600 -qq install -y \
    --no-install-recommends "${missing[@]}" >/dev/null
}

# for_preset PRESET COMMAND ...: the sanitizers crash at the start where the kernel scatters addresses widely, so their
# programs get fixed ones, if the machine allows it.
for_preset() {
  if [[ $1 = *san ]] && setarch -R true 2>/dev/null; then setarch -R "${@:2}"; else "${@:2}"; fi
}

# build PRESET [TARGET ...]: shows its progress on a terminal, else nothing but errors; KX_JOBS limits the parallel jobs.
build() {
  local preset=$1 log
  shift
  mkdir -p "build/$preset"
  log=build/$preset/build.log
  # ccache ends the build if it can't write to its folder, as for a user without a home.
  local cache=${CCACHE_DIR:-$(ccache --get-config cache_dir 2>/dev/null)}
  mkdir -p "$cache" 2>/dev/null && [ -w "$cache" ] || local -x CCACHE_DIR=$PWD/build/ccache
  # Tests are part of the build once their packages are there, so a longer list means looking again.
  local have
  have=$(dpkg-query -W -f '${Package} ${db:Status-Status}\n' $(grep -hv '^#' packages.txt ./*/packages.txt) 2>/dev/null) || true
  if [ ! -f "build/$preset/build.ninja" ] || [ "$have" != "$(cat "build/$preset/packages" 2>/dev/null)" ]; then
    cmake --preset "$preset" >"$log" 2>&1 || { cat "$log" >&2; return 1; }
    echo "$have" >"build/$preset/packages"
  fi
  local ninja=(for_preset "$preset" ninja -C "build/$preset" -j "${KX_JOBS:-$(nproc)}" "$@")
  if [ -t 1 ]; then "${ninja[@]}"
  else "${ninja[@]}" >"$log" 2>&1 || { grep -v '^\[' "$log" | head -n 100 >&2; return 1; }
  fi
}
