// The handle to a guest path that stands for another path. Does not change once it is initialised.
#pragma once

#include <orvane/system/xobject.h>

#include <string>
#include <string_view>

namespace orvane::system {

class XSymbolicLink final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSymbolicLink;

  explicit XSymbolicLink(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

  void Initialize(std::string_view path, std::string_view target);
  const std::string& path() const { return path_; }
  const std::string& target() const { return target_; }

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XSymbolicLink> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 private:
  std::string path_;
  std::string target_;
};

}  // namespace orvane::system
