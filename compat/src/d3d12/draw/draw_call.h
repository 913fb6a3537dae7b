// One draw with everything that it depends on, taken down when it was asked for.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "d3d12/pipeline/pipeline.h"
#include "d3d12/pipeline/shader_resources.h"
#include "d3d12/resources/descriptors.h"

namespace compat::d3d12 {

// In pixels, or in tiles of them. Right and bottom lie just outside.
struct Area {
  int left = 0;
  int top = 0;
  int right = 0;
  int bottom = 0;

  bool is_empty() const { return left >= right || top >= bottom; }
  bool Contains(int x, int y) const { return x >= left && x < right && y >= top && y < bottom; }
  void Include(const Area& other) {
    if (other.is_empty()) return;
    if (is_empty()) {
      *this = other;
      return;
    }
    left = std::min(left, other.left);
    top = std::min(top, other.top);
    right = std::max(right, other.right);
    bottom = std::max(bottom, other.bottom);
  }
  Area Intersection(const Area& other) const {
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
  }
};

struct VertexBuffer {
  std::span<const uint8_t> data;
  uint32_t stride = 0;
};

struct InputState {
  std::array<VertexBuffer, kVertexBufferCount> vertex_buffers;
  std::span<const uint8_t> indices;
  uint32_t index_size = 2;  // In bytes.
};

struct OutputState {
  D3D12_VIEWPORT viewport{};
  Area scissor;
  std::array<float, 4> blend_factor = {1, 1, 1, 1};
  uint8_t stencil_reference = 0;
  uint32_t target_count = 0;
  std::array<TargetView, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> targets;
  TargetView depth_stencil;
};

struct DrawCall {
  const GraphicsPipeline* pipeline = nullptr;
  const RootArguments* arguments = nullptr;
  const InputState* input = nullptr;
  const OutputState* output = nullptr;
  D3D12_PRIMITIVE_TOPOLOGY topology{};
  bool is_indexed = false;
  uint32_t vertex_count = 0;  // Or of indices.
  uint32_t instance_count = 0;
  uint32_t first_vertex = 0;  // Or index.
  int32_t base_vertex = 0;
  uint32_t first_instance = 0;
  std::atomic<uint64_t>* sample_counter = nullptr;  // Of an open query.
  std::atomic<bool>* has_run_away = nullptr;  // The renderer's: one of its shaders does not end.

  // What may be drawn to: within scissor, viewport and targets.
  Area area;
};

}  // namespace compat::d3d12
