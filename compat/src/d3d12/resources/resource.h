// Buffers and textures. Their memory is the process's own, so buffers are known to shaders by their
// plain addresses.
#pragma once

#include <atomic>
#include <memory>

#include "d3d12/device_object.h"
#include "formats.h"
#include "memory.h"
#include "texture_layout.h"

namespace compat::d3d12 {

class Resource final : public DeviceObject<ID3D12Resource, ID3D12Pageable> {
 public:
  static HRESULT Create(const D3D12_HEAP_PROPERTIES* heap, const D3D12_RESOURCE_DESC* description,
                        D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE* clear_value,
                        REFIID id, void** resource);
  // A buffer whose memory comes from heaps; see tiles.h.
  static HRESULT CreateReserved(const D3D12_RESOURCE_DESC* description, D3D12_RESOURCE_STATES state,
                                REFIID id, void** resource);
  // Null pointers are views of nothing.
  static Resource* From(ID3D12Resource* resource) { return static_cast<Resource*>(resource); }

  HRESULT Map(UINT subresource, const D3D12_RANGE* read_range, void** data) override;
  void Unmap(UINT subresource, const D3D12_RANGE* written_range) override;
  D3D12_RESOURCE_DESC GetDesc() override { return description_; }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() override;

  const D3D12_RESOURCE_DESC& description() const { return description_; }
  bool is_buffer() const { return description_.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER; }
  bool is_3d() const { return description_.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D; }
  bool is_reserved() const { return is_reserved_; }
  uint8_t* data() const { return memory_.data(); }
  uint64_t size() const { return memory_.size(); }

  // As of the commands carried out so far. Only a strict device follows it.
  D3D12_RESOURCE_STATES state() const { return state_; }
  void set_state(D3D12_RESOURCE_STATES state) { state_ = state; }

  // Of textures.
  const Format& format() const { return *format_; }
  const TextureLayout& layout() const { return layout_; }
  uint32_t sample_count() const { return description_.SampleDesc.Count; }
  uint8_t* LevelData(uint32_t level, uint32_t slice) const {
    return data() + layout_.OffsetOf(level, slice);
  }

  // Texels ready to be read one by one, in the order of the readable layout. Blocks are unpacked
  // when they are first wanted; several threads may want them at once.
  const TextureLayout& readable_layout() const { return unpacked_ ? unpacked_->layout : layout_; }
  uint8_t* ReadableTexels(uint32_t level, uint32_t slice) const {
    return unpacked_ ? Unpack(level, slice) : LevelData(level, slice);
  }
  // To be called after the blocks of a level have changed, while nobody reads them.
  void OnWritten(uint32_t level, uint32_t slice);

 private:
  enum class UnpackState : uint8_t { kStale, kUnpacking, kReady };

  struct Unpacked {
    TextureLayout layout;
    std::unique_ptr<LazyMemory> memory;
    std::unique_ptr<std::atomic<UnpackState>[]> states;  // By subresource.
  };

  Resource(const D3D12_RESOURCE_DESC& description, D3D12_HEAP_TYPE heap_type,
           bool is_reserved = false);
  ~Resource() override;

  uint8_t* Unpack(uint32_t level, uint32_t slice) const;
  void UnpackLevel(uint32_t level, uint32_t slice) const;

  const D3D12_RESOURCE_DESC description_;
  const D3D12_HEAP_TYPE heap_type_;
  const bool is_reserved_;
  const Format* const format_;  // Null for buffers.
  const TextureLayout layout_;
  const LazyMemory memory_;
  std::unique_ptr<Unpacked> unpacked_;  // Of textures in blocks.
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_COMMON;
};

}  // namespace compat::d3d12
