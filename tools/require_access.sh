# Sourced for a function that ends the script, and says what to do, where the user may not read (-r)
# or write to (-w) one of these. What is not there yet will be made in the nearest folder that is.
#   require_access -w PATH...
require_access() {
  local access=$1 path project
  shift
  for path; do
    until [ -e "$path" ]; do path=$(dirname "$path"); done
    [ ! "$access" "$path" ] || continue
    project=$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")
    echo "You have no permission to use $path."
    echo "If it is root's since a start with sudo, this makes the whole project yours again:"
    echo "  sudo chown -R $(id -un): ${project@Q}"
    exit 1
  done >&2
}
