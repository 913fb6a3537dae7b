# Sourced by the scripts that build and test. Conda, Homebrew and others put their own tools first
# and name their own libraries, which do not fit Debian's. Without apt, the choice is the user's.
if command -v apt-get >/dev/null; then
  export PATH=/usr/bin:/usr/sbin
  unset CC CXX CFLAGS CXXFLAGS LDFLAGS CPATH CPLUS_INCLUDE_PATH LIBRARY_PATH LD_LIBRARY_PATH \
    CMAKE_PREFIX_PATH CMAKE_TOOLCHAIN_FILE PKG_CONFIG_PATH PKG_CONFIG_LIBDIR PYTHONHOME
fi
