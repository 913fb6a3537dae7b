/*
 * Tracks, in page bitmaps, which guest pages scaled resolve memory holds, with a bitmap for each
 * pixel size, one for resolved pages and a coarse one for groups of 32 pages. Marking a range
 * moves its pages into a single size and sets their groups, and the queries then read those
 * bitmaps. Forget and the global watch for CPU writes both end in ForgetPages, which skips groups
 * whose bit is clear, so a held page must have its group's bit set. All of this state is shared
 * between threads under the global critical mutex.
 */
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
  // Both addresses are inclusive, so a range that touches one byte of a page takes in the whole
  // page.
  return BitRun::FromTo(address_first >> TextureKey::kPageSizeLog2,
                        address_last >> TextureKey::kPageSizeLog2);
}
BitRun PagesOf(SharedMemory::Range range) {
  return PagesOf(range.start, range.last());
}
SharedMemory::Range RangeOf(BitRun pages) {
  return {pages.first << TextureKey::kPageSizeLog2, pages.count << TextureKey::kPageSizeLog2};
}

// The units of that size that the run touches, and the bits that such units stand for.
BitRun Coarser(BitRun run, uint32_t unit) {
  // Takes the unit of the last bit, not of the end, so that a run ending on a boundary doesn't
  // reach into the next unit. Pages 30 to 33 give groups 0 and 1, pages 30 and 31 only group 0. An
  // empty run would wrap here.
  return BitRun::FromTo(run.first / unit, (run.end() - 1) / unit);
}
BitRun Finer(BitRun run, uint32_t unit) {
  return {run.first * unit, run.count * unit};
}

// The pages of a group, without those before `pages` in their first group and after in their last.
BitRun PagesOfGroup(uint32_t group, BitRun pages) {
  // For pages 30 to 70, group 0 gives 30 to 31, group 1 gives 32 to 63, and group 2 gives 64 to
  // 70. A group that the pages don't touch at all comes back whole, which ForgetPages relies on
  // when its mask is off.
  const BitRun whole = Finer({group, 1}, kGroupPages);
  const uint32_t last = pages.end() - 1;
  return BitRun::FromTo(pages.first / kGroupPages == group ? pages.first : whole.first,
                        last / kGroupPages == group ? last : whole.end() - 1);
}

}  // namespace

// The watch is the last member declared, so the bitmaps exist before the callback can be given
// this object.
ScaledResolvePages::ScaledResolvePages(SharedMemory& shared_memory)
    : shared_memory_(shared_memory),
      held_{PageBitmap(kPageCount), PageBitmap(kPageCount), PageBitmap(kPageCount),
            PageBitmap(kPageCount), PageBitmap(kPageCount)},
      resolved_(kPageCount),
      groups_(kPageCount / kGroupPages),
      watch_(shared_memory.RegisterGlobalWatch(OnScaledResolveRangeInvalidated, this)) {}

ScaledResolvePages::~ScaledResolvePages() {
  shared_memory_.UnregisterGlobalWatch(watch_);
}

void ScaledResolvePages::MarkResolved(SharedMemory::Range range, uint32_t pixel_size_log2) {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  Hold(PagesOf(range), pixel_size_log2);
  resolved_.Set(PagesOf(range));
}

void ScaledResolvePages::MarkFilled(SharedMemory::Range range, uint32_t pixel_size_log2) {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  Hold(PagesOf(range), pixel_size_log2);
  resolved_.Clear(PagesOf(range));
}

void ScaledResolvePages::Hold(BitRun pages, uint32_t pixel_size_log2) {
  // Clearing every size first keeps a page out of two bitmaps: one held with 4-byte pixels and now
  // written with 8-byte ones leaves held_[2] for held_[3]. The caller holds the mutex.
  for (PageBitmap& of_size : held_) of_size.Clear(pages);
  held_[pixel_size_log2].Set(pages);
  groups_.Set(Coarser(pages, kGroupPages));
}

void ScaledResolvePages::Forget(SharedMemory::Range range) {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  ForgetPages(PagesOf(range));
}

bool ScaledResolvePages::HasResolve(SharedMemory::Range range) const {
  const BitRun pages = PagesOf(range);
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  // A resolved page is also a held one, so clear group bits rule out the range without a look at
  // its pages.
  return groups_.IsAnySet(Coarser(pages, kGroupPages)) && resolved_.IsAnySet(pages);
}

bool ScaledResolvePages::AreResolvesOfSize(SharedMemory::Range range,
                                           uint32_t pixel_size_log2) const {
  bool has_other = false;
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  // Only resolved pages are compared. Filled ones of another size don't count, and a range without
  // resolved pages gives true.
  resolved_.ForEachRun(PagesOf(range), true, [&](BitRun pages) {
    has_other |= !held_[pixel_size_log2].AreAllSet(pages);
  });
  return !has_other;
}

bool ScaledResolvePages::IsHeld(SharedMemory::Range range, uint32_t pixel_size_log2) const {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  return held_[pixel_size_log2].AreAllSet(PagesOf(range));
}

std::vector<ScaledResolvePages::Run> ScaledResolvePages::GetHeld(SharedMemory::Range range) const {
  std::vector<Run> held;
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  // The runs come ordered by pixel size first, not by address.
  for (uint32_t size_log2 = 0; size_log2 < held_.size(); ++size_log2) {
    held_[size_log2].ForEachRun(PagesOf(range), true, [&](BitRun pages) {
      held.push_back({RangeOf(pages), size_log2});
    });
  }
  return held;
}

std::vector<SharedMemory::Range> ScaledResolvePages::GetMissing(SharedMemory::Range range,
                                                                uint32_t pixel_size_log2) const {
  std::vector<SharedMemory::Range> missing;
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  held_[pixel_size_log2].ForEachRun(PagesOf(range), false,
                                    [&](BitRun pages) { missing.push_back(RangeOf(pages)); });
  return missing;
}

void ScaledResolvePages::OnScaledResolveRangeInvalidated(const SharedMemory::Lock&, void* context,
                                                         uint32_t address_first,
                                                         uint32_t address_last,
                                                         bool invalidated_by_gpu) {
  // What resolves and exports write, the texture cache marks itself.
  if (invalidated_by_gpu || address_last < address_first) return;
  static_cast<ScaledResolvePages*>(context)->ForgetPages(PagesOf(address_first, address_last));
}

// Takes no mutex itself, so it must be held on entry, as Forget does.
void ScaledResolvePages::ForgetPages(BitRun pages) {
  BitRun groups = Coarser(pages, kGroupPages);
  // Without the mask, the other groups of the blocks that are touched are forgotten too.
  if (!cvars::pre_mask_resolve_l2_block()) {
    // Group 70 lies in block 1, for example, so groups 64 to 127 are visited.
    groups = Finer(Coarser(groups, kBlockGroups), kBlockGroups);
  }
  groups_.ForEachRun(groups, true, [&](BitRun held) {
    for (uint32_t group = held.first; group < held.end(); ++group) {
      const BitRun forgotten = PagesOfGroup(group, pages);
      resolved_.Clear(forgotten);
      bool is_any_held = false;
      for (PageBitmap& of_size : held_) {
        of_size.Clear(forgotten);
        is_any_held |= of_size.IsAnySet(Finer({group, 1}, kGroupPages));
      }
      // The group's bit goes only when no size has a page left in it. If pages 30 and 31 are
      // forgotten while page 5 is still held, group 0 stays set, or a later write to page 5 would
      // be skipped.
      if (!is_any_held) groups_.Clear({group, 1});
    }
  });
}

}  // namespace orvane::graphics
