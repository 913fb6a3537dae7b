// Writes delta patches, which turn the header and the image of one executable file into another's.
#pragma once

#include <image_builder/xex_file.h>

#include <cstdint>
#include <optional>

namespace orvane::image_builder {

struct PatchOptions {
  uint32_t window_size = 0x8000;
  uint32_t base_version = 0x10000010;  // 0.1.0.16
  uint32_t new_version = 0x11000010;
  // A part of the old image that moves before the deltas apply; offsets count from the base.
  uint32_t move_from = 0;             // not 0 when something moves
  std::optional<uint32_t> move_size;  // without it all of the image stays where it is
  uint32_t move_to = 0;
};

XexFile BuildPatch(const XexFile& old_file, const XexFile& new_file,
                   const PatchOptions& options = {});

}  // namespace orvane::image_builder
