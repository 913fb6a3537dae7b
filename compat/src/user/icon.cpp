/*
 * Picks images out of icon resources and keeps copies of them behind HICON handles. LoadIconW
 * finds the resource, lets FindImage choose one image for each of two sizes, and Make copies them
 * into an Icon whose address is the handle. IconOf and DestroyIcon turn the handle back into that
 * pointer.
 */
#include "icon.h"

#include <errhandlingapi.h>
#include <libloaderapi.h>
#include <winerror.h>
#include <winuser.h>

#include <cstring>
#include <span>

namespace compat {
namespace {

constexpr int kDefaultSize = 32;
constexpr int kLargeSize = 128;

bool IsImage(std::span<const BYTE> bytes) {
  constexpr BYTE kPng[] = {0x89, 'P', 'N', 'G'};
  constexpr BYTE kBitmap[] = {40, 0, 0, 0};  // the size of its header
  // The length is tested first, so memcmp has its four bytes.
  return bytes.size() > 40 && (std::memcmp(bytes.data(), kPng, sizeof kPng) == 0 ||
                               std::memcmp(bytes.data(), kBitmap, sizeof kBitmap) == 0);
}

HICON Make(std::span<const BYTE> image, std::span<const BYTE> large = {}) {
  if (IsImage(image)) {
    return reinterpret_cast<HICON>(
        new Icon{{image.begin(), image.end()}, {large.begin(), large.end()}});
  }
  SetLastError(ERROR_RESOURCE_DATA_NOT_FOUND);
  return nullptr;
}

// An icon file: a header, then an entry for each image.
struct FileHeader {
  WORD reserved;
  WORD type;
  WORD count;
};
struct FileEntry {
  BYTE width;  // 0 means 256
  BYTE height;
  BYTE colors;
  BYTE reserved;
  WORD planes;
  WORD bits;
  DWORD size;
  DWORD offset;
};

// The smallest image that is large enough, or the largest.
std::span<const BYTE> FindImage(std::span<const BYTE> file, int wanted) {
  FileHeader header;
  if (file.size() < sizeof header) return {};
  // Copied rather than cast, since resource bytes need not be aligned.
  std::memcpy(&header, file.data(), sizeof header);
  std::span<const BYTE> best;
  int best_width = 0;
  for (size_t i = 0; i < header.count; ++i) {
    FileEntry entry;
    const size_t at = sizeof header + i * sizeof entry;
    if (file.size() < at + sizeof entry) break;
    std::memcpy(&entry, file.data() + at, sizeof entry);
    // In this order the subtraction cannot go below zero, whereas offset + size could wrap in 32
    // bits.
    if (entry.offset > file.size() || entry.size > file.size() - entry.offset) continue;
    const int width = entry.width == 0 ? 256 : entry.width;
    // Until the wanted width is reached, wider wins; after that, narrower wins if still wide
    // enough. For 32, widths 16, 256 and 32 are taken in turn; for 128 the choice stays at 256.
    const bool is_better =
        best_width < wanted ? width > best_width : width >= wanted && width < best_width;
    if (!is_better) continue;
    best = file.subspan(entry.offset, entry.size);
    best_width = width;
  }
  return best;
}

}  // namespace

const Icon& IconOf(HICON icon) {
  return *reinterpret_cast<const Icon*>(icon);
}

}  // namespace compat

HICON LoadIconW(HINSTANCE instance, LPCWSTR name) {
  const HRSRC resource = FindResourceW(instance, name, RT_GROUP_ICON);
  if (!resource) return nullptr;
  const std::span file(static_cast<const BYTE*>(LockResource(LoadResource(instance, resource))),
                       SizeofResource(instance, resource));
  const auto image = compat::FindImage(file, compat::kDefaultSize);
  const auto large_image = compat::FindImage(file, compat::kLargeSize);
  // Equal data pointers mean that both searches chose the same image, which is then stored once,
  // with an empty large_image.
  return compat::Make(image, large_image.data() != image.data() ? large_image : image.first(0));
}

HICON CreateIconFromResourceEx(const BYTE* image, DWORD size, BOOL, DWORD, int, int, UINT) {
  return compat::Make({image, size});
}

BOOL DestroyIcon(HICON icon) {
  // The handle owns its copies and may be destroyed once; deleting null does nothing.
  delete reinterpret_cast<compat::Icon*>(icon);
  return TRUE;
}
