// Shaders that the runtime runs over the whole picture in every frame, written out in C++. Each is
// known by the checksum in its container, and leaves the same bits as the shader: tests run both. A
// pass that meets other formats or sizes than those it was written for leaves them to the shader.
//
// When a shader of the runtime changes, its test fails and names the new checksum.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <span>

#include "d3d12/draw/draw_call.h"
#include "d3d12/shader/engine/executor.h"

namespace compat::d3d12 {

// One dispatch or draw, ready to be worked on in rows of a few lines each.
class Pass {
 public:
  static constexpr uint32_t kRowHeight = 8;  // As the thread groups have it.

  virtual ~Pass() = default;
  uint32_t row_count() const { return (height_ + kRowHeight - 1) / kRowHeight; }
  // The executor has a compute shader bound, for threads that the pass leaves to it. Called by
  // several threads at once.
  virtual void RunRow(uint32_t row, shader::Executor& executor) const = 0;

 protected:
  // Calls the function for each line of a row.
  template <typename Function>
  void ForEachLine(uint32_t row, Function function) const {
    const uint32_t end = std::min((row + 1) * kRowHeight, height_);
    for (uint32_t y = row * kRowHeight; y < end; ++y) function(y);
  }

  uint32_t width_ = 0;
  uint32_t height_ = 0;
};

// What a pass is made from: the dispatch, and what its shader's registers hold.
class PassInput {
 public:
  PassInput(ShaderResources& resources, const ShaderStage& stage,
            const std::array<uint32_t, 3>& groups = {})
      : resources_(resources), stage_(stage), groups_(groups) {}

  // Whether there is a thread for each pixel of such a picture, and no second layer of them.
  bool Covers(uint32_t width, uint32_t height) const;
  std::span<const uint32_t> Constants() const;
  // The constants that the shader carries itself, four words each.
  std::span<const uint32_t> Table() const {
    return stage_.program->declarations.immediate_constants;
  }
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

// A pixel shader over a rectangle, of which the area is what it may draw to.
struct RectangleInput {
  PassInput pixel;
  const TargetView& target;
  Area area;
};

struct RectanglePassKind {
  shader::Checksum vertex_checksum;
  shader::Checksum pixel_checksum;
  std::unique_ptr<const Pass> (*make)(const RectangleInput& input);
};

// Null for all other shaders, and for pipelines that do more with their colors than to store them.
const PassKind* FindPass(const ShaderStage& stage);
const RectanglePassKind* FindPass(const GraphicsPipeline& pipeline);

// Null when the shaders have to do it.
std::unique_ptr<const Pass> MakePass(const PassKind& kind, const PassInput& input);
std::unique_ptr<const Pass> MakePass(const DrawCall& draw, ShaderResources& resources);

std::span<const PassKind> GammaPasses();
std::span<const PassKind> FxaaPasses();
std::span<const RectanglePassKind> PresentationPasses();

}  // namespace compat::d3d12
