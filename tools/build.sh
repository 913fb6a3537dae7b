#!/usr/bin/env bash
# Builds with a preset of CMakePresets.json, and installs what is missing for that:
#   tools/build.sh PRESET [TARGET...]
set -euo pipefail
cd "$(dirname "$0")/.."
preset=$1
shift
tools/install_dependencies.sh
[ -e "build/$preset/build.ninja" ] || cmake --preset "$preset" >/dev/null
cmake --build "build/$preset" ${1:+--target "$@"}
