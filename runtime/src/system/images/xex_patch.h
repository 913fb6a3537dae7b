// Delta patches of executable files: what they do to the header and to the image of the base.
#pragma once

#include <orvane/core/byte_reader.h>
#include <orvane/system/xex_format.h>

#include <cstdint>
#include <span>
#include <vector>

namespace orvane::runtime {

// Results of applying a patch; others come from the LZX decoder and may coincide with these.
enum XexPatchResult : int {
  kXexPatchApplied = 0,
  kXexPatchIsNone = 1,
  kXexPatchHeaderSourceOutside = 2,
  kXexPatchHeaderSourceTooLarge = 3,
  kXexPatchHeaderTargetOutside = 4,
  kXexPatchHeaderTargetTooLarge = 5,
  kXexPatchNoMemory = 6,
  kXexPatchDamaged = 7,  // a descriptor, header or image range that cannot be
  kXexPatchEncrypted = 8,
  kXexPatchWrongDigest = 9,
};

// Turns the base's header area into the new version's, and its length with it.
int PatchXexHeader(const XexPatchDescriptor& patch, uint32_t window_size,
                   std::vector<uint8_t>* header);

// Turns the old image into the new one. `image` holds either and is zero past the old one.
int PatchXexImage(const XexPatchDescriptor& patch, const XexFileFormat& format,
                  const ByteReader& patch_data, uint32_t old_size, std::span<uint8_t> image);

}  // namespace orvane::runtime
