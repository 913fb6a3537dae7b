/*
 * Walks the vertex fetch constants that a shader uses and requests the memory of those not yet
 * marked as in sync. A success sets the slot's bit, so that later draws skip it until the bit is
 * cleared. Writes to memory arrive through a global watch, whose callback only raises a flag; the
 * next Request turns that into a full invalidation.
 */
#include "graphics/d3d12/commands/draw/vertex_buffers.h"

#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/platform/bits.h>

namespace orvane::graphics::d3d12 {
namespace {

using xenos::FetchConstantType;

bool IsBuffer(const xenos::VertexFetchConstant& fetch) {
  return fetch.type == FetchConstantType::kVertex ||
         (fetch.type == FetchConstantType::kInvalidVertex &&
          cvars::gpu_allow_invalid_fetch_constants());
}

void LogMissing(uint32_t slot, const xenos::VertexFetchConstant& fetch) {
  const auto words = fetch.words();
  // Request has already tried a constant that counts as a buffer, so here it was the memory
  // request that failed.
  if (IsBuffer(fetch)) {
    log::Error(log::gpu_category(),
               "Failed to request vertex buffer at 0x{:08X} (size {}) in the shared memory",
               fetch.address_bytes(), fetch.size_bytes());
  } else if (fetch.type == FetchConstantType::kInvalidVertex) {
    log::Warn(log::gpu_category(),
              "Vertex fetch constant {} ({:08X} {:08X}) has \"invalid\" type! This is incorrect "
              "behavior, but you can try bypassing this by launching Brindle with "
              "--gpu_allow_invalid_fetch_constants=true.",
              slot, words[0], words[1]);
  } else {
    log::Warn(log::gpu_category(),
              "Vertex fetch constant {} ({:08X} {:08X}) is completely invalid!", slot, words[0],
              words[1]);
  }
}

}  // namespace

VertexBuffers::VertexBuffers(const RegisterFile& registers, SharedMemory& shared_memory)
    : registers_(registers),
      shared_memory_(shared_memory),
      watch_(shared_memory.RegisterGlobalWatch(
          [](const SharedMemory::Lock&, void* self, uint32_t, uint32_t, bool) {
            static_cast<VertexBuffers*>(self)->is_memory_written_ = true;
          },
          this)) {}

// The callback holds a plain pointer to this object, so it must not outlive it.
VertexBuffers::~VertexBuffers() {
  shared_memory_.UnregisterGlobalWatch(watch_);
}

bool VertexBuffers::Request(const Shader& shader) {
  // The plain read spares most draws the exchange. The flag is cleared before the ranges are
  // requested, so a write that comes in during the loop raises it again for the next call.
  if (is_memory_written_ && is_memory_written_.exchange(false)) InvalidateVertexBufferCache();
  const auto& used = shader.usage().constant_usage.vertex_fetch_bitmap;
  for (uint32_t word = 0; word < used.size(); ++word) {
    // Each round drops the lowest set bit. Bit 3 of word 1 is slot 35.
    for (uint32_t missing = used[word] & ~in_sync_[word]; missing; missing &= missing - 1) {
      const uint32_t slot = word * 32 + tzcnt(missing), bit = 1u << tzcnt(missing);
      const xenos::VertexFetchConstant fetch = registers_.GetVertexFetch(slot);
      if (IsBuffer(fetch) &&
          shared_memory_.RequestRange(fetch.address_bytes(), fetch.size_bytes())) {
        in_sync_[word] |= bit;
      } else if (shader.type() == ShaderType::kVertex) {
        LogMissing(slot, fetch);
        // Slots that succeeded before this one keep their bits, so a retry asks only for the rest.
        return false;
      } else if (!(missed_by_pixels_[word] & bit)) {
        // The slot stays out of sync and is requested again by the next shader that uses it, but
        // without another message.
        LogMissing(slot, fetch);
        missed_by_pixels_[word] |= bit;
      }
    }
  }
  return true;
}

}  // namespace orvane::graphics::d3d12
