// Shaders that the runtime runs over the whole picture in every frame, written out in C++. Each is
// known by the checksum in its container, and leaves the same bits as the shader: tests run both. A
// pass that meets other formats or sizes than those it was written for leaves them to the shader.
//
// When a shader of the runtime changes, its test fails and names the new checksum.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "d3d12/pipeline/shader_resources.h"
#include "d3d12/shader/engine/executor.h"

namespace compat::d3d12 {

// One dispatch, ready to be worked on row by row of its thread groups.
class Pass {
 public:
  virtual ~Pass() = default;
  // The executor has the shader bound, for threads that the pass leaves to it. Called by several
  // threads at once.
  virtual void RunRow(uint32_t row, shader::Executor& executor) const = 0;
};

// What a pass is made from: the dispatch, and what stands at its shader's registers.
class PassInput {
 public:
  PassInput(ShaderResources& resources, const ShaderStage& stage,
            const std::array<uint32_t, 3>& groups)
      : resources_(resources), stage_(stage), groups_(groups) {}

  // Whether there is a thread for each pixel of such a picture, and no second layer of them.
  bool Covers(uint32_t width, uint32_t height) const;
  std::span<const uint32_t> Constants() const;
  shader::BufferView Buffer(uint32_t register_index) const;
  // Null without one, and for shapes other than a single picture.
  const TextureView* Texture(uint32_t register_index) const;
  const TextureView* WritableTexture(uint32_t register_index) const;

 private:
  const shader::ResourceRange* Find(dxbc::OperandType type, uint32_t register_index) const;
  const TextureView* FindPicture(dxbc::OperandType type, uint32_t register_index) const;

  ShaderResources& resources_;
  const ShaderStage& stage_;
  const std::array<uint32_t, 3> groups_;
};

struct PassKind {
  shader::Checksum checksum;
  // Null when the shader has to do it.
  std::unique_ptr<const Pass> (*make)(const PassInput& input);
};

// Null for all other shaders.
const PassKind* FindPass(const shader::Checksum& checksum);

std::span<const PassKind> GammaPasses();
std::span<const PassKind> FxaaPasses();

}  // namespace compat::d3d12
