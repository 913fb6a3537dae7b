// The five constant buffers of guest draws. Each is uploaded when a draw finds that what it reads
// has changed, and lasts for the frame. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/pipeline/shader/system_constants.h>
#include <orvane/graphics/registers/register_file.h>

#include <array>

#include "graphics/d3d12/commands/draw/draw_shaders.h"

namespace orvane::graphics::d3d12 {

struct ConstantBufferBinding {
  // Room for the new contents, or null. It counts as up to date from here on.
  uint8_t* Renew(D3D12CommandServices& services, size_t size);

  D3D12_GPU_VIRTUAL_ADDRESS address = 0;
  bool up_to_date = false;
};

class ConstantBuffers {
 public:
  ConstantBuffers(D3D12CommandServices& services, const RegisterFile& registers)
      : services_(services), registers_(registers) {}

  void Invalidate();
  // Constants are counted from the first of the vertex stage, and `last` is included.
  void FloatsWritten(uint32_t first, uint32_t last);
  void BoolsOrLoopsWritten() { bool_loop_.up_to_date = false; }
  void FetchConstantsWritten() { fetch_.up_to_date = false; }

  // False when there is no memory for them.
  bool Update(const DrawShaders& shaders, const SystemConstants& system_constants);
  void Bind();

 private:
  using FloatMap = std::array<uint64_t, 4>;

  // Holds only the constants that the shader reads, without gaps.
  struct Floats {
    ConstantBufferBinding buffer;
    FloatMap map{};
  };

  bool Upload(ConstantBufferBinding& buffer, std::span<const std::byte> bytes);
  bool UploadRegisters(ConstantBufferBinding& buffer, uint32_t first, uint32_t last);
  bool UpdateFloats(Floats& floats, const Shader* shader, uint32_t first_register);

  D3D12CommandServices& services_;
  const RegisterFile& registers_;
  SystemConstants uploaded_system_constants_;
  ConstantBufferBinding system_;
  std::array<Floats, 2> floats_;  // Vertex, then pixel.
  ConstantBufferBinding bool_loop_;
  ConstantBufferBinding fetch_;
};

}  // namespace orvane::graphics::d3d12
