#!/usr/bin/env bash
# Builds with a preset of CMakePresets.json, and installs what is missing for that:
#   tools/build.sh PRESET [TARGET...]
# The target veyra alone needs none of the tests' tools.
set -euo pipefail
CDPATH='' cd -P "$(dirname "$0")/.."  # the build names this folder, however one came here
. tools/system_tools.sh
. tools/require_access.sh
if [ -n "${SUDO_USER:-}" ] && [ "$(id -u)" = 0 ] && [ "$(stat -c %u .)" != 0 ]; then
  echo "Please start this without sudo, or what it builds and saves will be root's and not yours."
  echo "It asks for root's rights by itself when it needs them."
  exit 1
fi >&2
preset=$1
shift
build=build/$preset
require_access -w "$PWD/$build" "$PWD/$build/.ninja_log"
[ "$*" = veyra ] && purpose=program || purpose=tests
tools/install_dependencies.sh $purpose

mkdir -p "$build"
exec {folder}<"$build"
flock -n $folder 2>/dev/null && lock=0 || lock=$?
if [ $lock = 1 ]; then  # anything else is a disk without locks, such as some of a network
  echo "Another start is building here, so this one waits for it."
  flock $folder
fi

# A power cut leaves new files empty or half written, and ninja would take them for done. This one
# is there until all others are on the disk. It names the boot, since a build that was merely killed
# goes on where it was.
writing=$build/writing.$(cat /proc/sys/kernel/random/boot_id)
finish() {
  # Where nothing was built, nobody has to wait for a busy disk.
  [ -z "$(find "$build" -newer "$writing" -type f ! -name .ninja_log -print -quit)" ] ||
    sync -f "$build"
  rm -f "$writing"
}
[ -e "$writing" ] || touch "$writing"
# The folder may have moved since it was configured, or be a copy.
configured_in=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$build/CMakeCache.txt" 2>/dev/null ||
  true)
lost=
if compgen -G "$build/writing.*" | grep -qvF "$writing"; then
  lost="The system stopped before the last build was on the disk"
elif [ ! "${configured_in:-.}" -ef . ]; then
  lost="The last build was for $configured_in"
fi
if [ -n "$lost" ]; then
  echo "$lost, so everything is built anew."
  # What tells of the loss goes last, or the start after a Ctrl + C here would use what is left.
  find "$build/" -mindepth 1 ! -path "$build/writing.*" ! -path "$build/CMakeCache.txt" -delete
  find "$build/" -mindepth 1 ! -path "$writing" -delete
fi
trap finish EXIT

# The build finds tools and libraries only when it is configured; for the tests, the program's too.
# Those that it knows may be another version's choice, or gone. CMakeFiles holds objects as well.
if [ ! -e "$build/found_for_tests" ] && [ ! -e "$build/found_for_$purpose" ]; then
  rm -rf "$build"/{found_for_*,CMakeCache.txt,CMakeFiles/[0-9]*}
  cmake --preset "$preset" >/dev/null
  touch "$build/found_for_$purpose"
fi
cmake --build "$build" ${1:+--target "$@"}
