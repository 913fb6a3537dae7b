// Which render target holds the current contents of each tile of the embedded framebuffer. It knows
// keys only; the render target cache owns it and uses it on the GPU's own thread.
#pragma once

#include <orvane/graphics/pipeline/render_target/render_target_key.h>

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace orvane::graphics {

// Empty keys stand for nobody.
struct TileOwners {
  bool operator==(const TileOwners&) const = default;

  RenderTargetKey host_depth_owner(DepthRenderTargetFormat format) const {
    return format == DepthRenderTargetFormat::kD24S8 ? host_depth_owner_unorm24
                                                     : host_depth_owner_float24;
  }

  RenderTargetKey owner{};
  // The last depth targets here whose host format holds more than the guest's 24 bits. Where the
  // guest's value has not changed since, theirs is the better one.
  RenderTargetKey host_depth_owner_unorm24{};
  RenderTargetKey host_depth_owner_float24{};
};

struct OwnershipSpan {
  uint32_t start_tile;
  uint32_t end_tile;
  TileOwners owners;
};

// Tiles that go on at 0 after the last one. More than all of them are all of them.
struct TileRange {
  uint32_t start = 0;
  uint32_t length = 0;
};

class EdramOwnership {
 public:
  EdramOwnership() { Reset(); }

  // In order and without gaps; neighbours differ in their owners.
  std::span<const OwnershipSpan> spans() const { return spans_; }

  // All tiles to one owner, or to nobody.
  void Reset(RenderTargetKey owner = {});

  // Makes the key the owner of the range and, if asked, of its host depth.
  void Claim(TileRange range, RenderTargetKey key, bool with_host_depth);

  // Calls visit(span, distance) for the spans in the range, cut to it and in its order, with the
  // number of tiles from the range's start to the span's.
  template <typename Visit>
  void ForEachSpan(TileRange range, Visit&& visit) const {
    ForEachPiece(range, [&](uint32_t start, uint32_t end, uint32_t distance) {
      for (size_t i = Find(start); i < spans_.size() && spans_[i].start_tile < end; ++i) {
        const OwnershipSpan span = {std::max(spans_[i].start_tile, start),
                                    std::min(spans_[i].end_tile, end), spans_[i].owners};
        visit(span, distance + span.start_tile - start);
      }
    });
  }

 private:
  // Up to the end of the EDRAM, then from its start.
  template <typename Visit>
  static void ForEachPiece(TileRange range, Visit&& visit) {
    const uint32_t start = range.start % kEdramTileCount;
    const uint32_t length = std::min(range.length, kEdramTileCount);
    const uint32_t first = std::min(length, kEdramTileCount - start);
    if (first) visit(start, start + first, 0u);
    if (length > first) visit(0u, length - first, first);
  }

  size_t Find(uint32_t tile) const;
  // The index of the span that starts at the tile afterwards.
  size_t SplitAt(uint32_t tile);
  void MergeNeighbours();

  std::vector<OwnershipSpan> spans_;
};

}  // namespace orvane::graphics
