// Constant buffers, one memory for every buffer view, and one texture, for the executor's tests.
#pragma once

#include "d3d12/shader/resources.h"

#include <array>
#include <vector>

namespace compat::shader::testing {

// Ignores the range and answers lookups from public fields, which a test fills in and inspects.
class TestResources : public Resources {
 public:
  std::span<const uint32_t> FindConstantBuffer(const ResourceRange&,
                                               uint32_t register_index) override {
    // The remainder keeps the index within the eight buffers: register 9 reads buffer 1.
    return constants[register_index % constants.size()];
  }
  BufferView FindBuffer(const ResourceRange&, uint32_t) override {
    // Pointer and size are taken anew at each lookup, since resizing the vector may move its
    // words. The element size stays as the test set it.
    view.data = reinterpret_cast<uint8_t*>(memory.data());
    view.size = static_cast<uint32_t>(memory.size() * 4);
    return view;
  }
  Texture* FindTexture(const ResourceRange&, uint32_t register_index) override {
    last_texture_register = register_index;
    return texture;
  }
  const Sampler* FindSampler(const ResourceRange&, uint32_t register_index) override {
    last_sampler_register = register_index;
    return nullptr;
  }

  std::array<std::vector<uint32_t>, 8> constants;
  std::vector<uint32_t> memory;
  BufferView view;
  Texture* texture = nullptr;
  uint32_t last_texture_register = 0;
  uint32_t last_sampler_register = 0;
};

}  // namespace compat::shader::testing
