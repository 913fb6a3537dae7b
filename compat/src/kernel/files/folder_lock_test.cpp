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

TEST_F(FolderLockTest, KeepsOthersOutUntilItGoes) {
  auto first = std::make_unique<FolderLock>(folder_.path());
  std::atomic<bool> has_gone = false;
  std::future<bool> second = std::async(std::launch::async, [&] {
    const FolderLock lock(folder_.path(), 1h);
    return has_gone.load();
  });
  std::this_thread::sleep_for(20ms);
  has_gone = true;
  first.reset();
  EXPECT_TRUE(second.get());
}

// The first may belong to a program that was stopped while it saved.
TEST_F(FolderLockTest, HoldsNobodyUpForGood) {
  const FolderLock never_goes(folder_.path());
  const FolderLock second(folder_.path(), 10ms);  // or else this test does not end
}

}  // namespace
}  // namespace compat
