// Delta patches, applied between the two steps of loading.
#include <orvane/core/log.h>
#include <orvane/system/memory.h>
#include <orvane/system/xex_module.h>

#include <algorithm>

#include "system/images/xex_patch.h"

namespace orvane::runtime {
namespace {

// Takes the fields from the lowest bits up, 4, 4, 16 and 8 bits wide: 0x05182D02 gives 2, 0,
// 0x182D and 5, so "2.0.6189.5".
std::string VersionText(uint32_t version) {
  return fmt::format("{}.{}.{}.{}", version & 0xF, version >> 4 & 0xF, version >> 8 & 0xFFFF,
                     version >> 24);
}

}  // namespace

// Runs on the patch's module and rewrites `base` in place. The header comes first because it tells
// the new image size that the later steps work with. Nothing is rolled back: after an error past
// the header step, `base` is neither version.
int XexModule::ApplyPatch(XexModule* base) {
  if (!is_patch()) return kXexPatchIsNone;
  const auto patch = DecodeXexPatchDescriptor(ByteReader(header_));
  const auto format = DecodeXexFileFormat(ByteReader(header_));
  // Must be hashed before PatchXexHeader rewrites the header that holds it.
  const auto signature =
      ByteReader(base->header_)
          .Slice(base->security_info_.signature_offset, XexSecurityInfo::kSignatureSize);
  if (!patch || !format || !signature) {
    log::Error(log::core_category(), "The XEX patch {} has no usable description", path_);
    return kXexPatchDamaged;
  }
  if (sha1::SHA1::Of(*signature) != patch->base_signature_digest) {
    log::Warn(log::core_category(),
              "XEX patch signature hash doesn't match base XEX signature hash, patch will likely "
              "fail!");
  }

  // Taken before ReadSecurityInfo replaces it; the three image steps below need the old size.
  const uint32_t old_size = base->image_size();
  if (const int error = PatchXexHeader(*patch, format->window_size, &base->header_)) return error;
  if (!base->ReadSecurityInfo()) {
    log::Error(log::core_category(), "The header that the XEX patch {} makes is damaged", path_);
    return kXexPatchDamaged;
  }
  if (!base->GrowImage(old_size)) return kXexPatchNoMemory;
  if (format->encryption != 0) return kXexPatchEncrypted;

  const ByteReader data(patch_data_);
  if (const int error = PatchXexImage(*patch, *format, data, old_size, base->image())) {
    log::Error(log::core_category(), "XEX patch application failed, error code {}", error);
    return error;
  }
  // Only after patching, because the move may still read old bytes beyond the new end.
  base->ShrinkImage(old_size);
  log::Info(log::core_category(),
            "XEX patch applied successfully: base version: {}, new version: {}",
            VersionText(patch->base_version), VersionText(patch->new_version));
  return kXexPatchApplied;
}

// Allocates only what lies past placed_size_, then clears everything past the old image, which
// PatchXexImage counts on.
bool XexModule::GrowImage(uint32_t old_size) {
  const uint64_t new_size = claimed_image_size();
  if (new_size > placed_size_) {
    const uint32_t address = base_address_ + placed_size_;
    const uint64_t difference = new_size - placed_size_;
    // An image may not straddle two heaps, even if the next one has room.
    const bool is_same_heap =
        memory()->HeapForAddress(address) == memory()->HeapForAddress(base_address_);
    if (!is_same_heap || !image_memory_.Allocate(address, difference)) {
      log::Error(log::core_category(), "Unable to allocate XEX memory at {:08X}-{:08X}.", address,
                 difference);
      return false;
    }
    placed_size_ = static_cast<uint32_t>(new_size);
  }
  // A raw file may have put something after the old image.
  if (new_size > old_size) std::ranges::fill(image().subspan(old_size, new_size - old_size), 0);
  return true;
}

// An image that shrinks from 0x70000 to 0x50000 bytes gives back 0x20000 bytes from base +
// 0x50000. A failed decommit is logged and does not fail the patch.
void XexModule::ShrinkImage(uint32_t old_size) {
  const uint32_t new_size = image_size();
  if (new_size >= old_size) return;
  const uint32_t address = base_address_ + new_size;
  const uint32_t difference = old_size - new_size;
  placed_size_ = new_size;
  if (!memory()->HeapForAddress(base_address_)->Decommit(address, difference)) {
    log::Error(log::core_category(), "Unable to decommit XEX memory at {:08X}-{:08X}.", address,
               difference);
  }
}

}  // namespace orvane::runtime
