// Bytes that are handed out with their length.
#pragma once

#include <d3dcommon.h>

#include <string>

#include "com/object.h"

namespace compat::d3d12 {

class Blob final : public ComObject<ID3D10Blob> {
 public:
  explicit Blob(std::string bytes) : bytes_(std::move(bytes)) {}

  LPVOID GetBufferPointer() override { return bytes_.data(); }
  SIZE_T GetBufferSize() override { return bytes_.size(); }

 private:
  std::string bytes_;
};

}  // namespace compat::d3d12
