#include <compat/folder_lock.h>

#include <atomic>
#include <future>
#include <memory>
#include <thread>

#include "kernel/testing/test_folder.h"

namespace compat {
namespace {

using namespace std::chrono_literals;
using FolderLockTest = FolderTest;

// Whether somebody who comes while we hold the lock waits for that long until we let go.
bool KeepsOthersOutFor(std::chrono::milliseconds time, const std::filesystem::path& folder) {
  auto first = std::make_unique<FolderLock>(folder);
  std::atomic<bool> has_gone = false;
  std::future<bool> second = std::async(std::launch::async, [&] {
    const FolderLock lock(folder, 1h);
    return has_gone.load();
  });
  std::this_thread::sleep_for(time);
  has_gone = true;
  first.reset();
  return second.get();
}

TEST_F(FolderLockTest, KeepsOthersOutUntilItGoes) {
  EXPECT_TRUE(KeepsOthersOutFor(20ms, folder_.path()));
}

// The first may belong to a program that was stopped while it saved.
TEST_F(FolderLockTest, HoldsNobodyUpForGoodOrTwice) {
  const FolderLock stopped(folder_.path());
  for (const auto patience : {10ms, std::chrono::milliseconds(24h)}) {
    const FolderLock next(folder_.path(), patience);  // or else this test does not end
  }
}

TEST_F(FolderLockTest, IsPatientAgainOnceTheFolderWasFree) {
  {
    const FolderLock stopped(folder_.path());
    const FolderLock next(folder_.path(), 10ms);
  }
  { const FolderLock free(folder_.path()); }
  EXPECT_TRUE(KeepsOthersOutFor(300ms, folder_.path()));
}

}  // namespace
}  // namespace compat
