#include "workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

namespace compat::d3d12 {
namespace {

TEST(Workers, DoEveryTaskOnceAndReturnWhenAllAreDone) {
  for (const int count : {1, 3, 8}) {
    Workers workers(count);
    ASSERT_EQ(workers.count(), count);
    for (uint32_t round = 0; round < 500; ++round) {
      const uint32_t task_count = round % 40;
      // Not atomic: only the thread that has the task touches it, and the caller afterwards.
      std::vector<int> done(task_count);
      std::atomic<bool> is_sound = true;
      workers.Run(task_count, [&](int worker, uint32_t number) {
        if (worker < 0 || worker >= count) is_sound = false;
        ++done[number];
      });
      EXPECT_TRUE(is_sound);
      EXPECT_EQ(done, std::vector<int>(task_count, 1));
    }
  }
}

}  // namespace
}  // namespace compat::d3d12
