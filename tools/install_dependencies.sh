#!/bin/sh
# Installs what is needed on Debian 12 or 13, and does nothing where all of it is there:
#   tools/install_dependencies.sh program   to build and run the program
#   tools/install_dependencies.sh tests     that, and what its tests need
set -eu
export PATH="$PATH:/usr/sbin:/sbin"  # dpkg needs them, and su does not add them
packages='g++ cmake ninja-build ccache mold pkgconf python3 libavcodec-dev libavutil-dev
  libspdlog-dev libfmt-dev libcli11-dev libtomlplusplus-dev libutfcpp-dev libsnappy-dev
  libmspack-dev libxxhash-dev libxcb1-dev libxcb-shm0-dev libxcb-randr0-dev libxcb-xkb-dev
  libxkbcommon-x11-dev libcairo2-dev libpango1.0-dev fonts-dejavu-core fonts-ipafont-gothic
  fonts-open-sans x11-utils yad xdg-utils'
test_packages='clang-format libgtest-dev libgmock-dev libbenchmark-dev libxcb-xfixes0-dev xvfb
  openbox xdotool x11-xserver-utils x11-xkb-utils wmctrl python3-pil iproute2 procps'
# A test of the sound wants PulseAudio, which would take PipeWire away from a desktop that has it.
[ -e /usr/share/doc/pipewire-alsa ] || test_packages="$test_packages pulseaudio"
[ "$1" = program ] || packages="$packages $test_packages"
imgui=/usr/local/src/imgui  # is compiled into the project
sdl_unfinished=/usr/local/src/sdl_unfinished  # there until all of it is on the disk

if ! command -v apt-get >/dev/null; then
  echo "There is no apt here. The build needs SDL 3, the source of Dear ImGui 1.90 in $imgui,"
  echo "and what Debian calls:" $packages
  exit 0
fi

has_packages() {
  states=$(dpkg-query -W -f '${db:Status-Status}\n' $packages 2>/dev/null) &&
    ! echo "$states" | grep -qvx installed
}
has_sdl() { [ ! -e $sdl_unfinished ] && pkgconf --exists sdl3 2>/dev/null; }
umask 022  # what root installs here is for everybody
if [ "$(id -u)" = 0 ]; then  # also what an earlier start has hidden
  { chmod -R a+rX $imgui
    chmod a+rx /usr/local/include/SDL3 /usr/local/lib/cmake /usr/local/lib/cmake/SDL3 \
      /usr/local/lib/pkgconfig
  } 2>/dev/null || true
fi
if has_packages && has_sdl && [ -x $imgui ]; then exit 0; fi

if [ "$(id -u)" != 0 ]; then
  echo "Installing the build tools and libraries needs root; asking for it once."
  # Where root has a password, there may be a sudo that this user may not run. Those who need no
  # password for it may still need one for `sudo -v`.
  if command -v sudo >/dev/null && sudo true; then exec sudo "$0" "$1"; fi
  echo "Please enter the password of root, not your own."
  exec su -c 'exec "$0" "$1"' root "$0" "$1"
fi
export DEBIAN_FRONTEND=noninteractive

install() {
  set -- apt-get -o DPkg::Lock::Timeout=600 install -y --no-install-recommends "$@"
  "$@" && return
  # After a power cut dpkg wants its last work finished first.
  dpkg --configure -a
  "$@"
}
# It does not wait by itself for another apt that has the lists. A source that is gone is no reason
# to wait: the other lists are new.
lists_are_busy() { ! apt-get update 2>&1 | sed -u '/lists\/lock/q1'; }
tries=0
while lists_are_busy && [ $((tries += 1)) != 30 ]; do sleep 10; done
if ! apt-cache show cmake >/dev/null 2>&1; then
  echo "So apt has no lists of packages yet, and nothing can be installed."
  exit 1
fi
if ! has_sdl && apt-cache show libsdl3-dev >/dev/null 2>&1; then
  packages="$packages libsdl3-dev"
fi
install $packages
if has_sdl && [ -e $imgui ]; then exit 0; fi

# Debian 12 has no SDL3, and neither has the source of Dear ImGui as a package. The sources come
# from Debian 13, from the mirror already in use, by lists of our own that leave the system's alone.
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
trap 'exit 1' HUP INT TERM  # dash would end without the line above
chmod 755 "$work"
cd "$work"
mkdir -p lists/partial
mirror=$(apt-get indextargets --format '$(SITE)' 'Created-By: Packages' 'Label: Debian' | head -n 1)
echo "deb-src [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror trixie main" >sources
get_sources() {
  apt-get -o Dir::Etc::SourceList="$work/sources" -o Dir::Etc::SourceParts=- \
    -o Dir::State::Lists="$work/lists" -o APT::Sandbox::User=root "$@"
}
if ! get_sources update; then
  echo "apt knows no mirror of Debian with SDL 3 and Dear ImGui. Is this Debian 12 or 13?"
  exit 1
fi
install dpkg-dev

if [ ! -e $imgui ]; then
  get_sources source --only-source imgui
  mkdir -p "$(dirname $imgui)"
  rm -rf $imgui.new
  mv imgui-*/ $imgui.new
  sync  # or a power cut would leave empty files
  mv $imgui.new $imgui
fi
if ! has_sdl; then  # with audio and gamepads only
  install libasound2-dev libpulse-dev libpipewire-0.3-dev libudev-dev
  get_sources source --only-source libsdl3
  cmake -G Ninja -S libsdl3-*/ -B sdl -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_PREFIX=/usr/local \
    -DSDL_VIDEO=OFF -DSDL_HAPTIC=OFF -DSDL_POWER=OFF -DSDL_SENSOR=OFF -DSDL_DIALOG=OFF \
    -DSDL_DBUS=OFF -DSDL_IBUS=OFF -DSDL_LIBURING=OFF -DSDL_TEST_LIBRARY=OFF \
    -DSDL_UNIX_CONSOLE_BUILD=ON
  touch $sdl_unfinished
  cmake --build sdl --target install
  ldconfig
  sync
  rm -f $sdl_unfinished  # another start may have done the same
fi
