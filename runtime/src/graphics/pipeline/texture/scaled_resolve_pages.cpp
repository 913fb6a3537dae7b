#include "graphics/pipeline/texture/scaled_resolve_pages.h"

#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/texture/texture_key.h>
#include <orvane/ppc/global_region.h>

#include <mutex>

ORVANE_CVAR(bool, pre_mask_resolve_l2_block, true, "GPU",
            "Pre-mask scaled resolve L2 blocks to the write range before iterating");

namespace orvane::graphics {

namespace {

constexpr uint32_t kPageCount = SharedMemory::kBufferSize >> TextureKey::kPageSizeLog2;
constexpr uint32_t kGroupPages = 32;
constexpr uint32_t kBlockGroups = 64;  // 8 MiB.

BitRun PagesOf(uint32_t address_first, uint32_t address_last) {
  return BitRun::FromTo(address_first >> TextureKey::kPageSizeLog2,
                        address_last >> TextureKey::kPageSizeLog2);
}

// The units of that size that the run touches, and the bits that such units stand for.
BitRun Coarser(BitRun run, uint32_t unit) {
  return BitRun::FromTo(run.first / unit, (run.end() - 1) / unit);
}
BitRun Finer(BitRun run, uint32_t unit) {
  return {run.first * unit, run.count * unit};
}

// The pages of a group, without those before `pages` in their first group and after in their last.
BitRun PagesOfGroup(uint32_t group, BitRun pages) {
  const BitRun whole = Finer({group, 1}, kGroupPages);
  const uint32_t last = pages.end() - 1;
  return BitRun::FromTo(pages.first / kGroupPages == group ? pages.first : whole.first,
                        last / kGroupPages == group ? last : whole.end() - 1);
}

}  // namespace

ScaledResolvePages::ScaledResolvePages(SharedMemory& shared_memory)
    : shared_memory_(shared_memory),
      pages_(kPageCount),
      groups_(kPageCount / kGroupPages),
      watch_(shared_memory.RegisterGlobalWatch(OnScaledResolveRangeInvalidated, this)) {}

ScaledResolvePages::~ScaledResolvePages() {
  shared_memory_.UnregisterGlobalWatch(watch_);
}

void ScaledResolvePages::Mark(SharedMemory::Range range) {
  const BitRun pages = PagesOf(range.start, range.last());
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  pages_.Set(pages);
  groups_.Set(Coarser(pages, kGroupPages));
}

bool ScaledResolvePages::IsAnyMarked(SharedMemory::Range range) const {
  const BitRun pages = PagesOf(range.start, range.last());
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  return groups_.IsAnySet(Coarser(pages, kGroupPages)) && pages_.IsAnySet(pages);
}

bool ScaledResolvePages::AreAllMarked(SharedMemory::Range range) const {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  return pages_.AreAllSet(PagesOf(range.start, range.last()));
}

std::vector<SharedMemory::Range> ScaledResolvePages::GetUnmarked(SharedMemory::Range range) const {
  std::vector<SharedMemory::Range> unmarked;
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  pages_.ForEachRun(PagesOf(range.start, range.last()), false, [&](BitRun run) {
    unmarked.push_back(
        {run.first << TextureKey::kPageSizeLog2, run.count << TextureKey::kPageSizeLog2});
  });
  return unmarked;
}

void ScaledResolvePages::OnScaledResolveRangeInvalidated(const SharedMemory::Lock&, void* context,
                                                         uint32_t address_first,
                                                         uint32_t address_last,
                                                         bool invalidated_by_gpu) {
  // What the GPU writes is the resolve that the marks stand for.
  if (invalidated_by_gpu || address_last < address_first) return;
  static_cast<ScaledResolvePages*>(context)->Unmark(PagesOf(address_first, address_last));
}

void ScaledResolvePages::Unmark(BitRun pages) {
  BitRun groups = Coarser(pages, kGroupPages);
  // Without the mask, the other groups of the blocks that are touched lose their marks too.
  if (!cvars::pre_mask_resolve_l2_block()) {
    groups = Finer(Coarser(groups, kBlockGroups), kBlockGroups);
  }
  groups_.ForEachRun(groups, true, [&](BitRun marked) {
    for (uint32_t group = marked.first; group < marked.end(); ++group) {
      pages_.Clear(PagesOfGroup(group, pages));
      if (!pages_.IsAnySet(Finer({group, 1}, kGroupPages))) groups_.Clear({group, 1});
    }
  });
}

}  // namespace orvane::graphics
