// A pipeline cache on a strict device, with the registers of a plain draw of triangles into one
// target of 64 by 64 pixels, and as much of a command processor as it takes to draw with it.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline_cache.h>
#include <orvane/graphics/pipeline/shader/system_constants.h>

#include <memory>
#include <vector>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/d3d12_device/test_queue.h"
#include "testing/strict_device.h"

namespace orvane::graphics::d3d12 {

using Microcode = std::vector<uint32_t>;  // in the guest's byte order

Microcode GuestProgram(std::vector<ucode::ControlFlow> program);
// Different numbers give different microcode. Positions are the first four float constants, by the
// vertex's index; everything is drawn in the colour of the fifth.
Microcode TestVertexShader(uint32_t number = 0);
Microcode TestPixelShader(uint32_t number = 0);

class CacheFixture {
 public:
  static constexpr uint32_t kSize = 64;

  CacheFixture();
  ~CacheFixture();

  // Ends the cache before, and begins one with `host` as it is now.
  void StartCache(int creation_threads = 0);

  Shader::Translation* VertexTranslation(const Microcode& microcode,
                                         HostVertexShaderType type = HostVertexShaderType::kVertex);
  Shader::Translation* PixelTranslation(const Microcode& microcode);
  // Into the one target. Also sets the guest's kind of primitive.
  PipelineRequest Request(const Microcode& vertex, const Microcode& pixel,
                          xenos::PrimitiveType primitive = xenos::PrimitiveType::kTriangleList,
                          HostVertexShaderType type = HostVertexShaderType::kVertex);

  struct DrawCall {
    D3D12_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    std::vector<uint32_t> indices;
    ID3D12Resource* output = nullptr;  // u0
  };
  // Into the cleared target; returns its pixels.
  std::vector<uint32_t> Draw(ID3D12PipelineState* state, const DrawCall& call);

  testing::StrictDevices strict;
  TestQueue queue;
  ComPtr<ID3D12RootSignature> signature;
  RegisterFile registers;
  SystemConstants system_constants;
  std::vector<std::array<float, 4>> float_constants{256};
  PipelineHost host;
  std::unique_ptr<PipelineCache> cache;

 private:
  Shader& Load(ShaderType type, const Microcode& microcode);
};

}  // namespace orvane::graphics::d3d12
