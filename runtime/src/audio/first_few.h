// For log lines that would come with every frame of sound.
#pragma once

#include <atomic>

namespace orvane::audio {

class FirstFew {
 public:
  bool Take() { return count_ < 10 && count_++ < 10; }

 private:
  std::atomic<int> count_ = 0;
};

}  // namespace orvane::audio
