// The primitive processor's ways of rewriting a guest's index buffer.
#include <orvane/graphics/primitives/primitive_processor.h>
#include <orvane/system/memory.h>

#include <span>

#include "index_kernels.h"
#include "index_patterns.h"

namespace orvane::graphics {
namespace {

using xenos::Endian;
using xenos::IndexFormat;
using xenos::PrimitiveType;
using Segment = PrimitiveProcessor::Segment;

// A view of guest memory and not a copy, with the indices still in the guest's byte order.
template <typename Index>
std::span<const Index> IndicesOf(const memory::Memory& memory, const ConvertedIndexKey& key) {
  const uint8_t* const first = memory.TranslatePhysical(memory::PhysicalAddress{key.base});
  return {reinterpret_cast<const Index*>(first), key.count};
}

// The bits of a stored index that the console looks at.
uint32_t MaskOf(const ConvertedIndexKey& key) {
  // Swapping the mask once saves swapping each index before it is compared. For k8In32 the 24 bits
  // 0x00FFFFFF become 0xFFFFFF00.
  return xenos::SwapWord(xenos::kVertexIndexMask, key.endian);
}

// Leaves out what is too short to draw anything.
template <typename Index>
void SplitAtResets(std::span<const Index> indices, const ConvertedIndexKey& key,
                   std::vector<Segment>& segments) {
  segments.clear();
  // For a triangle strip 0 1 2 R 3 4 R 5 6 7 the segments are {0, 3} and {7, 3}; the two indices
  // between the resets make no triangle and are dropped.
  uint32_t first = 0;
  const auto end_at = [&](uint32_t end) {
    if (GetHostIndexCount(PatternOf(key.converted_type), end - first) != 0) {
      segments.push_back({first, end - first});
    }
    first = end + 1;
  };
  if (key.reset_index) {
    const uint32_t mask = MaskOf(key), reset_index = *key.reset_index;
    for (uint32_t i = 0; i < key.count; ++i) {
      if ((indices[i] & mask) == reset_index) end_at(i);
    }
  }
  // The last run ends with the buffer and not with a reset.
  end_at(key.count);
}

}  // namespace

// For as many indices as the entry says.
template <typename Index>
Index* PrimitiveProcessor::RequestOutput(const ConvertedIndexKey& key, ConvertedIndexEntry& entry) {
  entry.index_buffer_source = IndexBufferSource::kConverted;
  entry.index_format = sizeof(Index) == 2 ? IndexFormat::kInt16 : IndexFormat::kInt32;
  const bool mirrors_guest = key.converted_type == PrimitiveType::kNone;
  // The start of a widened buffer has to suit its wider indices.
  const uint32_t original = key.base & ~uint32_t{sizeof(Index) - 1};
  // host_vertex_count is the size of the request, so it has to be final by now.
  return static_cast<Index*>(RequestConvertedIndexBuffer(entry.index_format,
                                                         entry.host_vertex_count, mirrors_guest,
                                                         original, entry.index_buffer_handle));
}

// Returns true with the entry untouched if the guest's buffer will do as it is, and false if there
// is no buffer for the output.
bool PrimitiveProcessor::ReplaceResetIndex16(const ConvertedIndexKey& key,
                                             ConvertedIndexEntry& entry) {
  const auto indices = IndicesOf<uint16_t>(memory_, key);
  const auto reset_index = static_cast<uint16_t>(*key.reset_index);
  const auto rewrite = [&](auto* output) {
    if (output) index_kernels::ReplaceReset(output, indices, reset_index);
    return output != nullptr;
  };
  const index_kernels::Occurrences found = index_kernels::Scan(indices, reset_index);
  // The host would take vertex 0xFFFF for a restart, whether the guest has any or not.
  if (found.all_ones) return rewrite(RequestOutput<uint32_t>(key, entry));
  return !found.reset_index || rewrite(RequestOutput<uint16_t>(key, entry));
}

bool PrimitiveProcessor::ReplaceResetIndex32(const ConvertedIndexKey& key,
                                             ConvertedIndexEntry& entry) {
  const auto indices = IndicesOf<uint32_t>(memory_, key);
  // As among 16 bits, all ones would cut the host's strip although the guest means a vertex.
  if (!index_kernels::Contains(indices, MaskOf(key), *key.reset_index) &&
      !index_kernels::Contains(indices, UINT32_MAX, UINT32_MAX)) {
    return true;
  }
  uint32_t* const output = RequestOutput<uint32_t>(key, entry);
  // Checked before the entry's byte order is changed below. Where the kernel does the swapping,
  // the shader must no longer do it.
  if (!output) return false;
  // A host of 24 bits would cut off a part of an index that is still swapped.
  const Endian swap = host_.full_32bit_vertex_indices
                          ? Endian::kNone
                          : std::exchange(entry.shader_index_endian, Endian::kNone);
  index_kernels::ReplaceReset(output, indices, MaskOf(key), *key.reset_index, swap);
  return true;
}

bool PrimitiveProcessor::CutTo24Bits(const ConvertedIndexKey& key, ConvertedIndexEntry& entry) {
  uint32_t* const output = RequestOutput<uint32_t>(key, entry);
  if (!output) return false;
  // The mask is in stored order and so applies before the swap: for k8In32, 0x332211AB becomes
  // 0x33221100 and then 0x00112233.
  index_kernels::MaskAndSwap(output, IndicesOf<uint32_t>(memory_, key), MaskOf(key), key.endian);
  entry.shader_index_endian = Endian::kNone;
  return true;
}

// Goes over the segments twice: first to add up the size, since the buffer is requested as a
// whole, then to write them one after another. The output has no resets left in it, so
// primitive_restart is cleared.
template <typename Index>
bool PrimitiveProcessor::ConvertPrimitivesOf(const ConvertedIndexKey& key,
                                             ConvertedIndexEntry& entry) {
  const auto indices = IndicesOf<Index>(memory_, key);
  SplitAtResets(indices, key, segments_);
  entry.primitive_restart = false;
  // Several loops cannot share one strip without restarts, so they become separate lines: loops of
  // 4 and 3 vertices take 8 + 6 = 14 indices.
  entry.is_line_list = key.converted_type == PrimitiveType::kLineLoop && segments_.size() > 1;
  const IndexPattern pattern =
      entry.is_line_list ? IndexPattern::kLoopAsLines : PatternOf(key.converted_type);
  entry.host_vertex_count = 0;
  for (const Segment& segment : segments_) {
    entry.host_vertex_count += GetHostIndexCount(pattern, segment.count);
  }

  Index* output = RequestOutput<Index>(key, entry);
  if (!output) return false;
  const bool is_cut = key.format == IndexFormat::kInt32 && !host_.full_32bit_vertex_indices;
  // The cut below also swaps, and the shader must not swap a second time.
  if (is_cut) entry.shader_index_endian = Endian::kNone;
  for (const Segment& segment : segments_) {
    const Index* const first = &indices[segment.first];
    // Patterns count from the start of their segment. These indices stay in the guest's byte
    // order, which is left to the shader.
    const auto as_stored = [=](uint32_t i) { return first[i]; };
    const auto cut = [=, endian = key.endian](uint32_t i) {
      // The swap comes first here, so the mask is the plain one, unlike in CutTo24Bits.
      return xenos::SwapWord(first[i], endian) & xenos::kVertexIndexMask;
    };
    // The returned pointer is where the next segment goes on.
    output = is_cut ? WritePattern(output, pattern, segment.count, cut)
                    : WritePattern(output, pattern, segment.count, as_stored);
  }
  return true;
}

bool PrimitiveProcessor::ConvertPrimitives(const ConvertedIndexKey& key,
                                           ConvertedIndexEntry& entry) {
  return key.format == IndexFormat::kInt16 ? ConvertPrimitivesOf<uint16_t>(key, entry)
                                           : ConvertPrimitivesOf<uint32_t>(key, entry);
}

}  // namespace orvane::graphics
