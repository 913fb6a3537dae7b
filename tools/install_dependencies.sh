#!/bin/sh
# Installs what the build needs on Debian 12 or 13, and does nothing where all is there.
set -eu
stamp=/usr/local/share/veyra-dependencies-1
if [ -e "$stamp" ]; then exit 0; fi
if [ "$(id -u)" != 0 ]; then
  echo "Installing the build tools and libraries needs root; asking for it once."
  if command -v sudo >/dev/null; then exec sudo "$0"; else exec su -c "$0"; fi
fi
export DEBIAN_FRONTEND=noninteractive

# Some libraries come from the source packages of Debian 13, from the mirror already in use.
mirror=$(apt-get indextargets --format '$(SITE)' 'Created-By: Packages' | grep -v security | head -n 1)
cat > /etc/apt/sources.list.d/trixie-source.sources <<EOF
Types: deb-src
URIs: $mirror
Suites: trixie
Components: main
Signed-By: /usr/share/keyrings/debian-archive-keyring.gpg
EOF
apt-get update
apt-get install -y --no-install-recommends g++ cmake ninja-build ccache mold pkgconf dpkg-dev git \
  clang-format python3 libgtest-dev libgmock-dev libbenchmark-dev \
  libavcodec-dev libavutil-dev libspdlog-dev libfmt-dev libcli11-dev libtomlplusplus-dev \
  libutfcpp-dev libsnappy-dev libmspack-dev libxxhash-dev

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
# Dear ImGui is compiled into the project.
apt-get source --only-source imgui/trixie
rm -rf /usr/local/src/imgui
mkdir -p /usr/local/src
mv imgui-*/ /usr/local/src/imgui
if apt-cache show libsdl3-dev >/dev/null 2>&1; then
  apt-get install -y --no-install-recommends libsdl3-dev
else  # Debian 12 has no SDL3: built here with audio and gamepads only.
  apt-get install -y --no-install-recommends libasound2-dev libpulse-dev libpipewire-0.3-dev \
    libudev-dev
  apt-get source --only-source libsdl3/trixie
  cmake -G Ninja -S libsdl3-*/ -B sdl -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_PREFIX=/usr/local \
    -DSDL_VIDEO=OFF -DSDL_HAPTIC=OFF -DSDL_POWER=OFF -DSDL_SENSOR=OFF -DSDL_DIALOG=OFF \
    -DSDL_DBUS=OFF -DSDL_IBUS=OFF -DSDL_LIBURING=OFF -DSDL_TEST_LIBRARY=OFF \
    -DSDL_UNIX_CONSOLE_BUILD=ON
  cmake --build sdl --target install
  ldconfig
fi
mkdir -p "$(dirname "$stamp")"
touch "$stamp"
