/*
 * Backs D3D12 heaps with shared memory and shows tiles of that memory inside reserved buffers.
 * Heap::Create checks the description, rounds the size up to whole tiles and maps the memory,
 * which the heap owns until its destructor unmaps it. An update of tile mappings takes two steps:
 * FindRuns checks the arguments and turns them into runs, and MapInto then maps one run without
 * checks of its own.
 */
#include "tiles.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "d3d12/report.h"
#include "resource.h"

namespace compat::d3d12 {
namespace {

// Null when the system has none. The file is closed at once, as there can be more heaps than a
// process may have open files.
uint8_t* MapSharedMemory(size_t size) {
  const int file = memfd_create("d3d12 heap", MFD_CLOEXEC);
  if (file < 0) return nullptr;
  void* memory = MAP_FAILED;
  // A new memory file is empty, so it needs its size first; touching a mapping past the end of its
  // file raises SIGBUS.
  if (ftruncate(file, static_cast<off_t>(size)) == 0) {
    memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  }
  close(file);
  return memory == MAP_FAILED ? nullptr : static_cast<uint8_t*>(memory);
}

// Rounds up without adding to the size first, which could wrap: 65537 bytes make 1 + 1 = 2 tiles.
uint64_t TilesFor(uint64_t size) {
  return size / kTileBytes + (size % kTileBytes != 0);
}

}  // namespace

HRESULT Heap::Create(const D3D12_HEAP_DESC* description, REFIID id, void** heap) {
  if (!description || description->SizeInBytes == 0) {
    return Refuse(E_INVALIDARG, "CreateHeap: a heap without bytes");
  }
  const auto kinds =
      description->Flags & (D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS | D3D12_HEAP_FLAG_DENY_BUFFERS);
  if (description->Properties.Type != D3D12_HEAP_TYPE_DEFAULT ||
      kinds != D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS) {
    return Refuse(E_INVALIDARG, "CreateHeap: only default heaps for buffers are supported");
  }
  if (!heap) return S_FALSE;
  const size_t size = TilesFor(description->SizeInBytes) * kTileBytes;
  uint8_t* const memory = MapSharedMemory(size);
  if (!memory) return Refuse(E_OUTOFMEMORY, "CreateHeap: not enough memory for %zu bytes", size);
  return HandOut(new Heap({memory, size}), id, heap);
}

Heap::~Heap() {
  munmap(memory_.data(), memory_.size());
}

// MREMAP_FIXED replaces whatever the buffer showed at these addresses. The second view is of the
// same pages only because the heap is mapped as MAP_SHARED.
void Heap::MapInto(Resource& buffer, const TileRun& run) const {
  // An old size of 0 asks for a second view instead of a move.
  if (mremap(&memory_[run.heap_tile * kTileBytes], 0, run.count * kTileBytes,
             MREMAP_MAYMOVE | MREMAP_FIXED,
             buffer.data() + run.buffer_tile * kTileBytes) == MAP_FAILED) {
    Report("UpdateTileMappings: %s", std::strerror(errno));
  }
}

// Regions and ranges each make one row of tiles, and the two rows are paired.
const char* TileUpdate::FindRuns(const Resource& buffer, const Heap& heap,
                                 std::vector<TileRun>& runs) const {
  if (!buffer.is_reserved()) return "a resource that is not reserved";
  if (!heap_range_starts) return "no places in the heap";
  if (region_count > 1 && !region_starts) return "several regions without starts";
  if (range_count > 1 && !range_tile_counts) return "several ranges without sizes";

  const uint64_t buffer_tiles = TilesFor(buffer.size());
  UINT range = 0;
  uint64_t used_of_range = 0;
  // The place in the ranges carries over from region to region. With a region of 5 tiles and
  // ranges of 3 and 4, the runs have 3 and 2 tiles, and the next region goes on at the third tile
  // of the second range.
  for (UINT region = 0; region < region_count; ++region) {
    if (region_sizes && region_sizes[region].UseBox) return "a box of tiles in a buffer";
    uint64_t tile = region_starts ? region_starts[region].X : 0;
    // Without sizes a region is one tile; without starts as well, it is the whole buffer.
    const uint64_t end = tile + (region_sizes    ? region_sizes[region].NumTiles
                                 : region_starts ? 1
                                                 : buffer_tiles);
    if (end > buffer_tiles) return "tiles outside of the buffer";

    while (tile < end) {
      if (range == range_count) return "fewer tiles in the ranges than in the regions";
      if (range_flags && range_flags[range] != D3D12_TILE_RANGE_FLAG_NONE) {
        return "an unsupported kind of range";
      }
      // Without sizes there is at most one range, which then has no end of its own.
      const uint64_t range_size = range_tile_counts ? range_tile_counts[range] : UINT64_MAX;
      const TileRun run = {tile, heap_range_starts[range] + used_of_range,
                           std::min(end - tile, range_size - used_of_range)};
      if (run.heap_tile + run.count > heap.tile_count()) return "tiles outside of the heap";
      // A range of no tiles adds no run, but the test below still steps past it.
      if (run.count != 0) runs.push_back(run);
      tile += run.count;
      used_of_range += run.count;
      if (used_of_range == range_size) {
        ++range;
        used_of_range = 0;
      }
    }
  }
  return nullptr;
}

}  // namespace compat::d3d12
