// Reserved buffers, and the heaps that are mapped into them.
#include <compat/device.h>
#include <gmock/gmock.h>
#include <sys/mman.h>

#include <algorithm>
#include <filesystem>

#include "test_device.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Heap = ComPtr<ID3D12Heap>;

// 64 KiB, the unit in which reserved buffers are mapped.
constexpr uint64_t kTile = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;

class TilesTest : public ::testing::Test {
 protected:
  // Takes up addresses only; memory comes with Map. The size need not be a multiple of a tile: the
  // tests also reserve 4 bytes.
  Resource Reserve(uint64_t size) {
    const D3D12_RESOURCE_DESC description = BufferDescription(size);
    Resource buffer;
    EXPECT_EQ(device_->CreateReservedResource(&description, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                              IID_PPV_ARGS(&buffer)),
              S_OK);
    return buffer;
  }
  // The result is not checked here, since RefusesWhatDoesNotFit expects a null heap from some
  // calls.
  Heap CreateHeap(uint32_t tiles, D3D12_HEAP_FLAGS flags = D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS) {
    const D3D12_HEAP_DESC description = {tiles * kTile, {D3D12_HEAP_TYPE_DEFAULT}, 0, flags};
    Heap heap;
    device_->CreateHeap(&description, IID_PPV_ARGS(&heap));
    return heap;
  }
  // One region of the buffer and one range of the heap, so the same count serves for both. A null
  // heap is passed on, which one of the refusals relies on.
  void Map(const Resource& buffer, UINT tile, const Heap& heap, UINT heap_tile, UINT count) {
    const D3D12_TILED_RESOURCE_COORDINATE start = {tile};
    const D3D12_TILE_REGION_SIZE size = {count};
    device_.queue()->UpdateTileMappings(buffer.Get(), 1, &start, &size, heap.Get(), 1, nullptr,
                                        &heap_tile, &count, D3D12_TILE_MAPPING_FLAG_NONE);
  }

  // Each tile is known by its first byte.
  void Mark(const Resource& buffer, uint64_t tile, uint8_t value) {
    // Four bytes, so that the copy also fits into the smallest buffer the tests reserve.
    const Resource source = device_.CreateBuffer(std::vector<uint8_t>(4, value));
    device_.Run(
        [&](auto& list) { list.CopyBufferRegion(buffer.Get(), tile * kTile, source.Get(), 0, 4); });
  }
  // Gathers the first byte of each tile in a small buffer, so that a download takes one byte per
  // tile instead of 64 KiB.
  std::vector<uint8_t> Marks(const Resource& buffer, uint64_t first_tile, uint32_t count) {
    const Resource marks = device_.Create(BufferDescription(count));
    device_.Run([&](auto& list) {
      for (uint32_t i = 0; i < count; ++i) {
        list.CopyBufferRegion(marks.Get(), i, buffer.Get(), (first_tile + i) * kTile, 1);
      }
    });
    return device_.Download(marks.Get());
  }

  TestDevice device_{1};
};

TEST_F(TilesTest, AHeapShowsTheSameBytesWhereverItIsMapped) {
  const Resource whole = Reserve(4 * kTile), scattered = Reserve(6 * kTile), tiny = Reserve(4);
  const Heap heap = CreateHeap(4);
  const UINT heap_start = 0;
  // Without starts, sizes and counts, the region is the whole buffer and the range is as long:
  // tile i shows heap tile i.
  device_.queue()->UpdateTileMappings(whole.Get(), 1, nullptr, nullptr, heap.Get(), 1, nullptr,
                                      &heap_start, nullptr, D3D12_TILE_MAPPING_FLAG_NONE);
  for (uint8_t tile = 0; tile < 4; ++tile) Mark(whole, tile, 10 + tile);

  // Regions and ranges that end in different places.
  const D3D12_TILED_RESOURCE_COORDINATE starts[] = {{4}, {0}};
  // The regions name the buffer's tiles 4, 0, 1, 2 in this order, and the ranges supply heap tiles
  // 2, 3, 0, 1. So tile 4 shows 12, tile 0 shows 13, and tiles 1 and 2 show 10 and 11. Tiles 3 and
  // 5 stay unmapped and are expected to read as 0.
  const D3D12_TILE_REGION_SIZE sizes[] = {{1}, {3}};
  const UINT heap_starts[] = {2, 0}, counts[] = {2, 2};
  device_.queue()->UpdateTileMappings(scattered.Get(), 2, starts, sizes, heap.Get(), 2, nullptr,
                                      heap_starts, counts, D3D12_TILE_MAPPING_FLAG_NONE);
  EXPECT_THAT(Marks(scattered, 0, 6), ElementsAre(13, 10, 11, 0, 12, 0));

  // Heap tile 1 is also tile 2 of the scattered buffer, so the 99 written through the tiny one
  // must appear there, and in tile 0 once that is mapped anew.
  Map(tiny, 0, heap, 1, 1);
  Mark(tiny, 0, 99);
  Map(scattered, 0, heap, 1, 1);
  EXPECT_THAT(Marks(scattered, 0, 3), ElementsAre(99, 10, 99));
}

