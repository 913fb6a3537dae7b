// Turns the guest's draw, as the registers describe it, into one that the host can rasterize. The
// console has primitives that hosts lack, a reset index of the game's choice, swapped indices, and
// ignores their top byte. Where it can, the processor binds the guest's indices as they are, or a
// built-in buffer of counting patterns; otherwise it converts them for this frame.
//
// The backend's subclass stores the index buffers. The command processor owns it and calls it on
// the GPU's own thread; only MemoryInvalidationCallback is for any thread.
#pragma once

#include <orvane/graphics/pipeline/shader/shader_modification.h>
#include <orvane/graphics/primitives/converted_index_cache.h>
#include <orvane/graphics/registers/xenos.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

namespace orvane::graphics {

class RegisterFile;
class SharedMemory;
class TraceWriter;

class PrimitiveProcessor {
 public:
  static constexpr size_t kNoHandle = SIZE_MAX;

  struct HostDraw {
    bool is_tessellated() const { return IsDomainShader(host_vertex_shader_kind); }

    xenos::PrimitiveType guest_primitive{};
    xenos::PrimitiveType host_primitive{};
    HostVertexShaderType host_vertex_shader_kind{};
    xenos::TessellationMode tessellation_mode{};
    uint32_t guest_index_count = 0;  // No more than the index buffer has.
    uint32_t host_vertex_count = 0;  // 0: there is nothing to draw.
    // Of a line loop without indices that is drawn as a strip: the vertex that is vertex 0 again.
    uint32_t loop_closing_vertex = 0;
    IndexBufferSource index_buffer_source = IndexBufferSource::kNone;
    uint32_t guest_index_address = 0;
    xenos::IndexFormat index_format{};    // Of the buffer that the host binds.
    xenos::Endian shader_index_endian{};  // What is left for the vertex shader to undo.
    bool primitive_restart = false;       // At an index of all ones.
    size_t index_buffer_handle = kNoHandle;
  };

  // What the host can draw by itself.
  struct HostAbilities {
    bool full_32bit_vertex_indices;
    bool triangle_fans;
    bool line_loops;
    bool quad_lists;
    bool point_sprites;
    bool rectangle_lists;
  };

  // Of guest indices between two reset indices.
  struct Segment {
    uint32_t first;
    uint32_t count;
  };

  virtual ~PrimitiveProcessor() = default;

  // False, with the reason in the log and the result untouched, for a draw that has to be skipped.
  // Indices that the host reads from the shared memory have been requested.
  bool Process(HostDraw& result);

  // Forgets the conversions of indices in the range. See SharedMemory's.
  std::pair<uint32_t, uint32_t> MemoryInvalidationCallback(uint32_t physical_address_start,
                                                           uint32_t length, bool exact_range) {
    return cache_.Invalidate(physical_address_start, length, exact_range);
  }

 protected:
  PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                     TraceWriter& trace_writer, SharedMemory& shared_memory);

  bool InitializeCommon(const HostAbilities& host);
  void Shutdown() { cache_.Shutdown(); }
  // Before the frame's converted buffers go.
  void EndFrame() { cache_.Clear(); }

  // Calls the function once, to write the contents.
  virtual bool InitializeBuiltinIndexBuffer(size_t size_bytes, std::function<void(void*)> fill) = 0;
  // Room for indices that draws may use until the frame ends, or null. Co-aligned room begins at
  // the same place within 16 bytes as the original.
  virtual void* RequestConvertedIndexBuffer(xenos::IndexFormat index_format, uint32_t index_count,
                                            bool coalign_for_simd,
                                            uint32_t coalignment_original_address,
                                            size_t& handle_out) = 0;

 private:
  struct BuiltinOffsets {
    size_t expansion = kNoHandle;
    size_t triangle_fans = kNoHandle;
    size_t quad_lists = kNoHandle;
  };
  using Conversion = bool (PrimitiveProcessor::*)(const ConvertedIndexKey&, ConvertedIndexEntry&);

  // The steps of Process.
  bool ChooseHostPrimitive(HostDraw& draw) const;
  bool FindGuestIndices(HostDraw& draw) const;
  std::optional<uint32_t> GetResetIndex(const HostDraw& draw) const;
  void UseExpansionIndices(HostDraw& draw, bool is_indexed) const;
  void UseAutoIndices(HostDraw& draw) const;
  bool UseGuestIndices(HostDraw& draw);
  bool ConvertOnce(const ConvertedIndexKey& key, Conversion conversion, HostDraw& draw);

  // Conversions, in index_conversion.cpp. Each finds the entry describing the guest's own buffer.
  bool ReplaceResetIndex16(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);
  bool ReplaceResetIndex32(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);
  bool CutTo24Bits(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);
  bool ConvertPrimitives(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);
  template <typename Index>
  bool ConvertPrimitivesOf(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);
  template <typename Index>
  Index* RequestOutput(const ConvertedIndexKey& key, ConvertedIndexEntry& entry);

  const RegisterFile& registers_;
  const memory::Memory& memory_;
  TraceWriter& trace_writer_;
  SharedMemory& shared_memory_;

  HostAbilities host_{};  // Less what the configuration wants converted all the same.
  BuiltinOffsets builtin_offsets_;
  std::vector<Segment> segments_;  // Kept for its memory.
  ConvertedIndexCache cache_;
};

}  // namespace orvane::graphics
