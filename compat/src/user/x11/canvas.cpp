/*
 * Sends pictures to an X window through shared memory, or in bands through the socket where memory
 * cannot be shared. Show writes the pixels to the half whose turn it is, and Put sends the drawing
 * request followed by a small question, whose reply is the half's receipt. Before a half is
 * written again Show waits for that receipt; ShowAgain only repeats Put. The lock covers both from
 * start to end, and once sharing has failed the canvas stays with the socket.
 */
#include "canvas.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace compat::x11 {

Canvas::Canvas(Connection& connection, xcb_window_t window)
    : connection_(connection),
      window_(window),
      context_(xcb_generate_id(connection.xcb())),
      shares_memory_(CanShareMemory()) {
  xcb_create_gc(connection_.xcb(), context_, window_, 0, nullptr);
}

// XCB would keep the replies nobody fetched, so the open receipts are given up first.
Canvas::~Canvas() {
  for (const auto& receipt : receipts_) {
    if (receipt) xcb_discard_reply(connection_.xcb(), receipt->sequence);
  }
  ReleaseMemory();
  xcb_free_gc(connection_.xcb(), context_);
  connection_.Flush();
}

// The memory goes to the server as a file descriptor, which only a local socket carries.
bool Canvas::CanShareMemory() const {
  const auto* const extension = xcb_get_extension_data(connection_.xcb(), &xcb_shm_id);
  int domain = AF_UNSPEC;
  socklen_t size = sizeof domain;
  // If this fails, domain stays AF_UNSPEC and the canvas uses the socket.
  getsockopt(xcb_get_file_descriptor(connection_.xcb()), SOL_SOCKET, SO_DOMAIN, &domain, &size);
  return extension && extension->present && domain == AF_UNIX;
}

// Makes room for size bytes, both halves together, and never shrinks. For 640 by 480 that is 2 *
// 1,228,800 = 2,457,600 bytes, rounded up to 4,194,304. Growing loses the old content, so the
// caller must write its picture afterwards.
bool Canvas::ShareMemory(size_t size) {
  if (size <= memory_.size()) return true;
  ReleaseMemory();
  size =
      std::bit_ceil(size);  // a window that is dragged larger needs few; untouched pages are free
  const int file = memfd_create("picture", MFD_CLOEXEC);
  if (file < 0) return false;
  void* const address = ftruncate(file, static_cast<off_t>(size)) == 0
                            ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                            : MAP_FAILED;
  if (address == MAP_FAILED) {
    close(file);
    return false;
  }
  xcb_connection_t* const xcb = connection_.xcb();
  memory_ = {static_cast<std::byte*>(address), size};
  segment_ = xcb_generate_id(xcb);
  // The request closes the file.
  const Owned<xcb_generic_error_t> error(
      xcb_request_check(xcb, xcb_shm_attach_fd_checked(xcb, segment_, file, /*read_only=*/true)));
  if (error) ReleaseMemory();
  return !error;
}

void Canvas::ReleaseMemory() {
  if (memory_.empty()) return;
  // The server handles requests in order, so pictures sent earlier are drawn before it lets go.
  // Its own mapping does not depend on ours, which may go at once.
  xcb_shm_detach(connection_.xcb(), segment_);
  munmap(memory_.data(), memory_.size());
  memory_ = {};
}

// In bands that the smallest limit on a request allows, so that other threads get a word in.
void Canvas::PutThroughSocket() {
  constexpr size_t kMostPixels = 65'000;
  // 65,000 pixels are 260,000 bytes. At a width of 1920 a band has 33 rows, and a height of 1080
  // takes 33 bands, the last of 24 rows.
  const size_t band_height = std::max<size_t>(kMostPixels / width_, 1);
  for (size_t top = 0; top < height_; top += band_height) {
    const size_t rows = std::min(band_height, height_ - top);
    const auto band = std::span(unshared_picture_).subspan(top * width_, rows * width_);
    xcb_put_image(connection_.xcb(), XCB_IMAGE_FORMAT_Z_PIXMAP, window_, context_, width_,
                  static_cast<uint16_t>(rows), 0, static_cast<int16_t>(top), /*left_pad=*/0,
                  connection_.depth(), static_cast<uint32_t>(band.size_bytes()),
                  reinterpret_cast<const uint8_t*>(band.data()));
  }
}

void Canvas::Show(std::span<const uint32_t> pixels, uint32_t width) {
  constexpr size_t kLongestSide = 16384;  // as of a texture
  // A width of 0 must be caught before the division. The limit also keeps both sides within the
  // 16-bit numbers of the requests.
  if (width == 0 || std::max<size_t>(width, pixels.size() / width) > kLongestSide) return;
  xcb_connection_t* const xcb = connection_.xcb();
  std::lock_guard guard(lock_);
  half_ ^= 1;
  // This half's receipt dates from the picture before last, so there is a wait only when the
  // server is behind.
  if (receipts_[half_]) connection_.Await(xcb_get_input_focus_reply, *receipts_[half_]);
  const auto height = static_cast<uint16_t>(pixels.size() / width);
  // A length of 0 reaches to the window's edge.
  if (width < width_) xcb_clear_area(xcb, false, window_, static_cast<int16_t>(width), 0, 0, 0);
  if (height < height_) xcb_clear_area(xcb, false, window_, 0, static_cast<int16_t>(height), 0, 0);
  width_ = static_cast<uint16_t>(width);
  height_ = height;

  shares_memory_ = shares_memory_ && ShareMemory(2 * pixels.size_bytes());
  if (!shares_memory_) unshared_picture_.resize(pixels.size());
  // The offset depends on the size of the memory, so it is taken after ShareMemory.
  uint32_t* const picture = shares_memory_
                                ? reinterpret_cast<uint32_t*>(memory_.data() + OffsetOfHalf())
                                : unshared_picture_.data();
  // Here the top eight bits are opacity: 0x00123456 becomes 0xFF123456, or the window would be
  // see-through.
  if (connection_.depth() == 32) {
    std::ranges::transform(pixels, picture, [](uint32_t pixel) { return pixel | 0xFF000000; });
  } else {
    std::ranges::copy(pixels, picture);
  }
  Put();
}

void Canvas::ShowAgain() {
  std::lock_guard guard(lock_);
  if (!receipts_[half_]) return;  // there was no picture yet
  // Put overwrites this receipt, and its reply would never be fetched. The half stays the same, as
  // nothing is written to it.
  xcb_discard_reply(connection_.xcb(), receipts_[half_]->sequence);
  Put();
}

void Canvas::Put() {
  xcb_connection_t* const xcb = connection_.xcb();
  if (shares_memory_) {
    xcb_shm_put_image(xcb, window_, context_, width_, height_, 0, 0, width_, height_, 0, 0,
                      connection_.depth(), XCB_IMAGE_FORMAT_Z_PIXMAP, /*send_event=*/false,
                      segment_, static_cast<uint32_t>(OffsetOfHalf()));
  } else {
    PutThroughSocket();
  }
  // Must follow the picture: as requests are handled in order, its reply shows that the picture
  // has been read.
  receipts_[half_] = xcb_get_input_focus(xcb);
  connection_.Flush();
}

}  // namespace compat::x11