TEST_F(TilesTest, ManyHeapsCostNeitherFilesNorMemory) {
  // 1568 heaps of 4 MiB each, 6.125 GiB together.
  constexpr uint32_t kHeaps = 1568, kHeapTiles = 64;
  const auto open_files = [] {
    // The iterator has a descriptor of its own open, which counts in both measurements and so
    // cancels out.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  const auto files_before = open_files();
  const uint64_t size = kHeaps * kHeapTiles * kTile;
  const Resource buffer = Reserve(size);
  std::vector<Heap> heaps;
  for (uint32_t i = 0; i < kHeaps; ++i) {
    Map(buffer, i * kHeapTiles, heaps.emplace_back(CreateHeap(kHeapTiles)), 0, kHeapTiles);
  }
  EXPECT_EQ(open_files(), files_before);
  // The last tile of the last heap, read back below through another buffer, shows that the
  // mappings reach the end.
  Mark(buffer, kHeaps * kHeapTiles - 1, 7);
  const Resource other = Reserve(kTile);
  Map(other, 0, heaps.back(), kHeapTiles - 1, 1);
  EXPECT_THAT(Marks(other, 0, 1), ElementsAre(7));

  // mincore fills one byte for each page of 4096 bytes, and its lowest bit tells whether the page
  // is in memory. The limit of 512 pages is 2 MiB.
  std::vector<uint8_t> pages(size / 4096);
  ASSERT_EQ(mincore(reinterpret_cast<void*>(buffer->GetGPUVirtualAddress()), size, pages.data()),
            0);
  // One page, which may be a huge one.
  EXPECT_LE(std::ranges::count_if(pages, [](uint8_t page) { return page & 1; }), 512);
}

TEST_F(TilesTest, RefusesWhatDoesNotFit) {
  const Resource buffer = Reserve(2 * kTile), committed = device_.Create(BufferDescription(kTile));
  const Heap heap = CreateHeap(2);
  // With a start of ~0u, a 32-bit sum with the count of 2 would wrap to 1 and seem to fit.
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { Map(buffer, 1, heap, 0, 2); }, "outside of the buffer"},
      {[&] { Map(buffer, ~0u, heap, 0, 2); }, "outside of the buffer"},
      {[&] { Map(buffer, 0, heap, ~0u, 2); }, "outside of the heap"},
      {[&] { Map(committed, 0, heap, 0, 1); }, "not reserved"},
      {[&] { Map(buffer, 0, nullptr, 0, 1); }, "no heap"},
      {[&] { EXPECT_FALSE(CreateHeap(0)); }, "without bytes"},
      {[&] { EXPECT_FALSE(CreateHeap(1, D3D12_HEAP_FLAG_NONE)); }, "for buffers"},
  };
  for (const auto& [attempt, message] : cases) {
    // Drops earlier reports, so that the attempt must leave exactly one, with its own message.
    compat::TakeDeviceReports();
    attempt();
    EXPECT_THAT(compat::TakeDeviceReports(), ElementsAre(HasSubstr(message)));
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
