// One of the console's own libraries, which games import from: built in, never loaded from a file.
#pragma once

#include <orvane/system/xmodule.h>

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>

namespace orvane::runtime {
class ExportResolver;
}

namespace orvane::system {

class KernelModule : public XModule {
 public:
  KernelModule(KernelState* kernel_state, std::string_view path);

  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }

  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name) override;

  // Forgets the thunks in [low, high), which went with the module they were made for.
  void EvictThunkCacheRange(uint32_t low, uint32_t high);

 private:
  const std::string path_;
  const std::string name_;
  // By the caller's module and the ordinal; guarded by the global critical region.
  std::map<std::pair<uint32_t, uint16_t>, uint32_t> thunk_cache_;
};

}  // namespace orvane::system
