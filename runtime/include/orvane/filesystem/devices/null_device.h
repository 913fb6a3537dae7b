// A device of named files that are always empty: reads find the end, writes vanish. It stands for
// partitions that a game opens but that the system has no use for.
#pragma once

#include <orvane/filesystem/device.h>

#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

class NullDevice final : public Device {
 public:
  // Names may begin with a separator.
  NullDevice(std::string_view mount_path, std::vector<std::string> names);

  bool Initialize() override;

 private:
  const std::vector<std::string> names_;
};

}  // namespace orvane::filesystem
