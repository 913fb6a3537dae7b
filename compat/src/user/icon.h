// The image behind an icon's handle, for displays that show icons.
#pragma once

#include <windef.h>

#include <vector>

namespace compat {

struct Icon {
  std::vector<BYTE> image;  // a PNG, or a bitmap from its header on
};
const Icon& IconOf(HICON icon);

}  // namespace compat
