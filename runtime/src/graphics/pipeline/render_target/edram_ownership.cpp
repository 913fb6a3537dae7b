/*
 * Keeps the owners of all EDRAM tiles as a sorted list of spans without gaps. Reset starts with
 * one span over everything. Claim first looks for a change, then cuts spans at the ends of its
 * range, rewrites those between and merges equal neighbours.
 */
#include <orvane/graphics/pipeline/render_target/edram_ownership.h>

namespace orvane::graphics {

void EdramOwnership::Reset(RenderTargetKey owner) {
  spans_.assign(1, {0, kEdramTileCount, {.owner = owner}});
}

void EdramOwnership::Claim(TileRange range, RenderTargetKey key, bool with_host_depth) {
  const auto claimed = [&](TileOwners owners) {
    owners.owner = key;
    if (with_host_depth) {
      (key.depth_format() == DepthRenderTargetFormat::kD24S8 ? owners.host_depth_owner_unorm24
                                                             : owners.host_depth_owner_float24) =
          key;
    }
    return owners;
  };
  // Most draws go where the one before went.
  bool changes = false;
  ForEachSpan(range, [&](const OwnershipSpan& span, uint32_t) {
    changes |= claimed(span.owners) != span.owners;
  });
  if (!changes) return;

  ForEachPiece(range, [&](uint32_t start, uint32_t end, uint32_t) {
    // The start is cut first: the cut at the end inserts behind it, so this index stays right.
    const size_t first = SplitAt(start);
    const size_t behind = SplitAt(end);
    for (size_t i = first; i < behind; ++i) spans_[i].owners = claimed(spans_[i].owners);
  });
  MergeNeighbours();
}

size_t EdramOwnership::Find(uint32_t tile) const {
  // Finds the first span that ends after the tile: with spans 0 to 10 and 10 to 20, tile 10 gives
  // index 1. A tile at the very end gives size().
  return static_cast<size_t>(std::ranges::upper_bound(spans_, tile, {}, &OwnershipSpan::end_tile) -
                             spans_.begin());
}

size_t EdramOwnership::SplitAt(uint32_t tile) {
  const size_t index = Find(tile);
  if (index == spans_.size() || spans_[index].start_tile == tile) return index;
  const OwnershipSpan rest = {tile, spans_[index].end_tile, spans_[index].owners};
  spans_[index].end_tile = tile;
  spans_.insert(spans_.begin() + static_cast<ptrdiff_t>(index) + 1, rest);
  return index + 1;
}

void EdramOwnership::MergeNeighbours() {
  size_t last = 0;
  for (size_t i = 1; i < spans_.size(); ++i) {
    if (spans_[i].owners == spans_[last].owners) {
      spans_[last].end_tile = spans_[i].end_tile;
    } else {
      spans_[++last] = spans_[i];
    }
  }
  spans_.resize(last + 1);
}

}  // namespace orvane::graphics
