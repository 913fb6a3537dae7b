// The image that an icon's handle stands for, for displays that show icons.
#pragma once

#include <compat/image.h>
#include <windef.h>

#include <span>
#include <vector>

namespace compat {

struct Icon {
  std::vector<BYTE> image;        // a PNG, or a bitmap from its header on
  std::vector<BYTE> large_image;  // if its file has a larger one, for desktops that want more
};
const Icon& IconOf(HICON icon);

// Not premultiplied. Empty for what is damaged or larger than any icon.
Image DecodeIconImage(std::span<const BYTE> image);

}  // namespace compat
