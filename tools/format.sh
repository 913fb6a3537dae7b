#!/usr/bin/env bash
# Formats all C++ code of the repository. With --check it changes nothing, names the files that are
# not formatted, and fails when there are any. Checks the order of the areas, too.
set -euo pipefail
CDPATH='' cd "$(dirname "$0")/.."
for_all_files() {
  find compat runtime src tools generated/sample \( -name '*.cpp' -o -name '*.h' \) -print0 |
    xargs -0 -n 40 -P "$(nproc)" "$@"
}

if [ "${1:-}" != --check ]; then
  for_all_files clang-format -i
elif [[ $(clang-format --version) != *"version 14."* ]]; then
  echo "The formatting is not checked: it is that of clang-format 14, and other versions differ."
elif ! complaints=$(for_all_files clang-format --dry-run --Werror 2>&1); then
  echo "Not formatted (tools/format.sh mends it):"
  sed -n 's/^\([^:]*\):[0-9]*:[0-9]*: error: .*/  \1/p' <<<"$complaints" | sort -u
  exit 1
fi

tools/check_includes.py

# Threads end by an exception, which nobody may keep.
swallowing=$(grep -rlPz --include='*.cpp' --include='*.h' \
  'catch \(\.\.\.\) \{(?![^;]*LetThreadEndPass)' runtime src generated/sample || true)
if [ -n "$swallowing" ]; then
  echo "A catch (...) does not begin with compat::LetThreadEndPass() in:"
  echo "$swallowing"
  exit 1
fi
