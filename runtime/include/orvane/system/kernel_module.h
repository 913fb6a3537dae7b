// One of the console's own libraries, which games import from: built in, never loaded from a file.
#pragma once

#include <orvane/system/xmodule.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace orvane::runtime {
class ExportResolver;
}

namespace orvane::system {

class KernelModule : public XModule {
 public:
  // The path as games know it: "br:\xam.xex".
  KernelModule(KernelState* kernel_state, std::string_view path);

  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }

  // Variables have one address for all callers. Of a function the caller's module gets a thunk.
  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name) override;

 protected:
  runtime::ExportResolver* export_resolver() const;

 private:
  const std::string path_;
  const std::string name_;
};

}  // namespace orvane::system
