// Has the vertex buffers of a draw brought into the shared memory. One that has been is taken to be
// there until its fetch constant is written, the guest writes memory that the GPU has seen, by its
// CPU or a resolve, or the frame ends. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/registers/register_file.h>
#include <orvane/graphics/shared_memory/shared_memory.h>

#include <array>
#include <atomic>

namespace orvane::graphics::d3d12 {

class VertexBuffers {
 public:
  VertexBuffers(const RegisterFile& registers, SharedMemory& shared_memory);
  ~VertexBuffers();

  void InvalidateVertexBufferCache() { in_sync_ = {}; }
  // `last` is included, and below 96.
  void InvalidateVertexBufferSlots(uint32_t first, uint32_t last) {
    for (uint32_t slot = first; slot <= last; ++slot) in_sync_[slot / 32] &= ~(1u << slot % 32);
  }

  // Those that the shader reads. False when a vertex shader lacks one. A pixel shader goes without,
  // as it may never reach the fetch. The log says what was missing and why.
  bool Request(const Shader& shader);

 private:
  const RegisterFile& registers_;
  SharedMemory& shared_memory_;
  std::array<uint32_t, 3> in_sync_{};
  std::array<uint32_t, 3> missed_by_pixels_{};  // What the log has told, once for each.
  // Set by the thread that writes: games append to a buffer between the draws of a frame.
  std::atomic<bool> is_memory_written_ = false;
  const SharedMemory::GlobalWatchHandle watch_;
};

}  // namespace orvane::graphics::d3d12
