#!/usr/bin/env bash
# Builds with a preset of CMakePresets.json, and installs what is missing for that:
#   tools/build.sh PRESET [TARGET...]
# The target veyra alone needs none of the tests' tools.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=$1
shift
[ "$*" = veyra ] && purpose=program || purpose=tests
tools/install_dependencies.sh $purpose
# The build finds libraries only when it is configured.
configured=build/$preset/configured_for_$purpose
if [ ! -e "$configured" ]; then
  cmake --preset "$preset" >/dev/null
  touch "$configured"
fi
cmake --build "build/$preset" ${1:+--target "$@"}
