/*
 * Saves one captured guest-output frame as a BMP file and logs the result. A call passes the path
 * check, then TakeTheTurn, and only the call that gets the turn captures and writes. The mutex
 * covers just the deadline and the flag, so other painting threads need not wait for the file.
 */
#include "ui/presenter/diagnostic_capture.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ui/presenter.h>

#include <algorithm>
#include <fstream>
#include <string>

ORVANE_CVAR(std::string, d3d12_debug_capture_guest_output_path, "", "UI/D3D12",
            "Write one guest-output frame to this BMP path for a hidden diagnostic run");
ORVANE_CVAR(int32_t, d3d12_debug_capture_guest_output_delay_seconds, 0, "UI/D3D12",
            "Seconds to wait before a hidden guest-output diagnostic capture")
    .range(0, 600);

namespace orvane::ui {
namespace {

constexpr size_t kPixelSize = 4;

// Little-endian, as the host is.
struct [[gnu::packed]] BmpHeader {
  char magic[2] = {'B', 'M'};
  uint32_t file_size;
  uint32_t reserved = 0;
  uint32_t pixels_offset = 54;

  uint32_t information_size = 40;
  uint32_t width;
  uint32_t height;  // positive: the bottom row comes first
  uint16_t planes = 1;
  uint16_t bits_per_pixel = kPixelSize * 8;
  uint32_t compression = 0;
  uint32_t image_size;
  uint32_t pixels_per_meter[2] = {};
  uint32_t colors_used = 0;
  uint32_t important_colors = 0;
};
// Packing matters: with natural alignment two bytes would follow the magic, and 14 + 40 = 54 bytes
// would become 56.
static_assert(sizeof(BmpHeader) == BmpHeader{}.pixels_offset);

}  // namespace

bool WriteBmpFile(const CapturedImage& image, const std::filesystem::path& path) {
  const uint64_t row_size = uint64_t{image.width} * kPixelSize;
  // Bounds the height so that header and pixels together fit the 32-bit file_size. A zero width is
  // refused before it can become a divisor.
  if (row_size == 0 || image.height == 0 || image.stride < row_size ||
      image.height > (UINT32_MAX - sizeof(BmpHeader)) / row_size) {
    return false;
  }
  std::error_code error;
  if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), error);
  if (error) return false;

  const auto image_size = static_cast<uint32_t>(row_size * image.height);
  const BmpHeader header{.file_size = static_cast<uint32_t>(sizeof header + image_size),
                         .width = image.width,
                         .height = image.height,
                         .image_size = image_size};
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  file.write(reinterpret_cast<const char*>(&header), sizeof header);
  // Four-byte pixels need no padding to BMP's four-byte row boundary. The fourth byte stays 0xFF,
  // whatever the source's alpha.
  std::string row(row_size, '\xFF');
  for (uint32_t y = image.height; y-- > 0;) {
    const uint8_t* const source = &image.data[y * image.stride];
    for (size_t pixel = 0; pixel < row_size; pixel += kPixelSize) {
      std::reverse_copy(source + pixel, source + pixel + 3, &row[pixel]);
    }
    file << row;
  }
  // Closing flushes what is still buffered, so that a full disk shows in fail(), as does an
  // earlier failure to open or write.
  file.close();
  return !file.fail();
}

void DiagnosticCapture::CaptureGuestOutputForDiagnostics(Presenter& presenter, TimePoint now) {
  const std::string path = cvars::d3d12_debug_capture_guest_output_path();
  if (path.empty() || !TakeTheTurn(now)) return;
  CapturedImage image;
  if (presenter.CaptureGuestOutput(image) && WriteBmpFile(image, filesystem::PathFromUtf8(path))) {
    log::Info(log::core_category(),
              "D3D12Presenter: Wrote {}x{} guest-output diagnostic capture to {}", image.width,
              image.height, path);
  } else {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to write guest-output diagnostic capture {}", path);
  }
}

bool DiagnosticCapture::TakeTheTurn(TimePoint now) {
  const std::lock_guard lock(mutex_);
  if (!deadline_) {
    // Fixed by the first call; a later change of the delay has no effect.
    deadline_ = now + std::chrono::seconds(cvars::d3d12_debug_capture_guest_output_delay_seconds());
  }
  if (has_tried_ || now < *deadline_) return false;
  // Set before the capture is tried, so a failed one uses up the turn too.
  has_tried_ = true;
  return true;
}

}  // namespace orvane::ui
