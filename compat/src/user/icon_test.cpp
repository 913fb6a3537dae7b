/*
 * Checks icons from resource to pixels. A hand-built icon file is registered as a resource, so
 * LoadIconW has to choose among its entries; a small bitmap with known pixels goes through
 * DecodeIconImage, whole and cut short; and CreateIconFromResourceEx gets bytes with and without
 * an image's signature.
 */
#include "icon.h"

#include <gtest/gtest.h>
#include <winuser.h>

#include <cstring>

#include "kernel/process/resources.h"

namespace compat {
namespace {

// An icon file of 16, 32 and 256 pixels, the images being PNGs in name only, and one entry that
// points outside.
struct File {
  std::vector<BYTE> bytes;

  File() {
    bytes = {0, 0, 1, 0, 4, 0};
    constexpr BYTE kWidths[] = {16, 0, 32, 48};
    // The images start at 70, 120, 170 and 220, so each offset fits into one byte.
    constexpr size_t kImageSize = 50, kFirstImage = 6 + 4 * 16;
    for (size_t i = 0; i < 4; ++i) {
      const BYTE offset = static_cast<BYTE>(kFirstImage + i * kImageSize);
      // The last byte is the highest of the offset. For the fourth entry it adds 1 << 24, far
      // beyond the file.
      bytes.insert(bytes.end(), {kWidths[i], kWidths[i], 0, 0, 1, 0, 32, 0, kImageSize, 0, 0, 0,
                                 offset, 0, 0, static_cast<BYTE>(i == 3)});
    }
    for (const BYTE width : kWidths) {
      // The fifth byte carries the width, by which a test can tell which image was chosen.
      bytes.insert(bytes.end(), {0x89, 'P', 'N', 'G', width});
      bytes.resize(bytes.size() + kImageSize - 5);
    }
  }
};
const File file;
// Has to follow file, whose bytes it points to: statics are initialized from top to bottom.
const Resource resource(RT_GROUP_ICON, u"ICONTEST", file.bytes.data(), file.bytes.size());

TEST(Icon, TakesTheImageOfTheRightSize) {
  const HICON icon = LoadIconW(nullptr, u"ICONTEST");
  ASSERT_TRUE(icon);
  EXPECT_EQ(IconOf(icon).image.size(), 50u);
  EXPECT_EQ(IconOf(icon).image[4], 32);
  EXPECT_TRUE(DestroyIcon(icon));
  EXPECT_FALSE(LoadIconW(nullptr, u"NOSUCHICON"));
}

TEST(Icon, DecodesBitmapsWithinTheirBytes) {
  // 2 x 2 pixels of one bit, red and blue; the lower row first, and its first pixel masked out.
  const uint32_t words[] = {40, 2, 4,        0x10001,  0,    0,    0,    0,
                            0,  0, 0xFF0000, 0x0000FF, 0xC0, 0x40, 0x80, 0};
  const std::span bytes(reinterpret_cast<const BYTE*>(words), sizeof words);
  EXPECT_EQ(DecodeIconImage(bytes).pixels,
            (std::vector<uint32_t>{0xFFFF0000, 0xFF0000FF, 0, 0xFF0000FF}));
  // The bitmap needs all its 64 bytes, so every shorter piece must give nothing.
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_TRUE(DecodeIconImage(bytes.first(size)).pixels.empty()) << size;
  }
  EXPECT_TRUE(DecodeIconImage(std::span(file.bytes).last(50)).pixels.empty()) << "no real PNG";
}

TEST(Icon, RefusesWhatIsNoImage) {
  const BYTE text[64] = "not an image at all";
  EXPECT_FALSE(CreateIconFromResourceEx(text, sizeof text, TRUE, 0x30000, 0, 0, LR_DEFAULTSIZE));
  const HICON icon =
      CreateIconFromResourceEx(&file.bytes[6 + 4 * 16], 50, TRUE, 0x30000, 0, 0, LR_DEFAULTSIZE);
  ASSERT_TRUE(icon);
  DestroyIcon(icon);
}

}  // namespace
}  // namespace compat
