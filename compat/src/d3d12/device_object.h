// What all objects of the device have: references and a name.
#pragma once

#include <d3d12.h>

#include <string>

#include "com/object.h"
#include "kernel/text.h"

namespace compat::d3d12 {

template <typename Interface, typename... Bases>
class DeviceObject : public ComObject<Interface, Bases..., ID3D12DeviceChild, ID3D12Object> {
 public:
  HRESULT SetName(LPCWSTR name) override {
    name_ = name ? ToUtf8(name) : std::string();
    return S_OK;
  }
  const std::string& name() const { return name_; }

 private:
  std::string name_;
};

}  // namespace compat::d3d12
