/*
 * Checks that the search for a PulseAudio device returns false when the process can open no
 * descriptor.
 */
#include <compat/sound_search.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace compat {
namespace {

TEST(SoundSearch, FindsNothingWhereNoMoreFilesMayBeOpened) {
  HasPulseDevice();  // loads the library
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // The hard limit stays, so the old soft limit can be restored.
  const rlimit none = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_FALSE(HasPulseDevice());
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace
}  // namespace compat
