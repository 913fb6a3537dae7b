#!/usr/bin/env bash
# Builds with a preset of CMakePresets.json, and installs what is missing for that:
#   tools/build.sh PRESET [TARGET...]
# The target veyra alone needs none of the tests' tools.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=$1
shift
build=build/$preset
[ "$*" = veyra ] && purpose=program || purpose=tests
tools/install_dependencies.sh $purpose

# A power cut leaves new files empty or half written, and ninja would take them for done. This one
# is there until all others are on the disk. It names the boot, since a build that was merely killed
# goes on where it was.
this_boot=$build/writing.$(cat /proc/sys/kernel/random/boot_id)
writing=$this_boot.$$
finish() {
  # Where nothing was built, nobody has to wait for a busy disk.
  [ -z "$(find "$build" -newer "$writing" -type f ! -name .ninja_log -print -quit)" ] ||
    sync -f "$build"
  rm -f "$writing"
}
mkdir -p "$build"
touch "$writing"
if compgen -G "$build/writing.*" | grep -qvF "$this_boot"; then
  echo "The system stopped before the last build was on the disk, so everything is built anew."
  find "$build/" -mindepth 1 ! -path "$writing" -delete
fi
trap finish EXIT

# The build finds libraries only when it is configured.
configured=$build/configured_for_$purpose
if [ ! -e "$configured" ]; then
  cmake --preset "$preset" >/dev/null
  touch "$configured"
fi
cmake --build "$build" ${1:+--target "$@"}
